// A client without a window: joins a server, runs commands from standard input and prints what the
// player would see.
//
//     headless_client [HOST:]PORT FOLDER NAME [PASSWORD]
//
// FOLDER stores the account. Commands: "say TEXT", "go X Y Z", "travel X Y Z", "find NAME", "time 0.5", "sleep 1",
// "where", "players", "clock" (the network tick, the ticks since year 1 and the weather's tick), "join [HOST:]PORT",
// which leaves for another server, and "quit". "face X Y Z" turns the player's eyes to a point, "prompt" prints what
// the player could do there, and "state" what they are doing. "character [X Y Z]" finds the character nearest to the
// player or to a point who isn't a player. Vehicles: "spawn FILE X Y Z [COMPONENT COUNT]" (at most 250 m from the
// player; the last two are the parts list that the client claims; a file name that ends in "@" turns the vehicle
// around), "reset ID", "despawn ID", "vehicle ID", "part ID X Y Z" (where that voxel of the first body is) and "money".
// "type TEXT" enters a chat line through the keyboard. Items: "drop ITEM X Y Z" and "take ITEM", which create the item
// first (the one taken is full, and needs a free slot), "item ITEM" and "inventory". "objects" prints where loose
// objects are, from then on. A new player stays in the wardrobe until "dress". Outside it the logic runs on the update
// thread. The screen: "screenshot FILE" draws a frame into a PNG file of 1600 x 900 pixels and prints "saved FILE". It
// needs EGL, which nothing else loads. The inventory of the vehicle editor gets four more pictures of its parts with
// each one. Input: "key NAME [down|up]", "text TEXT", "pointer X Y", "button lmb|rmb|mmb [down|up]", "look DX DY" and
// "wheel STEPS", with positions in pixels of the screenshot. A gamepad: "pad BUTTON [down|up]" and "axis AXIS VALUE",
// both counted from 0, and "pad unplug". "motion SECONDS [NAME|VEHICLE]" prints how evenly the player, another one or a
// vehicle moved. Without "down" or "up" a key or button is pressed and released. "click TEXT" clicks a control of the
// vehicle editor by its label or its tooltip, and prints "click TEXT: done" if it is there. The end of the input,
// SIGINT, SIGTERM and SIGHUP do the same as "quit".
#include <atomic>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <set>
#include <sstream>

#include <netdb.h>

#include "characters/character.h"
#include "foundation/clock.h"
#include "foundation/io/archive.h"
#include "foundation/io/state_file.h"
#include "foundation/math/random.h"
#include "game_states/game_state_set.h"
#include "logic/microprocessor/own_programs.h"
#include "network/messages/messages.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/player_requests.h"
#include "network/requests/world_requests.h"
#include "network/transport/network_object_client.h"
#include "physics/physics_scene_object.h"
#include "platform/application_data.h"
#include "platform/input/key_codes.h"
#include "platform/machine/stop_signal.h"
#include "platform/p2p/p2p_service.h"
#include "platform/p2p/p2p_sessions.h"
#include "platform/platform.h"
#include "programs/motion_watch.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_data.h"
#include "serialisation/vehicle_serialize_context.h"
#include "server/application/application_state_game.h"
#include "server/client/session_client.h"
#include "support/editor_clicks.h"
#include "support/player_screen.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

struct console
{
    console()
    {
        std::thread(
            [this]
            {
                for (std::string line; std::getline(std::cin, line);)
                {
                    const std::lock_guard guard(lock);
                    lines.push_back(line);
                }
                is_closed = true;
            })
            .detach();
    }

    std::vector<std::string> take()
    {
        const std::lock_guard guard(lock);
        return std::exchange(lines, {});
    }

    std::mutex lock;
    std::vector<std::string> lines;
    std::atomic<bool> is_closed = false;
};

std::string last_prompt;

void print(const c_event_logic_to_game& event)
{
    if (const auto* prompt = event.get_if<c_event_logic_to_game_update_interactable_tooltip>())
        last_prompt = prompt->data.text.c_str();
    if (const auto* chat = event.get_if<c_event_logic_to_game_chat_message>())
        std::printf("chat %s: %s\n", chat->sender.c_str(), chat->message.c_str());
    else if (const auto* note = event.get_if<c_event_logic_to_game_notification>())
        std::printf("note %s: %s\n", note->title.c_str(), note->text.c_str());
    else if (const auto* come = event.get_if<c_event_logic_to_game_add_peer_name>())
        std::printf("%s %u %s\n", come->is_remote ? "other" : "self", come->peer_id, come->name.c_str());
    else if (const auto* gone = event.get_if<c_event_logic_to_game_remove_peer_name>())
        std::printf("gone %u\n", gone->peer_id);
}

void spawn_vehicle(std::istream& words, const c_scene& scene, mm_network_api& network)
{
    std::string path, component;
    mm_mat4d transform;
    mm_vec3d& place = mat4d_get_translation(transform);
    words >> path >> place.x >> place.y >> place.z;
    if (path.ends_with('@'))
    {
        mat4d_set_rotation_y(transform, pi);
        path.pop_back();
    }
    mm_ring_queue<c_spawn_vehicle_entry> entries;
    for (int32_t count = 0; words >> component >> count;)
        entries.push_back({mm_string(component), count});
    const std::string text = (std::ostringstream() << std::ifstream(path).rdbuf()).str();
    const mm_buffer file(text.data(), static_cast<uint32_t>(text.size()));
    constexpr uint32_t flags = 1 << c_vehicle_serialize_context::design;
    if (c_scene_vehicle vehicle(transform);
        vehicle.read({scene.tech_tree.get(), nullptr, flags}, file, e_archive_format::xml))
        remember_own_programs(vehicle);
    mm_buffer compressed;
    compress_buffer(file, compressed);
    queue_message_client_to_server_request_spawn_vehicle(network.pending_single_messages, transform, "bench", place,
                                                         compressed, entries, network.own_peer_id, "Vehicle");
}

void print_part(const c_scene& scene, uint32_t vehicle_id, const mm_vec3i& voxel)
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(vehicle_id);
    if (!vehicle || vehicle->bodies.empty() || !vehicle->bodies[0]->physics_object)
    {
        std::puts("part is at no place yet"); // a client may have to load a vehicle again
        return;
    }
    const c_scene_vehicle_body& hull = *vehicle->bodies[0];
    const mm_vec3d place =
        hull.physics_object->transform * vec3d_init_from_vec3(voxel_to_position(voxel, hull.centre_of_mass));
    std::printf("part is at %g %g %g\n", place.x, place.y, place.z);
}

void print_person(const char* start, const c_scene_object_character& character, const char* note = "")
{
    constexpr const char* names[] = {"free",      "seated", "carrying a character", "carrying an object", "carried",
                                     "following", "seized", "carrying a creature"};
    std::string state = names[static_cast<size_t>(character.action_state)];
    if (character.is_on_ladder())
        state += ", on a ladder";
    else if (character.is_swimming())
        state += ", swimming";
    else if (character.is_crouching)
        state += ", crouching";
    if (character.is_grounded && character.ground.vehicle_id != 0)
        state += ", aboard " + std::to_string(character.ground.vehicle_id);
    const mm_vec3d& place = character.get_position();
    std::printf("%s at %g %g %g, %s%s\n", start, place.x, place.y, place.z, state.c_str(), note);
}

void print_character_near(const c_scene& scene, const mm_vec3d& place)
{
    const c_pseudo_object* nearest = nullptr;
    const auto get_distance = [&](const c_pseudo_object* object)
    { return vec3d_distance(object->get_position(), place); };
    for (const c_pseudo_object* object : scene.dynamics->live_objects)
    {
        if (object->get_character() && object->char_type != e_char_type::player &&
            (!nearest || get_distance(object) < get_distance(nearest)))
            nearest = object;
    }
    if (nearest)
        print_person("character is", *nearest->get_character());
}

// Turns the player's eyes to a point.
void face(c_application_state_game& application, const mm_vec3d& point)
{
    c_camera_controller& camera = application.simulation->player_camera;
    const mm_vec3d head = application.scene->get_local_character()->get_head_position();
    const mm_vec3 direction = vec3_init_from_vec3d(vec3d_normalized(point - head));
    const mm_mat3 anchor = mat4d_get_rotation(camera.parameters.anchor);
    const mm_vec3 seen = {vec3_dot(anchor.columns[0], direction), vec3_dot(anchor.columns[1], direction),
                          vec3_dot(anchor.columns[2], direction)};
    camera.yaw = std::atan2(seen.x, seen.z);
    camera.pitch = -std::asin(std::clamp(seen.y, -1.0f, 1.0f));
}

void act_on_vehicles(const std::string& action, std::istream& words, const c_scene& scene, mm_network_api& network)
{
    if (action == "spawn")
        return spawn_vehicle(words, scene, network);
    uint32_t id = 0;
    words >> id;
    mm_mat4d transform;
    if (action == "reset" || action == "despawn")
        send_record<c_client_to_server_request_teleport_vehicle>(network.requests, id, action == "despawn");
    else if (action == "money")
        std::printf("money %d\n", scene.game_data->currency);
    else if (mm_vec3i voxel; action == "part" && words >> voxel.x >> voxel.y >> voxel.z)
        print_part(scene, id, voxel);
    else if (action == "vehicle" && scene.local_vehicles->get_vehicle_transform(id, transform))
        std::printf("vehicle %u is at %g %g %g\n", id, transform[12], transform[13], transform[14]);
}

// Prints the vehicles that were added to or removed from the client's world.
void print_vehicles(const c_vehicle_local_container& vehicles, std::set<uint32_t>& shown)
{
    for (const auto& entry : vehicles.entries)
    {
        if (entry->is_ready() && shown.insert(entry->vehicle_id).second)
            std::printf("vehicle %u has come with a mass of %g\n", entry->vehicle_id, entry->vehicle->total_mass);
    }
    std::erase_if(shown, [&](uint32_t id)
                  { return !vehicles.find_vehicle(id) && std::printf("vehicle %u has gone\n", id) > 0; });
}

// Puts the item where a player who picks it up would have it.
void take_item(const c_item_data& item, c_pseudo_object& player, mm_network_api& network)
{
    uint32_t slot = 0;
    bool is_restock = false;
    if (!player.inventory.find_slot_for_item(item, slot, is_restock))
        return void(std::printf("no free slot for item %d\n", static_cast<int>(item.item)));
    player.set_inventory_item(slot, item); // for the next command
    send_record<c_client_to_server_request_sync_item_slot>(network.requests, static_cast<int32_t>(slot), item);
}

void drop_item(std::istream& words, const c_scene& scene, mm_network_api& network)
{
    const auto& slots = scene.local_player->inventory.slots;
    int32_t slot = c_character_inventory::large_slot;
    while (slots[slot].item != c_item_data::inventory_none && slot < int32_t{c_character_inventory::last_small_slot})
        ++slot;
    int32_t kind = 0;
    mm_mat4d transform;
    words >> kind >> transform[12] >> transform[13] >> transform[14];
    if (slots[slot].item != c_item_data::inventory_none)
        return void(std::printf("no free slot for item %d\n", kind));
    const c_item_data item = {.item = c_item_data::e_item(kind)};
    send_record<c_client_to_server_request_sync_item_slot>(network.requests, slot, item);
    send_record<c_client_to_server_request_discard_inventory_item>(network.requests, slot, item, scene.local_player->id,
                                                                   transform, mm_vec3());
}

void print_item(std::istream& words, const c_scene& scene)
{
    int32_t kind = 0;
    words >> kind;
    for (const c_pseudo_object* object : scene.dynamics->live_objects)
    {
        const mm_vec3d& place = object->get_position();
        if (object->item.item == kind)
            std::printf("item %d is at %g %g %g\n", kind, place.x, place.y, place.z);
    }
}

// Prints where each loose object is, and again whenever it has moved by a centimeter.
void print_loose_objects(const c_scene& scene, uint32_t tick, std::map<uint32_t, mm_vec3d>& shown)
{
    constexpr double visible = 0.01;
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        const mm_vec3d& place = object->get_position();
        const auto [known, is_new] = shown.try_emplace(object->id, place);
        if (object->is_living_thing() || (!is_new && vec3d_distance(known->second, place) < visible))
            continue;
        known->second = place;
        std::printf("object %u is at %.3f %.3f %.3f since %u\n", object->id, place.x, place.y, place.z, tick);
    }
}

void dress(mm_network_api& network)
{
    mm_archive archive(e_archive_format::binary, true);
    c_character_visual_data().serialize(archive);
    mm_buffer looks;
    archive.get_output_buffer(looks);
    send_record<c_client_to_server_request_leave_wardrobe>(network.requests, looks);
}

// Types the text into the chat box.
void type(const std::string& text, c_application_state_game& application)
{
    const auto strike_enter = [&]
    {
        application.on_key(key_enter, press_action);
        application.on_key(key_enter, 0);
    };
    strike_enter();
    for (const char character : text)
        application.on_char_input(static_cast<uint8_t>(character));
    strike_enter();
}

// Handles the lines of the screen, the keyboard and the mouse. Returns false for any other.
bool use_screen(const std::string& line, player_screen& screen)
{
    std::istringstream words(line);
    std::string action, name, change;
    mm_vec2 point;
    uint32_t number = 0;
    words >> action;
    bool is_done = true;
    if (action == "screenshot" && words >> name)
    {
        is_done = screen.draw() && screen.save(name); // The first one only requests its new pictures.
        if (is_done)
            std::printf("saved %s\n", name.c_str());
    }
    else if (action == "key" && std::getline(words >> std::ws, name)) // A name may contain spaces.
    {
        for (const char* const wanted : {" down", " up"})
        {
            if (name.ends_with(wanted) && get_key_code(name) == no_key)
            {
                name.resize(name.size() - std::strlen(wanted));
                change = wanted + 1;
            }
        }
        is_done = (change == "up" || screen.set_key(name, true)) && (change == "down" || screen.set_key(name, false));
    }
    else if (action == "text")
        screen.enter_text(line.substr(5));
    else if (action == "pointer" && words >> point.x >> point.y)
        screen.move_pointer(point);
    else if (action == "look" && words >> point.x >> point.y)
        screen.look(point);
    else if (int32_t steps; action == "wheel" && words >> steps)
        screen.turn_wheel(steps);
    else if (action == "button" && words >> name)
    {
        int32_t button = 2;
        while (button >= 0 && get_mouse_button_name(button) != name.c_str())
            --button;
        words >> change;
        is_done = button >= 0;
        if (is_done && change != "up")
            screen.set_button(button, true);
        if (is_done && change != "down")
            screen.set_button(button, false);
    }
    else if (float value; action == "axis" && words >> number >> value)
        is_done = screen.move_pad_axis(number, value);
    else if (line == "pad unplug")
        screen.unplug_pad();
    else if (action == "pad" && words >> number)
    {
        words >> change;
        is_done = (change == "up" || screen.set_pad_button(number, true)) &&
                  (change == "down" || screen.set_pad_button(number, false));
    }
    else
        return false;
    if (!is_done)
        std::printf("failed: %s\n", line.c_str());
    return true;
}

std::vector<motion_watch> motion_watches;
bool shows_loose_objects = false;

void watch_motion(std::istream& words, c_application_state_game& application)
{
    double seconds = 0;
    std::string what;
    words >> seconds >> what;
    const uint32_t vehicle_id = static_cast<uint32_t>(std::atoi(what.c_str()));
    const auto get_position = [&application, what, vehicle_id]
    {
        const c_scene& scene = *application.scene;
        mm_mat4d transform;
        if (vehicle_id != 0 && scene.local_vehicles->get_vehicle_transform(vehicle_id, transform))
            return transform.columns[3].xyz;
        const c_pseudo_object* object = what.empty() ? scene.local_player : nullptr;
        for (const auto& player : application.session->network.players)
            object = player->name == what.c_str() ? player->character : object;
        return object && object->get_character() ? object->get_character()->get_position() : mm_vec3d();
    };
    motion_watches.emplace_back(what.empty() ? "the player" : what, seconds, get_position);
}

bool act(const std::string& line, c_application_state_game& application, player_screen& screen)
{
    const c_session& session = *application.session;
    mm_network_api& network = session.network;
    std::istringstream words(line);
    std::string action;
    words >> action;
    if (action == "type")
    {
        type(line.substr(5), application);
        return true;
    }
    if (action == "click")
    {
        const bool is_done = click_in_editor(line.substr(6), application, screen);
        std::printf("%s: %s\n", line.c_str(), is_done ? "done" : "not there");
        return true;
    }
    if (use_screen(line, screen))
        return true;
    const mm_ticket_lock world = application.lock_world();
    if (action == "say")
        application.client->chat_lines.push_back(line.substr(4));
    else if (action == "dress")
        dress(network);
    else if (action == "go")
    {
        mm_vec3d place;
        words >> place.x >> place.y >> place.z;
        if (c_scene_object_character* const character = application.scene->get_local_character())
            character->set_position(*application.scene->physics, place);
        send_record<c_client_to_server_request_set_authoritative_transform>(network.requests, place, place, 0u, 0u);
    }
    else if (action == "travel")
    {
        mm_vec3d place;
        words >> place.x >> place.y >> place.z;
        send_record<c_client_to_server_request_fast_travel>(network.requests, place, false);
    }
    else if (action == "face" && application.scene->get_local_character())
    {
        mm_vec3d point;
        words >> point.x >> point.y >> point.z;
        face(application, point);
    }
    else if (action == "prompt")
    {
        std::ranges::replace(last_prompt, '\n', ' ');
        std::printf("prompt %s\n", last_prompt.c_str());
    }
    else if (action == "state" && application.scene->get_local_character())
        print_person("you are", *application.scene->get_local_character(),
                     application.get_game_state() == e_game_state::simulation ? "" : ", on another screen");
    else if (action == "character" && application.scene->local_player)
    {
        mm_vec3d place;
        if (!(words >> place.x >> place.y >> place.z))
            place = application.scene->local_player->get_position();
        print_character_near(*application.scene, place);
    }
    else if (action == "time")
    {
        float fraction = 0;
        words >> fraction;
        send_record<c_client_to_server_request_set_time_of_day_percent>(network.requests, fraction);
    }
    else if (action == "find")
    {
        std::string name;
        words >> name;
        for (const auto& player : network.players)
        {
            if (!player->character || player->name != name.c_str())
                continue;
            const mm_vec3d& place = player->character->get_position();
            std::printf("%s is at %g %g %g\n", name.c_str(), place.x, place.y, place.z);
        }
    }
    else if (action == "sleep")
    {
        bool sleeping = false;
        words >> sleeping;
        send_record<c_client_to_server_request_set_sleep>(network.requests, sleeping);
    }
    else if (action == "where" && application.scene->local_player)
    {
        const mm_vec3d& place = application.scene->local_player->get_position();
        std::printf("at %g %g %g\n", place.x, place.y, place.z);
    }
    else if (action == "players")
    {
        std::set<std::string> players;
        for (const auto& player : network.players)
            players.insert(player->name.c_str());
        std::string names;
        for (const std::string& name : players)
            names += " " + name;
        const c_clock_time time = application.scene->clock->get_time();
        std::printf("time %s with%s\n", format_clock_time(time).c_str(), names.c_str());
    }
    else if (action == "clock")
    {
        const c_world_clock& clock = *application.scene->clock;
        const int64_t days = days_from_civil(clock.year, clock.month + 1, clock.day + 1);
        std::cout << "clock " << network.network_tick << " " << days * clock.day_length + clock.time << " "
                  << clock.total_ticks << std::endl;
    }
    else if (action == "drop" && application.scene->local_player)
        drop_item(words, *application.scene, network);
    else if (action == "take" && application.scene->local_player)
    {
        int32_t kind = 0;
        words >> kind;
        const c_item_data item = make_full_item(c_item_data::e_item(kind));
        take_item(item, *application.scene->local_player, network);
    }
    else if (action == "inventory" && application.scene->local_player)
    {
        std::string items;
        for (const c_item_data& item : application.scene->local_player->inventory.slots)
            items += item.item != c_item_data::inventory_none ? " " + std::to_string(item.item) : "";
        std::printf("carries%s\n", items.c_str());
    }
    else if (action == "motion")
        watch_motion(words, application);
    else if (action == "objects")
        shows_loose_objects = true;
    else if (action == "item")
        print_item(words, *application.scene);
    else
        act_on_vehicles(action, words, *application.scene, network);
    return action != "quit";
}

// Parses "PORT", which means this machine, or "HOST:PORT" with a name or an IPv4 address.
std::optional<mm_udp_address> resolve_address(const std::string& text)
{
    const size_t colon = text.rfind(':');
    const int port = std::atoi(text.c_str() + (colon == text.npos ? 0 : colon + 1));
    const std::string host = colon == text.npos ? "127.0.0.1" : text.substr(0, colon);
    const addrinfo hints = {.ai_family = AF_INET, .ai_socktype = SOCK_DGRAM};
    addrinfo* found = nullptr;
    if (port < 1 || port > 65535 || getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0)
        return {};
    const uint32_t ip = ntohl(reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr);
    freeaddrinfo(found);
    return mm_udp_address{ip, static_cast<uint16_t>(port)};
}

} // namespace

int main(int argc, char** argv)
{
    if (argc < 4)
    {
        std::printf("usage: headless_client [HOST:]PORT FOLDER NAME [PASSWORD]\n");
        return 2;
    }
    std::error_code error;
    if (!std::filesystem::is_directory("rom", error))
    {
        std::printf("The game data is missing: start headless_client in the folder that contains \"rom\"\n");
        return 2;
    }
    watch_stop_signals();
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
    server_directory_override() = argv[2] + std::string("/");
    mm_p2p_service& service = get_p2p_service();
    std::optional<mm_udp_address> address = resolve_address(argv[1]);
    if (!address)
    {
        std::printf("Unknown address: %s\n", argv[1]);
        return 2;
    }
    if (!service.start_client(argv[2] + std::string("/account.key"), argv[3]))
        return 3;
    std::cout << "account " << service.get_own_id() << std::endl;

    mm_srand(static_cast<uint32_t>(std::time(nullptr))); // before the player's first looks are chosen
    mm_platform platform;
    const auto network = std::make_shared<mm_network_api>();
    c_application_data application_data(network, network->connect_target_steam_id,
                                        std::make_shared<c_character_visual_data>());
    c_application_state_game application;
    application.on_logic_to_game_event = print;
    mm_vec2i size = player_screen::full_size;
    if (const char* const wanted = std::getenv("SCREEN_SIZE"))
        std::sscanf(wanted, "%dx%d", &size.x, &size.y);
    player_screen screen(platform, application, size);
    const auto join = [&]
    {
        for (std::unique_ptr<c_event_logic_to_game> event; application.logic_to_game_queue.pop(event);)
            event.reset();
        for (std::unique_ptr<c_event_game_to_logic> event; application.game_to_logic_queue.pop(event);)
            event.reset();
        application.enter(platform, application_data);
        network->password = argc > 4 ? argv[4] : "";
        network->session_active = true;
        network->client = network->create_client(make_server_id(*address));
    };
    join();

    console input;
    std::set<uint32_t> shown_vehicles;
    std::map<uint32_t, mm_vec3d> shown_objects;
    bool is_running = true, has_waited = false;
    const uint32_t first_start = get_time_milliseconds();
    while (is_running && !is_stop_requested() && !application_data.is_disconnected &&
           !application_data.is_exit_requested)
    {
        const uint32_t start = get_time_milliseconds();
        service.RunCallbacks();
        for (const std::string& line : input.take())
        {
            if (line.starts_with("join "))
            {
                address = resolve_address(line.substr(5));
                is_running = address.has_value();
                if (!is_running)
                    break;
                application.leave(platform, application_data);
                join();
            }
            else
                is_running = is_running && act(line, application, screen);
        }
        is_running = is_running && !input.is_closed;
        application.tick(platform, application_data);
        {
            const uint64_t frame_ns = get_time_nanoseconds();
            const mm_ticket_lock world = application.lock_world();
            if (!has_waited && start - first_start > 10000)
            {
                has_waited = true;
                if (network->connection_state == e_connection_state::idle)
                    std::printf("no answer from %s yet\n", argv[1]);
            }
            print_vehicles(*application.scene->local_vehicles, shown_vehicles);
            if (shows_loose_objects)
                print_loose_objects(*application.scene, network->network_tick, shown_objects);
            std::erase_if(motion_watches, [&](motion_watch& watch)
                          { return !watch.add_frame(application.simulation->step_timing, frame_ns); });
        }
        screen.update();
        const uint32_t used = get_time_milliseconds() - start;
        if (used < 16)
            std::this_thread::sleep_for(std::chrono::milliseconds(16 - used));
    }
    application.leave(platform, application_data);
    if (application_data.is_disconnected)
        std::printf("disconnected: %s\n", network->disconnect_text.c_str());
    network->finish_connections();
    std::fflush(stdout);
    std::_Exit(0); // the input thread may be blocked in a read
}
