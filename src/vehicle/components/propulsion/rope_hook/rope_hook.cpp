#include "vehicle/components/propulsion/rope_hook/rope_hook.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

using c_rope_hook = c_scene_vehicle_component_rope_hook;

static constexpr uint32_t rope_hook_failure_damage = 5; // from here on, nothing passes

uint32_t c_rope_hook::get_kind() const
{
    return definition->settings->logic_gate_subtype;
}

float c_rope_hook::get_cable_length() const
{
    return definition->settings->cable_length;
}

bool c_rope_hook::kinds_conflict(const c_rope_hook& other) const
{
    return !is_winch() && !other.is_winch() && get_kind() != other.get_kind();
}

bool c_rope_hook::either_has_kind(const c_rope_hook& other) const
{
    return get_kind() != 0 || other.get_kind() != 0;
}

mm_vec3 c_rope_hook::get_attach_point() const
{
    const c_logic_node_definition* const node = rope_slot.node;
    return get_body_position(node ? vec3i_to_vec3(node->position) * 0.25f : mm_vec3());
}

// ---- Slots and files ----

void c_rope_hook::bind_definition_nodes()
{
    using type = e_logic_node_type;
    constexpr e_logic_node_mode input = e_logic_node_mode::input, output = e_logic_node_mode::output;
    rope_slot.node = find_logic_node(0, input, type::rope);
    electric_slot.node = find_logic_node(0, input, type::electric);
    fluid_slot.node = find_logic_node(0, input, type::fluid);
    composite_input.node = find_logic_node(0, input, type::composite);
    composite_output.node = find_logic_node(0, output, type::composite);
    bool_input.node = find_logic_node(is_winch() ? 2 : 0, input, type::on_off);
    bool_output.node = find_logic_node(0, output, type::on_off);
    video_input.node = find_logic_node(0, input, type::video);
    video_output.node = find_logic_node(0, output, type::video);
    audio_input.node = find_logic_node(0, input, type::audio);
    audio_output.node = find_logic_node(0, output, type::audio);
    if (!is_winch())
        return;
    winch_down_input.node = find_logic_node(0, input, type::on_off);
    winch_up_input.node = find_logic_node(1, input, type::on_off);
    length_output.node = find_logic_node(0, output, type::number);
}

void c_rope_hook::register_slots()
{
    clear_slot_lists();
    register_rope_slot(rope_slot);
    register_electric_slot(electric_slot, /*stores_charge*/ false);
    register_fluid_slot(fluid_slot);
    for (c_vehicle_logic_slot* const slot : std::initializer_list<c_vehicle_logic_slot*>{
             &composite_input, &composite_output, &bool_input, &bool_output, &video_input, &video_output, &audio_input,
             &audio_output, &winch_down_input, &winch_up_input, &length_output})
        register_logic_slot(*slot);
    sail_slots.push_back(&sail_slot);
}

void c_rope_hook::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("input_velocity", speed);
        clamp(speed, -max_speed, max_speed); // a negative speed reverses
    }
    if (!context.has_flag(context.running))
        return;
    archive.serialize("rope_slot", rope_slot);
    archive.serialize("output_composite", composite_output);
    archive.serialize("input_composite", composite_input);
    archive.serialize("output_bool", bool_output);
    archive.serialize("input_bool", bool_input);
    archive.serialize("input_electric", electric_slot);
    archive.serialize("input_fluid", fluid_slot);
    archive.serialize("input_video", video_input);
    archive.serialize("output_video", video_output);
    archive.serialize("input_audio", audio_input);
    archive.serialize("output_audio", audio_output);
    archive.serialize("winch_down", winch_down_input);
    archive.serialize("winch_up", winch_up_input);
    archive.serialize("output_float", length_output);
}

void c_rope_hook::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    if (is_winch())
        rows.add_slider(get_localized_text(e_text::speed), "%.1f", min_speed, max_speed, 0.1f, &speed);
}

std::vector<c_rope_hook::required_link> c_rope_hook::list_required_links() const
{
    if (!is_winch())
        return {};
    return {{&electric_slot, electric_not_connected},
            {&winch_down_input, "Missing Down Input"},
            {&winch_up_input, "Missing Up Input"}};
}

void c_rope_hook::set_damage(uint32_t value)
{
    if (value < damage)
        is_snapped = false;
    else if (value != 0)
        is_snapped = true;
    c_scene_vehicle_component_extended_base::set_damage(value);
}

// ---- The link ----

void c_rope_hook::link_to(c_rope_hook& other)
{
    reset();
    other.reset();
    partner = &other;
    other.partner = this;
    is_fluid_driver = true;
}

void c_rope_hook::clear_link()
{
    partner = nullptr;
    is_fluid_driver = false;
    is_running = false;
    electric_slot.linked_slot = nullptr;
    fluid_slot.demand = fluid_slot.flow = 0;
    length_output.reset_value();
    bool_output.reset_value();
    composite_output.reset_value();
    video_output.reset_value();
    audio_output.reset_value();
}

void c_rope_hook::reset()
{
    if (partner)
        partner->clear_link();
    clear_link();
}

// ---- The tick ----

void c_rope_hook::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
    lists.post_update.push_back(this);
}

float c_rope_hook::get_power_factor() const
{
    return get_game_mode_settings().infinite_batteries ? 1 : electric_slot.get_power_factor();
}

void c_rope_hook::update(const c_component_tick& context)
{
    world_position = get_world_position();
    if (partner)
    {
        const bool is_intact = max(damage, partner->damage) < rope_hook_failure_damage;
        electric_slot.linked_slot = is_intact ? &partner->electric_slot : nullptr;
        partner->electric_slot.linked_slot = is_intact ? &electric_slot : nullptr;
    }
    if (is_running)
        electric_slot.draw_power(0.01f);
}

void c_rope_hook::post_update(const c_component_tick& context)
{
    const bool can_winch = is_winch() && damage <= rope_hook_failure_damage && get_power_factor() != 0;
    winch_down_command = can_winch && winch_down_input.value;
    winch_up_command = can_winch && winch_up_input.value;
    if (!partner || max(damage, partner->damage) >= rope_hook_failure_damage)
        return;
    partner->bool_output.value = bool_input.value;
    partner->video_output.value = video_input.value;
    partner->audio_output.value = audio_input.value;
    partner->composite_output.value = composite_input.value;
    if (is_fluid_driver && fluid_slot.is_connected())
    {
        c_vehicle_fluid_contents moved;
        fluid_slot.exchange_with_slot(partner->fluid_slot, world_position, world_position, /*head*/ 0, /*opening*/ 0.5f,
                                      /*one_way*/ false, /*kind_mask*/ ~0u, moved);
    }
}

// ---- Sounds ----

void c_rope_hook::bind_sfx_definitions(uint32_t vehicle_id)
{
    length_step = get_cable_length() * 0.0002f;
    winch_sound.set_definition(vehicle_id, definition->find_sfx_definition("winch"));
    snap_sound.set_definition(vehicle_id, definition->find_sfx_definition("snap"));
}

void c_rope_hook::release_sfx_definitions()
{
    winch_sound.clear();
    snap_sound.clear();
}

void c_rope_hook::update_winch_sound(bool running)
{
    const float effort = inverse_lerp_clamped(speed, min_speed, max_speed) * 0.5f;
    winch_sound.set_playing(running, world_position);
    winch_sound.set_level(running ? effort + 0.5f : 0, running ? effort * get_power_factor() + 0.5f : 0, 0);
}

void c_rope_hook::play_snap_sound()
{
    snap_sound.play(1, 1, world_position, false);
}
