#include "vehicle/components/propulsion/flight/parachute.h"

#include "audio/sound_bank.h"
#include "platform/text/text_ids.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

void c_scene_vehicle_component_parachute::bind_definition_nodes()
{
    bind_slot(*this, input);
}

void c_scene_vehicle_component_parachute::register_slots()
{
    clear_slot_lists();
    register_logic_slot(input);
}

void c_scene_vehicle_component_parachute::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("scale", scale, 0.5f);
        clamp(scale, 0.0f, 1.0f);
    }
    if (!context.has_flag(context.running))
        return;
    archive.serialize("input_bool", input);
    archive.serialize("is_open", is_open);
    archive.serialize("is_used", is_used);
    archive.serialize("parachute_factor", parachute_factor);
    archive.serialize("resistance_dir", resistance_dir);
    archive.serialize("stall_tick_counter", stall_tick_counter);
    archive.serialize("trail_position", trail_position);
}

void c_scene_vehicle_component_parachute::reset()
{
    is_used = is_open = false;
    parachute_factor = 0;
    resistance_dir = {};
    stall_tick_counter = 0;
    trail_position = {};
}

void c_scene_vehicle_component_parachute::bind_sounds(c_sound_bank& sounds)
{
    sound.one_shot_file = sounds.intern_sound_name("audio/fx4/parachute_deploy.ogg");
    sound.loop_file = sounds.intern_sound_name("audio/fx4/parachute_loop.ogg");
}

void c_scene_vehicle_component_parachute::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
}

void c_scene_vehicle_component_parachute::update(const c_component_tick& context)
{
    const mm_vec3d position = get_world_position();
    if (input.value && damage == 0)
        update_armed(context, position);
    else
        is_open = false;
    parachute_factor = clamped(parachute_factor + (is_open ? 0.025f : -0.025f), 0.0f, 1.0f);
    sound.update(is_open, position, parachute_factor);
}

void c_scene_vehicle_component_parachute::update_armed(const c_component_tick& context, const mm_vec3d& position)
{
    constexpr float opening_speed = 20, stall_speed = 5;
    constexpr uint32_t max_stall_ticks = 30;
    mm_physics_scene_object& object = context.body_object;
    mm_vec3 flow = velocity_at(object, position) - context.wind;
    const float updraft = 0.2f * (std::abs(flow.x) + std::abs(flow.z));
    flow.y += updraft;
    const float speed = vec3_length(flow);
    if (!is_open && !is_used && speed > opening_speed)
    {
        trail_position = position;
        is_used = is_open = true;
    }
    if (!is_open)
        return;

    trail_position += to_f64(context.wind + mm_vec3{0, updraft, 0}) / ticks_per_second;
    resistance_dir = {0, 1, 0};
    if (vec3d_distance_squared(trail_position, position) > 0.0001)
    {
        resistance_dir = to_f32(vec3d_normalized(trail_position - position));
        trail_position = position + to_f64(resistance_dir * 10);
    }

    if (speed < stall_speed)
    {
        is_open = ++stall_tick_counter <= max_stall_ticks;
        return;
    }
    stall_tick_counter = 0;
    const float drag = min(parachute_factor * scale * 1600, object.mass) * (speed - stall_speed);
    if (g_is_server)
        context.physics.set_impulse_clamped(&object, flow * (-drag / speed), offset_from(object, position), true, 100,
                                            context.group_mass);
}

void c_scene_vehicle_component_parachute::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    add_percent_slider(rows, get_localized_text(e_text::parachute_size), scale, 25);
}

mm_string c_scene_vehicle_component_parachute::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_scene_vehicle_component_extended_base::get_tooltip_text(point, detail);
    if (is_used && !is_open)
        append_fault(text, "Used up");
    return text;
}

auto c_scene_vehicle_component_parachute::list_required_links() const -> std::vector<required_link>
{
    return {{&input, "Missing On/Off"}};
}

void c_scene_vehicle_component_parachute::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                 const mm_mat4d& previous_transform,
                                                 const c_component_render_options& options)
{
    if (!is_open && is_used)
        render_editor_mesh(*definition, list, world_transform);
    else if (!is_open)
        render_mesh_0(*definition, make_drawing(*this, list, world_transform, previous_transform));
    if (!(parachute_factor > 0.001f))
        return;

    // The canopy mesh opens along +y.
    mm_mat4d aim;
    mat4d_set_rotation_z_to_direction(aim, resistance_dir);
    const float size = parachute_factor * 4 * scale;
    mm_mat4d canopy = aim * make_frame(rotation_x(quarter_turn)) * make_scale(mirror_signs(*this) * size);
    mm_mat4d previous_canopy = canopy;
    mat4d_get_translation(canopy) = mat4d_get_translation(world_transform);
    mat4d_get_translation(previous_canopy) = mat4d_get_translation(previous_transform);
    render_mesh_1(*definition, make_drawing(*this, list, canopy, previous_canopy));
}
