// Dropped items, with real processes.
#include "foundation/io/archive.h"
#include "server/answers.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

constexpr int compass = c_item_data::inventory_equipment_compass;
constexpr int coal = c_item_data::inventory_equipment_coal;

template <class function> bool sees(running_program& player, int item, function is_wanted)
{
    const std::string name = "item " + std::to_string(item);
    return answers(player, name, name + " is at ",
                   [&](std::istringstream words)
                   {
                       mm_vec3d place;
                       words >> place.x >> place.y >> place.z;
                       return is_wanted(place);
                   });
}

mm_vec3d find_saved(const running_server& server, int item)
{
    mm_archive archive(e_archive_format::xml, false);
    EXPECT_TRUE(archive.load_text(mm_string(server.read("saves/autosave_server/scene.xml"))) &&
                archive.begin_object("scene"));
    c_pseudo_object_table saved;
    archive.serialize("dynamics", saved);
    for (const std::unique_ptr<c_pseudo_object>& object : saved.objects)
    {
        if (object->item.item == item)
            return object->get_position();
    }
    ADD_FAILURE() << "item " << item << " isn't in the save";
    return {};
}

} // namespace

TEST(dropped_items, float_or_sink_on_all_clients_and_survive_a_restart)
{
    running_server server(R"(settings_menu_lock="false")"); // lets players create coal
    const player_account ada("Ada"), bob("Bob");
    const auto dropper = ada.enter(server, 1);
    const auto watcher = bob.enter(server, 2);
    ASSERT_TRUE(answers(*dropper, "where", "\nat ", [](const std::istringstream&) { return true; }));
    // In the deep water south of the start island.
    const auto drop_at = [&](int item, int x) // nobody throws from afar
    {
        const std::string place = " " + std::to_string(x) + " 3 -600";
        dropper->say("go" + place);
        const auto is_there = [&](std::istringstream words)
        {
            double own_x = 0;
            words >> own_x;
            return std::abs(own_x - x) < 5;
        };
        ASSERT_TRUE(answers(*dropper, "where", "\nat ", is_there));
        dropper->say("drop " + std::to_string(item) + place);
    };
    drop_at(compass, 100);
    drop_at(coal, -100);

    constexpr double drift = 30, waves = 3; // meters
    const auto is_afloat = [&](const mm_vec3d& place)
    { return std::abs(place.x - 100) < drift && std::abs(place.y) < waves; };
    const auto is_sunk = [&](const mm_vec3d& place) { return std::abs(place.x + 100) < drift && place.y < -waves - 1; };
    ASSERT_TRUE(sees(*watcher, coal, is_sunk));
    ASSERT_TRUE(sees(*watcher, compass, is_afloat));
    ASSERT_EQ(server.stop(), 0);
    const mm_vec3d floating = find_saved(server, compass), sinking = find_saved(server, coal);
    EXPECT_TRUE(is_afloat(floating)) << "on the server, too";
    EXPECT_LT(sinking.y, -waves);

    server.start(); // without players nothing moves
    ASSERT_EQ(server.stop(), 0);
    EXPECT_EQ(find_saved(server, compass), floating);
    EXPECT_EQ(find_saved(server, coal), sinking);

    server.start();
    const auto returned = bob.enter(server, 1);
    EXPECT_TRUE(sees(*returned, compass, is_afloat));
    EXPECT_TRUE(sees(*returned, coal, [&](const mm_vec3d& place) { return is_sunk(place) && place.y <= sinking.y; }));
}
