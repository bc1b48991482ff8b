#include "vehicle/assembly/overlapping_bodies.h"

#include "foundation/math/geometry.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"

#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <unordered_map>

namespace
{
// A body on the ground, a deck or a heap touches fewer others.
constexpr uint32_t max_touching = 12;

struct placed_body
{
    placed_body(c_scene_vehicle_body& body, const mm_mat4d& to_world)
        : body(&body), to_world(to_world), bounds(aabb_transform(to_world, body.local_bounds))
    {
    }

    c_scene_vehicle_body* body;
    mm_mat4d to_world; // from the body's voxel grid
    mm_aabb bounds;
};

placed_body place_built_body(c_scene_vehicle_body& body)
{
    mm_mat4d to_center;
    to_center.columns[3].xyz = -vec3d_init_from_vec3(body.centre_of_mass);
    return {body, body.physics_object->transform * to_center};
}

std::vector<placed_body> place_built_bodies(const c_vehicle_local_container& vehicles, bool only_grouped)
{
    std::vector<placed_body> placed;
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : vehicles.entries)
        for (uint32_t i = 0; entry->is_ready() && i < entry->vehicle->bodies.size(); ++i)
            if (c_scene_vehicle_body& body = *entry->vehicle->bodies[i]; !only_grouped || body.overlap_group != 0)
                placed.push_back(place_built_body(body));
    return placed;
}

bool are_joined(const c_scene_vehicle_body& a, const c_scene_vehicle_body& b)
{
    return a.vehicle == b.vehicle &&
           std::ranges::any_of(a.dynamic_components, [&](const c_scene_vehicle_component_dynamic_base* component)
                               { return component->other_half && component->other_half->body == &b; });
}

bool do_bounds_overlap(const placed_body& a, const placed_body& b)
{
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (a.bounds.min[axis] > b.bounds.max[axis] || b.bounds.min[axis] > a.bounds.max[axis])
            return false;
    return true;
}

// Returns whether the center of a solid voxel of one body is in a solid voxel of the other. In a large body, this looks
// at a sample of the components.
bool do_overlap(const placed_body& a, const placed_body& b)
{
    constexpr uint32_t max_sampled = 1000;
    if (!do_bounds_overlap(a, b))
        return false;
    const auto [small, large] = std::minmax(a, b,
                                            [](const placed_body& x, const placed_body& y)
                                            { return x.body->components.size() < y.body->components.size(); });
    const mm_mat4d to_large = mat4d_inverse(large.to_world) * small.to_world;
    const uint32_t count = small.body->components.size();
    for (uint32_t i = 0; i < count; i += 1 + count / max_sampled)
    {
        const c_scene_vehicle_component_base& component = *small.body->components[i];
        for (const c_vehicle_component_voxel& voxel : component.get_voxels())
        {
            if (!(voxel.flags & c_vehicle_voxel_entry::solid))
                continue;
            const mm_vec3d center =
                to_large * vec3d_init_from_vec3(voxel_to_position(component.to_body_voxel(voxel.position)));
            const mm_vec3i found = position_to_voxel(center);
            const c_vehicle_voxel_entry* const entry =
                c_scene_vehicle_body::is_in_grid(found) ? large.body->voxel_map.find(found) : nullptr;
            if (entry && entry->flags & c_vehicle_voxel_entry::solid)
                return !are_joined(*small.body, *large.body);
        }
    }
    return false;
}

void set_group(mm_physics_scene& physics, c_scene_vehicle_body& body, int32_t group)
{
    body.overlap_group = group;
    if (!body.physics_object) // create_physics_object will use it
        return;
    physics.set_overlap_group(body.physics_object, group);
    for (const c_scene_vehicle_component_dynamic_base* component : body.dynamic_components)
        if (mm_physics_scene_object* const object = component->get_own_physics_object())
            physics.set_overlap_group(object, group);
}
} // namespace

void group_overlapping_bodies(c_vehicle_local_container& vehicles, mm_physics_scene& physics, c_scene_vehicle& added)
{
    std::vector<placed_body> placed = place_built_bodies(vehicles, false);
    const size_t first = placed.size();
    for (const std::unique_ptr<c_scene_vehicle_body>& body : added.bodies)
        placed.emplace_back(*body, added.transform * mat4d_init_from_mat4(body->local_transform));

    // Bodies that reach through each other without overlapping cost as much.
    enum class e_crowd : uint8_t
    {
        unknown,
        none,
        crowded
    };
    std::vector<e_crowd> crowds(placed.size());
    const auto is_crowded = [&](size_t i)
    {
        uint32_t neighbors = 0;
        const auto is_last_neighbor = [&](const placed_body& other)
        { return other.body != placed[i].body && do_bounds_overlap(placed[i], other) && ++neighbors > max_touching; };
        if (crowds[i] == e_crowd::unknown)
            crowds[i] = std::ranges::any_of(placed, is_last_neighbor) ? e_crowd::crowded : e_crowd::none;
        return crowds[i] == e_crowd::crowded;
    };
    for (size_t i = first; i < placed.size(); ++i)
    {
        const placed_body& own = placed[i];
        c_scene_vehicle_body* const body = own.body;
        for (size_t j = 0; j < i; ++j)
        {
            const placed_body& other = placed[j];
            int32_t& group = body->overlap_group;
            if ((group != 0 && group == other.body->overlap_group) || !do_bounds_overlap(own, other) ||
                !(do_overlap(own, other) || (is_crowded(i) && is_crowded(j) && !are_joined(*body, *other.body))))
                continue;
            if (group == 0)
                group = other.body->overlap_group != 0 ? other.body->overlap_group : ++vehicles.last_overlap_group;
            if (other.body->overlap_group == 0)
                set_group(physics, *other.body, group);
            else // the body connects two groups
                for (const placed_body& member : placed)
                    if (member.body->overlap_group == other.body->overlap_group && member.body != other.body)
                        set_group(physics, *member.body, group);
            if (other.body->overlap_group != group)
                set_group(physics, *other.body, group);
        }
    }
}

void release_parted_body(c_vehicle_local_container& vehicles, mm_physics_scene& physics)
{
    if (vehicles.last_overlap_group == 0)
        return;
    const std::vector<placed_body> grouped = place_built_bodies(vehicles, true);
    if (grouped.empty())
    {
        vehicles.last_overlap_group = 0;
        return;
    }
    const placed_body& checked = grouped[++vehicles.checked_overlaps % grouped.size()];
    uint32_t neighbors = 0;
    const auto overlaps = [&](const placed_body& other)
    {
        return other.body != checked.body && other.body->overlap_group == checked.body->overlap_group &&
               do_bounds_overlap(checked, other) && (++neighbors > max_touching || do_overlap(checked, other));
    };
    if (!std::ranges::any_of(grouped, overlaps))
        set_group(physics, *checked.body, 0);
}

void group_crowded_bodies(c_vehicle_local_container& vehicles, mm_physics_scene& physics)
{
    constexpr int calm_contact_count = 4000; // in the whole world
    btDispatcher& dispatcher = *physics.library_world()->getDispatcher();
    if (dispatcher.getNumManifolds() < calm_contact_count)
        return;

    struct touched_body
    {
        c_scene_vehicle_body* body = nullptr;
        uint32_t touching = 0;
    };
    std::unordered_map<const btCollisionObject*, touched_body> bodies;
    for (const placed_body& placed : place_built_bodies(vehicles, false))
        bodies[placed.body->physics_object->collision_object()].body = placed.body;
    std::vector<std::pair<touched_body*, touched_body*>> contacts;
    for (int i = 0; i < dispatcher.getNumManifolds(); ++i)
    {
        const btPersistentManifold& manifold = *dispatcher.getManifoldByIndexInternal(i);
        const auto a = bodies.find(manifold.getBody0()), b = bodies.find(manifold.getBody1());
        if (manifold.getNumContacts() != 0 && a != bodies.end() && b != bodies.end())
            contacts.push_back(std::minmax(&a->second, &b->second));
    }
    std::ranges::sort(contacts); // two bodies can touch in many places
    contacts.erase(std::unique(contacts.begin(), contacts.end()), contacts.end());
    for (const auto& [a, b] : contacts)
    {
        ++a->touching;
        ++b->touching;
    }

    for (const auto& [a, b] : contacts)
    {
        if (a->touching <= max_touching || b->touching <= max_touching ||
            (a->body->overlap_group != 0 && a->body->overlap_group == b->body->overlap_group))
            continue;
        if (a->body->overlap_group == 0)
            set_group(physics, *a->body,
                      b->body->overlap_group != 0 ? b->body->overlap_group : ++vehicles.last_overlap_group);
        const int32_t old_group = b->body->overlap_group, group = a->body->overlap_group;
        set_group(physics, *b->body, group);
        for (const auto& [object, member] : bodies)
            if (old_group != 0 && old_group != group && member.body->overlap_group == old_group)
                set_group(physics, *member.body, group);
    }
}
