// A session as players know it, with the real server and two real clients on a new default world.
#include <chrono>
#include <cmath>
#include <csignal>
#include <future>
#include <limits>
#include <numbers>
#include <thread>

#include "foundation/math/vector.h"
#include "server/processes.h"

using namespace std::chrono_literals;

namespace
{
// Acts until the condition holds, for at most as long as a loaded machine may need.
template <class function> [[nodiscard]] bool act_until(function is_done, std::chrono::seconds patience = 400s)
{
    const auto end = std::chrono::steady_clock::now() + patience;
    while (std::chrono::steady_clock::now() < end)
    {
        if (is_done())
            return true;
        std::this_thread::sleep_for(1ms); // some conditions only look at what was printed
    }
    return false;
}

double get_level_distance(const mm_vec3d& a, const mm_vec3d& b)
{
    return std::hypot(a.x - b.x, a.z - b.z);
}

// The sample fishing boat, in its voxels: z points to the bow, and the deck is at a height of 6.
namespace boat
{
constexpr mm_vec3i helm = {0, 7, 4}, bow = {0, 6, 18}, stern = {0, 6, -18};
}

// A player who acts only by keys, look direction and mouse clicks, and knows only what their client shows.
class remote_player
{
public:
    struct person
    {
        mm_vec3d position;
        std::string doing; // as headless_client describes it

        bool is(const char* activity) const { return doing.find(activity) != doing.npos; }
        friend std::ostream& operator<<(std::ostream& stream, const person& person)
        {
            return stream << person.position.x << " " << person.position.y << " " << person.position.z << person.doing;
        }
    };

    explicit remote_player(const char* name) : account(name) {}

    void join(const running_server& server, int player_count)
    {
        client = account.enter(server, player_count);
        EXPECT_TRUE(client->prints("self ")) << client->output();
        client->say("dress");
        EXPECT_TRUE(act_until([&] { return !get_self().is("on another screen"); })); // they could not walk there yet
    }

    // ---- What they see ----

    person get_self() { return ask_person("state", "you are at "); }
    person get_survivor() { return ask_person("character", "character is at "); } // the nearest one
    person get_character_near(const mm_vec3d& place)                              // who isn't a player
    {
        return ask_person("character " + std::to_string(place.x) + " " + std::to_string(place.y) + " " +
                              std::to_string(place.z),
                          "character is at ");
    }
    mm_vec3d get_place(const mm_vec3i& voxel)
    {
        return parse_place(ask_for_place("part " + std::to_string(boat_id) + " " + std::to_string(voxel.x) + " " +
                                             std::to_string(voxel.y) + " " + std::to_string(voxel.z),
                                         "part is at "));
    }
    int get_money() { return std::atoi(client->ask("money", "money ").c_str()); }
    int get_minutes() // of the day
    {
        int hour = 0, minute = 0;
        std::sscanf(client->ask("players", "time ").c_str(), "%d:%d", &hour, &minute);
        return hour * 60 + minute;
    }

    // Unlike "aboard", which is what they stand on, this stays true while waves take the deck from under their feet.
    bool is_on_deck()
    {
        constexpr double margin = 2.5, least_height = 0.3; // meters
        const mm_vec3d bow = get_place(boat::bow), stern = get_place(boat::stern), position = get_self().position;
        const double to_bow = get_level_distance(position, bow), to_stern = get_level_distance(position, stern);
        const double deck_height = std::lerp(stern.y, bow.y, to_stern / (to_bow + to_stern));
        return to_bow + to_stern < get_level_distance(bow, stern) + margin && position.y > deck_height + least_height;
    }

    // ---- What they do ----

    void look_at(const mm_vec3d& point)
    {
        client->say("face " + std::to_string(point.x) + " " + std::to_string(point.y) + " " + std::to_string(point.z));
    }
    void hold(const std::string& key, bool is_down) { client->say("key " + key + (is_down ? " down" : " up")); }

    // Walks or swims straight to a point, which may move, ignoring its height. Gives up when something is in the way.
    template <class function>
    [[nodiscard]] bool go_straight_to(function get_target, double reach, bool stays_on_deck = false)
    {
        constexpr double least_progress = 0.2; // meters
        constexpr auto patience = 8s;          // without progress
        using clock = std::chrono::steady_clock;
        double nearest = std::numeric_limits<double>::max();
        clock::time_point last_progress = clock::now();
        hold("w", true);
        while (nearest >= reach && clock::now() - last_progress < patience)
        {
            const person self = get_self();
            const mm_vec3d target = get_target(), position = self.position;
            if (stays_on_deck && self.is("swimming"))
                break;
            look_at({target.x, position.y + 0.6, target.z}); // at the height of the eyes
            const double distance = get_level_distance(target, position);
            if (distance < reach || distance < nearest - least_progress)
            {
                nearest = distance;
                last_progress = clock::now();
            }
        }
        hold("w", false);
        return nearest < reach;
    }
    // Also walks or swims around what is in the way, at one side or the other.
    template <class function> [[nodiscard]] bool go_to(function get_target, double reach)
    {
        for (int detour = 1; detour <= 6; ++detour)
        {
            if (go_straight_to(get_target, reach))
                return true;
            const mm_vec3d start = get_self().position;
            const char* const side = detour % 2 == 0 ? "a" : "d";
            hold(side, true);
            (void)act_until([&] { return get_level_distance(start, get_self().position) > detour; }, 10s);
            hold(side, false);
        }
        return false;
    }
    [[nodiscard]] bool go_to(const mm_vec3i& voxel, double reach)
    {
        return go_to([&] { return get_place(voxel); }, reach);
    }
    // Walks on deck. Returns false if the player falls overboard or is blocked.
    [[nodiscard]] bool go_along(std::initializer_list<mm_vec3i> voxels)
    {
        return std::ranges::all_of(voxels, [&](const mm_vec3i& voxel)
                                   { return go_straight_to([&] { return get_place(voxel); }, 0.35, true); });
    }
    // Walks on deck to where the player leaves the boat, and from there to a point beside it. A wave may take them off
    // the boat earlier.
    [[nodiscard]] bool leave_boat(std::initializer_list<mm_vec3i> way, const mm_vec3i& beside_boat)
    {
        return act_until(
            [&]
            {
                const bool is_off = !is_on_deck() || go_along(way) || !is_on_deck();
                return is_off && go_to(beside_boat, 1.5);
            });
    }

    // Aims at a point until the crosshair offers the action. Then presses the key until the player does what is wanted.
    template <class function>
    [[nodiscard]] bool use(function get_target, const std::string& offer, const std::string& key, const char* wanted,
                           std::chrono::seconds patience = 90s)
    {
        const bool is_long_press = offer.starts_with("Hold");
        int attempt = 0;
        return act_until(
            [&]
            {
                const mm_vec3d lift = {0, 0.1 * (attempt++ % 8), 0};
                for (int correction = 0; correction < 4; ++correction) // turning moves the head
                    look_at(get_target() + lift);
                if (client->ask("prompt", "prompt ").find(offer) == std::string::npos)
                    return false;
                client->say("key " + key + (is_long_press ? " down" : ""));
                const bool is_done = act_until(
                    [&]
                    {
                        look_at(get_target() + lift); // waves move both while the key is held
                        return get_self().is(wanted);
                    },
                    10s);
                if (is_long_press)
                    hold(key, false);
                return is_done;
            },
            patience);
    }
    // Lifts the nearest character. The waves may take them out of reach again.
    [[nodiscard]] bool pick_up_survivor()
    {
        const auto get_place = [&] { return get_survivor().position; };
        return get_self().is("carrying") ||
               (go_to(get_place, 1.5) && use(get_place, "Hold [e][q] Pick Up", "e", "carrying", 5s));
    }
    [[nodiscard]] bool use(const mm_vec3i& voxel, const std::string& offer, const std::string& key, const char* wanted,
                           std::chrono::seconds patience = 90s)
    {
        return use([&] { return get_place(voxel); }, offer, key, wanted, patience);
    }

    // Swims around the boat to a ladder at its stern and climbs on deck.
    [[nodiscard]] bool climb_aboard(int side)
    {
        return act_until(
            [&]
            {
                const mm_vec3d transom = get_place({0, 0, -21}), astern = get_place({0, 0, -25}) - transom;
                if (vec3d_dot(get_self().position - transom, astern) < 0 && !go_to(mm_vec3i{side * 14, 0, -26}, 1.5))
                    return false;
                if (!go_to({side * 4, 0, -27}, 1.2)) // clear of the rudder
                    return false;
                hold("w", true); // to the ladder, to stay there in the waves, and up
                const bool has_climbed =
                    use({side * 4, 0, -21}, "Ladder", "f", "on a ladder", 8s) &&
                    act_until(
                        [&]
                        {
                            look_at(get_place({0, 7, 0})); // the player leaves the ladder in the look direction
                            return !get_self().is("on a ladder");
                        },
                        60s);
                hold("w", false);
                return has_climbed && is_on_deck();
            });
    }
    // Climbs aboard at one side of the stern and walks along these voxels. Starts again after a fall overboard.
    [[nodiscard]] bool board(int side, std::initializer_list<mm_vec3i> way)
    {
        return act_until([&] { return (is_on_deck() || climb_aboard(side)) && go_along(way); });
    }
    [[nodiscard]] bool board_and_walk_to_seats(int side) // past the wheelhouse
    {
        return board(side,
                     {{side * 5, 7, -12}, {side * 5, 7, -5}, {side * 5, 7, 2}, {side * 5, 7, 9}, {side * 3, 7, 9}});
    }
    // Steers until the bow is within the distance of a point, which may move. The boat turns in a circle of 60 m, so it
    // never reaches what is close at its side.
    template <class function> [[nodiscard]] bool sail_to(function get_target, double distance)
    {
        constexpr double tolerance = 0.15; // radians
        const char* held = nullptr;
        const auto steer = [&](const char* key)
        {
            if (held != key && held)
                hold(held, false);
            if (held != key && key)
                hold(key, true);
            held = key;
        };
        hold("w", true);
        const bool has_arrived = act_until(
            [&]
            {
                const mm_vec3d bow = get_place(boat::bow), heading = bow - get_place(boat::stern),
                               way = get_target() - bow;
                const double error =
                    std::remainder(std::atan2(way.x, way.z) - std::atan2(heading.x, heading.z), 2 * std::numbers::pi);
                steer(error > tolerance ? "d" : error < -tolerance ? "a" : nullptr);
                return std::hypot(way.x, way.z) < distance;
            });
        steer(nullptr);
        hold("w", false);
        return has_arrived;
    }
    // Opens the workbench and clicks its controls in turn.
    template <class function>
    [[nodiscard]] bool open_workbench(function get_terminal, std::initializer_list<const char*> controls)
    {
        return use(get_terminal, "Workbench", "e", "") &&
               std::ranges::all_of(
                   controls,
                   [&](const std::string& control) {
                       return act_until(
                           [&] { return client->ask("click " + control, "click " + control + ": ") == "done"; }, 60s);
                   });
    }
    // Returns the id of the boat that the client loaded last.
    int await_boat()
    {
        constexpr double least_mass = 2000;
        int boat = 0;
        EXPECT_TRUE(act_until(
            [&]
            {
                std::istringstream lines(client->output());
                for (std::string line; std::getline(lines, line);)
                {
                    int id = 0;
                    double mass = 0;
                    if (std::sscanf(line.c_str(), "vehicle %d has come with a mass of %lf", &id, &mass) == 2 &&
                        mass > least_mass)
                        boat = id;
                }
                return boat != 0;
            }));
        return boat;
    }
    int count_printed(const std::string& text) const
    {
        const std::string output = client->output();
        int count = 0;
        for (size_t place = 0; (place = output.find(text, place)) != output.npos; ++place)
            ++count;
        return count;
    }
    void stand_up()
    {
        client->say("key f");
        EXPECT_TRUE(act_until([&] { return !get_self().is("seated"); })) << get_self().doing;
    }

    const player_account account;
    std::unique_ptr<running_program> client;
    int boat_id = 0;

private:
    static mm_vec3d parse_place(const std::string& text)
    {
        mm_vec3d place;
        EXPECT_EQ(std::sscanf(text.c_str(), "%lf %lf %lf", &place.x, &place.y, &place.z), 3) << text;
        return place;
    }
    // A client may just be loading what it is asked about again.
    std::string ask_for_place(const std::string& question, const std::string& start)
    {
        std::string answer;
        EXPECT_TRUE(act_until(
            [&]
            {
                answer = client->ask(question, start);
                return !answer.empty() && !answer.starts_with("no ");
            }))
            << question;
        return answer;
    }
    person ask_person(const std::string& question, const std::string& start)
    {
        const std::string answer = ask_for_place(question, start);
        return {parse_place(answer), answer.substr(std::min(answer.size(), answer.find(',')))};
    }
};

// What a player finds in the world.
struct findings
{
    explicit findings(remote_player& player)
        : money(player.get_money()),
          minutes(player.get_minutes()),
          bow(player.get_place(boat::bow)),
          stern(player.get_place(boat::stern)),
          self(player.get_self())
    {
    }

    int money, minutes;
    mm_vec3d bow, stern;
    remote_player::person self;
};

struct rescue_slow : testing::Test
{
    // Waits until both players see a thing at the same point.
    template <class function> void expect_same_view(const char* thing, function get_position)
    {
        EXPECT_TRUE(act_until([&] { return vec3d_distance(get_position(ada), get_position(bob)) < 0.5; }))
            << thing << ": " << vec3d_distance(get_position(ada), get_position(bob)) << " m apart";
    }
    void expect_same_boat_and_survivor()
    {
        expect_same_view("bow", [](remote_player& player) { return player.get_place(boat::bow); });
        expect_same_view("stern", [](remote_player& player) { return player.get_place(boat::stern); });
        expect_same_view("survivor", [](remote_player& player) { return player.get_survivor().position; });
    }

    remote_player ada{"Ada"}, bob{"Bob"};
    running_server server{"", id_list("admins", ada.account.id) +
                                  R"(<playlists><path path="rom/data/missions/default_mission_locations"/>)"
                                  R"(<path path="rom/data/missions/default_landmarks"/></playlists>)"};
};
} // namespace

TEST_F(rescue_slow, two_players_bring_a_survivor_home_and_find_everything_again_after_a_crash)
{
    constexpr int reward = 7000;
    const auto at = [](double x, double z) { return [=] { return mm_vec3d{x, 0, z}; }; };
    ada.join(server, 1);
    bob.join(server, 2);

    // They board the boat that is tied to the dock, and sail to the survivor.
    const int money = ada.get_money();
    bob.client->say("say ?rescue");
    for (remote_player* const player : {&ada, &bob})
        EXPECT_TRUE(player->client->prints("Person overboard"));
    ada.boat_id = bob.boat_id = ada.await_boat();
    auto bobs_way = std::async([&] { return bob.go_to(at(1, -16), 1.5) && bob.go_to(at(-2, -39), 1); });
    ASSERT_TRUE(ada.go_to(at(0, -16), 1.5) && ada.go_to(at(0, -38), 1.5)) << ada.get_self();
    ASSERT_TRUE(bobs_way.get()) << bob.get_self();
    bobs_way = std::async(
        [&] {
            return bob.board_and_walk_to_seats(-1) && bob.use({-2, 7, 12}, "Passenger Seat", "f", "seated");
        });
    ASSERT_TRUE(ada.board(1, {{4, 6, -12}, {3, 6, -4}})) << ada.get_self();
    ASSERT_TRUE(ada.use(boat::helm, "Helm", "f", "seated")) << ada.get_self();
    ASSERT_TRUE(bobs_way.get()) << bob.get_self();
    ASSERT_TRUE(ada.sail_to(at(-60, -90), 12)) << ada.get_self(); // clear of the dock
    ASSERT_TRUE(ada.sail_to([&] { return ada.get_survivor().position; }, 25)) << ada.get_self();
    ada.stand_up(); // stops the engine

    // Bob swims to the survivor and carries them to the second seat.
    bob.stand_up();
    const mm_vec3d survivor = bob.get_survivor().position;
    const int side =
        vec3d_distance(survivor, bob.get_place({9, 0, 0})) < vec3d_distance(survivor, bob.get_place({-9, 0, 0})) ? 1
                                                                                                                 : -1;
    ASSERT_TRUE(bob.leave_boat({{0, 7, 16}}, {side * 16, 0, 16})) << bob.get_self();
    ASSERT_TRUE(act_until([&] { return bob.pick_up_survivor(); })) << bob.get_self() << "; " << bob.get_survivor();
    const mm_vec3i survivors_seat = {side * 2, 7, 12}, bobs_seat = {-side * 2, 7, 12};
    ASSERT_TRUE(bob.board_and_walk_to_seats(side)) << bob.get_self();
    const auto seat_survivor = [&] // a wave may take the crosshair off the seat, which puts them on the deck
    {
        return bob.pick_up_survivor() && bob.use(survivors_seat, "Place Character In", "e", "free") &&
               act_until([&] { return bob.get_survivor().is("seated"); }, 10s);
    };
    ASSERT_TRUE(act_until(seat_survivor)) << bob.get_self() << "; " << bob.get_survivor();
    ASSERT_TRUE(act_until([&] { return ada.get_survivor().is("seated"); })) << ada.get_survivor();
    ASSERT_TRUE(bob.use(bobs_seat, "Passenger Seat", "f", "seated")) << bob.get_self();
    expect_same_boat_and_survivor();

    // Ada runs the boat onto the beach, and Bob carries the survivor ashore.
    ASSERT_TRUE(ada.use(boat::helm, "Helm", "f", "seated")) << ada.get_self();
    ASSERT_TRUE(ada.sail_to(at(25, -120), 10) && ada.sail_to(at(13, -15), 12)) << ada.get_self();
    ada.stand_up();
    auto adas_way = std::async(
        [&] {
            return ada.leave_boat({{3, 6, -4}, {5, 7, -5}}, {16, 0, -5}) && ada.go_to(at(14, -8), 1);
        });
    bob.stand_up();
    const auto lift_survivor = [&] // from the seat, or from the deck if they have left it
    {
        return bob.get_survivor().is("seated") ? bob.use(survivors_seat, "Pick Up", "e", "carrying", 5s)
                                               : bob.pick_up_survivor();
    };
    ASSERT_TRUE(act_until(lift_survivor)) << bob.get_self() << "; " << bob.get_survivor();
    ASSERT_TRUE(bob.leave_boat({{0, 7, 18}}, {0, 7, 28}) && bob.go_to(at(10, -12), 1.5) && bob.go_to(at(6, -5), 1))
        << bob.get_self();
    ASSERT_TRUE(adas_way.get()) << ada.get_self();
    for (remote_player* const player : {&ada, &bob})
    {
        EXPECT_TRUE(player->client->prints("Survivor rescued: You have earned $" + std::to_string(reward) +
                                           ". Thanks to Ada and Bob."));
        EXPECT_TRUE(act_until([&] { return player->get_money() == money + reward; })) << player->get_money();
    }

    // The next mission has begun when the server is killed.
    ada.client->say("say ?rescue");
    EXPECT_TRUE(act_until([&] { return ada.count_printed("Person overboard") == 2; }));
    const findings before[] = {findings(ada), findings(bob)};
    ada.client->say("say ?save");
    ASSERT_TRUE(ada.client->prints("Saving Game.."));
    server.program->signal(SIGKILL);
    server.program->wait();
    server.start();
    ada.join(server, 1);
    bob.join(server, 2);
    for (remote_player* const player : {&ada, &bob})
    {
        ASSERT_TRUE(player->client->prints("vehicle " + std::to_string(ada.boat_id) + " has come"));
        const findings& old = before[player == &bob];
        const findings now(*player);
        EXPECT_EQ(now.money, old.money);
        EXPECT_LT((now.minutes - old.minutes + 24 * 60) % (24 * 60), 120) << "the day goes on where it was";
        constexpr double drift = 6; // meters; the waves go on pulling it off the beach
        EXPECT_LT(vec3d_distance(now.bow, old.bow), drift);
        EXPECT_LT(vec3d_distance(now.stern, old.stern), drift);
        EXPECT_LT(vec3d_distance(now.self.position, old.self.position), 0.5) << now.self << " was " << old.self;
        // The last survivor stays with the players, and the next one is waiting in the sea.
        const remote_player::person next_survivor = player->get_character_near({-60, 0, -320});
        EXPECT_LT(get_level_distance(next_survivor.position, {-60, 0, -320}), 150) << next_survivor;
        EXPECT_LT(get_level_distance(player->get_survivor().position, now.self.position), 30) << player->get_survivor();
    }
    expect_same_boat_and_survivor();
}
