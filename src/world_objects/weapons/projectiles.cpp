#include "world_objects/weapons/projectiles.h"

#include <BulletCollision/CollisionShapes/btSphereShape.h>

#include "characters/character.h"
#include "environment/expiring_records.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/ocean/water_query.h"
#include "environment/particles/particle_groups.h"
#include "environment/particles/particle_manager.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "network/network_api.h"
#include "physics/physics_ghost_object.h"
#include "physics/physics_scene.h"
#include "platform/role.h"
#include "render/base/immediate_drawing.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/movables/scene_object_movable.h"
#include "world_objects/pseudo_objects/pseudo_object_live.h"
#include "world_objects/pseudo_objects/vehicle_output.h"

c_projectile::c_projectile() = default;
c_projectile::c_projectile(c_projectile&&) noexcept = default;
c_projectile& c_projectile::operator=(c_projectile&&) noexcept = default;
c_projectile::~c_projectile() = default;

mm_vec3d get_projectile_lead(const mm_vec3& velocity)
{
    return vec3d_init_from_vec3(velocity * (0.5f / ticks_per_second));
}

c_projectile* c_scene_projectiles::add_projectile(int32_t type, e_ammunition kind, const mm_vec3d& position,
                                                  const mm_vec3& velocity, const mm_vec3& heading, uint16_t owner)
{
    if (!is_projectile_type(type) || kind > e_ammunition::incendiary)
        return nullptr;
    c_projectile& projectile = projectiles.emplace_back();
    projectile.type = type;
    projectile.kind = kind;
    projectile.position = limit_position(position);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        projectile.velocity[axis] = clamped(velocity[axis], -max_speed, max_speed);
        projectile.heading[axis] = clamped(heading[axis], -1.0f, 1.0f);
    }
    projectile.owner = owner;
    return &projectile;
}

c_projectile_impact* c_scene_projectiles::add_impact(int32_t type, e_ammunition kind,
                                                     mm_physics_scene_object* hit_object, const mm_vec3d& point,
                                                     const mm_vec3& normal, const mm_vec3& direction, float damage)
{
    constexpr float max_damage = 1000; // far above that of any weapon; keeps the impulses finite
    if (!is_projectile_type(type))
        return nullptr;
    return &impacts.push_back({type,
                               kind,
                               hit_object,
                               limit_position(point),
                               vec3_normalized(normal),
                               vec3_normalized(direction),
                               clamped(damage, 0.0f, max_damage),
                               {}});
}

void c_scene_projectiles::apply_projectile_hit(const c_projectile& projectile, mm_physics_scene_object* hit_object,
                                               const mm_vec3d& point, const mm_vec3& normal, const mm_vec3& direction)
{
    const c_projectile_type_data& type = projectile_types[projectile.type];
    float damage = static_cast<float>(vec3d_length(projectile.velocity)) / 1000 * type.damage;
    if (projectile.kind == e_ammunition::high_explosive && type.explosive)
        damage = type.damage;
    else if (projectile.kind == e_ammunition::fragmentation && type.explosive)
        damage = type.damage * 0.4f;
    else if (projectile.kind == e_ammunition::armour_piercing)
        damage *= 0.75f;
    else if (projectile.kind == e_ammunition::incendiary)
        damage *= 0.65f;
    if (c_projectile_impact* const impact =
            add_impact(projectile.type, projectile.kind, hit_object, point, normal, direction, damage))
        impact->attacker = projectile.attacker;
}

// ---- Flight ----

static bool is_below_lethal_speed(const c_projectile& projectile)
{
    constexpr double min_speed = 50;
    return vec3d_dot(projectile.velocity, projectile.velocity) < min_speed * min_speed;
}

static bool is_spent_by_drag(const c_projectile& projectile)
{
    const bool flies_at_any_speed = projectile.type == projectile_spear || is_rocket_type(projectile.type) ||
                                    (projectile.type >= projectile_small_rocket && !projectile.in_water);
    return !flies_at_any_speed && is_below_lethal_speed(projectile);
}

static bool passes_through(const c_projectile& projectile, const mm_physics_scene_object* object,
                           mm_network_api& network)
{
    const c_physics_user_record* const owner = object ? object->owner : nullptr;
    if (!owner)
        return false;
    switch (owner->kind)
    {
    case e_physics_user::character:
    {
        // Handheld weapons fire from inside the shooter's own capsule.
        const mm_network_peer_info* const shooter =
            projectile.type <= projectile_rifle ? network.find_player(projectile.owner) : nullptr;
        return shooter && shooter->character && shooter->character->id == owner->object_id;
    }
    case e_physics_user::creature:
        return object->collision_flags & physics_flag_no_contact_response;
    case e_physics_user::projectile:
        return is_rocket_type(projectile.type);
    default:
        return false;
    }
}

void c_scene_projectiles::detonate(const c_projectile& rocket)
{
    apply_projectile_hit(rocket, nullptr, rocket.position, -rocket.heading, rocket.heading);
}

// Makes the rocket that owns the sphere expire, and so detonate, at its next update.
void c_scene_projectiles::shoot_down(const mm_physics_scene_object& sphere)
{
    constexpr uint32_t arming_ticks = 10;
    for (c_projectile& rocket : projectiles)
    {
        if (rocket.sphere == &sphere && rocket.age > arming_ticks)
            rocket.age = projectile_types[rocket.type].lifetime;
    }
}

// Returns true if a hit stops the projectile.
bool c_scene_projectiles::cast_flight_ray(c_projectile& projectile, const mm_vec3d& step, c_scene& scene,
                                          mm_network_api& network)
{
    constexpr int32_t server_mask =
        collision::moving | collision::fixed | collision::rotor | collision::ragdoll | collision::creature;
    // A client's copies of vehicles lag behind, so the first step of a shell may begin inside the one that fired it.
    const bool hits_copies = !g_is_server && (projectile.age > 0 || projectile.type < projectile_machine_gun);
    const int32_t mask = hits_copies ? server_mask | collision::driven : server_mask;
    mm_ring_queue<mm_raycast_hit> hits;
    const mm_ray ray = {projectile.position, projectile.position + step};
    scene.physics->raycast_all(ray, hits, collision::ray_group, mask);
    const mm_network_peer* const shooter = g_is_server ? network.find_joined_peer(projectile.owner) : nullptr;
    if (shooter && !shooter->is_loopback)
        targets.hit_as_seen(*shooter, ray, scene, hits);
    for (const mm_raycast_hit& hit : hits)
    {
        if (passes_through(projectile, hit.object, network))
            continue;
        if (hit.object && hit.object->owner == &sphere_owner)
            shoot_down(*hit.object);
        apply_projectile_hit(projectile, hit.object, hit.point, hit.normal, vec3_init_from_vec3d(step));
        if (projectile.kind != e_ammunition::armour_piercing)
            return true;
        projectile.velocity *= projectile_types[projectile.type].penetration;
        if (is_below_lethal_speed(projectile))
            return true;
    }
    return false;
}

static void burn_rocket_motor(c_projectile& rocket, c_particle_manager& particles)
{
    constexpr uint32_t thrust_ticks = 60, smoke_ticks = 90;
    constexpr uint32_t exhaust_strip = 4; // particle definition
    if (rocket.age < thrust_ticks)
        rocket.velocity += vec3d_init_from_vec3(rocket.heading * 10);
    if (rocket.age >= smoke_ticks || particles.particles_suppressed)
        return;
    const mm_vec3 side = vec3_normalized(vec3_cross(rocket.heading, {0, 1, 0}));
    particles.renew_emitter(rocket.trail_emitter, exhaust_strip);
    rocket.trail_emitter->emit({.position = rocket.position,
                                .velocity = rocket.heading * -50,
                                .extents = {0.1f, 0, 0.1f},
                                .scale = 0.05f,
                                .axis_x = vec3_cross(side, rocket.heading),
                                .axis_y = rocket.heading,
                                .axis_z = side,
                                .size = 0.5f},
                               0.2f);
}

// Sets in_water and starts the bubble trail if the projectile has crossed a water surface since `previous`.
static void check_water_entry(c_projectile& projectile, const mm_vec3d& previous, c_scene& scene)
{
    // Heights above the water at the new and the previous position.
    double height = 0, previous_height = 0;
    c_water_at_point water;
    if (projectile.in_compartment && find_compartment_water(projectile.position, scene.local_vehicles->hulls, water))
    {
        height = projectile.position.y - water.level;
        if (height >= 0)
            return;
        previous_height = previous.y - water.level;
    }
    else
    {
        height = projectile.position.y - scene.ocean->get_surface_height(projectile.position);
        if (height > 0)
        {
            projectile.in_compartment = false;
            return;
        }
        previous_height = previous.y - scene.ocean->get_surface_height(previous);
    }
    projectile.in_water = true;
    const auto [low, high] = std::minmax(height, previous_height);
    const double share = clamped(-low / (high + 0.0002 - low), 0.0, 1.0);
    const mm_vec3d entry = projectile.position + (previous - projectile.position) * share;
    const c_projectile_type_data& type = projectile_types[projectile.type];
    const float speed = static_cast<float>(vec3d_length(projectile.velocity));
    projectile.bubble_trail = scene.particle_groups->create_particle_group(entry, speed * type.damage * 0.1f);
    projectile.bubble_trail->emit_particle_line(speed * 0.001f, entry, projectile.position, type.size * 0.2f);
}

// Fragments have their attacker from the impact that threw them.
static void complete_attacker(c_projectile& projectile, const c_scene& scene, mm_network_api& network)
{
    c_attacker& attacker = projectile.attacker;
    if (const mm_network_peer* const shooter = network.find_joined_peer(projectile.owner))
        attacker.account = shooter->steam_id;
    else if (attacker.vehicle_id != 0 && attacker.account == 0 && attacker.crew.empty())
        attacker = find_attacker(scene, network, attacker.vehicle_id);
}

bool c_scene_projectiles::advance(c_projectile& projectile, c_scene& scene, mm_network_api& network)
{
    constexpr uint32_t rocket_water_fuse_ticks = 30;
    const c_projectile_type_data& type = projectile_types[projectile.type];
    const bool is_rocket = is_rocket_type(projectile.type);
    if (projectile.age == 0)
    {
        if (g_is_server)
            complete_attacker(projectile, scene, network);
        scene.env_data->add_influence_sphere(type.damage * 500, projectile.position);
        c_water_at_point water;
        projectile.in_compartment = find_compartment_water(projectile.position, scene.local_vehicles->hulls, water);
    }
    const mm_vec3d step = projectile.velocity / ticks_per_second;
    const double distance = vec3d_length(step);
    projectile.heading = distance > 0
                             ? vec3_normalized(projectile.heading + vec3_init_from_vec3d(step * (0.01 / distance)))
                             : mm_vec3{1, 0, 0};
    if (projectile.age >= type.lifetime)
    {
        if (is_rocket)
            detonate(projectile);
        return false;
    }
    if (is_spent_by_drag(projectile))
        return false;

    if (type.effect_key != c_projectile_type_data::no_effect)
        projectile.attached_effect = {};
    const float wind_share = 1 - clamped((type.drag - 0.91f) / 0.09999996f, 0.0f, 1.0f);
    const mm_vec3 wind = scene.weather->sample(projectile.position).wind_velocity;
    projectile.velocity += vec3d_init_from_vec3(wind * (wind_share / ticks_per_second));
    if (cast_flight_ray(projectile, step, scene, network))
        return false;
    if (is_rocket)
    {
        if (projectile.in_water && projectile.age > rocket_water_fuse_ticks)
        {
            detonate(projectile);
            return false;
        }
        burn_rocket_motor(projectile, *scene.particles);
    }
    if (type.sphere_radius > 0)
    {
        const mm_mat4d place = make_rigid_transform(projectile.position, {});
        if (!projectile.sphere)
        {
            projectile.sphere = scene.physics->create_ghost(std::make_unique<btSphereShape>(type.sphere_radius), place,
                                                            collision::default_mask, collision::everything);
            projectile.sphere->owner = &sphere_owner;
        }
        scene.physics->set_transform_ghost(projectile.sphere, place);
    }

    const mm_vec3d previous = projectile.position;
    ++projectile.age;
    projectile.position += step;
    projectile.velocity.y -= projectile.in_water ? 0.2 : 0.5;
    const float water_drag = projectile.type == projectile_spear ? 0.98f : 0.8f;
    projectile.velocity *= type.drag * (projectile.in_water ? water_drag : 1);

    if (!projectile.in_water)
        check_water_entry(projectile, previous, scene);
    if (projectile.bubble_trail)
        projectile.bubble_trail->emit_particle_line(static_cast<float>(vec3d_length(projectile.velocity)) * 0.001f,
                                                    projectile.position, projectile.position + step, type.size * 0.2f);
    return true;
}

bool c_scene_projectiles::take_shot(uint32_t tick, uint64_t owner_key, uint32_t weight)
{
    constexpr size_t tests_per_shot = 3000, max_in_flight = 2000; // for about 1,000 shots per second
    if (std::exchange(last_shot_tick, tick) != tick)
    {
        shots.begin_tick();
        in_flight.clear();
        for (const c_projectile& projectile : projectiles)
        {
            const c_attacker& attacker = projectile.attacker;
            ++in_flight[attacker.account != 0 ? attacker.account : attacker.vehicle_id];
        }
    }
    uint32_t& own = in_flight[owner_key];
    if (own >= max_in_flight / in_flight.size() || !shots.take(owner_key, weight * tests_per_shot))
        return false;
    ++own;
    return true;
}

void c_scene_projectiles::update_projectiles(c_scene& scene, mm_network_api& network)
{
    const auto is_a_players = [](const c_projectile& shot) { return shot.owner != c_projectile::no_owner; };
    if (g_is_server && std::ranges::any_of(projectiles, is_a_players))
        targets.collect(scene);
    // Survivors move forward over the ended ones. A vacated slot keeps no sphere, so shoot_down finds each rocket once.
    uint32_t kept = 0;
    for (uint32_t i = 0; i < projectiles.size(); ++i)
    {
        c_projectile& projectile = projectiles[i];
        if (!advance(projectile, scene, network))
        {
            if (projectile.sphere)
                scene.physics->destroy_ghost(std::exchange(projectile.sphere, nullptr));
        }
        else if (kept++ != i)
        {
            projectiles[kept - 1] = std::move(projectile);
            projectile.sphere = nullptr;
        }
    }
    while (projectiles.size() > kept)
        projectiles.pop_back();
}

void c_scene_projectiles::spawn_ejected_cartridges(c_scene& scene, mm_network_api& network)
{
    for (const c_projectile_ejection& ejection : ejections)
    {
        mm_assert(is_projectile_type(ejection.type));
        c_pseudo_object& cartridge = add_vehicle_object(scene, network, ejection.vehicle_id, ejection.transform,
                                                        e_dynamic_object_type::cartridge);
        cartridge.mark_discarded();
        cartridge.weapon_cartridge_type = ejection.type;
        cartridge.weapon_cartridge_spent = ejection.is_spent;
        cartridge.lifespan = projectile_types[ejection.type].ejection_timer;
        cartridge.movable_velocity = ejection.velocity;
        scene.add_live_object(network, cartridge);
        scene.physics->set_impulse(cartridge.live->movable->body, ejection.impulse, random_vec3(0.25f), true);
    }
    ejections.clear();
}

void c_scene_projectiles::draw_projectiles_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const
{
    constexpr mm_color8 color = {255, 128, 0, 255};
    for (const c_projectile& projectile : projectiles)
    {
        drawing.draw_sphere(camera, make_rigid_transform(projectile.position, {}), 0.5f, 6, color);
        drawing.draw_line(camera, projectile.position, projectile.position - projectile.velocity / ticks_per_second,
                          color);
    }
}
