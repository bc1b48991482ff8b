#include "vehicle/assembly/scene_vehicle.h"

#include "foundation/math/values.h"
#include "logic/lua/script_account.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/local_player_rights.h"
#include "serialisation/game_settings.h"
#include "serialisation/world/component_address.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/framework/definition/component_definition.h"

namespace
{
// Sets `bounds` to the union of the boxes that get_box(body, box) returns true for.
template <class function> bool unite_body_boxes(const c_scene_vehicle& vehicle, mm_aabb& bounds, function get_box)
{
    bool has_box = false;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : vehicle.bodies)
    {
        mm_aabb box;
        if (!get_box(*body, box))
            continue;
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            bounds.min[axis] = has_box ? min(bounds.min[axis], box.min[axis]) : box.min[axis];
            bounds.max[axis] = has_box ? max(bounds.max[axis], box.max[axis]) : box.max[axis];
        }
        has_box = true;
    }
    return has_box;
}
} // namespace

c_scene_vehicle::c_scene_vehicle(const mm_mat4d& initial_transform) : transform(initial_transform) {}
c_scene_vehicle::~c_scene_vehicle() = default;

uint64_t c_scene_vehicle::get_owner_key() const
{
    if (script_account && script_account->owner != 0)
        return script_account->owner;
    return owner_number != 0 ? uint64_t{owner_number} << 32 : vehicle_id; // never the id of another vehicle
}

c_scene_vehicle_body* c_scene_vehicle::find_body_by_id(uint32_t body_id) const
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        if (body->unique_id == body_id)
            return body.get();
    return nullptr;
}

c_scene_vehicle_body* c_scene_vehicle::find_body_at_voxel(const mm_vec3i& voxel) const
{
    const c_scene_vehicle_component_base* const component = find_component_at_voxel(voxel);
    return component ? component->body : nullptr;
}

c_scene_vehicle_component_base* c_scene_vehicle::find_component_at_voxel(const mm_vec3i& voxel) const
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        if (c_scene_vehicle_component_base* const component = body->find_component_at_voxel(voxel))
            return component;
    return nullptr;
}

c_vehicle_slot_base* c_scene_vehicle::find_slot_at(const mm_vec3i& voxel, e_logic_node_type type) const
{
    c_scene_vehicle_component_base* const component = find_component_at_voxel(voxel);
    c_scene_vehicle_component_dynamic_base* const dynamic = component ? component->as_dynamic() : nullptr;
    return dynamic ? dynamic->find_slot_at(voxel, type) : nullptr;
}

bool c_scene_vehicle::find_body_index(const c_scene_vehicle_body* body, uint32_t& out_index) const
{
    for (uint32_t i = 0; i < bodies.size(); ++i)
        if (bodies[i].get() == body)
        {
            out_index = i;
            return true;
        }
    return false;
}

bool c_scene_vehicle::raycast_voxels(const mm_ray& segment, std::vector<c_vehicle_voxel_hit>& hits,
                                     bool include_flagged) const
{
    const uint32_t tested_flags = include_flagged ? 7 : 3;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        const mm_mat4d to_body = mat4d_inverse(transform * mat4d_init_from_mat4(body->local_transform));
        // A ray that runs exactly into an edge or between two voxels meets no face, such as one to the first block of a
        // new vehicle in the middle of the editor's view.
        constexpr mm_vec3d off_the_edges = {1e-6, 2e-6, 4e-6}; // voxels
        const mm_ray ray = {to_body * segment.from / double{voxel_size} + off_the_edges,
                            to_body * segment.to / double{voxel_size} + off_the_edges};
        const double length = vec3d_distance(ray.from, ray.to);
        body->voxel_map.raycast(
            ray,
            [&](const mm_vec3i& voxel, const c_vehicle_voxel_entry& entry)
            {
                constexpr mm_vec3d half = {0.5, 0.5, 0.5};
                const mm_vec3d center = vec3d_init_from_vec3(vec3i_to_vec3(voxel));
                mm_ray_hit hit;
                if (!(entry.flags & tested_flags) || !segment_box_hit({center - half, center + half}, ray, hit))
                    return;
                const mm_vec3i step = position_to_voxel(vec3d_init_from_vec3(hit.normal * voxel_size));
                const double t = length > 0 ? vec3d_distance(ray.from, hit.point) / length : 0;
                hits.push_back({voxel, voxel + step, body.get(), entry.component, static_cast<float>(t),
                                vec3_init_from_vec3d(hit.point)});
            });
    }
    std::ranges::stable_sort(hits, {}, &c_vehicle_voxel_hit::t);
    return !hits.empty();
}

mm_vec3d c_scene_vehicle::get_centre_of_mass()
{
    balance_body_masses();
    mm_vec3 sum;
    float total = 0;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        float mass;
        const mm_vec3 center = body->compute_centre_of_mass(mass);
        sum += body->local_transform * center * mass;
        total += mass;
        for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
        {
            const float moving_mass = component->get_moving_mass();
            sum += body->local_transform * voxel_to_position(component->voxel_position) * moving_mass;
            total += moving_mass;
        }
    }
    return transform * vec3d_init_from_vec3(total > 0 ? sum / total : sum);
}

bool c_scene_vehicle::get_bounds(mm_aabb& bounds) const
{
    return unite_body_boxes(*this, bounds,
                            [](const c_scene_vehicle_body& body, mm_aabb& box)
                            {
                                box = aabb_transform(mat4d_init_from_mat4(body.local_transform), body.local_bounds);
                                return true;
                            });
}

bool c_scene_vehicle::get_voxel_bounds(mm_aabb& bounds) const
{
    return unite_body_boxes(
        *this, bounds,
        [](const c_scene_vehicle_body& body, mm_aabb& box)
        {
            mm_vec3i low, high;
            const bool has_voxels = body.voxel_map.get_bounds(low, high);
            box = {vec3d_init_from_vec3(vec3i_to_vec3(low)), vec3d_init_from_vec3(vec3i_to_vec3(high))};
            return has_voxels;
        });
}

void c_scene_vehicle::update_body_bounds()
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->compute_local_bounds(body->local_bounds);
}

bool c_scene_vehicle::has_occupant() const
{
    bool is_occupied = false;
    for_each_dynamic_component([&](const auto& component) { is_occupied |= component.has_occupant(); });
    return is_occupied;
}

bool c_scene_vehicle::can_be_returned() const
{
    return is_editable && has_workbench && get_difficulty_settings().teleport_vehicle &&
           g_may_local_player_use_workbench;
}

bool c_scene_vehicle::is_burning() const
{
    return std::any_of(bodies.begin(), bodies.end(), [](const auto& body) { return body->fire.count_cells() > 0; });
}

std::vector<c_component_motion_part> c_scene_vehicle::collect_motion_parts() const
{
    std::vector<c_component_motion_part> parts;
    // Components with such an object read it back after the physics step, so they are in this list, in component order.
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->update_lists.body_forces)
            component->collect_physics_objects(parts);
    return parts;
}

void c_scene_vehicle::stop(mm_physics_scene& physics)
{
    const auto stop_object = [&](mm_physics_scene_object* object)
    {
        physics.set_linear_velocity(object, {});
        physics.set_angular_velocity(object, {});
    };
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        stop_object(body->physics_object);
    for (const c_component_motion_part& part : collect_motion_parts())
        stop_object(part.object);
}

mm_mat4d c_scene_vehicle::set_transform(mm_physics_scene& physics, const mm_mat4d& new_transform)
{
    const mm_mat4d delta = new_transform * mat4d_inverse(transform);
    transform = last_set_transform = new_transform;
    update_count = is_switched_off ? 0 : update_count;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        physics.set_transform(body->physics_object, delta * body->physics_object->transform);
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            component->move_physics_parts(physics, delta);
    }
    return delta;
}

void c_scene_vehicle::apply_emp(const mm_vec3d& center, uint32_t ticks, float outer_radius, float inner_radius)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        const double distance = vec3d_distance(mat4d_get_translation(body->physics_object->transform), center);
        if (distance >= outer_radius)
            continue;
        const double share =
            distance <= inner_radius ? 1 : (outer_radius - distance) / (double(outer_radius) - inner_radius);
        body->may_have_emp = true;
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            component->add_emp(static_cast<uint32_t>(share * ticks));
    }
}

// The origin of a sliding door is in its opening, which isn't one of its voxels.
c_component_address c_scene_vehicle_component_base::get_address() const
{
    const bool fills_origin = body->find_component_at_voxel(voxel_position) == this;
    return {body->vehicle->vehicle_id, static_cast<int32_t>(body->get_index()),
            fills_origin ? voxel_position : to_body_voxel(get_voxels().front().position)};
}
