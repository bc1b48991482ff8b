// The state and the per-tick upkeep of items.
#include "game/characters/equipment.h"

#include "audio/sfx_definition.h"
#include "characters/character.h"
#include "characters/character_equipment.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/water_trails.h"
#include "foundation/math/grid_noise.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "game/characters/local_player.h"
#include "game/characters/rod_welding.h"
#include "game/characters/survival.h"
#include "game/game_logic.h"
#include "game/interaction/interaction_state.h"
#include "network/events/component_events.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "network/requests/interaction_requests.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "serialisation/characters/item_definition.h"
#include "serialisation/game_settings.h"
#include "vehicle/components/propulsion/rope_hook/rope_hook.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"
#include "world_objects/ropes/ropes.h"
#include "world_objects/weapons/projectile_types.h"

static constexpr float whistle_seconds_per_tick = 0.016f;

static bool is_line(c_item_data::e_item item)
{
    return item == c_item_data::inventory_equipment_cable || item == c_item_data::inventory_equipment_hose ||
           item == c_item_data::inventory_equipment_rope;
}

void show_inventory(const c_character_context& context, const c_pseudo_object& record)
{
    if (&record != context.scene.local_player)
        return;
    c_event_logic_to_game_update_inventory_ui shown;
    std::copy(std::begin(record.inventory.slots), std::end(record.inventory.slots), shown.items);
    shown.active_slot = static_cast<int32_t>(record.inventory.get_active_slot_index());
    post_event(context.logic_to_game, shown);
}

void set_character_active_item_slot(const c_character_context& context, c_pseudo_object& record, uint32_t slot)
{
    if (slot >= c_character_inventory::slot_count)
        return;
    record.inventory.active_item_index = slot;
    show_inventory(context, record);
    if (c_scene_object_character* const character = record.get_character())
    {
        character->reload_ticks = character->fire_cooldown = 0;
        character->recoil = {};
    }
}

void apply_parachute_state(c_pseudo_object& record, bool open)
{
    if (std::exchange(record.is_parachute_open, open) == open)
        return;
    c_scene_object_character* const character = record.get_character();
    if (open)
        record.parachute_factor = 0;
    else if (character)
    {
        character->is_parachute_deployed = false;
        if (character->animation.primary == character_animation_parachute)
            character->animation.set_primary_animation(character_animation_fall);
    }
}

void play_equipment_sound(const c_scene& scene, c_scene_object_character& character, c_item_data::e_item item,
                          std::string_view cue, bool start, float volume, float pitch)
{
    // Nothing is audible in this program, so all cues share one definition with a single layer.
    static const c_sfx_definition definition = {.sfx_name = "equipment", .layers = {{}}};

    const c_item_sound* const sound = find_item_sound(item, cue);
    if (!sound)
        return;
    c_audio_loop_emitter& emitter = character.equipment_sound;
    if (std::exchange(character.equipment->sound, sound) != sound)
        emitter.set_definition(character.record->id, &definition);
    const float gain = sound->gain * clamped(volume, 0.0f, 1.0f);
    if (sound->is_loop)
        emitter.update(gain, start, character.get_position(), pitch, 1);
    else if (start)
        emitter.play(gain, pitch, character.get_position(), false);
    if (start)
        scene.env_data->add_influence_sphere(sound->range * gain, character.get_position());
}

// ---- Item state ----

static void kick_recoil(c_scene_object_character& character, float vertical, float horizontal)
{
    character.recoil.y -= random_lcg_range_f32(character.random_state, vertical, 2 * vertical) * 0.5f;
    character.recoil.x += random_lcg_range_f32(character.random_state, -horizontal, horizontal);
}

// The view is in first person while the binoculars are raised.
static void apply_optics_state(c_local_player& player, c_scene_object_character& character, const c_item_data& item)
{
    const bool is_night_vision = item.item == c_item_data::inventory_equipment_night_vision_binoculars;
    const bool was_raised = std::exchange(player.zoom_view_active, item.is_active);
    if (item.is_active && !was_raised)
        player.saved_third_person_view = std::exchange(character.third_person_view, false);
    else if (!item.is_active && was_raised)
        character.third_person_view = player.saved_third_person_view;
    player.view.is_zoomed = item.is_active;
    player.view.zoom_factor = is_night_vision ? 0.2f : 0.1f;
    if (!is_night_vision)
        return;
    player.night_vision_active = item.is_active;
    player.night_vision_intensity = 0;
}

void apply_item_state(const c_character_context& context, c_pseudo_object& record, uint32_t slot,
                      const c_item_data& item)
{
    constexpr float long_tap_seconds = 0.5f;
    constexpr size_t max_taps = 16;

    c_scene_object_character* const character = record.get_character();
    if (record.type != e_dynamic_object_type::character || slot >= c_character_inventory::slot_count)
        return;
    record.set_inventory_item(slot, item);
    show_inventory(context, record);
    if (item.item == c_item_data::inventory_outfit_parachute)
        apply_parachute_state(record, item.is_active);
    else if (item.item == c_item_data::inventory_equipment_flashlight)
        record.is_flashlight = item.is_active;
    else if (is_line(item.item) && !item.is_active)
    {
        context.scene.ropes->drop_held_rope(context.physics, record.id);
        context.scene.ropes->drop_waiting_held_rope(record.char_network_peer_id);
    }
    if (!character)
        return;

    c_whistle_taps& whistle = character->equipment->whistle;
    switch (item.item)
    {
    case c_item_data::inventory_equipment_binoculars:
    case c_item_data::inventory_equipment_night_vision_binoculars:
        if (character->is_local)
            apply_optics_state(context.local_player, *character, item);
        break;
    case c_item_data::inventory_equipment_radio:
        if (character->is_local)
            post_event(context.logic_to_game, c_event_logic_to_game_set_voice_chat{item.is_active});
        break;
    case c_item_data::inventory_equipment_speargun:
        if (item.is_active)
            kick_recoil(*character, 0.1f, 0.02f);
        break;
    case c_item_data::inventory_equipment_pistol:
        if (item.is_active)
        {
            character->fire_cooldown = 6;
            kick_recoil(*character, 0.05f, 0.05f);
        }
        break;
    case c_item_data::inventory_equipment_dog_whistle:
        if (g_is_server && !item.is_active && whistle.hold_time > 0 && whistle.is_long.size() < max_taps)
        {
            whistle.is_long.push_back(std::exchange(whistle.hold_time, 0.0f) >= long_tap_seconds);
            whistle.time_since_tap = 0;
        }
        break;
    default:
        break;
    }
}

// ---- Before the scene update ----

static void finish_reload(const c_character_context& context, c_pseudo_object& record)
{
    c_character_inventory& inventory = record.inventory;
    const bool is_free = get_game_mode_settings().infinite_ammo;
    const c_reload_result result = is_reloadable_weapon(inventory.get_active_item().item)
                                       ? inventory.reload_held_weapon(is_free)
                                       : inventory.load_ammo_into_weapon(is_free);
    if (result.ammunition != c_item_data::inventory_none)
        send_record<c_client_to_server_request_play_equipment_sfx>(context.network.requests, result.ammunition,
                                                                   "secondary", true, 1.0f, 1.0f);
    for (const uint32_t slot : std::span(result.changed_slots, result.changed_count))
        send_record<c_client_to_server_request_sync_item_slot>(context.network.requests, static_cast<int32_t>(slot),
                                                               inventory.slots[slot]);
    show_inventory(context, record);
}

// Keeps the end of a held line in the hand, and drops it when the hand holds something else.
static void hold_line(const c_character_context& context, c_scene_object_character& character)
{
    c_rope* const rope = context.scene.ropes->find_held_rope(character.record->id);
    if (!rope)
        return;
    const c_item_data::e_item item = character.record->inventory.get_active_item().item;
    if (!is_line(item))
    {
        if (character.attach_countdown == 0)
            context.scene.ropes->drop_held_rope(context.physics, character.record->id);
        return;
    }
    const mm_vec3d in_hand = item == c_item_data::inventory_equipment_cable  ? mm_vec3d{0.01, -0.04, 0.08}
                             : item == c_item_data::inventory_equipment_hose ? mm_vec3d{0.02, -0.02, 0.04}
                                                                             : mm_vec3d{0.02, -0.025, 0.08};
    for (const mm_physics_scene_object* const body :
         {character.capsule, character.capsule_crouched}) // it is anchored on one
        rope->set_held_end_point(context.physics,
                                 vec3_init_from_vec3d(mat4d_inverse_transform_point(
                                     body->transform, character.held_item_transform * in_hand)),
                                 *body);
}

static void pose_head_and_arms(c_scene_object_character& character)
{
    const c_item_data& held = character.record->inventory.get_active_item();
    const bool is_two_handed = get_item_definition(held.item).category == e_item_category::large;
    const bool is_aimed = is_reloadable_weapon(held.item) && held.is_active;
    const float max_yaw = pi * (is_aimed ? 0.2f : is_two_handed ? 0.25f : 0.3f);
    const float max_pitch = pi * (is_aimed ? 0.2f : is_two_handed ? 0.35f : 0.3f);
    character.head_yaw = character.is_seated() ? clamped(character.look_yaw, -max_yaw, max_yaw) : 0;
    character.head_pitch = clamped(character.look_pitch, -max_pitch, max_pitch);

    const bool is_raised = held.item != c_item_data::inventory_none && !held.is_surpressed;
    character.raised_item_weight
        .set_target(!is_raised                   ? 0
                    : character.is_crouching     ? 1
                    : character.wanted_speed > 0 ? 0.8f
                                                 : 0.95f)
        .update();
    character.reload_blend.set_target(character.reload_ticks > 0 ? 1 : 0).update();
}

void prepare_held_equipment(const c_character_context& context, c_scene_object_character& character)
{
    c_pseudo_object& record = *character.record;
    const bool is_alive = record.pseudo_health > 0;
    const bool has_no_hand = !is_alive || character.is_held() ||
                             character.action_state == e_character_action::carrying_character ||
                             character.action_state == e_character_action::carrying_creature;
    for (uint32_t slot = 1; slot < c_character_inventory::slot_count; ++slot)
    {
        // Climbers keep hold of a line, or nobody could take it from a boat up to a pier.
        const bool hands_taken =
            has_no_hand || (character.is_on_ladder() && !is_line(record.inventory.slots[slot].item));
        if (!record.inventory.refresh_in_hand(slot, hands_taken))
            continue;
        const c_item_data item = record.inventory.slots[slot];
        if (character.is_local && is_alive && hands_taken && is_line(item.item) &&
            context.scene.ropes->find_held_rope(record.id))
            post_event(context.logic_to_game,
                       c_event_logic_to_game_notification{get_item_display_name(item.item),
                                                          "You let go of it, because your hands are taken.",
                                                          notification_warning});
        apply_item_state(context, record, slot, item);
    }
    hold_line(context, character);
    character.recoil *= 0.9f;
    character.fire_cooldown -= character.fire_cooldown > 0;
    if (character.reload_ticks > 0 && --character.reload_ticks == 0 && character.is_local)
        finish_reload(context, record);
    if (character.draw_state)
        pose_head_and_arms(character);
}

// ---- After the scene update ----

namespace
{

// One tick of all items of one character. An effect that no item has kept alive during the tick ends with it.
class c_equipment_upkeep
{
public:
    c_equipment_upkeep(const c_character_context& tick_context, c_scene_object_character& holder)
        : context(tick_context), scene(tick_context.scene), character(holder), effects(*holder.equipment)
    {
    }

    void update_slot(uint32_t slot);
    void end_unused_effects();

    bool has_changed = false; // the local player's inventory

private:
    void update_item(c_item_data& item, bool is_held);
    void drain(c_item_data& item) const;
    void loop_cue(const c_item_data& item, std::string_view cue, float volume = 1, float pitch = 1);
    void spray(const mm_vec3d& position, const mm_vec3& velocity);
    void update_line(c_item_data& item, bool is_held);
    void spray_hose(const c_item_data& item, c_scene_vehicle_component_rope_hook& hook);
    void spray_extinguisher();
    void show_compass() const;
    void update_beacon(c_item_data& item);
    void update_radio(c_item_data& item);
    void update_remote_control(c_item_data& item);
    void update_locator();
    void read_locator(c_item_data& item) const;
    void weld(c_item_data& item) const;
    void update_geiger_counter(c_item_data& item) const;
    void fire_automatic(c_item_data& item) const;

    const c_character_context& context;
    c_scene& scene;
    c_scene_object_character& character;
    c_character_equipment& effects;

    bool has_loop = false;
    bool has_spray = false;
    bool has_beacon = false;
    bool has_radio = false;
    bool has_remote_control = false;
    bool has_flashlight = false;
};

// The server saves the items of remote players and shows them to scripts, so it spends their charge too.
void c_equipment_upkeep::drain(c_item_data& item) const
{
    const c_item_definition& definition = get_item_definition(item.item);
    const bool is_spent_here = character.is_local || (g_is_server && character.is_player());
    if (!is_spent_here || definition.duration <= 0)
        return;
    item.oxygen = max(item.oxygen - definition.full_amount / definition.duration *
                                        static_cast<float>(scene.clock->get_character_rate()) / ticks_per_second,
                      0.0f);
    item.is_active = item.is_active && item.oxygen > 0;
}

void c_equipment_upkeep::loop_cue(const c_item_data& item, std::string_view cue, float volume, float pitch)
{
    play_equipment_sound(scene, character, item.item, cue, true, volume, pitch);
    has_loop = true;
}

// The velocity is in meters per tick. The water takes half of it.
void c_equipment_upkeep::spray(const mm_vec3d& position, const mm_vec3& velocity)
{
    if (!effects.spray)
        effects.spray = scene.water_trails->add_trail(true);
    effects.spray->push(position, velocity, false, {}, 1);
    has_spray = true;
}

void c_equipment_upkeep::update_line(c_item_data& item, bool is_held)
{
    const c_rope* rope = scene.ropes->find_held_rope(character.record->id);
    if (!rope && is_held && character.is_player()) // a client that has just joined gets its ropes without their holders
        rope = scene.ropes->attach_held_rope(context.physics,
                                             {character.record->id, character.peer_id, character.get_body()});
    if (character.attach_countdown == 0)
        item.is_active = is_held && rope;
    if (item.is_active && rope && rope->anchor_a.hook && item.item == c_item_data::inventory_equipment_hose &&
        item.uses == 1)
        spray_hose(item, *rope->anchor_a.hook);
}

void c_equipment_upkeep::spray_hose(const c_item_data& item, c_scene_vehicle_component_rope_hook& hook)
{
    constexpr float min_flow = 0.001f;

    const mm_vec3d nozzle = character.held_item_transform.columns[3].xyz;
    const float depth = max(scene.ocean->get_surface_height(nozzle) - static_cast<float>(nozzle.y), 0.0f);
    const float flow = hook.fluid_slot.drain_through_nozzle(nozzle, {.max_drain = 0.01f, .reservoir_pressure = depth});
    if (flow <= min_flow)
        return;
    const float scale = clamped((hook.fluid_slot.get_pressure_at(nozzle) - depth) / 50, 0.0f, 2.0f);
    const mm_vec3 own_speed = character.velocity * (2 / ticks_per_second);
    spray(nozzle, vec3_init_from_vec3d(character.held_item_transform.columns[2].xyz) *
                          (20 * std::sqrt(flow - min_flow) * scale) +
                      own_speed);
    if (scale > 0.02f)
        loop_cue(item, "hose", 0.25f + 0.375f * scale, 0.9f + 0.05f * scale);
}

void c_equipment_upkeep::spray_extinguisher()
{
    mm_mat4d raise;
    mat4d_set_rotation_x(raise, -0.5);
    const mm_mat4d frame = character.get_look_frame() * raise;
    const mm_vec3 direction = vec3_init_from_vec3d(frame.columns[2].xyz);
    const mm_vec3 step = character.velocity / ticks_per_second;
    spray(frame * mm_vec3d{-0.15, 0.2, 0.5} + vec3d_init_from_vec3(step * vec3_dot(direction, vec3_normalized(step))),
          direction * 0.5f + step * 2);
}

void c_equipment_upkeep::show_compass() const
{
    mm_vec2 backward = -vec3_get_xz(context.local_player.reference_rotation.columns[2]);
    const float heading = vec2_signed_angle(vec2_normalize(backward), {0, -1});
    post_event(context.logic_to_game,
               c_event_logic_to_game_update_inventory_ui_compass{
                   truncate_to_i32((heading < 0 ? heading + 2 * pi : heading) * 180 / pi) % 360});
}

void c_equipment_upkeep::update_beacon(c_item_data& item)
{
    const bool is_automatic = item.uses == 1;
    if (is_automatic && character.is_simulated_here())
        item.is_active = character.submersion > 0 && item.oxygen > 0;
    if (!item.is_active)
        return;
    drain(item);
    if (item.item != c_item_data::inventory_equipment_transponder || !g_is_server)
        return;
    if (!effects.transponder)
        effects.transponder = scene.env_data->get_character_transponder(static_cast<int32_t>(character.record->id));
    effects.transponder->position = character.get_position();
    effects.transponder->is_transmitting = has_beacon = true;
}

void c_equipment_upkeep::update_radio(c_item_data& item)
{
    if (item.uses < 0 || item.oxygen <= 0 || std::exchange(has_radio, true))
        return;
    if (!effects.radio)
        effects.radio = std::make_unique<c_character_radio>(scene);
    if (effects.radio->update(character, item))
        drain(item);
}

void c_equipment_upkeep::update_remote_control(c_item_data& item)
{
    if (item.oxygen <= 0 || std::exchange(has_remote_control, true))
        return;
    if (!effects.remote_control)
        effects.remote_control = std::make_unique<c_character_remote_control>(scene);
    effects.remote_control->update(character, item);
    drain(item);
}

constexpr float pulse_threshold = 10; // ticks between the pulses of the strongest signal

// Sends pulses whose rate grows with the nearest transponder's signal.
void c_equipment_upkeep::update_locator()
{
    float strength = 0;
    for (const mm_shared_ptr<c_scene_transponder>& beacon : scene.env_data->transponders)
    {
        if (beacon && beacon->is_transmitting)
            strength = max(
                strength,
                1 / (0.01f * static_cast<float>(vec3d_distance(beacon->position, character.get_position())) + 0.5f));
    }
    const float noise = gradient_noise_2d({128, 128}, static_cast<float>(context.network.network_tick % 128), 1);
    effects.locator_pulse_accumulator += clamped((noise / 128 * 0.1f + 1) * strength, 0.0f, 1.0f);
    if (effects.locator_pulse_accumulator < pulse_threshold)
        return;
    effects.locator_pulse_accumulator -= pulse_threshold;
    context.network.send_to_remote_peers<c_server_to_client_event_transponder_locator_pulse>(character.peer_id);
    if (character.is_local)
        receive_locator_pulse(scene, character, context.network.network_tick);
}

// Shows the signal's strength in percent. It falls when the next pulse is late.
void c_equipment_upkeep::read_locator(c_item_data& item) const
{
    const uint32_t last = effects.last_locator_pulse;
    const uint32_t interval = max(last - effects.previous_locator_pulse, context.network.network_tick - last);
    item.uses = truncate_to_i32(min(100 * pulse_threshold / static_cast<float>(max(interval, 1u)), 100.0f));
}

// Once for every whole unit of gas, repairs the component under the crosshair. A drill rod there is welded or cut once
// in each use, or the next unit would cut the new joint.
void c_equipment_upkeep::weld(c_item_data& item) const
{
    if (item.item == c_item_data::inventory_equipment_welding_torch && character.is_local && character.submersion > 0)
    {
        item.is_active = false;
        return;
    }
    const float before = item.oxygen;
    drain(item);
    if (!character.is_local || std::floor(item.oxygen) == std::floor(before))
        return;
    const c_interaction_state& interaction = *context.logic.interaction;
    if (interaction.target_component)
        send_record<c_client_to_server_request_repair_vehicle>(context.network.requests, *interaction.target_component,
                                                               interaction.target_world_position, 2);
    else if (const c_pseudo_object* const object = scene.dynamics->find_object(interaction.hover_object_id);
             object && !effects.has_welded_rod)
        effects.has_welded_rod = weld_or_cut_rod(context, *object, interaction.hover_hit_position);
}

void c_equipment_upkeep::update_geiger_counter(c_item_data& item) const
{
    const float level = get_character_radiation(scene, character);
    item.uses = truncate_to_i32(clamped(std::ceil(level), 0.0f, 5.0f));
    if (!character.is_local)
        return;
    float& clicks = context.local_player.geiger_click_accumulator;
    clicks = std::fmod(clicks + random_range_f32(0, 0.1f) + random_range_f32(0, min(level, 4.5f)), 5.0f);
}

void c_equipment_upkeep::fire_automatic(c_item_data& item) const
{
    if (!are_weapons_allowed() || item.uses < 1 || character.fire_cooldown != 0 || character.reload_ticks != 0 ||
        character.action_state == e_character_action::carrying_object)
        return;
    const bool is_rifle = item.item == c_item_data::inventory_equipment_rifle;
    if (is_rifle)
        fire_handheld_projectile(context, character, 0.45f, 800, 0.0025f, projectile_rifle);
    else
        fire_handheld_projectile(context, character, 0.35f, 650, 0.005f, projectile_pistol);
    character.fire_cooldown = is_rifle ? 7 : 3;
    --item.uses;
    kick_recoil(character, 0.015f, 0.015f);
    play_equipment_sound(scene, character, item.item, "primary", true, 1, 1);
}

void c_equipment_upkeep::update_item(c_item_data& item, bool is_held)
{
    // These also work while they are inactive.
    switch (item.item)
    {
    case c_item_data::inventory_equipment_cable:
    case c_item_data::inventory_equipment_hose:
    case c_item_data::inventory_equipment_rope:
        return update_line(item, is_held);
    case c_item_data::inventory_equipment_compass:
        if (character.is_local)
            show_compass();
        return;
    case c_item_data::inventory_equipment_strobe_light:
    case c_item_data::inventory_equipment_strobe_light_infrared:
    case c_item_data::inventory_equipment_transponder:
        return update_beacon(item);
    case c_item_data::inventory_equipment_radio:
        return update_radio(item);
    default:
        break;
    }
    if (!item.is_active)
        return;

    switch (item.item)
    {
    case c_item_data::inventory_outfit_parachute:
        if (character.is_local && (character.is_grounded || character.submersion > 0))
        {
            item.is_active = false;
            set_parachute_open(context, *character.record, false);
        }
        return;
    case c_item_data::inventory_equipment_fire_extinguisher:
        spray_extinguisher();
        if (is_held)
            loop_cue(item, "primary");
        return drain(item);
    case c_item_data::inventory_equipment_flashlight:
        has_flashlight = true;
        return drain(item);
    case c_item_data::inventory_equipment_night_vision_binoculars:
        if (float& intensity = context.local_player.night_vision_intensity; character.is_local)
            intensity = lerp(intensity, min(item.oxygen / 10, 1.0f), 0.01f);
        return drain(item);
    case c_item_data::inventory_equipment_radio_signal_locator:
        if (g_is_server)
            update_locator();
        if (character.is_local)
            read_locator(item);
        return drain(item);
    case c_item_data::inventory_equipment_remote_control:
        return update_remote_control(item);
    case c_item_data::inventory_equipment_underwater_welding_torch:
    case c_item_data::inventory_equipment_welding_torch:
        if (is_held)
            loop_cue(item, "primary");
        return weld(item);
    case c_item_data::inventory_equipment_geiger_counter:
        update_geiger_counter(item);
        return drain(item);
    case c_item_data::inventory_equipment_smg:
    case c_item_data::inventory_equipment_rifle:
        return fire_automatic(item);
    case c_item_data::inventory_equipment_dog_whistle:
        if (!is_held)
            return;
        effects.whistle.hold_time += whistle_seconds_per_tick;
        effects.whistle.time_since_tap = 0;
        return loop_cue(item, "primary");
    default:
        return;
    }
}

void c_equipment_upkeep::update_slot(uint32_t slot)
{
    c_character_inventory& inventory = character.record->inventory;
    c_item_data& item = inventory.slots[slot];
    if (item.item == c_item_data::inventory_none)
        return;
    const c_item_data before = item;
    update_item(item, slot == inventory.get_active_slot_index());
    if (!character.is_local)
        return;
    has_changed |= item != before;
    if (item.is_active == before.is_active)
        return;
    apply_item_state(context, *character.record, slot, c_item_data(item));
    send_record<c_client_to_server_request_on_use_inventory_equipment>(context.network.requests,
                                                                       static_cast<int32_t>(slot), item, mm_vec3());
}

void c_equipment_upkeep::end_unused_effects()
{
    character.record->is_flashlight = has_flashlight;
    if (!has_spray)
        effects.spray.release();
    if (!has_radio)
        effects.radio.reset();
    if (!has_remote_control)
        effects.remote_control.reset();
    if (!has_beacon && effects.transponder)
        std::exchange(effects.transponder, nullptr)->is_transmitting = false;
    if (!has_loop && effects.sound && effects.sound->is_loop)
        character.equipment_sound.update(0, false, character.get_position(), 1, 0);
}

// Interprets the taps after a pause, newest first: two short taps mean "come", and a long one means "stop".
e_whistle_command read_whistle_taps(c_whistle_taps& whistle)
{
    constexpr float pause_seconds = 0.75f;
    if (whistle.is_long.empty() || (whistle.time_since_tap += whistle_seconds_per_tick) <= pause_seconds)
        return e_whistle_command::none;
    const std::vector<bool> is_long = std::exchange(whistle.is_long, {});
    if (is_long.back() || (is_long.size() > 1 && is_long[is_long.size() - 2]))
        return e_whistle_command::stop;
    return is_long.size() > 1 ? e_whistle_command::come : e_whistle_command::none;
}

} // namespace

void receive_locator_pulse(const c_scene& scene, c_scene_object_character& character, uint32_t tick)
{
    c_character_equipment& effects = *character.equipment;
    effects.previous_locator_pulse = std::exchange(effects.last_locator_pulse, tick);
    play_equipment_sound(scene, character, c_item_data::inventory_equipment_radio_signal_locator, "primary", true, 1,
                         1);
}

void update_held_equipment(const c_character_context& context, c_scene_object_character& character)
{
    character.equipment->whistle_command = read_whistle_taps(character.equipment->whistle);
    c_equipment_upkeep upkeep(context, character);
    for (uint32_t slot = 0; slot < c_character_inventory::slot_count; ++slot)
        upkeep.update_slot(slot);
    upkeep.end_unused_effects();
    if (upkeep.has_changed)
        show_inventory(context, *character.record);
}
