// The "server" functions for vehicles and their components. The first argument is usually the vehicle id.
#include "scripting/api/server_functions.h"

#include "foundation/io/file_system.h"
#include "foundation/math/values.h"
#include "network/events/component_events.h"
#include "network/network_api.h"
#include "scripting/host/script_host.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "vehicle/body/slots/fluid_contents.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/framework/component_base.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

static int answer_vehicle_exists(const c_script_call& call)
{
    return call.results(call.operators().find_vehicle(call.id(1)) != nullptr);
}

// ---- Vehicles ----

int server_spawn_vehicle(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    const mm_string path = "data/vehicles/" + call.text(2) + ".xml";
    return call.created(place ? call.operators().spawn_vehicle(call.files(), path, *place, mm_file_root::user)
                              : nullptr);
}

int server_spawn_addon_vehicle(const c_script_call& call)
{
    const std::optional<mm_mat4d> place = call.placement(1);
    return call.created(place ? call.operators().spawn_addon_vehicle(call.files(), call.code(2), call.code(3), *place)
                              : nullptr);
}

int server_despawn_vehicle(const c_script_call& call)
{
    const bool exists = call.operators().find_vehicle(call.id(1)) != nullptr;
    call.operators().despawn_vehicle(call.network(), call.id(1), call.flag(2));
    return call.results(exists);
}

int server_clean_vehicles(const c_script_call& call)
{
    call.operators().clean_vehicles(call.network());
    return 0;
}

int server_get_vehicle_pos(const c_script_call& call)
{
    const mm_vec3i voxel = call.count == 4 ? call.voxel(2) : mm_vec3i();
    return call.result_or(call.operators().get_vehicle_pos(call.id(1), call.count == 4 ? &voxel : nullptr), mm_mat4d());
}

static bool move_vehicle_for_script(const c_script_call& call, bool is_safe)
{
    const std::optional<mm_mat4d> place = call.placement(2);
    return place && call.operators().set_vehicle_pos(call.network(), call.id(1), *place, is_safe);
}

int server_set_vehicle_pos(const c_script_call& call)
{
    return call.results(move_vehicle_for_script(call, false));
}

int server_set_vehicle_pos_safe(const c_script_call& call)
{
    const bool has_moved = move_vehicle_for_script(call, true);
    return call.results(has_moved, call.operators().get_vehicle_pos(call.id(1), nullptr).value_or(mm_mat4d()));
}

int server_is_location_clear(const c_script_call& call)
{
    return call.results(call.operators().is_location_clear(call.matrix(1), call.size(2)));
}

int server_reset_vehicle_state(const c_script_call& call)
{
    call.operators().reset_vehicle_state(call.network(), call.files(), call.id(1));
    return answer_vehicle_exists(call);
}

int server_get_vehicle_name(const c_script_call& call)
{
    const c_vehicle_record* const record = call.operators().find_vehicle(call.id(1));
    return record ? call.results(c_script_operators::get_vehicle_name(*record), true) : call.results("", false);
}

int server_get_vehicle_data(const c_script_call& call)
{
    return call.operators().get_vehicle_data(call.lua, call.id(1)) ? 1 + call.results(true) : call.results("", false);
}

int server_get_vehicle_simulating(const c_script_call& call)
{
    const c_vehicle_record* const record = call.operators().find_vehicle(call.id(1));
    return call.results(record && c_script_operators::get_vehicle_simulating(*record), record != nullptr);
}

int server_get_vehicle_local(const c_script_call& call)
{
    const c_vehicle_record* const record = call.operators().find_vehicle(call.id(1));
    return call.results(record && record->entry, record != nullptr);
}

int server_get_vehicle_fire_count(const c_script_call& call)
{
    call.results(call.operators().get_vehicle_fire_count(call.id(1)));
    return 1 + answer_vehicle_exists(call);
}

static int send_vehicle_flag(const c_script_call& call, int32_t data_kind)
{
    call.network().send_to_all<c_server_to_client_event_set_vehicle_data>(call.id(1), data_kind, call.flag(2));
    return answer_vehicle_exists(call);
}

int server_set_vehicle_editable(const c_script_call& call)
{
    return send_vehicle_flag(call, 0);
}

int server_set_vehicle_show_on_map(const c_script_call& call)
{
    return send_vehicle_flag(call, 1);
}

int server_set_vehicle_invulnerable(const c_script_call& call)
{
    return send_vehicle_flag(call, 2);
}

int server_set_vehicle_tooltip(const c_script_call& call)
{
    const mm_string text = call.text(2);
    call.operators().set_vehicle_tooltip(call.id(1), text);
    call.network().send_to_all<c_server_to_client_event_set_vehicle_tooltip>(call.id(1), text);
    return answer_vehicle_exists(call);
}

int server_set_vehicle_transponder(const c_script_call& call)
{
    call.operators().set_vehicle_transponder(call.id(1), call.flag(2));
    return answer_vehicle_exists(call);
}

// Lets the author notice a misspelled name, since the functions that change components have no result.
static void note_missing_component(const c_script_call& call, const c_script_component_key& key)
{
    const std::string part = key.name ? "called \"" + std::string(key.name->c_str()) + "\""
                                      : "at voxel " + std::to_string(key.voxel.x) + ", " + std::to_string(key.voxel.y) +
                                            ", " + std::to_string(key.voxel.z);
    call.note_no_effect("the vehicle has no such part " + part + ".");
}

int server_add_damage(const c_script_call& call)
{
    constexpr float max_radius = 4; // meters
    const float damage = clamped(call.number(2), 0.0f, 100.0f) * 800;
    const float radius = clamped(call.count == 6 ? call.number(6) : damage / 2000, 0.0f, max_radius);
    const c_script_component_key part{.vehicle_id = call.id(1), .voxel = call.voxel(3)};
    if (!call.operators().add_damage(part.vehicle_id, damage, radius, part.voxel))
        note_missing_component(call, part);
    return 0;
}

// ---- Components. The number of arguments tells whether a name or a voxel follows the vehicle id ----

static int answer_component_data(const c_script_call& call, e_script_component kind)
{
    const c_scene_vehicle_component_dynamic_base* const component =
        call.operators().find_component(kind, call.component(1, call.count == 4));
    if (!component)
        return call.results(nullptr, false);
    component->push_lua_data(call.lua);
    return 1 + call.results(true);
}

int server_get_vehicle_sign(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::sign);
}

int server_get_vehicle_button(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::button);
}

int server_get_vehicle_seat(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::seat);
}

int server_get_vehicle_dial(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::dial);
}

int server_get_vehicle_tank(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::tank);
}

int server_get_vehicle_battery(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::battery);
}

int server_get_vehicle_hopper(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::hopper);
}

int server_get_vehicle_weapon(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::weapon);
}

int server_get_vehicle_rope_hook(const c_script_call& call)
{
    return answer_component_data(call, e_script_component::rope_hook);
}

static void check_component(const c_script_call& call, e_script_component kind, const c_script_component_key& key)
{
    if (call.operators().lacks_component(kind, key))
        note_missing_component(call, key);
}

// Queues an action whose values follow the component's name or voxel. Missing values are 0.
static int queue_action_for_script(const c_script_call& call, c_script_component_action::e_kind kind)
{
    const bool is_by_voxel = call.count >= 5;
    const int first = is_by_voxel ? 5 : 3;
    const bool is_keypad = kind == c_script_component_action::keypad;
    const c_script_component_key key = call.component(1, is_by_voxel);
    if (!call.operators().queue_component_action(key, {.value_a = call.number(first),
                                                       .value_b = is_keypad ? call.number(first + 1) : 0,
                                                       .value_c = is_keypad ? 0 : call.integer(first + 1),
                                                       .kind = kind}))
        note_missing_component(call, key);
    const uint32_t type = call.id(first + 1);
    if (kind == c_script_component_action::tank && type >= fluid_type_count)
        call.note_no_effect("there is no fluid " + std::to_string(call.integer(first + 1)) + ".");
    else if (kind == c_script_component_action::hopper && type >= c_vehicle_coal_island::material_count)
        call.note_no_effect("there is no resource " + std::to_string(call.integer(first + 1)) + ".");
    return 0;
}

int server_press_vehicle_button(const c_script_call& call)
{
    return queue_action_for_script(call, c_script_component_action::button_press);
}

int server_set_vehicle_keypad(const c_script_call& call)
{
    return queue_action_for_script(call, c_script_component_action::keypad);
}

int server_set_vehicle_tank(const c_script_call& call)
{
    return queue_action_for_script(call, c_script_component_action::tank);
}

int server_set_vehicle_battery(const c_script_call& call)
{
    return queue_action_for_script(call, c_script_component_action::battery);
}

int server_set_vehicle_hopper(const c_script_call& call)
{
    return queue_action_for_script(call, c_script_component_action::hopper);
}

int server_set_vehicle_weapon(const c_script_call& call)
{
    return queue_action_for_script(call, c_script_component_action::weapon);
}

int server_set_vehicle_seat(const c_script_call& call)
{
    const int first = call.count - 10;
    std::array<bool, 6> buttons;
    for (int i = 0; i < 6; ++i)
        buttons[static_cast<size_t>(i)] = call.flag(first + 4 + i);
    // The seat's axes receive the second, first, fourth and third number. The seat itself swaps the first pair.
    const c_script_component_key seat = call.component(1, call.count == 15);
    check_component(call, e_script_component::seat, seat);
    call.operators().set_vehicle_seat(
        seat, {call.number(first), call.number(first + 1), call.number(first + 3), call.number(first + 2)}, buttons,
        call.flag(call.count));
    return 0;
}

int server_set_seated(const c_script_call& call)
{
    const c_script_component_key seat = call.component(2, call.count == 5);
    check_component(call, e_script_component::seat, seat);
    const bool is_accepted = call.operators().set_seated(call.network(), call.id(1), seat);
    const c_pseudo_object* const object = call.operators().find_object(call.id(1));
    if (!is_accepted && object && object->state == e_pseudo_object_state::live &&
        call.operators().find_component(e_script_component::seat, seat))
        call.note_no_effect("the seat is taken, or isn't made for who should sit there.");
    return 0;
}

int server_get_character_vehicle(const c_script_call& call)
{
    return call.result_or(call.operators().get_character_vehicle(call.id(1)), 0);
}

int server_spawn_vehicle_rope(const c_script_call& call)
{
    const c_script_component_key first = call.component(1, true), second = call.component(5, true);
    check_component(call, e_script_component::rope_hook, first);
    check_component(call, e_script_component::rope_hook, second);
    call.operators().spawn_vehicle_rope(first, second, call.number(9), call.id(10));
    return 0;
}
