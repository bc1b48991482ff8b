#include "vehicle/body/effects/vehicle_body_fire.h"

#include "environment/expiring_records.h"
#include "environment/particles/particle_manager.h"
#include "foundation/math/random.h"
#include "physics/physics_scene_object.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/voxels/voxel_face_table.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/definition/component_surface.h"

#include "foundation/math/values.h"
#include <algorithm>

// ---- Cells and regions ----

bool c_vehicle_body_fire_cell::has_face(uint32_t kind) const
{
    return std::ranges::any_of(faces, [&](const auto& face) { return face->kind == kind; });
}

c_vehicle_body_fire_face& c_vehicle_body_fire_cell::add_face(const c_vehicle_body_fire_face& face)
{
    c_vehicle_body_fire_face& added = *faces.emplace_back(std::make_unique<c_vehicle_body_fire_face>(face));
    added.cell = this;
    return added;
}

c_vehicle_body_fire_cell& c_vehicle_body_fire_region::find_or_add(const mm_vec3i& voxel)
{
    c_vehicle_body_fire_cell* const cell = find(voxel);
    return cell ? *cell : insert(voxel, {.voxel = voxel});
}

std::vector<c_vehicle_body_fire_cell*> c_vehicle_body_fire_region::find_around(const mm_vec3i& voxel,
                                                                               int32_t reach) const
{
    std::vector<c_vehicle_body_fire_cell*> found;
    for (uint32_t axis = 0; axis < 3; ++axis)
        if (voxel[axis] < min_cell - reach || voxel[axis] > max_cell + reach)
            return found;
    const mm_vec3i extent = {reach, reach, reach};
    visit_box(voxel - extent, voxel + extent,
              [&](const mm_vec3i&, c_vehicle_body_fire_cell& cell) { found.push_back(&cell); });
    return found;
}

template <class predicate>
std::vector<c_vehicle_body_fire_cell*>
c_vehicle_body_fire_region::find_submerged(const mm_mat4d& to_world, float highest_level, predicate is_wet) const
{
    const auto may_be_wet = [&](const mm_vec3i& corner, uint32_t side)
    {
        const double half = static_cast<double>(side - 1) * voxel_size / 2;
        const mm_vec3d centre = vec3d_init_from_vec3(voxel_to_position(corner)) + mm_vec3d{half, half, half};
        return (to_world * centre).y - half * std::numbers::sqrt3 < highest_level;
    };
    std::vector<c_vehicle_body_fire_cell*> found;
    walk(may_be_wet,
         [&](const mm_vec3i& voxel, c_vehicle_body_fire_cell& cell)
         {
             if (is_wet(to_world * vec3d_init_from_vec3(voxel_to_position(voxel))))
                 found.push_back(&cell);
         });
    return found;
}

void c_vehicle_body_fire_region::emit_fire_particles(c_particle_manager& particles,
                                                     const mm_physics_scene_object& object,
                                                     const mm_vec3& centre_of_mass)
{
    constexpr int32_t cells_per_flame = 60;
    constexpr uint32_t all_voxels = 1024 * 1024 * 1024;
    constexpr float centre_rate = 0.001f; // share of the distance to each new flame

    if (empty())
        return;
    if (!flames)
        flames = std::make_unique<c_particle_effect_fire_object>(particles.fire_effects);
    for (particle_accumulator += static_cast<int32_t>(count()); particle_accumulator > 0;)
    {
        mm_vec3i voxel;
        uint32_t weight = 1;
        const auto draw = static_cast<uint32_t>(mm_rand() << 15 | mm_rand()); // one draw has only 15 bits
        select(draw % count(), all_voxels, voxel, weight);
        const mm_vec3 place = voxel_to_position(voxel, centre_of_mass);
        fire_centre = flames->get_effect() ? lerp(fire_centre, place, centre_rate) : place;

        const mm_vec3d position = object.transform * vec3d_init_from_vec3(place);
        const mm_vec3 arm = vec3_init_from_vec3d(position - object.transform.columns[3].xyz);
        const mm_vec3 velocity = object.linear_velocity + vec3_cross(object.angular_velocity, arm);
        flames->emit(position, velocity / ticks_per_second, 1.0f, voxel_size / 2, true,
                     max(1.0f, 0.33f * static_cast<float>(weight)));
        particle_accumulator -= cells_per_flame * static_cast<int32_t>(weight);
    }
    if (c_particle_effect_fire* const effect = flames->get_effect())
        effect->position = object.transform * vec3d_init_from_vec3(fire_centre);
}

template <class fire_type, class function> void c_vehicle_body_fire::for_each_region(fire_type& fire, function visit)
{
    for (auto& region : fire.compartment_regions)
        visit(region);
    visit(fire.outer_region);
}

// ---- Igniting ----

void c_vehicle_body_fire::activate(c_vehicle_body_fire_face& face)
{
    face.timer = 0;
    face.active = true;
    active_faces.push_back(&face);
}

bool c_vehicle_body_fire::light(c_vehicle_body_fire_region& region, const mm_vec3i& voxel, uint32_t kind)
{
    c_vehicle_body_fire_cell& cell = region.find_or_add(voxel);
    if (cell.has_face(kind))
        return false;
    activate(cell.add_face({.kind = kind}));
    return true;
}

bool c_vehicle_body_fire::ignite(const c_vehicle_hull& hull, const mm_vec3i& voxel, uint32_t kind)
{
    bool is_new = false;
    for (uint32_t i = 0; i < compartment_regions.size(); ++i)
        is_new |= light(hull.compartments[i]->has_face_at(voxel) ? compartment_regions[i] : outer_region, voxel, kind);
    return light(outer_region, voxel, kind) || is_new;
}

void c_vehicle_body_fire::ignite_component(const c_vehicle_hull& hull, const c_scene_vehicle_component_base& component)
{
    if (!component.has_valid_rotation())
        return;
    for (const c_vehicle_component_surface& surface : component.get_buoyancy_surfaces())
    {
        const mm_vec3i voxel = component.to_body_voxel(surface.position);
        uint32_t kinds[2];
        const uint32_t count =
            surface_shape_to_face_kinds(component.rotation * surface.get_matrix(), surface.shape,
                                        component.rotation * surface.get_normal_int(), kinds[0], kinds[1]);
        for (uint32_t i = 0; i < count; ++i)
        {
            ignite(hull, voxel, kinds[i]);
            ignite(hull, voxel + voxel_face_kind_mate_offset(kinds[i]), voxel_face_kind_mate(kinds[i]));
        }
    }
}

// ---- The tick ----

// Ignites the first adjoining face across each edge. A closed door restarts the face's timer.
void c_vehicle_body_fire::spread(const c_vehicle_hull& hull, c_vehicle_body_fire_face& face)
{
    for (const voxel_face_edge& edge : get_voxel_face_table().kinds[face.kind].edges)
    {
        // The last link leads to the face's own back.
        for (size_t i = 0; i + 1 < edge.links.size(); ++i)
        {
            const mm_vec3i voxel = face.cell->voxel + edge.links[i].offset;
            const uint32_t kind = edge.links[i].kind;
            if (!hull.has_face(voxel, kind))
                continue;
            if (!hull.has_door_face(voxel, kind))
            {
                ignite(hull, voxel, kind);
                break;
            }
            if (hull.is_door_shut(voxel, kind))
                face.timer = 0;
            if (face.timer == 0)
                break;
        }
    }
}

bool c_vehicle_body_fire::update(const c_vehicle_hull& hull, std::vector<mm_vec3i>& reached)
{
    constexpr uint32_t max_spreads = 3; // in a tick

    const uint32_t cell_count = count_cells();
    const bool has_gone_out = cell_count == 0 && last_cell_count > 0;
    last_cell_count = cell_count;

    uint32_t spreads = 0;
    for (uint32_t i = 0; i < active_faces.size(); ++i) // the list grows during the loop
    {
        c_vehicle_body_fire_face& face = *active_faces[i];
        face.timer += face.timer < spread_ticks;
        if (face.timer < spread_ticks || spreads == max_spreads)
            continue;
        ++spreads;
        spread(hull, face);
        reached.push_back(face.cell->voxel);
        face.active = face.timer == 0;
    }
    if (spreads > 0)
        remove_ended(active_faces, [](const c_vehicle_body_fire_face* face) { return !face->active; });
    return has_gone_out;
}

void c_vehicle_body_fire::emit_fire_particles(c_particle_manager& particles, const mm_physics_scene_object& object,
                                              const mm_vec3& centre_of_mass)
{
    for_each_region(*this, [&](c_vehicle_body_fire_region& region)
                    { region.emit_fire_particles(particles, object, centre_of_mass); });
}

void c_vehicle_body_fire::extinguish_submerged(const c_vehicle_hull& hull)
{
    const mm_mat4d& to_world = hull.get_world_transform();
    const c_ocean_sample_grid& sea = hull.get_ocean_grid();
    const auto is_in_sea = [&](const mm_vec3d& point)
    {
        float height = 0;
        return sea.get_height(point.x, point.z, height) && height > point.y;
    };
    drown_cells(outer_region, outer_region.find_submerged(to_world, sea.max_height, is_in_sea));

    for (uint32_t i = 0; i < compartment_regions.size(); ++i)
    {
        if (hull.compartments[i]->is_dry())
            continue;
        const float level = hull.compartments[i]->get_water_level();
        const auto is_flooded = [&](const mm_vec3d& point) { return level > point.y; };
        drown_cells(compartment_regions[i], compartment_regions[i].find_submerged(to_world, level, is_flooded));
    }
}

// ---- Extinguishing ----

void c_vehicle_body_fire::rekindle(const cell_list& cells)
{
    for (const c_vehicle_body_fire_cell* cell : cells)
        for (const std::unique_ptr<c_vehicle_body_fire_face>& face : cell->faces)
            if (!face->active)
                activate(*face);
}

void c_vehicle_body_fire::remove_cells(c_vehicle_body_fire_region& region, const cell_list& cells)
{
    if (cells.empty())
        return;
    for (const c_vehicle_body_fire_cell* cell : cells)
        for (const std::unique_ptr<c_vehicle_body_fire_face>& face : cell->faces)
            face->active = false;
    remove_ended(active_faces, [](const c_vehicle_body_fire_face* face) { return !face->active; });
    for (const c_vehicle_body_fire_cell* cell : cells)
        region.remove(mm_vec3i(cell->voxel));
}

void c_vehicle_body_fire::drown_cells(c_vehicle_body_fire_region& region, const cell_list& cells)
{
    std::vector<mm_vec3i> gaps;
    for (const c_vehicle_body_fire_cell* cell : cells)
        gaps.push_back(cell->voxel);
    remove_cells(region, cells);
    for (const mm_vec3i& gap : gaps)
        rekindle(region.find_around(gap, 1));
}

void c_vehicle_body_fire::extinguish_around(c_vehicle_body_fire_region& region, const mm_vec3i& voxel)
{
    constexpr int32_t reach = 8; // voxels
    remove_cells(region, region.find_around(voxel, reach));
    rekindle(region.find_around(voxel, reach + 1));
}

void c_vehicle_body_fire::extinguish_around(const mm_vec3i& voxel)
{
    for_each_region(*this, [&](c_vehicle_body_fire_region& region) { extinguish_around(region, voxel); });
}

void c_vehicle_body_fire::clear()
{
    active_faces.clear();
    last_cell_count = 0; // whoever clears a fire tells the others, so update() needn't report it
    for_each_region(*this, [](c_vehicle_body_fire_region& region) { region.clear(); });
}

// ---- Queries ----

uint32_t c_vehicle_body_fire::count_cells() const
{
    uint32_t count = 0;
    for_each_region(*this, [&](const c_vehicle_body_fire_region& region) { count += region.count(); });
    return count;
}

bool c_vehicle_body_fire::has_fire_at(const mm_vec3i& voxel) const
{
    bool is_found = false;
    for_each_region(*this, [&](const c_vehicle_body_fire_region& region)
                    { is_found |= !region.find_around(voxel, 1).empty(); });
    return is_found;
}

void c_vehicle_body_fire::check_fire_near(const mm_vec3i& voxel, float& exposure, bool& near_fire) const
{
    constexpr int32_t felt_reach = 10; // voxels
    constexpr int32_t burning_reach = 5;
    constexpr float burn_per_cell = 0.1f;

    for_each_region(*this,
                    [&](const c_vehicle_body_fire_region& region)
                    {
                        near_fire |= !region.find_around(voxel, felt_reach).empty();
                        exposure -= burn_per_cell * static_cast<float>(region.find_around(voxel, burning_reach).size());
                    });
}
