// What the local player's keys do with each item.
#include "characters/character_equipment.h"
#include "game/characters/equipment.h"

#include "characters/character.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "game/characters/attachments.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_state.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/player_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/solid_ray.h"
#include "platform/settings/content_packs.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/scene.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "vehicle/framework/component_base.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/weapons/projectile_types.h"
#include "world_objects/weapons/projectiles.h"

bool are_weapons_allowed()
{
    return !get_game_mode_settings().ceasefire && get_content_pack_flags().weapons_content_enabled;
}

// Returns the distance from the character's eyes to the first obstacle in the direction, at most `reach`.
static double get_free_distance(mm_physics_scene& physics, const c_scene_object_character& character,
                                const mm_vec3d& direction, double reach)
{
    const mm_vec3d eyes = character.get_head_position();
    // Rays see the world after a step in flight, while the character's position is from before it.
    const mm_vec3d from =
        physics.is_step_pending() ? eyes + vec3d_init_from_vec3(character.velocity / ticks_per_second) : eyes;
    const auto is_transparent = [&](const mm_physics_scene_object& object)
    {
        const c_physics_user_record* const owner = object.owner;
        const bool is_living =
            owner && (owner->kind == e_physics_user::character || owner->kind == e_physics_user::creature);
        return owner == &character.user_record ||
               (!is_living && object.collision_flags & physics_flag_no_contact_response);
    };
    mm_raycast_hit hit;
    return raycast_body(physics, {from, from + direction * reach}, is_transparent, hit)
               ? vec3d_distance(from, hit.point)
               : reach;
}

mm_vec3d get_release_point(mm_physics_scene& physics, const c_scene_object_character& character, const mm_vec3d& point)
{
    constexpr double clearance = 0.15; // meters; for the size of what is released
    const mm_vec3d eyes = character.get_head_position();
    const double length = vec3d_distance(eyes, point);
    const mm_vec3d direction = vec3d_normalized(point - eyes);
    const double distance = get_free_distance(physics, character, direction, length + clearance);
    return distance < length + clearance ? eyes + direction * max(distance - clearance, 0.0) : point;
}

namespace
{

// One key change for one item. The operations change `item`, a copy of the slot.
struct c_equipment_use
{
    void dispatch();

    void use_parachute();
    void use_line();
    void use_defibrillator();
    void use_first_aid();
    void use_oxygen_mask();
    void use_radio();
    void use_welding_torch(bool can_burn);
    void toggle();
    void launch_flare(bool from_gun);
    void place_bomb();
    void fire_single_shot(float speed, float spread, int32_t projectile_type, int32_t reload_ticks);
    void hold_trigger(int32_t reload_ticks);
    void request_reload(int32_t ticks);
    void explain_silent_weapon() const;

    // Spends one use on a primary press, and makes the item active until the key is released.
    bool spend_use(bool is_possible = true);
    bool is_primary_press() const { return pressed && primary; }
    bool is_secondary_press() const { return pressed && !primary; }
    bool has_free_hands() const { return character.action_state != e_character_action::carrying_object; }
    mm_vec3 get_aim() const { return vec3_init_from_vec3d(character.held_item_transform.columns[2].xyz); }
    mm_vec3d get_hand() const
    {
        return get_release_point(context.physics, character, character.held_item_transform.columns[3].xyz);
    }

    const c_character_context& context;
    c_scene_object_character& character;
    c_request_queue& requests;
    const int32_t slot;
    const bool pressed;
    const bool primary;
    c_item_data item;
    bool plays_cue = false;
    float cue_pitch = 1;
};

bool c_equipment_use::spend_use(bool is_possible)
{
    if (!primary)
        return false;
    item.is_active = pressed && is_possible && item.uses > 0;
    item.uses -= item.is_active;
    plays_cue = item.is_active;
    return item.is_active;
}

void c_equipment_use::toggle()
{
    if (!is_primary_press() || item.oxygen <= 0)
        return;
    item.is_active = !item.is_active;
    plays_cue = true;
    cue_pitch = item.is_active ? 1 : 0.9f;
}

void c_equipment_use::use_parachute()
{
    if (is_primary_press() && can_open_parachute(character))
    {
        item.is_active = true;
        --item.uses;
    }
    else if (is_secondary_press())
        item.is_active = false;
    set_parachute_open(context, *character.record, item.is_active);
}

void c_equipment_use::use_line()
{
    constexpr int32_t rope_length_steps = 6;
    const c_interaction_state& interaction = *context.logic.interaction;
    c_scene_vehicle_component_base* const target = interaction.find_target_component(context.scene);
    if (is_primary_press() && target && target->as_rope_hook())
        send_record<c_client_to_server_request_use_rope_hook>(requests, *interaction.target_component, slot, item,
                                                              true);
    else if (is_secondary_press() && item.item == c_item_data::inventory_equipment_rope && !item.is_active)
        item.uses = item.uses + 1 < rope_length_steps ? item.uses + 1 : 0;
    else if (is_secondary_press() && item.item == c_item_data::inventory_equipment_hose)
        item.uses = item.uses == 0; // spray mode
}

void c_equipment_use::use_defibrillator()
{
    const c_pseudo_object* const patient = context.logic.interaction->find_patient(context.scene);
    if (!spend_use(patient && patient->pseudo_health <= 0 && patient->pseudo_incapacitated_ticks > 0))
        return;
    item.oxygen = 0;
    send_record<c_client_to_server_request_recover_character>(requests, patient->id, 30.0f, true);
}

void c_equipment_use::use_first_aid()
{
    const c_pseudo_object* const hovered = context.logic.interaction->find_patient(context.scene);
    const c_pseudo_object& patient = hovered ? *hovered : *character.record;
    if (spend_use(patient.pseudo_health > 0 && patient.pseudo_health < patient.pseudo_max_health))
        send_record<c_client_to_server_request_recover_character>(requests, patient.id, 50.0f, false);
}

void c_equipment_use::use_oxygen_mask()
{
    plays_cue = item.is_active = is_primary_press() && item.oxygen > 0 && character.record->pseudo_oxygen < 100;
    if (!item.is_active)
        return;
    const float breath = min(item.oxygen, 10.0f);
    item.oxygen -= breath;
    character.pending_oxygen += 10 * breath;
}

void c_equipment_use::use_radio()
{
    constexpr int32_t last_channel = 8, off = -1;
    if (primary)
        item.is_active = pressed && item.uses != off && item.oxygen > 0;
    else if (pressed && !item.is_active)
        item.uses = item.uses < last_channel ? item.uses + 1 : off;
}

void c_equipment_use::use_welding_torch(bool can_burn)
{
    item.is_active = is_primary_press() && item.oxygen > 0 && can_burn;
    character.equipment->has_welded_rod = false;
}

void c_equipment_use::launch_flare(bool from_gun)
{
    if (from_gun && is_secondary_press())
        request_reload(80);
    if (!spend_use(!from_gun || (character.reload_ticks == 0 && has_free_hands())))
        return;
    c_client_to_server_request_launch_flare request = make_handheld_flare(from_gun);
    request.position = get_hand();
    request.velocity = character.velocity + get_aim() * request.launch_value;
    send_record<c_client_to_server_request_launch_flare>(requests, std::move(request));
}

void c_equipment_use::place_bomb()
{
    const c_bomb_placement& placement = context.local_player.bomb_placement;
    if (spend_use(has_free_hands() && placement.is_valid))
        send_record<c_client_to_server_request_place_bomb>(requests, placement.component, placement.is_on_component,
                                                           placement.object_id, placement.transform);
}

void c_equipment_use::request_reload(int32_t ticks)
{
    if (character.reload_ticks != 0)
        return;
    send_record<c_client_to_server_request_reload_handheld_equipment>(requests, character.record->id, ticks);
    plays_cue = true;
}

void c_equipment_use::fire_single_shot(float speed, float spread, int32_t projectile_type, int32_t reload_ticks)
{
    if (is_secondary_press())
        request_reload(reload_ticks);
    if (spend_use(character.fire_cooldown == 0 && character.reload_ticks == 0 && has_free_hands()))
        fire_handheld_projectile(context, character, 0.25f, speed, spread, projectile_type);
}

void c_equipment_use::hold_trigger(int32_t reload_ticks)
{
    if (primary)
        item.is_active = pressed && item.uses > 0;
    else if (pressed)
        request_reload(reload_ticks);
}

bool is_weapon_content(c_item_data::e_item item)
{
    return item >= c_item_data::inventory_equipment_c4 && item <= c_item_data::inventory_equipment_grenade;
}

void c_equipment_use::explain_silent_weapon() const
{
    const e_text reason =
        get_game_mode_settings().ceasefire ? e_text::weapons_refused_by_rules : e_text::weapons_content_missing;
    if (is_primary_press())
        explain_refusal(context, get_localized_text(e_text::weapons_disabled), get_localized_text(reason));
}

void c_equipment_use::dispatch()
{
    if (is_weapon_content(item.item) && !are_weapons_allowed())
    {
        item.is_active = false;
        return explain_silent_weapon();
    }
    switch (item.item)
    {
    case c_item_data::inventory_outfit_parachute:
        return use_parachute();
    case c_item_data::inventory_equipment_binoculars:
        item.is_active = is_primary_press();
        return;
    case c_item_data::inventory_equipment_night_vision_binoculars:
        plays_cue = item.oxygen > 0 && item.is_active != is_primary_press();
        item.is_active = is_primary_press() && item.oxygen > 0;
        return;
    case c_item_data::inventory_equipment_cable:
    case c_item_data::inventory_equipment_hose:
    case c_item_data::inventory_equipment_rope:
        return use_line();
    case c_item_data::inventory_equipment_defibrillator:
        return use_defibrillator();
    case c_item_data::inventory_equipment_first_aid:
        return use_first_aid();
    case c_item_data::inventory_equipment_flare:
        return launch_flare(false);
    case c_item_data::inventory_equipment_flaregun:
        return launch_flare(true);
    case c_item_data::inventory_equipment_oxygen_mask:
        return use_oxygen_mask();
    case c_item_data::inventory_equipment_radio:
        return use_radio();
    case c_item_data::inventory_equipment_c4:
        return place_bomb();
    case c_item_data::inventory_equipment_speargun:
        return fire_single_shot(80, 0, projectile_spear, 100);
    case c_item_data::inventory_equipment_pistol:
        return fire_single_shot(600, 0.003f, projectile_pistol, 80);
    case c_item_data::inventory_equipment_smg:
        return hold_trigger(100);
    case c_item_data::inventory_equipment_rifle:
        return hold_trigger(120);
    case c_item_data::inventory_equipment_flashlight:
    case c_item_data::inventory_equipment_radio_signal_locator:
    case c_item_data::inventory_equipment_geiger_counter:
        return toggle();
    case c_item_data::inventory_equipment_remote_control:
        if (is_secondary_press() && !item.is_active)
            item.uses = item.uses < 8 ? item.uses + 1 : 0; // the channel
        return toggle();
    case c_item_data::inventory_equipment_strobe_light:
    case c_item_data::inventory_equipment_strobe_light_infrared:
    case c_item_data::inventory_equipment_transponder:
        if (is_secondary_press())
            item.uses = item.uses == 0; // switches itself on under water
        return toggle();
    case c_item_data::inventory_equipment_fire_extinguisher:
        item.is_active = is_primary_press() && item.oxygen > 0;
        return;
    case c_item_data::inventory_equipment_underwater_welding_torch:
        return use_welding_torch(/*can_burn*/ true);
    case c_item_data::inventory_equipment_welding_torch:
        return use_welding_torch(character.submersion <= 0);
    case c_item_data::inventory_equipment_dog_whistle:
        item.is_active = is_primary_press();
        return;
    case c_item_data::inventory_equipment_c4_detonator:
        plays_cue = item.is_active = pressed;
        if (pressed)
            send_record<c_client_to_server_request_detonate_bomb>(requests, 0);
        return;
    case c_item_data::inventory_equipment_grenade:
        if (spend_use(has_free_hands()))
            send_record<c_client_to_server_request_spawn_grenade>(
                requests, get_hand(), character.velocity + get_aim() * grenade_throwing_speed);
        return;
    case c_item_data::inventory_equipment_glowstick:
        if (spend_use())
            send_record<c_client_to_server_request_launch_glowstick>(requests, get_hand(),
                                                                     character.velocity + get_aim() * throwing_speed,
                                                                     std::bit_cast<int32_t>(item.color));
        return;
    default:
        if (!is_hand_weapon_ammunition(item.item))
            return;
        item.is_active = is_primary_press();
        if (item.is_active)
            request_reload(80);
    }
}

} // namespace

c_client_to_server_request_launch_flare make_handheld_flare(bool from_gun)
{
    constexpr auto red = static_cast<int32_t>(0xff2040ff);
    c_client_to_server_request_launch_flare request;
    request.launch_value = from_gun ? flare_gun_speed : throwing_speed;
    request.flare_color = red;
    request.flare = request.alt_kind = request.parachute = from_gun;
    return request;
}

bool can_open_parachute(const c_scene_object_character& character, float min_fall_speed)
{
    const c_item_data& outfit = character.record->inventory.get_outfit_item();
    return outfit.item == c_item_data::inventory_outfit_parachute && outfit.uses >= 1 && !character.is_grounded &&
           character.submersion <= 0 && character.velocity.y < -min_fall_speed;
}

void use_equipment(const c_character_context& context, c_scene_object_character& character, uint32_t slot, bool pressed,
                   bool primary, const mm_vec3& view_direction)
{
    c_pseudo_object& record = *character.record;
    if (!character.is_local || slot >= c_character_inventory::slot_count)
        return;
    const c_item_data before = record.inventory.slots[slot];
    if (before.item == c_item_data::inventory_none || (primary && before.is_surpressed))
        return;

    c_equipment_use use = {context, character, context.network.requests, static_cast<int32_t>(slot), pressed,
                           primary, before};
    use.dispatch();
    if (use.item != before)
    {
        apply_item_state(context, record, slot, use.item);
        send_record<c_client_to_server_request_on_use_inventory_equipment>(use.requests, use.slot, use.item,
                                                                           view_direction);
    }
    if (use.plays_cue)
        send_record<c_client_to_server_request_play_equipment_sfx>(
            use.requests, before.item, primary ? "primary" : "secondary", true, 1.0f, use.cue_pitch);
    if (get_item_definition(before.item).flags & item_used_up && use.item.uses < 1)
    {
        record.set_inventory_item(slot, {});
        send_record<c_client_to_server_request_sync_item_slot>(use.requests, use.slot, c_item_data());
        show_inventory(context, record);
    }
}

bool has_second_use(c_item_data::e_item item)
{
    switch (item)
    {
    case c_item_data::inventory_outfit_parachute:
    case c_item_data::inventory_equipment_rope:
    case c_item_data::inventory_equipment_hose:
    case c_item_data::inventory_equipment_radio:
    case c_item_data::inventory_equipment_remote_control:
    case c_item_data::inventory_equipment_strobe_light:
    case c_item_data::inventory_equipment_strobe_light_infrared:
    case c_item_data::inventory_equipment_transponder:
        return true;
    default:
        return is_reloadable_weapon(item);
    }
}

void set_parachute_open(const c_character_context& context, c_pseudo_object& record, bool open)
{
    if (record.is_parachute_open == open)
        return;
    apply_parachute_state(record, open);
    record.is_parachute_active = open;
    send_record<c_client_to_server_request_set_parachute_open>(context.network.requests, open);
}

void select_item_slot(const c_character_context& context, c_pseudo_object& record, uint32_t slot)
{
    if (slot >= c_character_inventory::slot_count)
        return;
    c_request_queue& requests = context.network.requests;
    const uint32_t held_slot = record.inventory.get_active_slot_index();
    c_item_data held = record.inventory.slots[held_slot];
    if (held.item != c_item_data::inventory_none && !(get_item_definition(held.item).flags & item_works_when_put_away))
    {
        held.is_active = false;
        send_record<c_client_to_server_request_on_use_inventory_equipment>(requests, static_cast<int32_t>(held_slot),
                                                                           held, mm_vec3());
        apply_item_state(context, record, held_slot, held);
    }
    send_record<c_client_to_server_request_set_active_inventory_slot>(requests, static_cast<int32_t>(slot));
    set_character_active_item_slot(context, record, slot);
    if (const c_item_data::e_item item = record.inventory.get_active_item().item; item != c_item_data::inventory_none)
        send_record<c_client_to_server_request_play_equipment_sfx>(requests, item, "swap", true, 1.0f, 1.0f);
}

void drop_item(const c_character_context& context, c_pseudo_object& record, uint32_t slot)
{
    const c_item_data& item = record.inventory.get_item_slot(slot);
    if (item.item == c_item_data::inventory_none)
        return;
    const c_scene_object_character* const character = record.get_character();
    mm_mat4d transform = record.transform;
    if (character && get_item_definition(item.item).category == e_item_category::outfit)
    {
        mat4d_set_rotation_z_to_direction(transform, -character->tail_offset);
        transform.columns[3].xyz = character->get_position() + vec3d_init_from_vec3(character->tail_offset * 0.05f);
    }
    else if (character && !character->is_ragdoll && slot == record.inventory.get_active_slot_index())
    {
        // Not for somebody who lies on the ground: in front of their eyes may be below it.
        transform = character->held_item_transform;
        transform.columns[3].xyz =
            get_release_point(context.physics, *character, transform.columns[3].xyz + transform.columns[2].xyz * 0.1);
    }

    // The server drops its own copy of the slot, which doesn't know the charge that was spent here.
    if (record.is_local_character)
        send_record<c_client_to_server_request_sync_item_slot>(context.network.requests, static_cast<int32_t>(slot),
                                                               item);
    send_record<c_client_to_server_request_discard_inventory_item>(context.network.requests, static_cast<int32_t>(slot),
                                                                   item, record.id, transform,
                                                                   character ? character->velocity : mm_vec3());
}

namespace
{
struct c_shot_line
{
    mm_vec3d start;
    mm_mat3 frame; // its z axis is the direction
};
} // namespace

// Returns the line from the muzzle to what the character looks at. A target closer than the muzzle's tip is shot from
// the eyes, because the shot would start behind it.
static c_shot_line get_shot_line(mm_physics_scene& physics, const c_scene_object_character& character,
                                 const mm_vec3d& muzzle)
{
    constexpr double nearest = 1.2, farthest = 250; // meters from the eyes; a rifle's muzzle is 0.9 m in front of them
    const mm_vec3d eyes = character.get_head_position();
    const mm_vec3d forward = character.held_item_transform.columns[2].xyz;
    const double distance = get_free_distance(physics, character, forward, farthest);
    const bool is_near = distance < nearest;
    const mm_vec3d direction = is_near ? forward : vec3d_normalized(eyes + forward * distance - muzzle);
    mm_mat4d frame;
    mat4d_set_rotation_z_to_direction(frame, vec3_init_from_vec3d(direction));
    return {is_near ? eyes : muzzle, mat4d_get_rotation(frame)};
}

// The projectile also has the shooter's own velocity. The server adds it to the one that is sent.
void fire_handheld_projectile(const c_character_context& context, c_scene_object_character& character,
                              float muzzle_distance, float speed, float spread, int32_t projectile_type)
{
    if (!character.is_local)
        return;
    const float scatter = spread + vec3_length(character.recoil) / 2;
    const float yaw = random_lcg_range_f32(character.random_state, -scatter, scatter);
    const float pitch = random_lcg_range_f32(character.random_state, -scatter, scatter);
    const mm_vec3d muzzle = character.held_item_transform * mm_vec3d{0, 0, muzzle_distance};
    const auto [start, frame] = get_shot_line(context.physics, character, muzzle);
    const mm_vec3 direction = frame * vec3_rotate_y(vec3_rotate_x({0, 0, 1}, pitch), yaw);

    context.scene.projectiles->add_projectile(projectile_type, e_ammunition::kinetic,
                                              start + get_projectile_lead(character.velocity),
                                              character.velocity + direction * speed, direction, character.peer_id);
    send_record<c_client_to_server_request_spawn_projectile>(context.network.requests, projectile_type, 0,
                                                             start - character.get_position(), direction * speed,
                                                             direction, character.peer_id);
    post_event(context.logic_to_game, c_event_logic_to_game_add_camera_shake{0.05f, true});
}
