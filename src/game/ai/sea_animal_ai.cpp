#include "game/ai/sea_animal_ai.h"

#include "characters/character.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "network/events/character_events.h"
#include "network/events/environment_events.h"
#include "network/events/object_events.h"
#include "network/events/vehicle_events.h"
#include "network/events/wildlife_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/sea_animals/animal.h"
#include "wildlife/wildlife_math.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

namespace
{

// One decision step of one animal.
class c_sea_animal_mind
{
public:
    c_sea_animal_mind(c_scene& world, mm_network_api& network_api, c_scene_object_animal& deciding)
        : scene(world), network(network_api), animal(deciding), position(animal.get_position()), size(animal.get_size())
    {
    }

    void obey_rules();
    void step_whale();
    void step_shark();
    void step_megalodon();
    void step_kraken();

private:
    using e_state = e_animal_state;
    static constexpr double swimmer_range = 1000, vehicle_range = 5000; // meters
    static constexpr uint32_t pursuit_ticks = 240, siege_ticks = 3600;

    static bool one_in(int32_t count) { return mm_rand() % count == 0; }
    static uint32_t draw_seconds(int32_t least, int32_t choices) // returns ticks
    {
        return static_cast<uint32_t>(least + mm_rand() % choices) * 60;
    }
    bool is_due() const { return animal.state_timer == 0; }
    bool is_within(const mm_vec3d& point, double range) const { return vec3d_distance(position, point) < range; }
    float get_floor() const { return scene.sea_floor_height_at(position); }
    float get_ceiling() const { return size * (animal.is_kraken() ? -8 : -0.5f); }

    // Steering.
    void head_for(const mm_vec3d& point, float vertical_gain = 1);
    mm_vec3d draw_point_nearby(float height_change) const;
    void wander();
    void widen_circle() { animal.circle_radius = clamped(animal.circle_radius + 2, 10 * size, 150 * size); }
    void circle(const mm_vec3d& prey);
    void steer_away_from_islands();

    // Prey.
    void take_prey(uint32_t id);
    void lose_prey() { take_prey(0); }
    void start_dragging(uint32_t prey_id, uint32_t ticks);
    void send_release() const;
    void update_drag(int32_t retreat_odds);

    // Swimmers.
    uint32_t find_swimmer(double range, bool with_creatures) const;
    const c_pseudo_object* get_swimmer() const;
    bool is_prey_aboard() const;
    void pursue_swimmer(const c_pseudo_object* prey);
    void lunge_at_swimmer();
    void bite_swimmer();

    // Vehicles.
    std::vector<uint32_t> find_vehicles(double range) const;
    const mm_vec3d* get_vehicle_position() const;
    void look_for_vehicle();
    void chase_vehicle();
    void lunge_at_vehicle();
    uint32_t strike_vehicle(const mm_vec3d& prey, float min_alignment, float reach, float damage);
    void send_emp() const;
    void bite_vehicle();

    // The kraken.
    void roar(int32_t first_sound = 143, int32_t count = 4) const;
    void strike_with_tentacles();
    void dive();

    c_scene& scene;
    mm_network_api& network;
    c_scene_object_animal& animal;
    const mm_vec3d position;
    const float size;
};

// ---- Steering ----

void c_sea_animal_mind::head_for(const mm_vec3d& point, float vertical_gain)
{
    animal.target_location = point;
    animal.target_forward = vec3_normalized(get_offset(position, point) * mm_vec3{1, vertical_gain, 1});
}

mm_vec3d c_sea_animal_mind::draw_point_nearby(float height_change) const
{
    return position + mm_vec3d{random_range_f32(-200, 200), height_change, random_range_f32(-200, 200)};
}

void c_sea_animal_mind::wander()
{
    head_for(draw_point_nearby(lerp(get_floor(), get_ceiling(), random_range_f32(0, 1))), 2);
    animal.state_timer = draw_seconds(2, 8);
}

// Closes in on the prey by circling it, and now and then starts an attack once the circle is tight.
void c_sea_animal_mind::circle(const mm_vec3d& prey)
{
    float& radius = animal.circle_radius;
    radius = clamped(radius - (radius >= 30 * size ? 10 : 0.5f), 10 * size, 150 * size);
    animal.state_timer = 60;
    const mm_mat4d& body = animal.get_steering_capsule().transform;
    const mm_vec3 forward = get_axis(body, 1);
    mm_vec3 aside = get_level_direction(vec3_cross(get_axis(body, 0), forward));
    const bool is_flipped = vec3_dot(aside, get_offset(position, prey)) > 0;
    if (is_flipped)
        aside = -aside;
    if (animal.hunts_vehicles())
        aside = get_level_direction(aside + forward);

    mm_vec3d point = prey + vec3d_init_from_vec3(aside * radius);
    point.y = min<double>(point.y, get_ceiling());
    if (!animal.hunts_vehicles() && is_within(point, 5 * size))
        point =
            prey + vec3d_init_from_vec3(
                       turn_level(vec3_normalized(get_offset(prey, position)), is_flipped ? pi / 4 : -pi / 4) * radius);
    head_for(point);

    if (radius >= 30 * size || !one_in(10))
        return;
    animal.state = one_in(4) ? e_state::bite : e_state::lunge;
    if (animal.state == e_state::bite && animal.hunts_vehicles())
        animal.state_timer = siege_ticks;
    if (animal.state == e_state::bite && animal.is_kraken())
        roar();
}

void c_sea_animal_mind::steer_away_from_islands()
{
    const auto get_center = [](const mm_vec2i& index) { return mm_vec3d{index.x * 1000.0, 0, index.y * 1000.0}; };
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(position);
    if (!tile || !tile->is_island || !is_within(get_center(tile->index), 450) ||
        vec3_dot(animal.target_forward, vec3_normalized(get_offset(position, get_center(tile->index)))) <= 0.1f)
        return;
    const std::optional<mm_vec2i> open_sea = scene.tiles->find_nearest_tile_by_name(10000, position, {});
    if (!open_sea)
        return;
    head_for(get_center(*open_sea) +
                 mm_vec3d{random_range_f32(-300, 300), animal.target_location.y, random_range_f32(-300, 300)},
             2);
    lose_prey();
    animal.state_timer = draw_seconds(30, 30);
}

// ---- Prey ----

void c_sea_animal_mind::take_prey(uint32_t id)
{
    animal.target_id = id;
    animal.state = id != 0 ? e_state::chase : e_state::roam;
}

void c_sea_animal_mind::start_dragging(uint32_t prey_id, uint32_t ticks)
{
    animal.state = e_state::drag;
    animal.state_timer = ticks;
    animal.target_location = draw_point_nearby(get_floor() + 3);
    network.send_to_all<c_server_to_client_event_set_animal_dragging>(animal.owner.id, prey_id, true);
}

void c_sea_animal_mind::send_release() const
{
    network.send_to_all<c_server_to_client_event_set_animal_dragging>(animal.owner.id, 0u, false);
}

// Afterwards the animal retreats in one of `retreat_odds` cases, or never for 0.
void c_sea_animal_mind::update_drag(int32_t retreat_odds)
{
    head_for(animal.target_location, 6);
    if (!is_due())
        return;
    animal.state = retreat_odds != 0 && one_in(retreat_odds) ? e_state::retreat : e_state::chase;
    animal.circle_radius = 25 * size;
    send_release();
}

// ---- Hunting swimmers ----

bool is_in_water(const c_pseudo_object& object)
{
    const c_pseudo_object_live& live = *object.live;
    return (live.character ? live.character->submersion : live.creature->submersion) > 0;
}

bool is_ashore(const c_pseudo_object& object)
{
    const c_scene_object_character* const character = object.live->character.get();
    return !is_in_water(object) && !(character && character->get_support().vehicle_id != 0);
}

// Returns the nearest one in the water or, if there is none, the nearest person on a vehicle.
uint32_t c_sea_animal_mind::find_swimmer(double range, bool with_creatures) const
{
    const c_pseudo_object* found = nullptr;
    const auto get_rank = [this](const c_pseudo_object& object)
    { return std::pair(!is_in_water(object), vec3d_distance(object.get_position(), position)); };
    for (const c_pseudo_object* const object : scene.dynamics->live_objects)
    {
        if ((object->live->character || (with_creatures && object->live->creature)) && object->pseudo_health > 0 &&
            is_within(object->get_position(), range) && !is_ashore(*object) &&
            (!found || get_rank(*object) < get_rank(*found)))
            found = object;
    }
    return found ? found->id : 0;
}

const c_pseudo_object* c_sea_animal_mind::get_swimmer() const
{
    const c_pseudo_object* const prey = scene.dynamics->find_object(animal.target_id);
    return prey && prey->live && (prey->live->character || prey->live->creature) ? prey : nullptr;
}

// Returns whether the prey is on a vehicle, where an attack would only push the vehicle.
bool c_sea_animal_mind::is_prey_aboard() const
{
    const c_pseudo_object* const prey = get_swimmer();
    const c_scene_object_character* const character = prey ? prey->live->character.get() : nullptr;
    return character && !character->is_swimming() && character->get_support().vehicle_id != 0;
}

void c_sea_animal_mind::pursue_swimmer(const c_pseudo_object* prey)
{
    if (prey && prey->pseudo_health > 0)
    {
        head_for(prey->get_position());
        animal.state_timer = pursuit_ticks;
    }
    else if (is_due())
        lose_prey();
}

void c_sea_animal_mind::lunge_at_swimmer()
{
    const c_pseudo_object* const prey = get_swimmer();
    const c_scene_object_character* const character = prey ? prey->live->character.get() : nullptr;
    if (!character || character->is_held() ||
        vec3d_distance(animal.transform * mm_vec3d{0, 2, 0}, character->get_position()) >= 10 * size)
        return pursue_swimmer(character ? prey : nullptr);
    take_prey(find_swimmer(250 * size, false));
    animal.state_timer = 0;
}

void c_sea_animal_mind::bite_swimmer()
{
    const c_pseudo_object* const prey = get_swimmer();
    if (!prey)
        return lose_prey();
    const c_scene_object_character* const character = prey->live->character.get();
    const mm_vec3d jaws = animal.transform * mm_vec3d{0, 1.5 * size, 0};
    if (vec3d_distance(jaws, prey->get_position()) >= 1.5 * size || (character && character->is_held()))
        pursue_swimmer(prey);
    else if (character)
        start_dragging(prey->id, draw_seconds(2, 18));
    else
        network.send_to_all<c_server_to_client_event_damage_character>(prey->id, 50.0f, false, false, false, mm_vec3(),
                                                                       mm_vec3{0, 1, 0});
}

// ---- Hunting vehicles ----

// Returns the ids of the heavy ships and submarines in range.
std::vector<uint32_t> c_sea_animal_mind::find_vehicles(double range) const
{
    std::vector<uint32_t> ids;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : scene.local_vehicles->entries)
    {
        if (!entry->is_ready() || entry->vehicle->is_static || entry->vehicle->total_mass < 10000)
            continue;
        const mm_vec3d& place = mat4d_get_translation(entry->vehicle->transform);
        if (place.y < 10 && is_within(place, range))
            ids.push_back(entry->vehicle_id);
    }
    return ids;
}

const mm_vec3d* c_sea_animal_mind::get_vehicle_position() const
{
    const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(animal.target_id);
    const mm_physics_scene_object* const body =
        vehicle ? vehicle->bodies[vehicle->heaviest_body_index]->physics_object : nullptr;
    return body ? &mat4d_get_translation(body->transform) : nullptr;
}

void c_sea_animal_mind::look_for_vehicle()
{
    if (!get_difficulty_settings().megalodon)
        return;
    if (const std::vector<uint32_t> ids = find_vehicles(vehicle_range); !ids.empty())
        take_prey(ids[static_cast<size_t>(mm_rand()) % ids.size()]);
}

void c_sea_animal_mind::chase_vehicle()
{
    if (!is_due())
        return;
    const mm_vec3d* const prey = get_vehicle_position();
    if (prey && is_within(*prey, vehicle_range))
        circle(*prey);
    else
        lose_prey();
}

void c_sea_animal_mind::lunge_at_vehicle()
{
    const mm_vec3d* const prey = get_vehicle_position();
    if (!prey)
        return lose_prey();
    if (vec3d_distance(animal.transform * mm_vec3d{0, 2, 0}, *prey) >= 10 * size)
    {
        animal.state_timer = pursuit_ticks;
        return head_for(*prey);
    }
    const std::vector<uint32_t> ids = find_vehicles(250 * size);
    take_prey(ids.empty() ? 0 : ids.front());
    animal.state_timer = 0;
}

// Damages the vehicle within `reach` of the animal's center, if the animal faces its prey. Returns that vehicle's id,
// or 0.
uint32_t c_sea_animal_mind::strike_vehicle(const mm_vec3d& prey, float min_alignment, float reach, float damage)
{
    const mm_vec3 direction = vec3_normalized(get_offset(position, prey));
    if (vec3_dot(get_axis(animal.body->transform, 1), direction) <= min_alignment)
        return 0;
    mm_ring_queue<mm_raycast_hit> hits;
    scene.physics->raycast_all({position, position + vec3d_init_from_vec3(direction * reach)}, hits);
    for (const mm_raycast_hit& hit : hits)
    {
        const c_physics_user_record* const owner = hit.object ? hit.object->owner : nullptr;
        if (!owner || owner->kind != e_physics_user::vehicle_body)
            continue;
        const c_scene_vehicle* const vehicle = scene.local_vehicles->find_vehicle(owner->id);
        if (vehicle && get_difficulty_settings().vehicle_damage && !vehicle->is_invulnerable)
            network.send_to_all<c_server_to_client_event_add_vehicle_physics_contact>(
                0, owner->id, static_cast<int32_t>(owner->index),
                vec3_init_from_vec3d(mat4d_inverse_transform_point(hit.object->transform, hit.point)), mm_vec3(),
                damage,
                /*is_incendiary*/ false, /*radius*/ 4.0f);
        return owner->id;
    }
    return 0;
}

void c_sea_animal_mind::send_emp() const
{
    network.send_to_all<c_server_to_client_event_spawn_emp>(position, /*duration*/ 30u, 100.0f, 300.0f);
}

void c_sea_animal_mind::bite_vehicle()
{
    const mm_vec3d* const prey = get_vehicle_position();
    if (!prey || is_due())
    {
        lose_prey();
        if (prey && one_in(20))
            animal.state = e_state::retreat;
        return;
    }
    --animal.state_timer;
    const uint32_t bitten = strike_vehicle(*prey, 0.6f, 2.35f * size, 10000);
    if (bitten == 0)
        return head_for(*prey + mm_vec3d{0, 2, 0});
    start_dragging(bitten, draw_seconds(5, 10));
    send_emp();
}

// ---- The kraken ----

void c_sea_animal_mind::roar(int32_t first_sound, int32_t count) const
{
    network.send_to_all<c_server_to_client_event_play_sfx>(first_sound + mm_rand() % count, position, 50.0f, 500.0f,
                                                           1.0f, 0.5f, 1.0f);
}

void c_sea_animal_mind::strike_with_tentacles()
{
    constexpr uint32_t grabbing_ticks = 200; // the end of the siege, in which a hit takes hold
    const mm_vec3d* const prey = get_vehicle_position();
    if (!prey || is_due())
    {
        lose_prey();
        if (animal.ragdoll.tentacle_mode == e_tentacle_mode::attack && std::exchange(animal.ragdoll.idle_flag, false))
            roar();
        if (one_in(100))
            animal.state = e_state::retreat;
        return;
    }
    --animal.state_timer;
    head_for(*prey + mm_vec3d{0, 2, 0});
    if (animal.bite_cooldown > 0 && animal.bite_cooldown--)
        return;
    const uint32_t bitten = strike_vehicle(*prey, 0.1f, 1.6f * size, 15000);
    if (bitten == 0)
        return;
    animal.bite_cooldown = draw_seconds(1, 2);
    if (animal.state_timer >= grabbing_ticks)
        return;
    start_dragging(bitten, draw_seconds(10, 20));
    send_emp();
    roar();
}

void c_sea_animal_mind::dive()
{
    const float low = get_floor() + 5 + size;
    head_for(draw_point_nearby(lerp(low, min(low + 20, 0.0f), random_range_f32(0, 1))), 2);
    animal.state_timer = draw_seconds(5, 5);
    widen_circle();
    if (one_in(10))
        animal.state = e_state::roam;
}

// ---- The kinds ----

// Ends the attack of an animal whose kind may no longer hunt.
void c_sea_animal_mind::obey_rules()
{
    const c_difficulty_settings& rules = get_difficulty_settings();
    const bool may_hunt = animal.hunts_vehicles() ? rules.megalodon : rules.sharks;
    const bool holds_prey = animal.is_holding_prey() || animal.state == e_state::drag;
    if (may_hunt || (!holds_prey && (animal.state == e_state::roam || animal.state == e_state::retreat)))
        return;
    if (holds_prey)
        send_release();
    lose_prey();
    animal.state_timer = 0;
}

void c_sea_animal_mind::step_whale()
{
    if (is_due())
        wander();
}

void c_sea_animal_mind::step_shark()
{
    if (animal.seized_character && animal.state != e_state::drag)
    {
        animal.state = e_state::drag;
        animal.state_timer = draw_seconds(1, 9);
        animal.target_id = animal.seized_character->record->id;
    }
    const bool is_attacking = animal.state == e_state::lunge || animal.state == e_state::bite;
    if (is_attacking && is_prey_aboard())
    {
        animal.state = e_state::chase;
        animal.state_timer = 0;
    }
    if (animal.state == e_state::lunge)
        return lunge_at_swimmer();
    if (animal.state == e_state::bite)
        return bite_swimmer();
    if (animal.state == e_state::drag)
        return update_drag(0);
    if (!is_due())
        return;
    if (animal.state == e_state::chase)
    {
        const c_pseudo_object* const prey = get_swimmer();
        if (prey && prey->pseudo_health >= 0.01f && is_within(prey->get_position(), swimmer_range) && !is_ashore(*prey))
            return circle(prey->get_position());
        return lose_prey();
    }
    wander();
    widen_circle();
    if (const uint32_t prey = get_difficulty_settings().sharks ? find_swimmer(swimmer_range, true) : 0)
        take_prey(prey);
}

void c_sea_animal_mind::step_megalodon()
{
    constexpr float shallow_floor = -15;
    // The floor reads 0 where no tile is loaded, which is no reason to retreat.
    const float floor = get_floor();
    if (floor > shallow_floor && floor != 0 && animal.state != e_state::drag)
        animal.state = e_state::retreat;
    if (animal.state == e_state::chase)
        chase_vehicle();
    else if (animal.state == e_state::lunge)
        lunge_at_vehicle();
    else if (animal.state == e_state::bite)
        bite_vehicle();
    else if (animal.state == e_state::drag)
        update_drag(4);
    else if (is_due())
    {
        wander();
        widen_circle();
        if (animal.state == e_state::roam)
            look_for_vehicle();
    }
    if (animal.state != e_state::drag)
        steer_away_from_islands();
}

void c_sea_animal_mind::step_kraken()
{
    constexpr int32_t first_scream = 141, scream_count = 2;
    if (animal.just_died)
        roar(first_scream, scream_count);
    if (animal.agitation > 500)
    {
        roar(first_scream, scream_count);
        send_release();
        animal.state = e_state::retreat;
        animal.state_timer = 0;
        animal.agitation = -1000;
    }
    if (animal.state == e_state::chase)
        chase_vehicle();
    else if (animal.state == e_state::lunge)
        lunge_at_vehicle();
    else if (animal.state == e_state::bite)
        strike_with_tentacles();
    else if (animal.state == e_state::drag)
    {
        if (const mm_vec3d* const prey = get_vehicle_position())
            animal.target_location = *prey + mm_vec3d{0, 2, 0};
        update_drag(8);
    }
    else if (is_due() && animal.state == e_state::retreat)
        dive();
    else if (is_due())
    {
        wander();
        widen_circle();
        look_for_vehicle();
    }
    if (animal.state != e_state::drag)
        steer_away_from_islands();
}

} // namespace

void update_sea_animal(c_scene& scene, mm_network_api& network, c_scene_object_animal& animal)
{
    if (!animal.is_alive && !animal.just_died)
        return;
    const auto get_goal = [&] { return std::tuple(animal.target_forward, animal.target_location, animal.state); };
    const auto old_goal = get_goal();
    animal.state_timer -= animal.state_timer > 0;

    c_sea_animal_mind mind(scene, network, animal);
    mind.obey_rules();
    if (animal.kind == e_animal_descriptor_type::whale)
        mind.step_whale();
    else if (animal.is_kraken())
        mind.step_kraken();
    else if (animal.is_megalodon())
        mind.step_megalodon();
    else
        mind.step_shark();

    // A bite in its last tick also sets the state, but takes hold only when the event is applied.
    if (std::exchange(animal.just_died, false) && (animal.is_holding_prey() || animal.state == e_animal_state::drag))
        network.send_to_all<c_server_to_client_event_set_animal_dragging>(animal.owner.id, 0u, false);
    if (get_goal() != old_goal)
        network.send_to_remote_peers<c_server_to_client_event_set_shark_state>(
            animal.owner.id, animal.target_forward, animal.target_location, static_cast<int32_t>(animal.state));
}
