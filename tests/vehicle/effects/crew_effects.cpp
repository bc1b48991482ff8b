// Seats, controls, displays, lights and sensors.
#include "effects.h"

#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "scene/ladder_list.h"
#include "support/microcontroller_xml.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/crew/camera.h"
#include "vehicle/components/crew/heater.h"
#include "vehicle/components/crew/indicator.h"
#include "vehicle/components/crew/instrument_panel.h"
#include "vehicle/components/crew/inventory.h"
#include "vehicle/components/crew/ladder.h"
#include "vehicle/components/crew/light.h"
#include "vehicle/components/crew/monitor.h"
#include "vehicle/components/crew/radar.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/components/machinery/sign.h"
#include "vehicle/components/propulsion/couplings/handle.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
using namespace effects;
using enum e_logic_node_type;

c_scene_vehicle& spawn_part(propulsion_rig& rig, const std::string& part, const std::string& settings = "")
{
    return spawn_fixed(rig, vehicle_design().add(part, {}, settings));
}

// ---- Controls ----

double get_seat_axis(propulsion_rig& rig, const std::string& part)
{
    c_scene_object_character player{rig.scene.dynamics->spawn_character({}, {}, 0, 0, {}), {}, e_char_type::player};
    auto& seat = get_component<c_scene_vehicle_component_seat>(spawn_part(rig, part), {});
    seat.character = &player;
    player.input.buttons = uint64_t{1} << character_button_right;
    rig.tick(300);
    const double value = seat.axis_outputs[0].value;
    seat.character = nullptr;
    return value;
}

double get_pressed_value(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_part(rig, part);
    auto& button = get_component<c_scene_vehicle_component_button>(vehicle, {});
    if (part.find("keypad") != part.npos)
        button.set_value(0, 42);
    else
        button.use(true, part == "button_lever" ? mm_vec3{0, 0.35f, 0} : mm_vec3{-0.1f, 0, 0}, false);
    rig.tick(2);
    return button.value_outputs[0].node ? button.value_outputs[0].value
                                        : std::max(button.state_outputs[0].value, button.state_outputs[1].value);
}

// Returns the ticks that a signal needs through a program with one gate.
double get_program_delay(propulsion_rig& rig, const std::string& part)
{
    const std::string gate = program_component(e_microprocessor_component_type::c_microprocessor_component_not, 3, 1);
    const c_scene_vehicle& vehicle =
        spawn_fixed(rig, vehicle_design().add(part, {}, "",
                                              microcontroller_xml(e_test_link::on_off, e_test_link::on_off, gate, 3)));
    rig.tick(10);
    const bool before = rig.get_output<bool>(vehicle, {});
    rig.set_input(vehicle, {0, 0, 1}, true);
    int ticks = 0;
    for (; rig.get_output<bool>(vehicle, {}) == before && ticks < 60; ++ticks)
        rig.tick();
    return ticks;
}

// ---- Lights and displays ----

// Returns the distance in meters that it lights, or 0 if it is dark.
double get_light_range(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_part(rig, part);
    auto& light = get_component<c_light_source_component>(vehicle, {});
    light.switch_input.value = true;
    rig.tick(5);
    return light.get_intensity(false) * light.definition->settings->light_range;
}

double get_shown_value(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_part(rig, part);
    auto& indicator = get_component<c_scene_vehicle_component_indicator>(vehicle, {});
    if (part == "buzzer")
        indicator.switch_input.value = true;
    else
        indicator.value_inputs[0].value = 0.5f;
    rig.tick(5);
    return indicator.value;
}

double get_panel_instruments(propulsion_rig& rig, const std::string& part)
{
    return std::size(get_component<c_scene_vehicle_component_composite>(spawn_part(rig, part), {}).displays);
}

double get_screen_width(propulsion_rig& rig, const std::string& part)
{
    auto& monitor = get_component<c_scene_vehicle_component_monitor>(spawn_part(rig, part), {});
    c_resource_manager_deferred resources;
    monitor.set_quality(resources, 3);
    const double width = monitor.video_size.x;
    monitor.release_resources(resources);
    return width;
}

// Returns how many times closer the longest zoom brings things.
double get_camera_zoom(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_part(rig, part);
    const auto& camera = get_component<c_scene_vehicle_component_camera>(vehicle, {});
    const double wide = camera.get_field_of_view();
    rig.set_input(vehicle, {}, 1.0f);
    return std::tan(wide / 2) / std::tan(camera.get_field_of_view() / 2);
}

// ---- For the crew ----

double get_heated_radius(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_part(rig, part);
    rig.set_input(vehicle, {}, true);
    rig.tick(200);
    const auto& sources = rig.scene.env_data->heat_sources;
    return sources.empty() ? 0
                           : find_most({1, 3, 5, 7, 9.9, 12, 15, 20},
                                       [&](double distance) {
                                           return sources[0]->contains(in_the_air + mm_vec3d{distance, 0, 0});
                                       });
}

double get_ladder_reach(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_fixed(rig, vehicle_design().fill({}, {0, 0, 7}, part));
    return get_component<c_scene_vehicle_component_ladder>(vehicle, {}).segment->reach;
}

double get_healing(propulsion_rig& rig, const std::string& part)
{
    return get_component(spawn_part(rig, part), {}).definition->settings->seat_health_per_sec;
}

double get_item_count(propulsion_rig& rig, const std::string& part)
{
    const auto& locker = get_component<c_scene_vehicle_component_inventory>(spawn_part(rig, part), {});
    return locker.item_data.item == locker.definition->settings->inventory_default_item;
}

double get_pixel_count(propulsion_rig& rig, const std::string& part)
{
    return std::size(get_component<c_scene_vehicle_component_sign>(spawn_part(rig, part), {}).pixel_colors);
}

double get_is_kept_active(propulsion_rig& rig, const std::string& part)
{
    return spawn_part(rig, part).has_no_sleep_component;
}

double get_holds_characters(propulsion_rig& rig, const std::string& part)
{
    return get_component<c_scene_vehicle_component_handle>(spawn_part(rig, part), {}).accepts_use_at({});
}

// Returns the longest rope, hose or cable in meters.
double get_rope_length(propulsion_rig& rig, const std::string& part)
{
    return get_component<c_scene_vehicle_component_rope_hook>(spawn_part(rig, part), {}).get_cable_length();
}

// ---- Sensors ----

// Returns the distance in meters up to which it finds a ship of 3 t.
double get_detection_range(propulsion_rig& rig, const std::string& part)
{
    const mm_vec3d place = {0, part == "sensor_sonar" ? -10.0 : 10.0, 0};
    const c_scene_vehicle& mast = spawn_fixed(rig, vehicle_design().add(part, {}), place);
    auto* const sweep = dynamic_cast<c_contact_sensor_component*>(&get_component(mast, {}));
    return find_most(
        {100, 200, 500, 700, 1000, 1500, 2000, 3000, 4000, 5000, 6000, 7900, 10000},
        [&](double distance)
        {
            auto* const ship =
                rig.physics.create_box(place + mm_vec3d{0, 0, distance}, {3, 3, 3}, 3000, 1, -1, false, true);
            rig.physics.set_gravity(0, ship);
            const bool is_found = rig.run_until(
                [&] { return sweep ? sweep->output.value.mask != 0 : rig.get_output<bool>(mast, {}); }, 400);
            rig.physics.destroy_box(ship);
            rig.tick(5);
            return is_found;
        });
}

// Returns the distance in meters from which it hears the ping of another.
double get_hearing_range(propulsion_rig& rig, const std::string& part)
{
    constexpr mm_vec3d place = {0, -10, 0};
    const auto& listener =
        get_component<c_scene_vehicle_component_sonar>(spawn_fixed(rig, vehicle_design().add(part, {}), place), {});
    return find_most(
        {100, 200, 500, 1000, 1500, 2000, 2900, 3500, 5000},
        [&](double distance)
        {
            c_scene_vehicle& other = spawn_fixed(rig, vehicle_design().add(part, {}), place + mm_vec3d{0, 0, distance});
            rig.set_input(other, {}, true);
            rig.tick(3);
            const bool is_heard = listener.output.value.mask != 0;
            rig.remove(other);
            rig.tick(2);
            return is_heard;
        });
}

// Returns the greatest distance in meters that it measures.
double get_measured_distance(propulsion_rig& rig, const std::string& part)
{
    const c_scene_vehicle& vehicle = spawn_part(rig, part);
    if (part == "sensor_laser")
        rig.set_input(vehicle, {}, true);
    return find_most({10, 100, 300, 490, 600, 1000, 2000, 3900, 4500, 6000},
                     [&](double distance)
                     {
                         auto* const ceiling = rig.physics.create_box(in_the_air + mm_vec3d{0, distance + 10, 0},
                                                                      {10, 10, 10}, 0, 0, 0, false, false);
                         rig.tick(3);
                         const double measured = rig.get_output<float>(vehicle, {});
                         rig.physics.destroy_box(ceiling);
                         return std::abs(measured - distance) < 0.3;
                     });
}

constexpr component_effect crew_rows[] = {
    {"seat", "axis while its key is held", "", 0.99, 1, get_seat_axis},
    {"seat_helm", "axis while its key is held", "", 0.99, 1, get_seat_axis},
    {"seat_saddle", "axis while its key is held", "", 0.99, 1, get_seat_axis},
    {"seat_medical_bed", "health per second", "%", 0.5, 5, get_healing},
    {"button_push", "signal while it is held", "", 1, 1, get_pressed_value},
    {"button_toggle", "signal after a press", "", 1, 1, get_pressed_value},
    {"button_rocker", "signal while it is held", "", 1, 1, get_pressed_value},
    {"button_lever", "number at the top", "", 0.95, 1, get_pressed_value},
    {"button_keypad_small", "number after typing 42", "", 42, 42, get_pressed_value},
    {"button_keypad_large", "number after typing 42", "", 42, 42, get_pressed_value},
    {"microprocessor", "delay of a gate in its program", "ticks", 1, 3, get_program_delay},

    {"light_small", "range", "m", 5, 15, get_light_range},
    {"light_spot", "range", "m", 50, 200, get_light_range},
    {"light_search", "range", "m", 50, 400, get_light_range},
    {"indicator_lamp", "range", "m", 1, 3, get_light_range},
    {"indicator_warning", "range", "m", 1, 6, get_light_range},
    {"dial", "number that it shows for 0.5", "", 0.5, 0.5, get_shown_value},
    {"dial_double", "number that it shows for 0.5", "", 0.5, 0.5, get_shown_value},
    {"buzzer", "signal while it sounds", "", 1, 1, get_shown_value},
    {"instrument_panel", "instruments", "", 4, 4, get_panel_instruments},
    {"monitor_1x1", "width of its image", "pixels", 64, 512, get_screen_width},
    {"monitor_5x3", "width of its image", "pixels", 400, 2048, get_screen_width},
    {"camera", "zoom", "times", 5, 20, get_camera_zoom},

    {"heater", "range", "m", 9, 11, get_heated_radius},
    {"ladder", "reach of eight pieces", "m", 2, 5, get_ladder_reach},
    {"inventory_equipment_rope", "items in it", "", 1, 1, get_item_count},
    {"sign", "pixels", "", 81, 81, get_pixel_count},
    {"no_sleep", "vehicles that it keeps active", "", 1, 1, get_is_kept_active},
    {"handle", "takes hands", "", 1, 1, get_holds_characters},
    {"rope_hook_winch", "rope", "m", 45, 55, get_rope_length},
    {"rope_hook_winch_large", "rope", "m", 180, 220, get_rope_length},

    {"radar", "range for a ship", "m", 4000, 15000, get_detection_range},
    {"sonar", "range for a ping", "m", 1000, 5000, get_hearing_range},
    {"sensor_radar", "range for a ship", "m", 1000, 10000, get_detection_range},
    {"sensor_radar_wide", "range for a ship", "m", 500, 10000, get_detection_range},
    {"sensor_sonar", "range for a submarine", "m", 500, 10000, get_detection_range},
    {"sensor_distance", "range", "m", 450, 500, get_measured_distance},
    {"sensor_laser", "range", "m", 3500, 4000, get_measured_distance},
};
} // namespace

std::span<const component_effect> get_crew_effects()
{
    return crew_rows;
}
