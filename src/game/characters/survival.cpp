#include "game/characters/survival.h"

#include "characters/character_actions.h"
#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/values.h"
#include "game/characters/attachments.h"
#include "game/characters/equipment.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "network/events/character_events.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "platform/application_data.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/logic_to_game_events.h"
#include "scene/events/notification_kind.h"
#include "scene/scene.h"
#include "scene/world_clock.h"
#include "serialisation/game_settings.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/crew/seat.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/pseudo_objects/pseudo_object.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace
{

constexpr uint32_t blood_particles = 8, underwater_blood_particles = 10; // particle definitions
constexpr e_blood_effect_level reduced_blood{1}, no_blood{2};

// One survival step of one character. Rates are per second.
class c_survival_step
{
public:
    c_survival_step(const c_character_context& step_context, c_scene_object_character& simulated);

    void rest_in_seat();
    void breathe();
    void take_impact();
    void sense_fire();
    void update_dryness();
    void update_warmth();
    void absorb_radiation();
    void update_health();
    void heal();
    void bleed() const;
    void show_health() const;

private:
    void set_debuff(e_debuff debuff, bool is_set) const
    {
        record.pseudo_debuffs = is_set ? record.pseudo_debuffs | debuff : record.pseudo_debuffs & ~debuff;
    }
    bool wears(c_item_data::e_item item) const { return outfit.item == item; }
    bool has_air_tank() const
    {
        return wears(c_item_data::inventory_outfit_diving) || wears(c_item_data::inventory_outfit_scuba);
    }
    float get_fire_exposure() const { return wears(c_item_data::inventory_outfit_firefighting) ? 0.05f : 1; }
    bool is_near_heat() const { return heat_level > 0.01f || is_near_fire; }
    float get_pressure_damage() const;
    void take_treatment();
    void explain_masks() const;
    void explain_cold() const;

    const c_character_context& context;
    const c_scene& scene;
    c_scene_object_character& character;
    c_pseudo_object& record;
    c_item_data& outfit;
    const mm_vec3d position;
    float seconds;

    float health_rate = 0;
    float oxygen_rate = 50;
    float radiation_rate = -tolerable_radiation;
    float impact_damage = 0;
    float bleeding = 0;
    float heat_level = 0;
    bool is_burning;
    bool is_near_fire;
};

c_survival_step::c_survival_step(const c_character_context& step_context, c_scene_object_character& simulated)
    : context(step_context),
      scene(step_context.scene),
      character(simulated),
      record(*simulated.record),
      outfit(record.inventory.get_outfit_item()),
      position(simulated.get_position()),
      is_burning(simulated.damage_rates[damage_rate_burning] != 0 ||
                 simulated.damage_rates[damage_rate_vehicle_fire] != 0),
      is_near_fire(simulated.is_near_fire)
{
    const uint32_t ticks = clamped(context.network.network_tick - context.logic.previous_network_tick, 1u, 60u);
    seconds = static_cast<float>(ticks) * static_cast<float>(scene.clock->get_character_rate()) / ticks_per_second;

    for (uint32_t i = 0; i < std::size(character.damage_rates); ++i)
    {
        const bool is_fire = i == damage_rate_burning || i == damage_rate_vehicle_fire;
        health_rate += character.damage_rates[i] * (is_fire ? get_fire_exposure() : 1);
    }
    bleeding = max(std::abs(character.damage_rates[damage_rate_impact]) * 0.1f,
                   std::abs(character.damage_rates[damage_rate_dragged])) *
               seconds;
}

void c_survival_step::rest_in_seat()
{
    if (!character.seat || character.seat->damage != 0 || record.pseudo_incapacitated_ticks <= 0)
        return;
    const float healing = character.seat->definition->settings->seat_health_per_sec;
    if (healing > 0 || record.pseudo_health > 0)
    {
        radiation_rate -= 2 * healing;
        health_rate += healing;
    }
}

// Says once how to dive longer, when half of the local player's breath is gone.
void c_survival_step::explain_masks() const
{
    constexpr float half_breath = 50;
    const auto is_mask = [](const c_item_data& item)
    { return item.item == c_item_data::inventory_equipment_oxygen_mask; };
    if (character.is_local && record.pseudo_oxygen < half_breath &&
        std::ranges::none_of(record.inventory.slots, is_mask) && !std::exchange(context.local_player.knows_masks, true))
        post_event(context.logic_to_game,
                   c_event_logic_to_game_notification{
                       get_localized_text(e_text::warning),
                       "Come up: you run out of air. For longer dives, add an Oxygen Mask to your vehicle.",
                       notification_warning});
}

void c_survival_step::breathe()
{
    const bool has_air = has_air_tank() && outfit.oxygen > 0;
    const bool is_drowning = record.pseudo_health > 0 && record.pseudo_oxygen <= 0 && !has_air;
    set_debuff(debuff_drowning, is_drowning);
    if (is_drowning)
        health_rate = -10;
    if (character.submersion <= 0.95f)
        return;
    if (!has_air)
    {
        oxygen_rate = -10;
        explain_masks();
        return;
    }
    const float tank_seconds = wears(c_item_data::inventory_outfit_scuba) ? 300 : 1200;
    outfit.oxygen = clamped(outfit.oxygen - 100 / tank_seconds * seconds, 0.0f, 100.0f);
    show_inventory(context, record);
}

void c_survival_step::take_impact()
{
    constexpr float lethal_change = 30; // m/s

    const auto get_level_speed = [](const mm_vec3& velocity) { return std::hypot(velocity.x, velocity.z); };
    float change =
        max(std::abs(character.velocity.y - character.previous_velocity.y),
            0.5f * std::abs(get_level_speed(character.velocity) - get_level_speed(character.previous_velocity)));
    if (character.submersion == 1 && change > 3)
        change = vec3_length(character.velocity);
    character.impact_cooldown = max(character.impact_cooldown - 1, 0);

    const float threshold = character.is_seated() || character.is_on_ladder() ? 50 : 12;
    if (change <= threshold || character.impact_cooldown != 0)
        return;
    const float severity = std::floor(inverse_lerp_clamped(change, threshold, lethal_change) * 10 + 0.5f) * 0.1f;
    character.impact_cooldown = 10;
    impact_damage = (severity * 9 + 1) * 10;
    bleeding = max(bleeding, impact_damage * seconds);
}

void c_survival_step::sense_fire()
{
    float heat = 0;
    for (const mm_shared_ptr<c_scene_fire_source>& fire : scene.env_data->fire_sources)
    {
        const float radius = max(fire->size, 1.0f);
        const auto distance = static_cast<float>(vec3d_distance_squared(fire->position, position)) / (radius * radius);
        if (fire->magnitude > 0.01f && fire->is_lit)
        {
            is_near_fire |= distance < 10;
            is_burning |= distance < 2;
        }
        heat = max(heat, (1 - distance) * fire->magnitude * 20);
    }
    const float forest_fire = scene.trees->get_fire_intensity(position);
    is_near_fire |= forest_fire > 0.1f;
    is_burning |= forest_fire > 0.8f;
    heat = max(heat, (forest_fire - 0.9f) * 200);
    set_debuff(debuff_burning, is_burning);

    health_rate -= heat * get_fire_exposure();

    for (const mm_shared_ptr<c_scene_heat_source>& source : scene.env_data->heat_sources)
    {
        if (source && source->contains(position))
            heat_level = max(heat_level, source->level);
    }
}

void c_survival_step::update_dryness()
{
    const float drying = 100 - record.pseudo_temp;
    const float rain = character.is_sheltered ? 0 : get_rain_at(scene, position);
    const float soaking = (rain - 0.1f) / 0.9f;
    float rate = rain > 0.1f ? -soaking * soaking * 10 : clamped(drying, -1.0f, 1.0f);
    rate += clamped(drying, -50.0f, 50.0f) * (is_burning ? 1 : is_near_heat() ? heat_level : 0);

    record.pseudo_dryness =
        clamped(min(record.pseudo_dryness, (1 - character.submersion) * 100) + rate * seconds, 0.0f, 100.0f);
    set_debuff(debuff_wet, record.pseudo_dryness < 80);
    character.wetness = inverse_lerp_clamped(record.pseudo_dryness, 80.0f, 0.0f);
}

void c_survival_step::update_warmth()
{
    constexpr float max_warmth = 5;

    const bool is_insulated = wears(c_item_data::inventory_outfit_arctic);
    if (scene.env_data->may_sample_heat(0, e_emitter_search::heat_at_characters))
        character.ambient_temperature =
            get_local_temperature(position, *scene.env_data, *scene.ocean, *scene.weather, character.is_sheltered);
    const float difference = character.ambient_temperature + (is_insulated ? 25 : 0) - record.pseudo_temp;
    const float max_gain = (1 - character.wetness) * (is_insulated || is_near_heat() ? 0.2f : 0.1f);
    float rate = character.submersion > 0 ? clamped(difference, -0.05f * (has_air_tank() ? 0.4f : 1), 0.25f)
                                          : clamped(difference, -0.01f, max_gain);
    if (is_burning)
        rate += clamped(20 - record.pseudo_temp, -10.0f, 10.0f);

    record.pseudo_temp = clamped(record.pseudo_temp + rate * seconds, -0.1f, max_warmth);
    if (rate < 0 && record.pseudo_temp < max_warmth / 2)
        explain_cold();
    set_debuff(debuff_cold, record.pseudo_temp < max_warmth);
    set_debuff(debuff_freezing, record.pseudo_temp <= 0);
    set_debuff(debuff_near_heat, is_near_heat());
    character.cold = inverse_lerp_clamped(record.pseudo_temp, max_warmth, 0.0f);
    if (record.pseudo_temp <= 0)
        health_rate -= 1;
}

// Says once what the cold does and what helps, when the local player's warmth has fallen to half.
void c_survival_step::explain_cold() const
{
    if (character.is_local && !std::exchange(context.local_player.knows_cold, true))
        post_event(context.logic_to_game,
                   c_event_logic_to_game_notification{
                       get_localized_text(e_text::warning),
                       "You are getting cold. When the bar with the snowflake is empty, you lose health. Get out of "
                       "the water, and warm up near a fire or a Heater. Thermal Clothing keeps you warm: add it to "
                       "your vehicle.",
                       notification_warning});
}

void c_survival_step::absorb_radiation()
{
    if (scene.env_data->may_sample_radiation(0, e_emitter_search::radiation_at_characters))
        character.radiation = get_character_radiation(scene, character);
    const float exposure = character.radiation * (wears(c_item_data::inventory_outfit_hazmat) ? 0.05f : 1);
    record.pseudo_radiation = clamped(record.pseudo_radiation + (exposure + radiation_rate) * seconds, 0.0f, 100.0f);
    set_debuff(debuff_irradiated, record.pseudo_radiation > 10);
    if (record.pseudo_radiation > 10)
        health_rate -= record.pseudo_radiation * 0.01f;
}

float c_survival_step::get_pressure_damage() const
{
    const mm_vec3d head = character.get_head_position();
    if (character.submersion == 0)
        return 0;
    const float level = character.compartment.vehicle_id != 0 ? character.compartment.water_level
                                                              : scene.ocean->get_surface_height(head);
    const float limit = wears(c_item_data::inventory_outfit_scuba)    ? 50
                        : wears(c_item_data::inventory_outfit_diving) ? 250
                                                                      : 20;
    const float excess = level - static_cast<float>(head.y) - limit;
    return excess > 0 ? min(excess / 50, 1.0f) * 9.5f + 0.5f : 0;
}

// Moves 5 % of a pending amount into the value.
void pay_out_pending(float& pending, float& value)
{
    value += pending * 0.05f;
    pending = pending * 0.95f < 0.01f ? 0 : pending * 0.95f;
}

// Applies first aid and the air of an oxygen mask.
void c_survival_step::take_treatment()
{
    if (record.pseudo_health <= 0)
        return;
    pay_out_pending(record.pseudo_health_factor, record.pseudo_health);
    pay_out_pending(character.pending_oxygen, record.pseudo_oxygen);
}

// Applies only treatment and the rest in a bed.
void c_survival_step::heal()
{
    const float old_health = record.pseudo_health;
    health_rate = 0;
    rest_in_seat();
    record.pseudo_health += health_rate * seconds;
    take_treatment();
    record.pseudo_health = max(min(record.pseudo_health, record.pseudo_max_health), old_health);
    record.pseudo_oxygen = min(record.pseudo_oxygen, 100.0f);
}

void c_survival_step::update_health()
{
    constexpr int32_t min_revival_ticks = 301;

    const float pressure = get_pressure_damage();
    set_debuff(debuff_pressure, pressure > 0);
    const float old_health = record.pseudo_health;
    record.pseudo_health += (health_rate - pressure) * seconds - impact_damage - character.direct_damage;
    record.pseudo_oxygen += oxygen_rate * seconds;
    take_treatment();

    // Damage beyond zero shortens the time left for a revival.
    int32_t& ticks = record.pseudo_incapacitated_ticks;
    if (record.pseudo_health <= 0 && ticks > min_revival_ticks)
    {
        const float lost = min(-record.pseudo_health * (character.is_player() ? 100 : 10),
                               static_cast<float>(c_pseudo_object::unharmed_ticks));
        ticks = max(ticks - round_to_int_f32(lost), min_revival_ticks);
    }
    record.pseudo_damaged = record.pseudo_health < old_health;
    clamp(record.pseudo_health, 0.0f, record.pseudo_max_health);
    clamp(record.pseudo_oxygen, 0.0f, 100.0f);
}

void c_survival_step::bleed() const
{
    const e_blood_effect_level level = context.application_data.graphics.blood_effect_level;
    if (bleeding <= 0 || level == no_blood)
        return;
    const mm_mat3 axes = mat4d_get_rotation(character.transform);
    scene.particles->emit_once(character.submersion >= 1 ? underwater_blood_particles : blood_particles,
                               {.position = position,
                                .extents = {0.22f, 0.7f, 0.22f},
                                .axis_x = axes.columns[1],
                                .axis_y = axes.columns[0],
                                .axis_z = axes.columns[2]},
                               clamped(bleeding / 100, 0.1f, level == reduced_blood ? 0.3f : 1));
}

void c_survival_step::show_health() const
{
    post_event(context.logic_to_game,
               c_event_logic_to_game_update_health_ui{
                   record.pseudo_debuffs, clamped(record.pseudo_health / record.pseudo_max_health, 0.0f, 1.0f),
                   record.pseudo_oxygen / 100, has_air_tank(), outfit.oxygen / 100,
                   clamped(record.pseudo_temp / 5, 0.0f, 1.0f)});
}

bool can_collapse(const c_scene_object_character& character)
{
    return character.action_state != e_character_action::carried && !character.is_lying_in_seat;
}

} // namespace

float get_rain_at(const c_scene& scene, const mm_vec3d& position)
{
    if (get_seasonal_flags() & seasonal_flag_christmas) // it always snows
        return 0;
    const float rain = scene.weather->sample(position).rain;
    return rain > 0 ? rain * (1 - scene.weather->get_snow_factor(position)) : 0;
}

const c_vehicle_compartment* find_compartment(const c_scene& scene, const c_scene_object_character& character)
{
    const c_scene_vehicle* const vehicle = character.compartment.vehicle_id != 0
                                               ? scene.local_vehicles->find_vehicle(character.compartment.vehicle_id)
                                               : nullptr;
    const c_scene_vehicle_body* const body =
        vehicle ? vehicle->find_body_by_id(character.compartment.body_id) : nullptr;
    return body && character.compartment.index < body->simulation.compartments.size()
               ? body->simulation.compartments[character.compartment.index].get()
               : nullptr;
}

float get_character_radiation(const c_scene& scene, const c_scene_object_character& character)
{
    const c_vehicle_compartment* const compartment = find_compartment(scene, character);
    return get_radiation_level(character.get_position(), *scene.env_data, compartment,
                               compartment ? compartment->contents.rad : 0);
}

void send_character_health(const c_character_context& context, const c_scene_object_character& character)
{
    const c_pseudo_object& record = *character.record;
    const c_character_health health = {record.id,
                                       record.pseudo_damaged,
                                       record.pseudo_health,
                                       record.pseudo_incapacitated_ticks,
                                       record.pseudo_oxygen,
                                       record.pseudo_temp};
    // The server doesn't send it to itself: it would arrive one update late and undo that update's changes.
    if (g_is_server)
        context.network.send_to_remote_peers<c_server_to_client_event_sync_character_health>(
            health.character_id, health.is_damaged, health.health, health.incapacitated_ticks, health.oxygen,
            health.temperature);
    else
        send_record<c_client_to_server_request_sync_character_health>(
            context.network.requests, health.character_id, health.is_damaged, health.health, health.incapacitated_ticks,
            health.oxygen, health.temperature);
}

int32_t get_revival_tick_interval(const c_scene& scene, const c_scene_object_character& patient)
{
    constexpr double helper_distance = 5; // meters
    constexpr int32_t interval_with_helper = 10;

    const auto is_helper = [&](const c_pseudo_object* object)
    {
        const c_scene_object_character* const other = object->get_character();
        return other && other != &patient && other->is_player() && object->pseudo_health > 0 &&
               vec3d_distance(other->get_position(), patient.get_position()) < helper_distance;
    };
    return patient.is_player() && std::ranges::any_of(scene.dynamics->live_objects, is_helper)
               ? interval_with_helper
               : patient.get_ticks_per_revival_tick();
}

void collapse_character(const c_character_context& context, c_scene_object_character& character)
{
    if (character.is_ragdoll || !can_collapse(character))
        return;
    free_character(context, character);
    character.start_ragdoll(context.physics);
}

void update_character_survival(const c_character_context& context, c_scene_object_character& character,
                               bool is_sync_due)
{
    constexpr uint32_t settling_ticks = 60; // a new character may drop into place without harm
    c_pseudo_object& record = *character.record;
    if (record.time_alive <= settling_ticks)
        return;
    const auto get_health = [&]
    { return std::tuple(record.pseudo_health, record.pseudo_incapacitated_ticks, record.pseudo_damaged); };
    const auto old_health = get_health();
    const float old_oxygen = record.pseudo_oxygen, old_temperature = record.pseudo_temp;

    c_survival_step step(context, character);
    step.rest_in_seat();
    step.breathe();
    step.take_impact();
    step.sense_fire();
    step.update_dryness();
    step.update_warmth();
    step.absorb_radiation();
    step.update_health();
    step.bleed();
    if (character.is_local)
        step.show_health();
    character.clear_damage_inputs();

    const float oxygen = record.pseudo_oxygen;
    const bool has_new_oxygen = oxygen != old_oxygen;
    if (old_health != get_health() || (has_new_oxygen && (oxygen == 0 || oxygen == 100)) ||
        (is_sync_due && (has_new_oxygen || old_temperature != record.pseudo_temp)))
        send_character_health(context, character);
}

static void end_conditions(const c_character_context& context, c_scene_object_character& character)
{
    if (std::exchange(character.record->pseudo_debuffs, 0) == 0)
        return;
    character.wetness = character.cold = 0;
    if (character.is_local)
        c_survival_step(context, character).show_health();
}

void heal_unharmed(const c_character_context& context, c_scene_object_character& character)
{
    end_conditions(context, character);
    if (character.char_type == e_char_type::inactive_npc)
        return;
    const float old_health = character.record->pseudo_health;
    c_survival_step(context, character).heal();
    if (character.record->pseudo_health == old_health)
        return;
    character.record->pseudo_damaged = false;
    send_character_health(context, character);
}

void report_death(const c_character_context& context, c_scene_object_character& character)
{
    const c_pseudo_object& record = *character.record;
    const bool has_died = record.pseudo_health <= 0 && std::exchange(character.previous_health, 0.0f) > 0;
    character.previous_health = record.pseudo_health;
    if (!has_died || !can_collapse(character))
        return;
    collapse_character(context, character);
    if (g_is_server)
        context.logic.on_request_notify_dead(context.network, record);
    else
        send_record<c_client_to_server_request_notify_dead>(context.network.requests);
}

void update_unreported_survival(const c_character_context& context, c_scene_object_character& character)
{
    if (!get_difficulty_settings().player_damage)
        return end_conditions(context, character);
    c_survival_step step(context, character);
    step.rest_in_seat();
    step.breathe();
    step.absorb_radiation();
}

void emit_blood_effect(const c_character_context& context, const mm_vec3d& point, const mm_vec3& direction,
                       float damage, float scale, bool is_underwater)
{
    const e_blood_effect_level level = context.application_data.graphics.blood_effect_level;
    const float strength = inverse_lerp_clamped(damage, 1.0f, scale * 50);
    if (strength == 0 || level == no_blood)
        return;
    const mm_vec3 along = vec3_length(direction) < 0.001f ? mm_vec3{1, 0, 0} : vec3_normalized(direction);
    mm_mat3 axes;
    mat3_rotation_z_to_direction(axes, along.x, along.y, along.z);
    context.scene.particles->emit_once(is_underwater ? underwater_blood_particles : blood_particles,
                                       {.position = point,
                                        .extents = mm_vec3{0.2f, 0.2f, 0.2f} * strength,
                                        .axis_x = axes.columns[0],
                                        .axis_y = axes.columns[1],
                                        .axis_z = axes.columns[2]},
                                       level == reduced_blood ? 0.3f : strength * scale * 0.7f + 0.3f);
}
