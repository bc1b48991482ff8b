#include "world_objects/pseudo_objects/pseudo_object_live.h"

#include <cfloat>

#include "characters/character.h"
#include "environment/hazards/flares_and_lights.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_state.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "wildlife/creatures/creature.h"
#include "wildlife/sea_animals/animal.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/loot_type.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

using e_type = e_dynamic_object_type;

// ---- The movable type of a record ----

static e_movable_type operator+(e_movable_type first, int32_t places)
{
    return e_movable_type(static_cast<int32_t>(first) + places);
}

e_movable_type get_material_movable_type(int32_t material)
{
    if (material == 0)
        return e_movable_type::coal;
    return is_known_material(material) ? e_movable_type::iron_ore + (material - 1) : e_movable_type::crate;
}

static e_movable_type get_cartridge_movable_type(int32_t cartridge, bool is_spent)
{
    // light and battle are each followed by two larger calibres
    constexpr int32_t machine_gun = 6, light = 7, battle = 12;
    if (cartridge == machine_gun)
        return is_spent ? e_movable_type::machine_gun_casing : e_movable_type::machine_gun_cartridge;
    if (cartridge >= light && cartridge <= light + 2)
        return (is_spent ? e_movable_type::light_casing : e_movable_type::light_cartridge) + (cartridge - light);
    if (cartridge >= battle && cartridge <= battle + 2)
        return (is_spent ? e_movable_type::battle_casing : e_movable_type::battle_cartridge) + (cartridge - battle);
    return e_movable_type::light_cartridge;
}

static e_movable_type get_item_movable_type(const c_item_data& item)
{
    // Within each run, consecutive items have consecutive movable types.
    struct run
    {
        c_item_data::e_item first_item;
        e_movable_type first_type;
    };
    static constexpr run runs[] = {
        {c_item_data::inventory_outfit_wep_bomb_disposal, e_movable_type::bomb_disposal_outfit},
        {c_item_data::inventory_equipment_speargun_ammo, e_movable_type::speargun_ammo},
        {c_item_data::inventory_equipment_c4, e_movable_type::bomb},
        {c_item_data::inventory_outfit_diving, e_movable_type::diving_outfit},
    };
    switch (item.item)
    {
    case c_item_data::inventory_equipment_flaregun_ammo:
        return e_movable_type::flaregun_ammo;
    case c_item_data::inventory_equipment_flashlight:
        return e_movable_type::flashlight;
    case c_item_data::inventory_equipment_coal:
        return get_material_movable_type(item.uses);
    case c_item_data::inventory_equipment_speargun:
        return item.uses > 0 ? e_movable_type::speargun : e_movable_type::unloaded_speargun;
    default:
        break;
    }
    for (const run& known : runs)
    {
        if (item.item >= known.first_item && item.item < c_item_data::item_count)
            return known.first_type + (item.item - known.first_item);
    }
    return e_movable_type::binoculars;
}

static e_movable_type get_prop_movable_type(e_type type)
{
    static constexpr int32_t first_props[] = {0, 0, 0, 1, 2, 3, 19, 1, 1, 4, 5, 6, 1};
    constexpr int32_t shift = 6; // offset for all later prop types
    const auto number = static_cast<int32_t>(type);
    if (number < 0 || type >= e_type::flare)
        return e_movable_type::crate;
    return e_movable_type(number < std::ssize(first_props) ? first_props[number] : number - shift);
}

e_movable_type get_movable_type(const c_pseudo_object& record)
{
    switch (record.type)
    {
    case e_type::loot:
        return record.loot_type == loot_sinking_chest ? e_movable_type::loot_chest : e_movable_type::loot_crate;
    case e_type::flare:
        return e_movable_type::flare;
    case e_type::small_flare:
        return e_movable_type::small_flare;
    case e_type::big_flare:
    case e_type::chaff:
        return e_movable_type::big_flare;
    case e_type::cartridge:
        return get_cartridge_movable_type(record.weapon_cartridge_type, record.weapon_cartridge_spent);
    case e_type::item:
        return get_item_movable_type(record.item);
    case e_type::bomb:
        return e_movable_type::bomb;
    case e_type::grenade:
        return e_movable_type::grenade;
    case e_type::coal:
        return get_material_movable_type(record.item.uses);
    case e_type::volcanic_rock:
        return e_movable_type::volcanic_rock;
    case e_type::glow_stick:
        return e_movable_type::burning_glow_stick;
    case e_type::drill_rod:
        return e_movable_type::drill_rod;
    default:
        return get_prop_movable_type(record.type);
    }
}

// ---- Construction. Records are untrusted, so their numbers are limited to what Bullet can simulate ----

static float get_movable_scale(const c_pseudo_object& record)
{
    const bool has_one_size = record.is_flare() || record.type == e_type::chaff || record.type == e_type::glow_stick ||
                              record.type == e_type::drill_rod ||
                              (record.type == e_type::item && !record.is_material());
    return has_one_size ? 1 : clamped(record.movable_scale, 0.01f, 100.0f);
}

static mm_vec3 limit_velocity(const mm_vec3& velocity)
{
    constexpr float fastest = 10000; // m/s
    return {clamped(velocity.x, -fastest, fastest), clamped(velocity.y, -fastest, fastest),
            clamped(velocity.z, -fastest, fastest)};
}

c_pseudo_object_live::c_pseudo_object_live(c_scene& scene, c_pseudo_object& record)
{
    if (record.type == e_type::character)
        create_character(scene, record);
    else if (record.type == e_type::fire)
        create_fire(scene, record);
    else if (record.type == e_type::animal)
        create_animal(scene, record);
    else if (record.type == e_type::creature)
        create_creature(scene, record);
    else
        create_movable(scene, record);

    if (record.is_flare())
        create_flare(scene, record);
    else if (record.type == e_type::glow_stick)
        light = scene.flares_and_lights->add_scene_light(movable->get_position(), record.flare_color);
}

c_pseudo_object_live::~c_pseudo_object_live() = default;

// Generates a non-player character's appearance on first use, and dresses it for the season.
static const c_character_visual_data& prepare_appearance(c_pseudo_object& record)
{
    c_character_visual_data& appearance = record.visual_data;
    if (record.char_type == e_char_type::player)
        return appearance;
    const bool is_absent_player = record.char_steam_id != UINT64_MAX; // who keeps their own clothes
    const auto outfit = e_character_type(record.char_outfit);
    if (!std::exchange(appearance.is_generated, true))
    {
        uint32_t random_state = record.char_color_seed;
        appearance.generate_outfit(outfit, random_state);
        appearance.generate_colors(outfit, random_state);
    }
    else if (!is_absent_player)
        appearance.set_uniform_colors(outfit); // older saves have random ones
    const uint32_t season = get_seasonal_flags();
    if (is_absent_player || !(season & (seasonal_flag_halloween | seasonal_flag_christmas)))
        return appearance;
    record.seasonal_visual_data = appearance;
    if (season & seasonal_flag_halloween)
        record.seasonal_visual_data.apply_halloween_costume(record.id);
    else
        record.seasonal_visual_data.apply_christmas_costume(record.id);
    return record.seasonal_visual_data;
}

void c_pseudo_object_live::create_character(c_scene& scene, c_pseudo_object& record)
{
    record.inventory.arrange_items();
    character = std::make_unique<c_scene_object_character>(record, record.get_position(), record.char_type);
    character->load_body_model(*scene.skeletons, prepare_appearance(record));
    record.set_inventory_item(c_character_inventory::outfit_slot, record.inventory.get_outfit_item());
    character->load_outfit_models(*scene.skeletons);
    character->create_physics_body(*scene.physics, character->is_player() && !character->is_local);
}

static mm_mat4d get_limited_placement(const c_pseudo_object& record)
{
    mm_mat4d placement = make_rigid_transform(record.transform);
    placement.columns[3].xyz = limit_position(placement.columns[3].xyz);
    return placement;
}

void c_pseudo_object_live::create_animal(c_scene& scene, c_pseudo_object& record)
{
    if (!is_animal_kind(record.animal_type))
        return record.mark_for_removal();
    animal = std::make_unique<c_scene_object_animal>(record, get_limited_placement(record),
                                                     e_animal_descriptor_type(record.animal_type), record.animal_scale);
    animal->is_perched = record.is_animal_perch;
    animal->is_alive = record.pseudo_health > 0;
    record.is_discard |= !record.is_mission;
    if (animal->initialise(*scene.physics, *scene.skeletons))
        return;
    animal.reset();
    record.mark_for_removal();
}

void c_pseudo_object_live::create_creature(c_scene& scene, c_pseudo_object& record)
{
    const c_creature_definition* const definition = get_creature_definition(record.creature_type);
    if (!definition)
        return record.mark_for_removal();
    clamp(record.creature_scale, c_scene_object_creature::min_scale, c_scene_object_creature::max_scale);
    creature = std::make_unique<c_scene_object_creature>(record, get_limited_placement(record), *definition,
                                                         record.creature_scale);
    creature->alive = record.pseudo_health > 0;
    creature->initialise(*scene.physics, *scene.skeletons);
}

// An object that was asleep sleeps on, so that it doesn't slide a little further down a slope each time it is loaded.
// What it lay on may be gone.
static bool is_above_ground(mm_physics_scene& physics, const c_scene_object_movable& movable)
{
    constexpr double gap = 0.1; // meters
    const mm_vec3d& center = movable.get_position();
    const mm_vec3d below = center - mm_vec3d{0, vec3_length(movable.size) / 2 + gap, 0};
    mm_vec3d point;
    mm_physics_scene_object* ground = nullptr;
    return physics.raycast_closest({center, below}, point, ground) && ground->mass == 0;
}

void c_pseudo_object_live::create_movable(c_scene& scene, const c_pseudo_object& record)
{
    mm_physics_scene& physics = *scene.physics;
    const mm_mat4d placement = get_limited_placement(record);
    movable = std::make_unique<c_scene_object_movable>(scene.movable_resources.get(), physics, placement, record.id,
                                                       get_movable_type(record), get_movable_scale(record),
                                                       record.drill_segments);
    if (vec3_length_squared(record.movable_velocity) > FLT_EPSILON)
        physics.set_linear_velocity(movable->body, limit_velocity(record.movable_velocity));
    if (record.type != e_type::bomb)
    {
        if (record.time_alive > 0 && record.movable_velocity == mm_vec3() &&
            (!g_is_server || is_above_ground(physics, *movable)))
        {
            physics.put_to_sleep(movable->body);
            if (!g_is_server)
                rest_place = movable->body->transform;
        }
        return;
    }
    // A bomb without a holder is static.
    const bool has_holder = record.bomb_vehicle_id != c_pseudo_object::no_id ||
                            record.bomb_body_id != c_pseudo_object::no_id ||
                            record.bomb_unique_id != c_pseudo_object::no_id;
    physics.set_collision_flags(movable->body,
                                physics_flag_no_contact_response | (has_holder ? 0 : physics_flag_static));
}

void c_pseudo_object_live::create_fire(c_scene& scene, const c_pseudo_object& record)
{
    fire = scene.env_data->create_fire_effect(record.fire_size);
    fire->position = record.get_position();
    fire->magnitude = record.fire_magnitude;
    fire->parent_id = record.fire_vehicle_parent_id;
    fire->relative_transform = record.parent_relative_transform;
    fire->is_explosion_node = record.is_explosion;
    fire->is_explosion_detonated = record.is_explosion_detonated;
    fire->explosion_ignition_point = record.explosion_ignition_point;
    fire->explosion_magnitude = record.explosion_magnitude;
    fire->owner_id = static_cast<int32_t>(record.id);
    set_fire_lit(fire, record.is_fire_lit);
}

void c_pseudo_object_live::create_flare(c_scene& scene, const c_pseudo_object& record)
{
    c_scene_flares_and_lights::flare_kind kind = {.is_smoke = true};
    if (record.type != e_type::flare)
        kind = {record.flare_smoke, record.flare_parachute, record.flare_infrared, record.type == e_type::small_flare};
    flare = scene.flares_and_lights->add_flare(*scene.particles, movable->get_position(), record.flare_color,
                                               c_scene_flare::e_state(record.flare_state), kind);
    flare->thrower_account = record.creator_account;
    flare->launcher_id = record.creator_vehicle_id;
}

// ---- Update and state ----

static bool is_motionless(const mm_physics_scene_object& body)
{
    return body.linear_velocity == mm_vec3() && body.angular_velocity == mm_vec3();
}

// On a client, an object arrives before the tile or the vehicle that it lies on, and the tile may leave first. On the
// server, a script may move an object to an island that isn't loaded.
static bool is_ground_missing(const c_scene& scene, const mm_vec3d& position)
{
    constexpr double largest_half_size = 10; // meters; further above the sea floor, an object floats or sinks

    if (!g_is_server && scene.local_vehicles->is_loading_near(position))
        return true;
    const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(position);
    if (tile && tile->is_simulating())
        return false;
    return (tile && !tile->name.empty()) ||
           position.y < scene.tiles->compute_sea_floor_height(position) + largest_half_size;
}

void c_pseudo_object_live::await_ground()
{
    const c_scene_object* const object = get_scene_object();
    is_waiting_for_ground = object != nullptr;
    if (object)
        waiting_position = object->get_position();
}

bool c_pseudo_object_live::is_out_of_sight(const mm_vec3d& viewer) const
{
    constexpr double sight = 1000, margin = 0.9; // in sizes of the object, which is a pixel wide there
    const bool is_loose = movable && !movable->carrier && !movable->is_attached() && !movable->uses_snapshots();
    return is_loose && !flare && !light && // lights are seen from afar
           vec3d_distance(movable->get_position(), viewer) >
               vec3_length(movable->size) * sight * (movable->is_paused() ? margin : 1);
}

// Stops simulating what the local player can't see. Any number of loose things may lie there, and those that touch each
// other cost the most time.
void c_pseudo_object_live::pause_out_of_sight(const c_scene& scene)
{
    if (!movable || !scene.local_player)
        return;
    const bool was_paused = movable->is_paused();
    movable->set_paused(*scene.physics, is_out_of_sight(scene.local_player->get_position()));
    if (was_paused && !movable->is_paused() && rest_place)
        scene.physics->put_to_sleep(movable->body);
}

// Keeps an object that this process simulates in its place.
void c_pseudo_object_live::hold_until_ground_loads(const c_scene& scene)
{
    const bool is_loose =
        character
            ? !character->is_player() && !character->carrier && !character->is_seated() && !character->is_on_ladder()
        : creature ? g_is_server && !creature->carrier && !creature->seat
                   : movable && !movable->carrier && !movable->is_attached() &&
                         (g_is_server || !movable->uses_snapshots()) && (!is_at_rest() || is_waiting_for_ground);
    const bool was_waiting = is_waiting_for_ground;
    is_waiting_for_ground = is_loose && is_ground_missing(scene, get_scene_object()->get_position());
    if (is_waiting_for_ground && movable)
        scene.physics->put_to_sleep(movable->body);
    else if (is_waiting_for_ground)
    {
        if (!was_waiting)
            waiting_position = get_scene_object()->get_position();
        if (character)
            character->set_velocity(*scene.physics, {});
        get_scene_object()->set_position(*scene.physics, waiting_position);
    }
    else if (was_waiting && movable)
        scene.physics->set_activate(movable->body);
}

c_scene_object* c_pseudo_object_live::get_scene_object() const
{
    if (character)
        return character.get();
    if (animal)
        return animal.get();
    if (creature)
        return creature.get();
    return movable.get();
}

// A neighbor that moves a little differently on the client may push an object that sleeps on the server. If the object
// had moved there too, its new state would arrive within a second.
void c_pseudo_object_live::return_to_rest(mm_physics_scene& physics)
{
    constexpr uint32_t longest_disturbance = 60; // ticks
    constexpr double largest_nudge = 0.03;       // meters
    constexpr float slow = 0.25f;                // meters per second; whoever pushes it on purpose is faster

    if (!movable || movable->carrier || movable->is_attached() || movable->uses_snapshots())
        rest_place.reset();
    disturbed_ticks = rest_place && !is_at_rest() ? disturbed_ticks + 1 : 0;
    const bool is_nudged =
        disturbed_ticks > 0 && vec3_length(movable->body->linear_velocity) < slow &&
        vec3d_distance(movable->body->transform.columns[3].xyz, rest_place->columns[3].xyz) > largest_nudge;
    if (disturbed_ticks <= longest_disturbance && !is_nudged)
        return;
    disturbed_ticks = 0;
    physics.set_transform(movable->body, *rest_place);
    physics.put_to_sleep(movable->body);
}

void c_pseudo_object_live::forget_rest(mm_physics_scene& physics)
{
    rest_place.reset();
    if (std::exchange(still_ticks, 0) > 0)
        character->ragdoll.release(physics);
}

// Somebody who falls ends up lying somewhere else on each client.
void c_pseudo_object_live::return_character_to_rest(mm_physics_scene& physics)
{
    constexpr float slow = 0.25f;          // meters per second
    constexpr uint32_t settled_ticks = 60; // the copy has to fall first
    if (character->ragdoll.empty())
        forget_rest(physics);
    if (!rest_place)
        return;
    if (still_ticks < settled_ticks)
        still_ticks = vec3_length(character->ragdoll.links[0].body->linear_velocity) < slow ? still_ticks + 1 : 0;
    else
        character->ragdoll.hold_at(physics, rest_place->columns[3].xyz);
}

void c_pseudo_object_live::update(c_scene& scene, mm_network_api& network)
{
    constexpr float fade_in_per_tick = 0.005f;
    constexpr uint32_t stuck_limb_interval = 60; // ticks

    if (character && !character->get_body()->is_asleep)
    {
        npc_idle_step(scene.get_local_character(), *character);
        character->update(scene);
        if ((network.network_tick + character->record->id) % stuck_limb_interval == 0)
            character->ragdoll.free_stuck_limbs(*scene.physics);
    }
    if (animal)
    {
        animal->follow_health();
        animal->update(scene, network.network_tick);
    }
    if (creature)
        creature->update(scene, network);
    if (!g_is_server)
        pause_out_of_sight(scene);
    if (movable)
        movable->update_in_water(*scene.physics, *scene.particle_groups, *scene.ocean, scene.local_vehicles->hulls);
    if (flare)
    {
        flare->position = movable->get_position();
        flare->origin = movable->initial_transform.columns[3].xyz;
        update_flare(*flare, *scene.physics, *movable->body, scene.weather->sample(flare->position).wind_velocity);
    }
    if (light)
    {
        light->position = movable->get_position();
        light->origin = movable->initial_transform.columns[3].xyz;
        light->fade_in = min(light->fade_in + fade_in_per_tick, 1.0f);
    }
    if (fire)
        update_fire_attachment(*fire, *scene.local_vehicles);
    if (movable && movable->is_paused())
        return;
    if (!g_is_server)
    {
        if (character)
            return_character_to_rest(*scene.physics);
        else
            return_to_rest(*scene.physics);
    }
    if (!g_is_server || is_waiting_for_ground)
        hold_until_ground_loads(scene);
}

void c_pseudo_object_live::set_position(mm_physics_scene& physics, const mm_vec3d& position)
{
    forget_rest(physics);
    if (c_scene_object* const object = get_scene_object())
        object->set_position(physics, limit_position(position));
    if (movable)
    {
        physics.set_linear_velocity(movable->body, {});
        physics.set_angular_velocity(movable->body, {});
        movable->motion.reset(); // the old snapshots would take a client's copy back, and fling what is on its way
    }
    if (fire)
        fire->position = position;
    await_ground();
}

mm_physics_scene_object* c_pseudo_object_live::get_body() const
{
    if (character)
        return character->get_body();
    if (animal || creature)
        return animal ? animal->body : creature->body;
    return movable ? movable->body : nullptr;
}

c_animated_mesh_state* c_pseudo_object_live::get_motion() const
{
    if (creature) // one that is held moves with its holder in every process
        return creature->seat || creature->carrier ? nullptr : &creature->animated_mesh_state;
    return animal ? &animal->mesh_state : movable && movable->uses_snapshots() ? &movable->motion : nullptr;
}

bool c_pseudo_object_live::get_local_bounds(mm_aabb& bounds) const
{
    if (character)
    {
        constexpr double radius = c_scene_object_character::radius;
        constexpr mm_vec3d half = {radius, c_scene_object_character::half_height, radius};
        bounds = {-half, half};
        return true;
    }
    if (animal || creature)
    {
        const mm_vec3d half = animal ? mm_vec3d{0.19, 2.625, 0.19} * animal->get_size() : mm_vec3d{2.5, 2.5, 2.5};
        bounds = {-half, half};
        return true;
    }
    if (!movable && !fire)
        return false;
    const mm_vec3d half = movable ? vec3d_init_from_vec3(movable->size / 2) : mm_vec3d{0.5, 0.5, 0.5};
    bounds = {-half, half};
    return true;
}

// Only a sleeping body has no velocity. A copy that was awake would slide down a slope on which the server's body
// sleeps.
static void serialize_live_movable_state(mm_archive& archive, mm_physics_scene& physics,
                                         c_scene_object_movable& movable)
{
    serialize_rigid_body_state(archive, "physics", physics, *movable.body);
    if (!archive.is_writing() && is_motionless(*movable.body))
        physics.put_to_sleep(movable.body);
}

static void serialize_live_fire_state(mm_archive& archive, c_scene_fire_source& fire)
{
    archive.serialize("magnitude", fire.magnitude);
    archive.serialize("size", fire.size);
    archive.serialize("ignition", fire.ignition);
    archive.serialize("is_lit", fire.is_lit);
    archive.serialize("relative_transform", fire.relative_transform);
    archive.serialize("parent_id", fire.parent_id);
    archive.serialize("is_explosion_node", fire.is_explosion_node);
    archive.serialize("is_explosion_detonated", fire.is_explosion_detonated);
    archive.serialize("explosion_ignition_point", fire.explosion_ignition_point);
    archive.serialize("explosion_magnitude", fire.explosion_magnitude);
}

// Players report their own characters, and every process moves a carried or attached object along with its holder. A
// body that has just been placed has a state once it has moved.
bool c_pseudo_object_live::has_state() const
{
    return character ? !character->is_player()
           : movable ? !movable->carrier && !movable->is_attached() && (is_at_rest() || !is_motionless(*movable->body))
                     : fire || animal;
}

bool c_pseudo_object_live::is_at_rest() const
{
    const mm_physics_scene_object* const body = character ? character->get_body() : movable ? movable->body : nullptr;
    return body && body->is_asleep;
}

void c_pseudo_object_live::serialize_state(mm_archive& archive, mm_physics_scene& physics)
{
    if (!archive.is_writing())
    {
        is_waiting_for_ground = false; // the next update looks again
        disturbed_ticks = 0;
    }
    if (character)
    {
        constexpr float slow = 0.1f; // meters per second
        character->serialize_state(archive, physics);
        if (archive.is_writing())
            return;
        if (!character->is_player() && vec3_length(character->capsule->linear_velocity) < slow)
            rest_place = character->capsule->transform;
        else
            forget_rest(physics);
    }
    else if (animal)
        animal->serialize_state(archive);
    else if (movable)
    {
        serialize_live_movable_state(archive, physics, *movable);
        rest_place.reset();
        if (!archive.is_writing() && is_at_rest())
            rest_place = movable->body->transform;
    }
    else if (fire)
        serialize_live_fire_state(archive, *fire);
}
