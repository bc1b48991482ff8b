#include "editor/microcontroller/script_panel.h"
#include "foundation/clock.h"
#include "scene/events/logic_to_game_events.h"
#include "server/addons/script_session.h"
#include "server/drawing/screen_session.h"
#include "support/microcontroller_xml.h"
#include "tiles/map_data.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/monitor.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
struct monitors_slow : screen_session
{
    // Adds a monitor that faces the player, fed by a script and, if `has_camera` is set, a camera that looks along +x.
    void spawn_monitor(const std::string& script, bool has_camera = false)
    {
        const std::string program = microcontroller_xml(e_test_link::video, e_test_link::video,
                                                        "<c type='56'><object id='3' script='" + script +
                                                            "'><in1/><in2 component_id='1'/></object></c>",
                                                        3, /*result_node*/ 1);
        vehicle_design design;
        design.add("monitor_5x3", {0, 0, 0}, "", "<logic_slots><slot value='true'/></logic_slots>")
            .turn("1,0,0,0,0,-1,0,1,0")
            .add("microprocessor", {0, 0, 4}, "", program)
            .link({0, 0, 4}, {0, 0, 0}, e_logic_node_type::video);
        if (has_camera)
            design.add("camera", {2, 0, 8})
                .turn("0,-1,0,1,0,0,0,0,1")
                .link({2, 0, 8}, {0, 0, 5}, e_logic_node_type::video);
        spawn(design, {-0.5, -0.3, 1});
        session.run(10);
    }

    int count(const std::vector<mm_color8>& pixels, const std::function<bool(mm_color8 pixel)>& is_wanted)
    {
        return static_cast<int>(std::ranges::count_if(pixels, is_wanted));
    }
};

bool is_magenta(mm_color8 pixel)
{
    return pixel.r > 150 && pixel.b > 150 && pixel.g < 100;
}
} // namespace

TEST_F(monitors_slow, script_draws_on_a_monitor)
{
    EXPECT_EQ(count(take_picture(), is_magenta), 0);
    spawn_monitor("function onDraw() screen.setColor(255, 0, 255) screen.drawRectF(0, 1, 200, 200) "
                  "screen.setColor(90, 120, 60) screen.drawRectF(0, 50, 200, 200) "
                  "screen.setColor(255, 255, 255) screen.drawText(4, 4, &quot;HELLO&quot;) end");
    const std::vector<mm_color8> pixels = take_picture("monitor_script");
    EXPECT_GT(count(pixels, is_magenta), 500);
    const auto is_olive = [](mm_color8 pixel)
    { return std::abs(pixel.r - 90) < 15 && std::abs(pixel.g - 120) < 15 && std::abs(pixel.b - 60) < 15; };
    EXPECT_GT(count(pixels, is_olive), 500) << "the display shows other colors than the script drew";
}

TEST_F(monitors_slow, camera_image_covers_the_dark_screen)
{
    const auto count_dark = [&](const std::vector<mm_color8>& pixels) {
        return count(pixels, [](mm_color8 pixel) { return std::max({pixel.r, pixel.g, pixel.b}) < 60; });
    };
    const int dark_before = count_dark(take_picture());
    spawn_monitor("", /*has_camera*/ true);
    EXPECT_LT(count_dark(take_picture("monitor_camera")), dark_before + 500);
}

TEST_F(monitors_slow, loaded_monitors_follow_the_quality_setting)
{
    spawn_monitor("function onDraw() screen.setColor(255, 0, 255) screen.drawRectF(0, 1, 200, 200) end");
    c_scene_vehicle_component_monitor* monitor = nullptr;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : seen.local_vehicles->entries)
    {
        if (!entry->is_ready())
            continue;
        entry->vehicle->for_each_dynamic_component(
            [&](auto& component)
            {
                if (component.as_monitor())
                    monitor = component.as_monitor();
            });
    }
    ASSERT_TRUE(monitor);
    const int32_t width = monitor->video_size.x;
    c_persistent_data_graphics::data graphics;
    graphics.monitor_quality = e_graphics_quality::high;
    client.application.session->logic.apply_graphics_settings(graphics);
    EXPECT_EQ(monitor->video_size.x, 2 * width);
    take_picture(); // Creates the new targets.
    session.run(1);
    EXPECT_GT(count(take_picture(), is_magenta), 500);
}

// A script draws maps at impossible scales, another player holds items that don't exist, and an addon marks zones of
// impossible sizes.
TEST_F(monitors_slow, frames_tolerate_the_values_of_scripts_and_other_players)
{
    spawn_monitor("function onDraw() screen.drawMap(0, 0, 0) screen.drawMap(0, 0, -1) screen.drawMap(0, 0, 1e30) "
                  "screen.drawMap(0/0, 0, 0/0) end");
    bare_client& other = session.join(9);
    send_record<c_client_to_server_request_teleport>(other.requests(), origin + mm_vec3d{1, 1, 3});
    const auto find_other = [&]() -> c_pseudo_object*
    {
        for (const std::unique_ptr<c_pseudo_object>& object : seen.dynamics->objects)
        {
            if (object->get_character() && object.get() != seen.local_player)
                return object.get();
        }
        return nullptr;
    };
    ASSERT_TRUE(session.run_until([&] { return find_other() != nullptr; }, 600));
    for (const auto& [item, uses] : {std::pair(28, static_cast<int32_t>(4000000000)), {200, 1}, {-1, INT32_MIN}})
    {
        c_character_inventory& inventory = find_other()->inventory;
        inventory.is_hand_empty = false;
        for (uint32_t slot = 1; slot < c_character_inventory::slot_count; ++slot)
            inventory.slots[slot] = {.item = static_cast<c_item_data::e_item>(item), .uses = uses, .is_active = true};
        take_picture();
        session.run(1);
    }

    test_addon addon(*world.scripts);
    connect_addon(session, addon);
    for (const std::string radius : {"-100", "1e9", "0/0", "2000"})
        evaluate_on_server(session, addon,
                           "server.addMapObject(-1, 1, 0, 0, 30000, 30000, 0, 0, 0, 0, 'zone', " + radius + ", '')");
    post_event(client.application.logic_to_game_queue, c_event_logic_to_game_toggle_map{});
    ASSERT_TRUE(session.run_until([&] { return seen.map_data->map_objects.size() == 4; }, 60));
    session.run(10);
    take_picture("map_zones");
}

// A callback that doesn't end is stopped after 100 ms and doesn't run again.
TEST_F(monitors_slow, endless_drawing_callbacks_hold_a_frame_up_only_briefly)
{
    const auto get_longest_frame = [&]
    {
        constexpr int frame_count = 60;
        double longest = 0; // ms
        for (int i = 0; i < frame_count; ++i)
        {
            session.run(1);
            const uint64_t start = get_thread_time_nanoseconds();
            take_picture();
            longest = std::max(longest, static_cast<double>(get_thread_time_nanoseconds() - start) / 1e6);
        }
        return longest;
    };
    spawn_monitor("function onDraw() screen.setColor(255, 0, 255) screen.drawRectF(0, 1, 200, 200) end");
    take_picture();
    const double longest_before = get_longest_frame();
    for (int i = 0; i < 6; ++i)
        spawn_monitor("function onDraw() while true do end end");
    constexpr double max_growth = 400; // ms; a call may take 1,000 ms where it holds nobody up
    EXPECT_LT(get_longest_frame(), longest_before + max_growth);
    EXPECT_GT(count(take_picture("monitors_endless"), is_magenta), 500);
}

// Builders find the script in the script editor. Its range is reduced to 80 m here.
TEST_F(monitors_slow, radar_script_of_the_help_shows_a_vehicle_ahead_on_the_right)
{
    std::string script = microprocessor_script_settings.help;
    script = script.substr(script.find("dots = {}"));
    script.resize(script.find("\n\n"));
    for (size_t at; (at = script.find("8000")) != script.npos;)
        script.replace(at, 4, "80");
    for (size_t at; (at = script.find('>')) != script.npos;)
        script.replace(at, 1, "&gt;");
    for (size_t at; (at = script.find('\n')) != script.npos;)
        script.replace(at, 1, "&#10;");
    const std::string program = microcontroller_xml(
        e_test_link::composite, e_test_link::video,
        "<c type='56'><object id='3' script='" + script + "'><in1 component_id='1'/></object></c>", 3,
        /*result_node*/ 1);
    for (c_scene* const scene : {&world, &seen})
        scene->physics->create_box(origin + mm_vec3d{20, 1.5, 30}, {1.5, 1.5, 1.5}, 1000, 0, 0, false, false);
    spawn(vehicle_design()
              .add("monitor_5x3", {0, 0, 0}, "", "<logic_slots><slot value='true'/></logic_slots>")
              .turn("1,0,0,0,0,-1,0,1,0")
              .add("microprocessor", {0, 0, 4}, "", program)
              .link({0, 0, 4}, {0, 0, 0}, e_logic_node_type::video)
              .add("radar", {0, 6, 4})
              .add("battery_large", {4, 0, 8})
              .link({4, 0, 8}, {0, 6, 4}, e_logic_node_type::electric)
              .link({0, 6, 4}, {0, 0, 5}, e_logic_node_type::composite),
          {-0.5, -0.3, 1});
    session.run(600);
    const std::vector<mm_color8> pixels = take_picture("monitor_radar");
    EXPECT_GT(count(pixels, [](mm_color8 pixel) { return pixel.g > 150 && pixel.r < 100 && pixel.b < 100; }), 2);
}
