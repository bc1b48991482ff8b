#include "environment/particles/water_trails.h"

#include "environment/expiring_records.h"
#include "environment/hazards/fire_source.h"
#include "foundation/math/random.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "physics/physics_user_record.h"

using e_state = c_particle_water_point::e_state;

void c_particle_water_trail::push(const mm_vec3d& position, const mm_vec3& velocity, bool custom_color, mm_color8 color,
                                  float width)
{
    static constexpr double longest_gap = 3;
    static constexpr uint32_t lifetime = 300;

    const bool is_new = points.empty() || points.back().state != e_state::attached;
    c_particle_water_point& head = is_new ? points.emplace_back() : points.back();
    head.position = position;
    head.velocity = velocity * 0.5f;
    head.ticks_left = lifetime;
    head.spent = false;
    head.width = width;
    head.custom_color = custom_color;
    head.color = color;
    if (is_new)
    {
        head.offset_a = random_range_f32(-0.5f, 0.5f);
        head.offset_b = random_range_f32(-0.5f, 0.5f);
    }
    else if (points.size() == 1 ||
             vec3d_distance_squared(points[points.size() - 2].position, position) > longest_gap * longest_gap)
        head.state = e_state::flying;
}

mm_shared_ptr<c_particle_water_trail> c_particle_water_trail_list::add_trail(bool collides)
{
    return trails.emplace_back(new c_particle_water_trail(collides));
}

// Returns true if the point hits something, and makes it stick there.
static bool check_hit(c_particle_water_point& water, mm_physics_scene& physics,
                      mm_ring_queue<c_particle_water_hit>& hits)
{
    const mm_ray ray = {water.position, water.position + vec3d_init_from_vec3(water.velocity * 4)};
    mm_vec3d point;
    mm_physics_scene_object* object = nullptr;
    if (!physics.raycast_closest(ray, point, object))
        return false;
    water.state = e_state::stuck;
    water.position = ray.to;
    const c_physics_user_record* const owner = object ? object->get_owner() : nullptr;
    if (owner && owner->kind == e_physics_user::vehicle_body)
        hits.push_back({owner->id, owner->index, point});
    return true;
}

static void update_point(c_particle_water_point& water, bool collides, mm_physics_scene& physics,
                         mm_ring_queue<c_particle_water_hit>& hits)
{
    if (water.state == e_state::stuck)
        water.ticks_left -= min(water.ticks_left, 8u);
    if (water.state != e_state::flying)
        return;
    water.ticks_left -= water.ticks_left > 0;
    if (collides && check_hit(water, physics, hits))
        return;
    water.position += vec3d_init_from_vec3(water.velocity);
    if (water.position.y > 0)
        water.velocity.y -= 0.01f;
}

void c_particle_water_trail_list::update(mm_physics_scene& physics)
{
    static constexpr mm_vec3d margin = {1, 1, 1};

    hits.clear();
    bool is_first = true;
    const auto update_trail = [&](const mm_shared_ptr<c_particle_water_trail>& trail)
    {
        mm_ring_queue<c_particle_water_point>& points = trail->points;
        const bool is_detached = trail.owner_count() <= 1;
        if (is_detached && !points.empty() && points.back().state == e_state::attached)
            points.back().state = e_state::flying;
        while (!points.empty() && points.front().ticks_left == 0)
            points.pop_front();
        for (c_particle_water_point& water : points)
        {
            bounds_min = is_first ? water.position - margin : vec3d_min(bounds_min, water.position - margin);
            bounds_max = is_first ? water.position + margin : vec3d_max(bounds_max, water.position + margin);
            is_first = false;
            update_point(water, trail->collides, physics, hits);
        }
        return is_detached && points.empty();
    };
    remove_ended(trails, update_trail);
}

bool c_particle_water_trail_list::apply_to_fire(c_scene_fire_source& fire)
{
    const float magnitude_before = fire.magnitude;
    const double reach = max(3.0f, magnitude_before * fire.size * 2);
    for (const mm_shared_ptr<c_particle_water_trail>& trail : trails)
    {
        for (c_particle_water_point& water : trail->points)
        {
            if (water.spent || !(vec3d_distance_squared(water.position, fire.position) < reach * reach))
                continue;
            fire.magnitude = clamped(fire.magnitude - 0.06f / fire.size, 0.0f, 1.0f);
            fire.ignition = 0;
            water.spent = true;
        }
    }
    return magnitude_before > 0 && fire.magnitude == 0;
}

uint32_t c_particle_water_trail_list::count_points() const
{
    uint32_t count = 0;
    for (const mm_shared_ptr<c_particle_water_trail>& trail : trails)
        count += trail->points.size();
    return count;
}
