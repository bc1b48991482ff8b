#include "vehicle/components/crew/ladder.h"

#include <map>

#include "physics/physics_scene_object.h"
#include "scene/objects/scene_object.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

bool c_scene_vehicle_component_ladder::has_occupant() const
{
    return segment && !segment->climbers.empty();
}

void c_scene_vehicle_component_ladder::on_vehicle_released(const c_vehicle_build_services& services)
{
    if (is_first_piece)
        services.ladders.remove(segment);
    segment.release();
}

void c_scene_vehicle_component_ladder::move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta)
{
    if (segment && is_first_piece)
        for (c_scene_object* climber : segment->climbers)
            climber->transform_by(physics, delta);
}

namespace
{
// The cell in front of a piece through which the climber moves.
mm_vec3i get_anchor_cell(const c_scene_vehicle_component_ladder& piece)
{
    return piece.to_body_voxel(piece.definition->ladder_offset);
}

// The pieces that belong to no run yet, by anchor cell.
class c_free_ladder_pieces
{
public:
    void add(c_scene_vehicle_component_ladder& piece) { pieces.emplace(key(get_anchor_cell(piece)), &piece); }

    // Removes and returns the first piece at the cell that `wanted` matches, which matches any piece if it is null.
    c_scene_vehicle_component_ladder* take(const mm_vec3i& cell,
                                           const c_scene_vehicle_component_ladder* wanted = nullptr)
    {
        for (auto [at, end] = pieces.equal_range(key(cell)); at != end; ++at)
            if (!wanted || at->second == wanted)
                return pieces.extract(at).mapped();
        return nullptr;
    }

private:
    static std::array<int32_t, 3> key(const mm_vec3i& cell) { return {cell.x, cell.y, cell.z}; }

    std::multimap<std::array<int32_t, 3>, c_scene_vehicle_component_ladder*> pieces;
};

bool is_ladder_gap_clear(const c_scene_vehicle_body& body, const mm_vec3i& gap, const mm_mat3i& rotation)
{
    for (int32_t i = -1; i <= 1; ++i)
        for (int32_t k = -1; k <= 1; ++k)
        {
            const c_vehicle_voxel_entry* const entry = body.voxel_map.find(gap + rotation * mm_vec3i{0, i, k});
            if (entry && entry->flags & c_vehicle_voxel_entry::solid)
                return false;
        }
    return true;
}
} // namespace

void c_scene_vehicle_body::build_ladders(c_scene_ladder_list& ladders)
{
    c_free_ladder_pieces free_pieces;
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
        if (c_scene_vehicle_component_ladder* const piece = component->as_ladder())
            free_pieces.add(*piece);

    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        c_scene_vehicle_component_ladder* const first = component->as_ladder();
        if (!first || !free_pieces.take(get_anchor_cell(*first), first))
            continue;

        std::vector<c_scene_vehicle_component_ladder*> run = {first};
        // Follows the run in one direction, across single gaps that are clear, and returns its last cell.
        const auto grow = [&](const mm_vec3i& step)
        {
            for (;;)
            {
                const mm_vec3i last = get_anchor_cell(*run.back()), next = last + step;
                c_scene_vehicle_component_ladder* piece = free_pieces.take(next);
                if (!piece && is_ladder_gap_clear(*this, next, first->rotation))
                    piece = free_pieces.take(next + step);
                if (!piece)
                    return last;
                run.push_back(piece);
            }
        };
        const mm_vec3i direction = first->rotation * first->definition->ladder_direction;
        const mm_vec3i end = grow(direction);
        std::swap(run.front(), run.back());
        const mm_vec3i start = grow(mm_vec3i{} - direction);
        if (start == end)
            continue;

        mm_mat3 orientation = mat3i_to_mat3(first->rotation);
        if (first->definition->get_mirror_signs().y < 0)
            orientation = orientation * mm_mat3{{{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}};
        const mm_shared_ptr<c_scene_ladder_segment> segment =
            ladders.add(*physics_object, vec3d_init_from_vec3(voxel_to_position(start, centre_of_mass)),
                        vec3d_init_from_vec3(voxel_to_position(end, centre_of_mass)), orientation);
        first->is_first_piece = true;
        for (c_scene_vehicle_component_ladder* piece : run)
            piece->segment = segment;
    }
}
