#include "vehicle/components/propulsion/doors/door_manual.h"

#include "platform/text/text_ids.h"
#include "vehicle/components/propulsion/component_support.h"

using namespace propulsion;

void c_scene_vehicle_component_door_manual_base::bind_definition_nodes()
{
    bind_slot(*this, open_input);
    opening = nullptr;
}

void c_scene_vehicle_component_door_manual_base::register_slots()
{
    clear_slot_lists();
    register_logic_slot(open_input);
}

void c_scene_vehicle_component_door_manual_base::serialize(mm_archive& archive,
                                                           const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.running))
    {
        archive.serialize("input_bool", open_input);
        archive.serialize("is_on", is_on);
        archive.serialize("is_open", is_open);
    }
    serialize_leaf(archive, context);
}

void c_scene_vehicle_component_door_manual_base::update(const c_component_tick& context)
{
    latch_input(context.physics, open_input.value && damage == 0);
    sound.update(1, drive_leaf(context.physics, is_open, 1), get_world_position(), 1, 0);
    if (!is_hinged())
        context.emitters.add_audible_emitter(sound);
}

void c_scene_vehicle_component_door_manual_base::set_open(mm_physics_scene& physics, bool open)
{
    is_open = open;
    if (leaf)
        physics.set_activate(leaf);
}

mm_string c_scene_vehicle_component_door_manual_base::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text =
        uses_custom_name() ? get_tooltip_name(point) : " " + get_localized_text(is_open ? e_text::close : e_text::open);
    if (detail == 1 && is_on)
        text += " [" + get_localized_text(e_text::locked) + "]";
    else if (detail > 1)
        text += get_slot_values_text();
    return text;
}

void c_scene_vehicle_component_door_manual::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                   const mm_mat4d& previous_transform,
                                                   const c_component_render_options& options)
{
    c_scene_vehicle_component_door::render(list, world_transform, previous_transform, options);
    render_magnet_glow(*this, 1, make_drawing(*this, list, world_transform, previous_transform), false, 1);
}

void c_scene_vehicle_component_door_manual::draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                               const mm_mat4d& world_transform) const
{
    draw_docking_axes(drawing, camera, world_transform);
}

c_scene_vehicle_component_door_manual_base* find_manual_door(c_scene_vehicle_component_base* part, bool is_sliding)
{
    if (!part)
        return nullptr;
    if (is_sliding)
        return part->as_door_manual_sliding();
    return part->as_door_manual();
}
