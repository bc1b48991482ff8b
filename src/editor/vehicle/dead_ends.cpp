#include "editor/vehicle/dead_ends.h"

#include "vehicle/framework/component_list.h"

#include <set>

namespace
{
bool is_pipe(const c_editor_component& component)
{
    return component.get_type() == static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_transmission_line);
}

// A round port of a part, or the end of a pipe.
struct c_line_end
{
    const c_editor_component* owner;
    mm_vec3i beyond, facing; // the voxel in front of it, and its direction
    uint8_t trans_type;      // what passes through a port; 0 for a pipe

    bool operator==(const c_line_end&) const = default;
    bool faces(const c_line_end& other) const
    {
        return beyond == other.beyond - other.facing && facing == editing::scaled(other.facing, -1);
    }
};

std::vector<c_line_end> list_ends(const c_editor_component& component)
{
    std::vector<c_line_end> ends;
    for (const c_vehicle_component_surface& surface : component.get_surfaces())
        if (surface.shape == surface_shape_round_port && (surface.trans_type != 0 || is_pipe(component)))
        {
            const mm_vec3i facing = component.rotation * voxel_direction_to_vector(surface.orientation);
            ends.push_back({&component, component.to_body_voxel(surface.position) + facing, facing,
                            is_pipe(component) ? uint8_t{0} : surface.trans_type});
        }
    return ends;
}

// Returns the end that meets this one, or nothing.
std::optional<c_line_end> find_joined_end(const c_line_end& end)
{
    const c_editor_component* const neighbor = end.owner->body->find_component_at_voxel(end.beyond);
    for (const c_line_end& other : neighbor ? list_ends(*neighbor) : std::vector<c_line_end>())
        if (other.faces(end))
            return other;
    return {};
}

// What pipes join to some ends.
struct c_line
{
    explicit c_line(std::vector<c_line_end> starts)
    {
        std::set<const c_editor_component*> seen;
        for (const c_line_end& start : starts)
            seen.insert(start.owner);
        for (size_t i = 0; i < starts.size(); ++i)
        {
            const c_line_end end = starts[i];
            const std::optional<c_line_end> joined = find_joined_end(end);
            if (!joined)
                open_ends.push_back(end);
            else if (!is_pipe(*joined->owner))
                ports.push_back(*joined);
            else if (seen.insert(joined->owner).second)
                for (const c_line_end& next : list_ends(*joined->owner))
                    if (next != *joined)
                        starts.push_back(next);
        }
    }

    std::vector<c_line_end> ports, open_ends;
};
// Returns whether a port's line would lead to another port if it could pass this part, which is in its way.
bool is_missed_by(const c_line_end& port, const c_editor_component& obstacle)
{
    const auto fits = [&](const c_line_end& other) { return other.trans_type == port.trans_type && other != port; };
    std::vector<c_line_end> ends = list_ends(obstacle);
    if (!is_pipe(obstacle))
        return std::ranges::any_of(ends, [&](const c_line_end& end) { return fits(end) && !find_joined_end(end); });
    for (uint32_t side = 0; side < 6; ++side)
    {
        const mm_vec3i direction = voxel_direction_to_vector(side);
        const c_editor_component* const neighbor =
            obstacle.body->find_component_at_voxel(obstacle.voxel_position + direction);
        for (const c_line_end& end : neighbor ? list_ends(*neighbor) : std::vector<c_line_end>())
        {
            if (end.beyond != obstacle.voxel_position)
                continue;
            if (!is_pipe(*neighbor) && fits(end))
                return true;
            if (is_pipe(*neighbor))
                std::ranges::copy(list_ends(*neighbor), std::back_inserter(ends));
        }
    }
    return std::ranges::any_of(c_line(ends).ports, fits);
}

bool has_open_end(const c_editor_component& component)
{
    return std::ranges::any_of(list_ends(component), [](const c_line_end& end) { return !find_joined_end(end); });
}
} // namespace

std::optional<c_dead_end> find_dead_end(const c_scene_vehicle& vehicle)
{
    for (const c_editor_component* const part : editing::list_components(vehicle))
    {
        const std::vector<c_line_end> ports = is_pipe(*part) ? std::vector<c_line_end>() : list_ends(*part);
        for (const c_line_end& port : ports)
        {
            const c_line line({port});
            if (!line.ports.empty())
                continue;
            for (const c_line_end& end : line.open_ends)
            {
                const c_editor_component* const obstacle = part->body->find_component_at_voxel(end.beyond);
                if (!obstacle || obstacle == part || !is_missed_by(port, *obstacle))
                    continue;
                const bool can_turn = is_pipe(*obstacle) && has_open_end(*obstacle);
                // A port that the part can do without may be next to any pipe.
                const auto is_joined = [&](const c_line_end& other)
                { return other.trans_type == port.trans_type && find_joined_end(other); };
                if (end.owner != part || (can_turn && std::ranges::none_of(ports, is_joined)))
                    return c_dead_end{part, obstacle, can_turn};
            }
        }
    }
    return {};
}
