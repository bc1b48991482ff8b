#include "environment/hazards/scene_emitter_registry.h"
#include "platform/text/localization.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "support/vehicle_rig.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/camera.h"
#include "vehicle/components/crew/heater.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/components/crew/instrument_panel.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/monitor.h"
#include "vehicle/components/crew/radar.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

namespace
{
struct crew_components : testing::Test
{
    using button = c_scene_vehicle_component_button;

    crew_components() { get_game_mode_settings().infinite_batteries = true; }

    template <class type>
    type& place(const std::string& definition, const std::string& attributes = "", const std::string& children = "",
                const mm_vec3d& position = {0, 10, 0})
    {
        return get_component<type>(
            rig.spawn(vehicle_design().add(definition, {}, attributes, children).make_static(), position), {});
    }
    template <class type> type& reload(type& component)
    {
        return get_component<type>(rig.reload(*component.body->vehicle), {});
    }

    vehicle_rig rig;
};
} // namespace

TEST_F(crew_components, toggle_flips_once_per_press_and_a_held_push_button_is_released_by_a_reload)
{
    button& toggle = place<button>("button_toggle", "default_on='true'");
    button& push = place<button>("button_push");
    EXPECT_TRUE(toggle.state_outputs[0].value);
    for (const bool expected : {false, true})
    {
        for (int i = 0; i < 6; ++i)
            toggle.use(true, {}, false);
        toggle.use(false, {}, false);
        push.use(expected, {}, false);
        rig.tick();
        EXPECT_EQ(toggle.state_outputs[0].value, expected);
        EXPECT_EQ(push.state_outputs[0].value, expected);
    }
    EXPECT_TRUE(reload(toggle).button_is_on);
    EXPECT_FALSE(reload(push).button_is_on);
}

TEST_F(crew_components, rocker_lever_and_keypad_follow_their_use)
{
    button& rocker = place<button>("button_rocker");
    button& lever = place<button>("button_lever");
    button& keypad = place<button>("button_keypad_large");
    constexpr float middle = 0.125f;
    for (const uint32_t half : {0, 1}) // up, down
    {
        const mm_string text = rocker.get_tooltip_text({half == 0 ? middle + 0.05f : middle - 0.05f, 0, 0}, 1);
        EXPECT_TRUE(text.view().ends_with(get_localised_label("button_rocker", half).view())) << text.c_str();
    }
    rocker.use(true, {0.1f, 0, 0}, false);
    rocker.set_value(0, 5);
    lever.use(true, {0, 0.15625f, 0}, false);
    lever.end_use();
    keypad.set_value(1, 42);
    keypad.set_value(2, 7);
    keypad.set_value(0, INFINITY);
    rig.tick();
    EXPECT_TRUE(!rocker.state_outputs[0].value && rocker.state_outputs[1].value);
    EXPECT_EQ(rocker.values[0], 0);
    EXPECT_EQ(lever.value_outputs[0].value, 0.75f);
    EXPECT_EQ(keypad.value_outputs[0].value, 0);
    EXPECT_EQ(reload(keypad).value_outputs[1].value, 42);
}

TEST_F(crew_components, every_item_has_a_stocked_locker_that_stays_empty_once_emptied)
{
    for (int32_t item = 1; item < c_item_data::item_count; ++item)
    {
        const c_vehicle_component_definition* const definition = rig.scene.tech_tree->item_definitions[item];
        ASSERT_TRUE(definition) << g_inventory_item_table[item].key;
        EXPECT_EQ(definition->settings->inventory_default_item, item);
        EXPECT_EQ(e_item_category(definition->settings->inventory_class), g_inventory_item_table[item].category);
        const c_component_mesh* const mesh = definition->family_meshes->item_meshes[item];
        EXPECT_TRUE(!mesh || mesh->loaded) << definition->name;
    }
    auto& locker = place<c_scene_vehicle_component_inventory>("inventory_equipment_radio");
    EXPECT_EQ(locker.item_data, make_full_item(c_item_data::inventory_equipment_radio));
    locker.item_data = {};
    EXPECT_EQ(reload(locker).item_data, c_item_data());
}

TEST_F(crew_components, light_needs_its_switch_and_power_and_dims_when_damaged)
{
    auto& light = place<c_scene_vehicle_component_light_dynamic>("light_search");
    const auto shine = [&] { return rig.tick(), light.get_intensity(false); };
    EXPECT_EQ(shine(), 0);
    light.switch_input.value = true;
    EXPECT_EQ(shine(), 1);
    light.set_damage(1);
    EXPECT_EQ(shine(), 0.5f);
    get_game_mode_settings().infinite_batteries = false;
    EXPECT_EQ(shine(), 0);

    light.rotation_input.value = -5;
    light.update_transforms({});
    EXPECT_NEAR(light.get_axis().y, std::sqrt(0.5), 1e-3);
    EXPECT_NEAR(light.get_axis().z, std::sqrt(0.5), 1e-3);
}

TEST_F(crew_components, buzzer_previews_the_sound_that_was_chosen)
{
    fill_localization_table(rig.files);
    auto& buzzer = place<c_scene_vehicle_component_indicator>("buzzer", "sound_type='../horn'");
    c_property_rows rows;
    buzzer.build_property_panel(rows);
    const c_property_row &choice = *rows.find("Sound"), &preview = *rows.find("Preview");
    preview.on_change();
    EXPECT_EQ(buzzer.sound.start_sound.sample->file, "") << "an unknown name is no path";
    choice.set_choice(4);
    choice.on_change();
    preview.on_change();
    EXPECT_EQ(buzzer.sound.start_sound.sample->file, "audio/buzzers/siren1.ogg");
}

TEST_F(crew_components, heater_warms_up_and_withdraws_its_source_when_cold)
{
    auto& heater = place<c_scene_vehicle_component_heater>("heater");
    const auto& sources = rig.scene.env_data->heat_sources;
    heater.switch_input.value = true;
    rig.tick(50);
    ASSERT_EQ(sources.size(), 1u);
    EXPECT_NEAR(sources[0]->level, 0.5, 1e-4);
    EXPECT_TRUE(sources[0]->contains({9, 10, 0}) && !sources[0]->contains({11, 10, 0}));
    heater.switch_input.value = false;
    rig.tick(52);
    EXPECT_TRUE(sources.empty());
}

TEST_F(crew_components, looking_at_a_dial_shows_its_numbers)
{
    for (const auto& [name, numbers] : {std::pair("dial", "\n12.50"), std::pair("dial_double", "\n12.50\n-3.00")})
    {
        auto& dial = place<c_scene_vehicle_component_indicator>(name);
        dial.value_inputs[0].value = 12.5f;
        dial.value_inputs[1].value = -3;
        rig.tick();
        EXPECT_EQ(dial.get_tooltip_text({}, 1), dial.get_name() + numbers);
    }
}

TEST_F(crew_components, instrument_panel_shows_values_and_takes_two_presses)
{
    auto& panel = place<c_scene_vehicle_component_composite>(
        "instrument_panel", "",
        "<display_0 type='4' channel='2' name='Horn'/><display_1 type='7' channel='200' mode='1'/>"
        "<display_2 type='5' channel='1'/><display_3 type='9'/>");
    constexpr mm_vec3 horn = {0.06f, 0.1f, 0.06f}, flip = {0.06f, 0.1f, -0.06f};
    panel.input.value = {1, {0.5f, 7}};
    panel.use(true, horn, false);
    panel.use(true, flip, false);
    rig.tick();
    EXPECT_EQ(panel.output.value.mask, 0x80000005u);
    EXPECT_EQ(panel.displays[2].val_bits, 0b111u);
    EXPECT_EQ(panel.displays[3].val_bits, 0b1111u);
    EXPECT_EQ(panel.get_tooltip_text(horn, 1), "Horn");
    EXPECT_EQ(panel.get_tooltip_text(-horn, 1), panel.get_name() + "\n0.50");
    EXPECT_FALSE(panel.begin_use(-horn));
    EXPECT_EQ(panel.find_instrument_color({-0.06f, 0.1f, -0.06f}, 3), &panel.displays[3].segment_colors[4]);
    for (const c_component_mesh* mesh : panel.definition->family_meshes->instrument_display_meshes)
        EXPECT_TRUE(mesh->loaded);
    c_mesh_render_list parts;
    panel.render(parts, {}, {}, {});
    constexpr uint32_t additive_layer = 2;
    EXPECT_EQ(std::ranges::count(parts, additive_layer, &c_mesh_render_instance::layer), 1 + 3 + 4)
        << "the pressed button and the lit segments shine in the dark";

    auto& reloaded = reload(panel);
    rig.tick();
    EXPECT_EQ(reloaded.output.value.mask, 0x80000001u) << "the toggle stays on, and the push button is released";
}

TEST_F(crew_components, monitor_shows_a_camera_and_keeps_two_touches_apart)
{
    using monitor_type = c_scene_vehicle_component_monitor;
    EXPECT_EQ(place<monitor_type>("monitor_1x1").error_text, "No signal");
    c_scene_vehicle& vehicle = rig.spawn(vehicle_design()
                                             .add("monitor_3x2", {})
                                             .add("camera", {-1, 0, 0})
                                             .link({-1, 0, 0}, {}, e_logic_node_type::video)
                                             .make_static());
    monitor_type& monitor = get_component<monitor_type>(vehicle, {});
    constexpr mm_vec3 center = {0.25f, 0.11f, 0.125f}, top_left = {-0.1f, 0.11f, 0.35f};
    EXPECT_FALSE(monitor.begin_use({0.25f, -0.125f, 0.125f})) << "the back";
    ASSERT_TRUE(monitor.begin_use(center));
    monitor.switch_input.value = true;
    monitor.use(true, top_left, false);
    monitor.use(true, center, false);
    monitor.use(false, top_left, false);
    rig.tick(2);
    EXPECT_EQ(monitor.touch_output.value, (c_vehicle_logic_data_composite{2, {0, 0, 0.5f, 0.5f}}));

    c_draw_item_collector collector;
    monitor.render(collector.items, {}, {}, {.collector = &collector});
    ASSERT_EQ(collector.screens.size(), 1u);
    EXPECT_TRUE(collector.screens[0].is_on);
    EXPECT_EQ(c_scene_vehicle_component_camera::unpack_source_voxel(collector.screens[0].video->picture_source_object),
              (mm_vec3i{-1, 0, 0}));

    c_resource_manager_deferred resources;
    monitor.set_quality(resources, 3);
    EXPECT_EQ(monitor.video_size, (mm_vec2i{384, 256}));
    EXPECT_EQ(monitor.overlay_size, (mm_vec2i{96, 64}));
    monitor.release_resources(resources);
}

TEST_F(crew_components, radar_sees_a_target_only_while_sweeping_past_it)
{
    const auto& radar = place<c_scene_vehicle_component_radar>("radar");
    rig.physics.set_gravity(0, rig.physics.create_box({1000, 10, 0}, {1, 1, 1}, 500, 1, -1, false, true));
    ASSERT_TRUE(rig.run_until([&] { return radar.output.value.mask != 0; }, 200));
    EXPECT_NEAR(radar.sweep_angle, 0.24, 0.006);
    const float expected[] = {1000, 0.25f, 0, 0.4f};
    for (int i = 0; i < 4; ++i)
        EXPECT_NEAR(radar.output.value.channels[i], expected[i], 1e-3) << i;
    rig.tick(6);
    EXPECT_EQ(radar.output.value.mask, 0u);
}

TEST_F(crew_components, radar_sees_neither_submarines_nor_what_is_behind_a_mountain)
{
    const auto& radar = place<c_scene_vehicle_component_radar>(
        "radar", R"(m_sweep_mode="0" fov_x="0.25" fov_y="0.25")"); // 51 m of range
    const auto add_target = [&](const mm_vec3d& position) {
        rig.physics.set_gravity(0, rig.physics.create_box(position, {1, 1, 1}, 5000, 1, -1, false, true));
    };
    rig.physics.create_box({0, 10, 30}, {5, 20, 1}, 0, 0, 0, false, false); // the mountain
    rig.tick(3);
    add_target({0, -3, 20});
    add_target({0, 10, 40});
    rig.tick(3);
    EXPECT_EQ(radar.output.value.mask, 0u);
    add_target({5, 10, 20});
    rig.tick(3);
    EXPECT_EQ(radar.output.value.mask, 1u);
    EXPECT_NEAR(radar.output.value.channels[0], std::hypot(5, 20), 1);
}

TEST_F(crew_components, sonar_does_not_hear_its_own_vehicle)
{
    using sonar = c_scene_vehicle_component_sonar;
    const auto add_boat = [&](double x) -> const c_scene_vehicle& {
        return rig.spawn(vehicle_design().add("sonar", {}).add("sonar", {4, 0, 0}).make_static(), {x, -5, 0});
    };
    const c_scene_vehicle &own = add_boat(0), &other = add_boat(100);
    get_component<sonar>(own, {4, 0, 0}).ping_input.value = true;
    rig.tick(2);
    EXPECT_EQ(get_component<sonar>(own, {}).output.value.mask, 0u);
    EXPECT_EQ(get_component<sonar>(other, {}).output.value.mask, 1u);
}

TEST_F(crew_components, sonar_hears_the_ping_of_another_only_under_water)
{
    using sonar = c_scene_vehicle_component_sonar;
    sonar& pinger = place<sonar>("sonar", "", "", {0, -5, 100});
    const sonar& submerged = place<sonar>("sonar", "", "", {0, -5, 0});
    const sonar& dry = place<sonar>("sonar");
    rig.spawn(vehicle_design().shell({-2, -2, -2}, {2, 2, 2}).make_static(), {20, -5, 0});
    const sonar& in_dry_hold = place<sonar>("sonar", "", "", {20, -5, 0});
    pinger.ping_input.value = true;
    rig.tick(2);
    EXPECT_EQ(submerged.output.value.mask, 1u);
    EXPECT_NEAR(submerged.output.value.channels[3], 0.3 * 235 / 100, 1e-4);
    EXPECT_EQ(dry.output.value.mask | in_dry_hold.output.value.mask | pinger.output.value.mask, 0u);
}
