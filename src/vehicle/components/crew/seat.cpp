#include "vehicle/components/crew/seat.h"

#include "characters/character.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "logic/blocks/logic_gate.h"
#include "logic/lua/lua_script.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_state.h"
#include "platform/input/input_action.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/draw_item_collector.h"
#include "vehicle/framework/property_rows.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{
constexpr mm_vec3 harness_offset = {0, 0.375f, 0};

mm_string numbered(const char* format, uint32_t number)
{
    return mm_string::from_int(static_cast<int32_t>(number), format);
}

mm_string format_hint(const mm_string& label, const mm_string& prompt)
{
    return label.empty() ? mm_string() : "[" + prompt + "] " + label;
}

mm_string get_action_prompt(uint32_t action, bool use_name)
{
    const mm_input_action& entry = get_input_action_table().actions[action];
    return use_name ? entry.display_text : entry.get_prompt_text();
}

mm_string get_axis_prompt(uint32_t axis, bool use_name)
{
    constexpr e_input_action keys[][2] = {{action_left, action_right},
                                          {action_up, action_down},
                                          {action_pedal_left, action_pedal_right},
                                          {action_throttle_up, action_throttle_down}};
    const bool is_on_stick =
        g_is_gamepad_used && get_input_action_table().actions[action_axis_1 + axis].has_pad_binding();
    if (!use_name && !is_on_stick && axis < std::size(keys))
    {
        const mm_string first = get_action_prompt(keys[axis][0], false),
                        second = get_action_prompt(keys[axis][1], false);
        if (first != second) // both are "unassigned" if only a stick moves the axis
            return first + "/" + second;
    }
    return get_action_prompt(action_axis_1 + axis, use_name);
}

mm_string name_input(c_scene_vehicle_component_base& part, const c_logic_node_definition& node)
{
    const auto index = static_cast<uint32_t>(&node - part.get_logic_nodes().data());
    const mm_string label = part.as_microprocessor() ? node.label : get_localised_label(part.definition->name, index);
    // "Pump: On" would read as the pump's state.
    return label == get_localized_text(e_text::on) ? part.get_name() : part.get_name() + ": " + label;
}

const c_vehicle_slot_base* find_output_of_block(c_scene_vehicle_component_base& part)
{
    if (part.as_logic_gate() && part.as_logic_gate()->computes_from_inputs())
        for (uint32_t i = 0; i < part.as_dynamic()->get_logic_slot_count(); ++i)
            if (const c_vehicle_logic_slot* const slot = part.as_dynamic()->get_logic_slot(i);
                slot->node && slot->mode == e_logic_node_mode::output)
                return slot;
    return nullptr;
}

// Names the input that an output drives, such as "Rudder: Rotation". Skips the logic blocks before a part, but not
// sensors, whose outputs show something else.
mm_string name_driven_input(const c_scene_vehicle& vehicle, const c_vehicle_slot_base* output)
{
    constexpr int max_links = 8; // the blocks may form a circle
    const mm_ring_queue<c_vehicle_logic_node_link>& links = vehicle.logic_node_links;
    mm_string name;
    for (int i = 0; output && i < max_links; ++i)
    {
        const auto link = std::ranges::find(links, output, &c_vehicle_logic_node_link::slot_0);
        if (link == links.end())
            break;
        c_scene_vehicle_component_base& part = *vehicle.find_component_at_voxel((*link).voxel_pos_1);
        name = name_input(part, *(*link).slot_1->node);
        output = find_output_of_block(part);
    }
    return name;
}
} // namespace

c_scene_vehicle_component_seat::c_scene_vehicle_component_seat() = default;
c_scene_vehicle_component_seat::~c_scene_vehicle_component_seat() = default;

// ---- Occupant ----

uint16_t c_scene_vehicle_component_seat::get_occupant_peer_id() const
{
    return character ? character->peer_id : UINT16_MAX;
}

void c_scene_vehicle_component_seat::vacate()
{
    if (std::exchange(has_player_inputs, false))
        clear_inputs();
    release_ai_inputs();
    character = nullptr;
    creature = nullptr;
    seat_constraint = nullptr;
    creature_link = 0;
    creature_user = -1;
}

void c_scene_vehicle_component_seat::release_ai_inputs()
{
    // Clients who came later received the pilot's inputs with the vehicle.
    const bool has_pilot = character && !character->is_player() && character->record->is_ai;
    if (std::exchange(has_ai_inputs, false) || has_pilot)
        clear_inputs();
}

uint32_t c_scene_vehicle_component_seat::get_pose() const
{
    return definition->settings->seat_pose;
}

bool c_scene_vehicle_component_seat::takes_creatures() const
{
    const uint32_t pose = get_pose();
    return pose == 0 || pose == 1 || pose == pose_lying || pose == 5;
}

mm_mat4d c_scene_vehicle_component_seat::get_seat_frame() const
{
    const mm_mat3 to_body = mat3i_to_mat3(rotation);
    const mm_vec3 up = to_body * definition->seat_up, front = to_body * definition->seat_front;
    mm_mat4d frame;
    mat4d_set_rotation(frame, {{vec3_cross(up, front), up, front}});
    mat4d_get_translation(frame) = vec3d_init_from_vec3(get_body_position(definition->seat_offset));
    return frame;
}

std::optional<mm_vec3d> c_scene_vehicle_component_seat::get_camera_position() const
{
    const mm_vec3& camera = definition->settings->seat_camera;
    if (camera == mm_vec3())
        return std::nullopt;
    return get_world_position(camera * vec3i_to_vec3(definition->get_mirror_signs()));
}

mm_vec3d c_scene_vehicle_component_seat::get_render_offset() const
{
    const mm_vec3 offset = definition->settings->seat_render * vec3i_to_vec3(definition->get_mirror_signs());
    return vec3d_init_from_vec3(get_world_direction(offset));
}

mm_vec3d c_scene_vehicle_component_seat::get_exit_position() const
{
    return get_world_position(definition->seat_offset + definition->seat_front);
}

mm_string c_scene_vehicle_component_seat::get_axis_hint(uint32_t axis, bool use_names) const
{
    mm_assert(axis < axis_count);
    return format_hint(get_label(axis), get_axis_prompt(axis, use_names));
}

mm_string c_scene_vehicle_component_seat::get_hotkey_hint(uint32_t hotkey, bool use_names) const
{
    mm_assert(hotkey < hotkey_count);
    return format_hint(get_label(first_hotkey_label + hotkey), get_action_prompt(action_hotkey_1 + hotkey, use_names));
}

mm_string c_scene_vehicle_component_seat::get_trigger_hint(bool use_names) const
{
    return format_hint(get_label(trigger_label), get_action_prompt(action_trigger, use_names));
}

mm_string c_scene_vehicle_component_seat::get_trim_hint(bool use_names) const
{
    mm_string centering;
    bool is_any_incremental = false;
    for (uint32_t i = 0; i < trimmed_axis_count; ++i)
    {
        if (get_label(i).empty())
            continue;
        if (control_modes[i] == e_control_mode::incremental)
            is_any_incremental = true;
        else
            centering += (centering.empty() ? "" : ", ") + get_axis_prompt(i, use_names);
    }
    if (centering.empty())
        return {};
    const mm_string prompt = get_action_prompt(action_trim, use_names);
    if (is_trimmed())
        return "<1>Trimmed: " + format_hint("+ opposite key takes it back", prompt) + "<0>";
    return format_hint("+ " + (is_any_incremental ? centering : "key") + ": it stays", prompt);
}

mm_string c_scene_vehicle_component_seat::get_label(uint32_t control) const
{
    if (!control_labels[control].empty())
        return control_labels[control];
    const c_vehicle_slot_base* output = &trigger_output;
    if (control < axis_count)
        output = &axis_outputs[control];
    else if (control < trigger_label)
        output = &hotkey_outputs[control - first_hotkey_label];
    return output->node ? name_driven_input(*body->vehicle, output) : mm_string();
}

template <class predicate> static bool has_link_from(const c_scene_vehicle& vehicle, const predicate& is_wanted)
{
    return std::ranges::any_of(vehicle.logic_node_links,
                               [&](const c_vehicle_logic_node_link& link)
                               {
                                   const c_vehicle_logic_slot* const slot =
                                       link.slot_0 ? link.slot_0->as_logic_slot() : nullptr;
                                   return slot && is_wanted(slot);
                               });
}

bool c_scene_vehicle_component_seat::has_linked_controls() const
{
    return has_link_from(*body->vehicle,
                         [&](const c_vehicle_logic_slot* slot)
                         {
                             return slot != &occupied_output && slot != &audio_output &&
                                    std::ranges::find(logic_slots, slot) != logic_slots.end();
                         });
}

bool c_scene_vehicle_component_seat::has_linked_steering() const
{
    return has_link_from(*body->vehicle,
                         [&](const c_vehicle_logic_slot* slot)
                         {
                             return slot == &composite_output ||
                                    std::ranges::any_of(axis_outputs, [&](const c_vehicle_logic_slot& axis)
                                                        { return slot == &axis; });
                         });
}

// ---- Slots and files ----

void c_scene_vehicle_component_seat::register_slots()
{
    clear_slot_lists();
    for (c_vehicle_logic_slot& slot : axis_outputs)
        register_logic_slot(slot);
    for (c_vehicle_logic_slot& slot : hotkey_outputs)
        register_logic_slot(slot);
    register_logic_slot(trigger_output);
    register_logic_slot(occupied_output);
    register_logic_slot(composite_output);
    register_logic_slot(audio_output);
    register_logic_slot(audio_input);
}

void c_scene_vehicle_component_seat::bind_definition_nodes()
{
    c_crew_component::bind_definition_nodes();

    // The last two on/off nodes belong to "occupied" and the trigger, however many hotkeys come before them.
    std::vector<const c_logic_node_definition*> nodes;
    for (c_vehicle_logic_slot* slot : logic_slots)
        if (slot->as_output_bool() && slot->node)
            nodes.push_back(std::exchange(slot->node, nullptr));
    for (c_vehicle_logic_slot* slot : {&occupied_output, &trigger_output})
    {
        if (nodes.empty())
            break;
        slot->node = nodes.back();
        nodes.pop_back();
    }
    for (size_t i = 0; i < nodes.size(); ++i)
        hotkey_outputs[i].node = nodes[i];
}

void c_scene_vehicle_component_seat::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_crew_component::serialize(archive, context);
    const auto serialize_array = [&]<class type, size_t count>(const char* format, type(&values)[count],
                                                               const std::type_identity_t<type>& default_value = {})
    {
        for (uint32_t i = 0; i < count; ++i)
            archive.serialize(numbered(format, i).c_str(), values[i], default_value);
    };
    if (context.has_flag(context.design))
    {
        archive.serialize("ai_type", ai_type);
        archive.serialize("outfit_style", outfit_style);
        serialize_array("axis_sensitivity_%u", axis_sensitivities, default_sensitivity);
        serialize_array("control_mode_%u", control_modes);
        serialize_array("hotkey_%u", hotkey_modes);
        archive.serialize("trigger", trigger_mode);
        serialize_array("control_label_%u", control_labels);
    }
    if (context.has_flag(context.running))
    {
        serialize_array("axis_value_%u", axis_values);
        serialize_array("axis_trim_%u", axis_trims);
        archive.serialize("switch_states", switch_states);
        serialize_inputs(archive);
    }
}

// The inputs of AI pilots and scripts hold until they are replaced. A player's arrive with the character, and after a
// restart nobody would release them.
void c_scene_vehicle_component_seat::serialize_inputs(mm_archive& archive)
{
    c_seat_controls held;
    if (archive.is_writing() && !has_player_inputs)
        held = *this;
    for (uint32_t i = 0; i < axis_count; ++i)
        archive.serialize(numbered("axis_input_%u", i).c_str(), held.axis_inputs[i]);
    uint64_t switches = held.get_switch_inputs();
    archive.serialize("switch_inputs", switches);
    archive.serialize("previous_switch_inputs", previous_switch_inputs);
    if (archive.is_writing())
        return;
    std::ranges::copy(held.axis_inputs, axis_inputs);
    set_switch_inputs(switches);
}

// ---- In the world ----

void c_scene_vehicle_component_seat::create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                                    const mm_vec3&)
{
    if (get_pose() != pose_harness)
        return;
    mm_mat4d frame;
    mat4d_get_translation(frame) =
        vec3d_init_from_vec3(get_body_position(harness_offset * vec3i_to_vec3(definition->get_mirror_signs())));
    const mm_mat4d world = body_object.transform * frame;
    harness_box = physics.create_box(mat4d_get_translation(world), {0.15f, 0.15f, 0.15f}, get_moving_mass(),
                                     collision::moving | collision::loose, collision::everything,
                                     /*driven*/ false, /*keep_awake*/ false);
    harness_owner = {.kind = e_physics_user::component,
                     .id = body->physics_user.id,
                     .index = body->physics_user.index,
                     .owner = static_cast<c_scene_vehicle_component_dynamic_base*>(this)};
    harness_box->owner = &harness_owner;
    physics.set_transform(harness_box, world);
    physics.set_collision_flags(harness_box, physics_flag_no_contact_response);
    harness_joint = physics.create_constraint_fixed(&body_object, harness_box, frame, {}, true);
}

void c_scene_vehicle_component_seat::destroy_physics(mm_physics_scene& physics)
{
    if (!harness_box)
        return;
    harness_box->owner = nullptr;
    physics.destroy_constraint_fixed(std::exchange(harness_joint, nullptr));
    physics.destroy_box(std::exchange(harness_box, nullptr));
}

void c_scene_vehicle_component_seat::move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta)
{
    c_scene_object* const occupant =
        creature ? body->vehicle->services->objects.find_live_object(creature_link) : character;
    if (occupant)
        occupant->transform_by(physics, delta);
    if (harness_joint)
        carry_second_body(physics, *harness_joint);
}

void c_scene_vehicle_component_seat::on_vehicle_built(const c_vehicle_build_services&, bool)
{
    vehicle_id = body->vehicle->vehicle_id;
    if (custom_name.empty() || (ai_type != e_ai_type::gunner && ai_type != e_ai_type::designator))
        return;
    for (const std::unique_ptr<c_scene_vehicle_body>& other_body : body->vehicle->bodies)
        for (c_scene_vehicle_component_dynamic_base* component : other_body->dynamic_components)
        {
            if (component->custom_name != custom_name)
                continue;
            if (ai_type == e_ai_type::gunner)
                linked_weapon = component->as_weapon();
            else
                linked_camera = component->as_camera();
            if (linked_weapon || linked_camera)
                return;
        }
}

void c_scene_vehicle_component_seat::reset()
{
    clear_inputs();
    std::ranges::fill(axis_values, 0);
    std::ranges::fill(axis_trims, 0);
    switch_states = previous_switch_inputs = 0;
}

void c_scene_vehicle_component_seat::update(const c_component_tick& context)
{
    const bool holds_player = character && character->char_type == e_char_type::player;
    if (holds_player)
        read_player_input(character->input);
    else if (has_player_inputs)
        clear_inputs();
    has_player_inputs = holds_player;
    update_controls();
    write_outputs();
    if (audio_output.node || audio_input.node)
        update_voice(context.emitters);
}

void c_scene_vehicle_component_seat::write_outputs()
{
    const float condition = get_condition();
    const bool works = condition > 0;
    write_composite(composite_output.value);
    for (uint32_t i = 0; i < axis_count; ++i)
        axis_outputs[i].value = composite_output.value.channels[i] *= condition;
    if (!works)
        composite_output.value.mask = 0;
    for (uint32_t i = 0; i < hotkey_count && hotkey_outputs[i].node; ++i)
        hotkey_outputs[i].value = works && is_hotkey_on(i);
    trigger_output.value = works && is_trigger_on();
    occupied_output.value = works && has_occupant();
}

void c_scene_vehicle_component_seat::update_voice(c_scene_emitter_registry& emitters)
{
    constexpr int32_t nobody = -2;
    if (!audio_capture)
    {
        audio_capture = emitters.add_audio_capture();
        audio_source = emitters.add_audio_source();
    }
    const bool is_active = has_occupant() && get_condition() > 0;
    audio_capture->is_active = is_active;
    audio_capture->owner_id = audio_source->owner_id = is_active ? get_occupant_peer_id() : nobody;
    audio_source->range = definition->settings->radar_range;
    audio_source->level = audio_input.value.volume;
    audio_source->samples.clear();
    audio_output.value.samples.clear();
    if (!is_active)
    {
        audio_source->position = {0, -100, 0};
        return;
    }

    const mm_vec3d position = get_world_position();
    audio_capture->position = audio_output.value.source_position = position;
    audio_output.value.samples.assign(audio_capture->samples.begin(), audio_capture->samples.end());
    audio_output.value.volume = 1;
    audio_source->position = vec3_init_from_vec3d(position);
    for (const uint32_t speaker : audio_input.value.samples)
        audio_source->samples.push_back(static_cast<int32_t>(speaker));
}

// ---- Presentation ----

bool c_scene_vehicle_component_seat::is_blocking_at(const mm_ray& ray) const
{
    if (get_pose() != pose_harness)
        return false;
    const mm_mat4d placement =
        mat4d_init_from_mat4(definition->mirror_matrix()) * c_moving_part_drawer::place(harness_offset);
    float distance;
    mm_color8 color;
    return definition->mesh_1->raycast(ray_dir_from_points(ray.from, ray.to), placement,
                                       definition->mirror_flips_winding(), distance, color) &&
           distance <= vec3d_distance(ray.from, ray.to);
}

void c_scene_vehicle_component_seat::build_property_panel(c_property_rows& rows)
{
    c_crew_component::build_property_panel(rows);
    const mm_string none = get_localized_text(e_text::nothing_selected), hat_label = get_localized_text(e_text::hat);
    std::vector<c_property_option> hats = {{0, none}};
    for (int32_t hat = 1; hat < c_character_visual_data::hat_mesh_count; ++hat)
        hats.emplace_back(hat, hat_label + mm_string::from_int(hat, " %d"));
    rows.add_selector(hat_label, &outfit_style, hats);
    if (!has_controls())
        return;

    std::vector<c_property_option> pilots = {{e_ai_type::none, none}};
    for (uint32_t type = 1; type <= static_cast<uint32_t>(e_ai_type::designator); ++type)
        pilots.emplace_back(type, get_localized_text(e_text::ship_pilot + (type - 1)));
    rows.add_selector(get_localized_text(e_text::ai_role), &ai_type, pilots);

    const mm_string label = get_localized_text(e_text::label);
    for (uint32_t i = 0; i < axis_count; ++i)
    {
        rows.begin_collapsible_section(format_hint(get_localized_text(e_text::axis_1 + i), get_axis_prompt(i, false)));
        rows.add_text_string(label, &control_labels[i]);
        rows.add_selector(get_localized_text(e_text::axis_mode), &control_modes[i],
                          {{e_control_mode::direct, get_localized_text(e_text::return_to_center)},
                           {e_control_mode::incremental, get_localized_text(e_text::incremental)}});
        if (i < trimmed_axis_count)
            rows.add_slider(get_localized_text(e_text::sensitivity), "%.0f%%", 1, 100, 1, &axis_sensitivities[i],
                            0.01f);
        rows.end_collapsible_section();
    }
    const auto add_switch =
        [&](const mm_string& title, e_input_action action, uint32_t index, e_text mode_text, e_hotkey_mode& mode)
    {
        rows.begin_collapsible_section(format_hint(title, get_action_prompt(action, false)));
        rows.add_text_string(label, &control_labels[index]);
        rows.add_selector(get_localized_text(mode_text), &mode,
                          {{e_hotkey_mode::push, get_localized_text(e_text::push)},
                           {e_hotkey_mode::toggle, get_localized_text(e_text::toggle)}});
        rows.end_collapsible_section();
    };
    add_switch(get_localized_text(e_text::seat_trigger), action_trigger, trigger_label, e_text::trigger_mode,
               trigger_mode);
    constexpr uint32_t composite_hotkeys = c_vehicle_logic_data_composite::channel_count - 1;
    const mm_string hotkey = get_localized_text(e_text::hotkey);
    for (uint32_t i = 0; i < hotkey_count; ++i)
        if (hotkey_outputs[i].node || (composite_output.node && i < composite_hotkeys))
            add_switch(hotkey + numbered(" %u", i + 1), static_cast<e_input_action>(action_hotkey_1 + i),
                       first_hotkey_label + i, e_text::hotkey_mode, hotkey_modes[i]);
}

int c_scene_vehicle_component_seat::push_lua_data(lua_State* lua) const
{
    const int table = c_crew_component::push_lua_data(lua);
    set_lua_field(lua, "seated_id",
                  character  ? int64_t{character->record->id}
                  : creature ? int64_t{creature_link}
                             : -1);
    set_lua_field(lua, "seated_peer_id", get_occupant_peer_id());
    return table;
}

void c_scene_vehicle_component_seat::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                            const mm_mat4d& previous_transform, const c_component_render_options&)
{
    c_moving_part_drawer(*this, list, world_transform, previous_transform)
        .add(definition->mesh_0, c_moving_part_drawer::place(harness_offset));
}
