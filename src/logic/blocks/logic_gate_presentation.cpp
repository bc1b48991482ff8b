// Property rows, tooltips and moving parts of the logic blocks.
#include "foundation/math/random.h"
#include "logic/blocks/logic_gate_updates.h"
#include "logic/microprocessor/expression.h"
#include "physics/joints/physics_constraint.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/camera.h"
#include "render/base/immediate_drawing.h"
#include "scene/track_graph.h"
#include "scene/world_clock.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_geometry.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"
#include "vehicle/framework/tooltip_rows.h"

// ---- Properties ----

static void add_logic_gate_rows(c_scene_vehicle_component_logic_gate& gate, c_property_rows& rows)
{
    const auto text = get_localized_text;
    const auto add_timer = [&](e_text label, float shortest, float longest, float* seconds)
    { rows.add_slider(text(label), "%1.1f sec", shortest, longest, 0.1f, seconds); };

    switch (gate.gate_type)
    {
        using enum e_logic_gate_type;
    case logic_gate_up_down_number:
        rows.add_slider(text(e_text::sensitivity), "%.f%%", 1, 100, 1, &gate.sensitivity, 0.01f);
        rows.add_text_float(text(e_text::min_value), &gate.min_lever_value);
        rows.add_text_float(text(e_text::max_value), &gate.max_lever_value);
        rows.add_text_float(text(e_text::start_value), &gate.starting_lever_value);
        break;
    case logic_gate_blinker:
        add_timer(e_text::blink_on_duration, 0.1f, 5, &gate.timer_scalar_2);
        add_timer(e_text::blink_off_duration, 0.1f, 5, &gate.timer_scalar_1);
        break;
    case logic_gate_delay:
        add_timer(e_text::delay_timer, 0.1f, 5, &gate.timer_scalar_1);
        break;
    case logic_gate_capacitor:
        add_timer(e_text::charge_time, 0, 10, &gate.timer_scalar_1);
        add_timer(e_text::discharge_time, 0, 10, &gate.timer_scalar_2);
        break;
    case logic_gate_threshold:
        rows.add_text_float(text(e_text::low_threshold), &gate.min_threshold);
        rows.add_text_float(text(e_text::high_threshold), &gate.max_threshold);
        break;
    case logic_gate_clamp:
        rows.add_text_float(text(e_text::min_value), &gate.min_threshold);
        rows.add_text_float(text(e_text::max_value), &gate.max_threshold);
        break;
    case logic_gate_constant_number:
        rows.add_text_float(text(e_text::output_value), &gate.property_output_float_val);
        break;
    case logic_gate_number_memory:
        rows.add_text_float(text(e_text::reset_value), &gate.property_output_float_val);
        break;
    case logic_gate_linear_speed_sensor:
        rows.add_selector(text(e_text::sensor_mode), &gate.lss_mode,
                          {{e_linear_speed_sensor_mode::absolute, text(e_text::absolute)},
                           {e_linear_speed_sensor_mode::directional, text(e_text::directional)},
                           {e_linear_speed_sensor_mode::horizontal, text(e_text::horizontal)},
                           {e_linear_speed_sensor_mode::vertical, text(e_text::vertical)}});
        break;
    case logic_gate_laser_distance_sensor:
    case logic_gate_laser_point_sensor:
        if (gate.gate_type == logic_gate_laser_point_sensor || gate.definition->flags & component_flag_emitting_laser)
            rows.add_checkbox(text(e_text::infrared), &gate.is_infrared);
        break;
    case logic_gate_pid_controller:
        rows.add_text_float(text(e_text::proportional_gain), &gate.pid_controller_kp);
        rows.add_text_float(text(e_text::integral_gain), &gate.pid_controller_ki);
        rows.add_text_float(text(e_text::derivative_gain), &gate.pid_controller_kd);
        rows.add_text_float(text(e_text::max_value), &gate.pid_controller_max_error);
        break;
    case logic_gate_trigonometry:
        rows.add_dropdown(text(e_text::function), &gate.func_type,
                          {{e_function_type::sine, text(e_text::sine)},
                           {e_function_type::cosine, text(e_text::cosine)},
                           {e_function_type::tangent, text(e_text::tangent)},
                           {e_function_type::inverse_sine, text(e_text::inverse_sine)},
                           {e_function_type::inverse_cosine, text(e_text::inverse_cosine)},
                           {e_function_type::inverse_tangent, text(e_text::inverse_tangent)}});
        break;
    case logic_gate_exponent:
        rows.add_text_float(text(e_text::exponent), &gate.exp);
        break;
    case logic_gate_expression_function:
        rows.add_number_function_help(gate.input_float_3.node   ? 3
                                      : gate.input_float_2.node ? 2
                                                                : 1,
                                      &gate.property_text);
        break;
    case logic_gate_player_sensor:
        rows.add_selector(text(e_text::type), &gate.sensor_mode,
                          {{e_player_sensor_mode::hemisphere, "Hemisphere"}, {e_player_sensor_mode::sphere, "Sphere"}});
        rows.add_slider("Radius (metres)", "%.2fm", 0.25f, 10, 0.25f, &gate.sensor_radius);
        rows.add_selector(text(e_text::mode), &gate.sensor_type,
                          {{e_player_sensor_type::all, "Detect All"},
                           {e_player_sensor_type::players, "Detect Players"},
                           {e_player_sensor_type::non_players, "Detect NPCs"}});
        break;
    case logic_gate_microphone:
        rows.add_checkbox(text(e_text::default_to_active), &gate.is_inverted);
        break;
    case logic_gate_impact_sensor:
        rows.add_slider_display_f32("Impact Threshold", "%.2fm/s", 1, 50, 1, &gate.impact_sensor_threshold);
        break;
    case logic_gate_pressure_sensor:
        rows.add_slider_display_f32("Resistance", "%.2f", 100, 5000, 100, &gate.pressure_sensor_resistance);
        break;
    default:
        break;
    }
}

bool c_scene_vehicle_component_logic_gate::can_rename() const
{
    // The rows are only counted, so nothing is changed through them.
    c_property_rows rows;
    add_logic_gate_rows(const_cast<c_scene_vehicle_component_logic_gate&>(*this), rows);
    return !rows.empty() || c_scene_vehicle_component_extended_base::can_rename();
}

void c_scene_vehicle_component_logic_gate::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    add_logic_gate_rows(*this, rows);
}

// ---- Tooltips ----

// Returns whether the block needs a link to this on/off or number input, which is otherwise off or 0.
bool c_scene_vehicle_component_logic_gate::needs_input(const c_vehicle_slot_base* input) const
{
    switch (gate_type)
    {
        using enum e_logic_gate_type;
    case logic_gate_compass_sensor: // the backlight
    case logic_gate_clock:
    case logic_gate_active_physics_sensor: // the ping
    case logic_gate_laser_point_sensor:    // the channel
        return false;
    case logic_gate_laser_distance_sensor:
        return input == &input_bool_1; // not for the channel
    case logic_gate_radar_sensor:
        return input == &input_float_1; // not to turn the beam
    case logic_gate_number_memory:
        return input != &input_bool_2; // not to reset it
    case logic_gate_up_down_number:    // either Up and Down, or the rate
        return input_float_1.editor_connected ? input == &input_float_1 : input != &input_float_1;
    case logic_gate_expression_function:
        return uses_variable(property_text, input == &input_float_1 ? 0 : input == &input_float_2 ? 1 : 2);
    default:
        return true;
    }
}

auto c_scene_vehicle_component_logic_gate::list_required_links() const -> std::vector<required_link>
{
    std::vector<required_link> links = {{&input_audio, "Audio not connected"}, {&output_audio, "Audio not connected"}};
    const bool has_dial =
        gate_type == e_logic_gate_type::logic_gate_compass_sensor || gate_type == e_logic_gate_type::logic_gate_clock;
    if (!has_dial || input_bool_1.editor_connected) // Only a dial's backlight draws power.
        links.insert(links.begin(), {&input_electric, electric_not_connected});
    // One message covers all value inputs.
    for (const c_vehicle_slot_base* input : std::initializer_list<const c_vehicle_slot_base*>{
             &input_bool_1, &input_bool_2, &input_float_1, &input_float_2, &input_float_3})
        if (input->node && !input->editor_connected && needs_input(input))
        {
            links.push_back({input, "Input not connected"});
            break;
        }
    return links;
}

std::vector<mm_string> c_scene_vehicle_component_logic_gate::list_build_faults() const
{
    if (gate_type == e_logic_gate_type::logic_gate_clamp && min_threshold.value == max_threshold.value)
        return {"Its output never changes: Min Value and Max Value are the same"};
    if (gate_type != e_logic_gate_type::logic_gate_expression_function)
        return {};
    const mm_string warning = get_formula_warning(property_text, /*is_bool*/ false);
    return warning.empty() ? std::vector<mm_string>() : std::vector{warning};
}

mm_string c_scene_vehicle_component_logic_gate::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    const bool is_clock = gate_type == e_logic_gate_type::logic_gate_clock;
    if (detail == 0 || (!is_clock && gate_type != e_logic_gate_type::logic_gate_temperature_sensor))
        return c_scene_vehicle_component_extended_base::get_tooltip_text(point, detail);

    const float value = output_float_1.value;
    const mm_string reading =
        is_clock ? format_day_fraction(value) : mm_string::from_float(is_inverted ? value * 1.8f + 32 : value, "%.2f");
    if (detail == 1)
        return get_tooltip_name(point) + "\n<1>" + reading;

    const auto line = [](const c_vehicle_slot_base& slot, const mm_string& text)
    { return slot.node ? format_logic_node_tooltip_line(slot.node->type, slot.node->label, text) : mm_string(); };
    if (!is_clock)
        return get_tooltip_name(point) + line(output_float_1, reading);
    return get_tooltip_name(point) +
           line(input_bool_1, get_localized_text(input_bool_1.value ? e_text::logic_true : e_text::logic_false)) +
           line(output_float_1, reading) +
           line(input_electric, mm_string::from_float(input_electric.get_power_factor(), "%f"));
}

// ---- Drawing ----

void c_scene_vehicle_component_logic_gate::render_laser(c_draw_item_collector& collector,
                                                        const mm_mat4d& world_transform) const
{
    if (!is_laser_emitting() || damage != 0)
        return;
    if (input_bool_2_val)
    {
        const float flicker = (is_in_world() ? input_electric.get_power_factor() : 1) * random_range_f32(0.5f, 1);
        collector.lights.push_back({.position = sensor_position,
                                    .previous_position = sensor_position_previous,
                                    .color = mm_vec3{2, 0.2f, 0.2f} * flicker,
                                    .radius = 5,
                                    .is_infrared = is_infrared});
    }
    collector.lasers.push_back({world_transform * get_laser_frame(), is_infrared, output_float_1.value});
}

void c_scene_vehicle_component_logic_gate::render_compass_needle(c_mesh_render_list& list,
                                                                 const mm_mat4d& world_transform,
                                                                 const mm_mat4d& previous_transform) const
{
    // North in the block's horizontal plane, in unmirrored definition space.
    const mm_vec3i signs = definition->get_mirror_signs();
    const mm_vec2 north = {static_cast<float>(world_transform.columns[0].xyz.z * signs.x),
                           static_cast<float>(world_transform.columns[2].xyz.z * signs.z)};
    const float angle = vec2_length_squared(north) < 0.0001f ? 0 : std::atan2(north.x, north.y);
    c_moving_part_drawer(*this, list, world_transform, previous_transform)
        .add(definition->mesh_0, c_moving_part_drawer::place({}, angle));
}

void c_scene_vehicle_component_logic_gate::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                  const mm_mat4d& previous_transform,
                                                  const c_component_render_options& options)
{
    using enum e_logic_gate_type;
    if (gate_type == logic_gate_laser_distance_sensor && options.collector)
        render_laser(*options.collector, world_transform);
    if (!options.is_forced || !definition->mesh_0->loaded)
        return;

    const c_moving_part_drawer drawer(*this, list, world_transform, previous_transform);
    // A dial's backlight is the third layer of the static mesh, if it has one, and a small lamp above the dial.
    const auto render_backlight = [&]
    {
        if (is_in_world() && !input_bool_1_val)
            return;
        const float power = is_in_world() ? input_electric.get_power_factor() : 1;
        const mm_mat4d mirror = mat4d_init_from_mat4(definition->mirror_matrix());
        definition->mesh_data->add_pieces_to_render_list(
            list, 2, world_transform * mirror, previous_transform * mirror, definition->mirror_flips_winding(),
            {color_additive, color_additive, color_additive}, false, power, false);
        constexpr mm_vec3d lamp = {0, 0.17, 0};
        const mm_vec3i color = {color_additive.r, color_additive.g, color_additive.b};
        if (options.collector && power > 0)
            options.collector->lights.push_back({.position = world_transform * mirror * lamp,
                                                 .previous_position = previous_transform * mirror * lamp,
                                                 .color = vec3i_to_vec3(color) * (power / 255),
                                                 .radius = 0.3f});
    };
    switch (gate_type)
    {
    case logic_gate_compass_sensor:
        render_compass_needle(list, world_transform, previous_transform);
        render_backlight();
        break;
    case logic_gate_wind_sensor:
    {
        // The measured direction ignores mirroring, which the drawer applies.
        const mm_vec3i signs = definition->get_mirror_signs();
        const float bearing = output_float_2.value * logic_block::turn;
        const float vane_angle = std::atan2(std::sin(bearing) * static_cast<float>(signs.x),
                                            std::cos(bearing) * static_cast<float>(signs.z));
        drawer.add(definition->mesh_0, drawer.place({}, vane_angle));
        drawer.add(definition->mesh_1, drawer.place({0, 0.312f, 0}, output_float_val));
        break;
    }
    case logic_gate_clock:
    {
        const float day_angle = output_float_1.value * (definition->mirror_flips_winding() ? -2 : 2) * pi;
        drawer.add(definition->mesh_0, drawer.place({}, day_angle * 2));
        drawer.add(definition->mesh_1, drawer.place({}, day_angle * 24));
        render_backlight();
        break;
    }
    case logic_gate_pressure_sensor:
        drawer.add(definition->mesh_0,
                   drawer.place({0, 0.25f + (pressure_slider ? pressure_slider->get_value() : 0), 0}));
        break;
    default:
        break;
    }
}

void c_scene_vehicle_component_logic_gate::build_static_geometry(c_mesh_render_list& list,
                                                                 const mm_mat4d& world_transform, bool use_outlined,
                                                                 const c_component_colors& colors) const
{
    const bool is_compass = gate_type == e_logic_gate_type::logic_gate_compass_sensor;
    if (!is_compass && gate_type != e_logic_gate_type::logic_gate_laser_distance_sensor)
        return build_component_geometry(*definition, list, world_transform, use_outlined, colors);
    const mm_mat4d mirrored = world_transform * mat4d_init_from_mat4(definition->mirror_matrix());
    definition->mesh_data->add_all_pieces_to_render_list(list, mirrored, mirrored, definition->mirror_flips_winding(),
                                                         colors, false, damage != 0);
    if (is_compass)
        render_compass_needle(list, world_transform, world_transform);
    render_surfaces(*definition, list, world_transform, use_outlined, colors, false);
}

void c_scene_vehicle_component_logic_gate::draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                              const mm_mat4d& world_transform) const
{
    constexpr mm_color8 red = {255, 0, 0, 255}, green = {0, 255, 0, 255};
    if (gate_type == e_logic_gate_type::logic_gate_laser_distance_sensor)
        drawing.draw_line_transformed(camera, world_transform * get_laser_frame(), {}, {0, output_float_1.value, 0},
                                      red);
    if (gate_type != e_logic_gate_type::logic_gate_rail_switch)
        return;

    const mm_vec3d& position = mat4d_get_translation(world_transform);
    const bool has_junction = rail_node != no_rail_node && body->vehicle->services;
    drawing.draw_disc_solid(camera, camera.transform, position, 0.125f, has_junction ? green : red);
    if (!has_junction)
        return;
    mm_mat4d marker = camera.transform;
    mat4d_get_translation(marker) = body->vehicle->services->track_graph.nodes[rail_node].position;
    drawing.draw_line(camera, position, mat4d_get_translation(marker), green);
    drawing.draw_circle(camera, marker, 0.35f, 0.35f, 8, green);
}
