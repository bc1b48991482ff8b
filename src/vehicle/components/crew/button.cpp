#include "vehicle/components/crew/button.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "logic/lua/lua_script.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"

static constexpr mm_vec3 rocker_pivot = {0.125f, -0.085f, 0};

e_button_type c_scene_vehicle_component_button::get_button_type() const
{
    const auto type = static_cast<e_button_type>(definition->settings->button_type);
    return type >= e_button_type::push && type <= e_button_type::keypad_double ? type : e_button_type::push;
}

bool c_scene_vehicle_component_button::is_keypad() const
{
    return get_button_type() >= e_button_type::keypad;
}

void c_scene_vehicle_component_button::set_value(uint32_t index, float value)
{
    if (!is_keypad())
        return;
    if (index < std::size(values))
        values[index] = finite_or_zero(value);
    is_changed = true;
}

void c_scene_vehicle_component_button::register_slots()
{
    set_slots({&state_outputs[0], &state_outputs[1], &value_outputs[0], &value_outputs[1]});
}

void c_scene_vehicle_component_button::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_crew_component::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("default_on", default_on);
        archive.serialize("label_0", labels[0]);
        archive.serialize("label_1", labels[1]);
    }
    if (!context.has_flag(context.running))
        return;
    archive.serialize("button_is_on", button_is_on);
    archive.serialize("is_upper_half", is_upper_half);
    archive.serialize("input_from_node", input_from_node, true);
    archive.serialize("value_0", values[0]);
    archive.serialize("value_1", values[1]);
    // Whoever held the button when it was saved will never release it. A client does receive that release.
    if (!archive.is_writing() && g_is_server)
        end_use();
}

void c_scene_vehicle_component_button::apply_initial_state()
{
    button_is_on = default_on;
    write_outputs();
}

void c_scene_vehicle_component_button::reset()
{
    is_pressed = button_is_on = is_upper_half = is_changed = false;
    values[0] = values[1] = 0;
}

void c_scene_vehicle_component_button::update(const c_component_tick&)
{
    write_outputs();
    is_changed = false;
}

void c_scene_vehicle_component_button::write_outputs()
{
    const bool works = get_condition() > 0;
    const bool is_lower_half = get_button_type() == e_button_type::rocker && !is_upper_half;
    state_outputs[0].value = works && button_is_on && !is_lower_half;
    state_outputs[1].value = works && button_is_on && is_lower_half;
    for (uint32_t i = 0; i < std::size(values); ++i)
        value_outputs[i].value = works ? values[i] : 0;
}

mm_vec2 c_scene_vehicle_component_button::get_lever_travel() const
{
    const c_vehicle_component_definition& unmirrored = definition->get_variant(0);
    constexpr float overhang = voxel_size / 4;
    return {voxel_to_position(unmirrored.voxel_min).y - overhang, voxel_to_position(unmirrored.voxel_max).y + overhang};
}

float c_scene_vehicle_component_button::get_lever_position(const mm_vec3& point) const
{
    const float height = point.y * static_cast<float>(definition->get_mirror_signs().y);
    return inverse_lerp_clamped(height, get_lever_travel().x, get_lever_travel().y);
}

bool c_scene_vehicle_component_button::is_in_upper_half(const mm_vec3& point) const
{
    return point.x * static_cast<float>(definition->get_mirror_signs().x) > rocker_pivot.x;
}

// Both keys do the same. Either presses the half of a rocker that the crosshair points at, so the text names that half,
// and moves a lever's handle to the crosshair.
mm_string c_scene_vehicle_component_button::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    const mm_string text = c_crew_component::get_tooltip_text(point, detail);
    if (get_button_type() == e_button_type::lever)
        return text + "\nHold and look where to put it";
    if (get_button_type() != e_button_type::rocker)
        return text;
    const bool is_upper = is_pressed ? is_upper_half : is_in_upper_half(point);
    return text + "\n" + get_localised_label(definition->name, is_upper ? 0 : 1);
}

void c_scene_vehicle_component_button::use(bool press, const mm_vec3& point, bool release)
{
    if (release || !press)
        return end_use();
    switch (get_button_type())
    {
    case e_button_type::toggle:
        button_is_on ^= !is_pressed;
        break;
    case e_button_type::rocker:
        is_upper_half = is_in_upper_half(point);
        button_is_on = true;
        break;
    case e_button_type::lever:
        values[0] = get_lever_position(point);
        button_is_on = true;
        break;
    case e_button_type::push:
        button_is_on = true;
        break;
    case e_button_type::keypad:
    case e_button_type::keypad_double:
        break;
    }
    is_pressed = true;
}

void c_scene_vehicle_component_button::end_use()
{
    is_pressed = false;
    if (get_button_type() != e_button_type::toggle)
        button_is_on = false;
}

void c_scene_vehicle_component_button::build_property_panel(c_property_rows& rows)
{
    c_crew_component::build_property_panel(rows);
    if (get_button_type() == e_button_type::toggle)
        rows.add_checkbox("Default State", &default_on);
    if (is_keypad())
        rows.add_text_string(get_localized_text(e_text::label), &labels[0]);
    if (get_button_type() == e_button_type::keypad_double)
        rows.add_text_string("Second Label", &labels[1]);
}

int c_scene_vehicle_component_button::push_lua_data(lua_State* lua) const
{
    const int table = c_crew_component::push_lua_data(lua);
    if (is_keypad())
        set_lua_field(lua, "value", values[0]);
    else
        set_lua_field(lua, "on", button_is_on);
    if (get_button_type() == e_button_type::keypad_double)
        set_lua_field(lua, "value2", values[1]);
    return table;
}

void c_scene_vehicle_component_button::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                              const mm_mat4d& previous_transform, const c_component_render_options&)
{
    constexpr float press_depth = 0.02f, rocker_tilt = 0.08f;
    mm_mat4d pose;
    if (get_button_type() == e_button_type::rocker)
    {
        pose = c_moving_part_drawer::place(rocker_pivot);
        mat4d_set_rotation_z(pose, !button_is_on ? 0 : is_upper_half ? -rocker_tilt : rocker_tilt);
    }
    else if (get_button_type() == e_button_type::lever)
        pose = c_moving_part_drawer::place({0, lerp(get_lever_travel().x, get_lever_travel().y, values[0]), 0});
    else
        pose = c_moving_part_drawer::place(voxel_to_position(definition->get_variant(0).dynamic_body_position) -
                                           mm_vec3{0, button_is_on ? press_depth : 0, 0});
    c_moving_part_drawer(*this, list, world_transform, previous_transform).add(definition->mesh_0, pose);
}
