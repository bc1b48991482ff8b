// Finds a body's door openings: those of door components and turret rings, and the holes in closed frames of custom
// door pieces.
#include "vehicle/body/links/signed_axes.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/propulsion/doors/door.h"
#include "vehicle/components/propulsion/doors/door_custom.h"
#include "vehicle/components/propulsion/joints/multibody.h"

#include <optional>
#include <unordered_set>

namespace
{
// The cell in which a frame leaves a piece, and the direction in which it does.
struct frame_port
{
    mm_vec3i cell, direction;
    bool operator==(const frame_port&) const = default;
};

struct frame_piece
{
    frame_port a, b;
    mm_vec3i normal; // of the frame's plane
    bool is_corner = false;
};

// Both return nothing for a component that is no piece of that kind of frame.
using frame_ports_function = std::optional<frame_piece> (*)(c_scene_vehicle_component_base&);

e_custom_door_piece get_piece_type(const c_scene_vehicle_component_base& piece)
{
    return static_cast<e_custom_door_piece>(piece.definition->settings->custom_door_type);
}

bool is_hinge_piece(c_scene_vehicle_component_base& piece, uint32_t half_flag)
{
    return piece.as_multibody() && get_piece_type(piece) == e_custom_door_piece::hinge &&
           piece.definition->flags & half_flag;
}

std::optional<frame_piece> door_frame_ports(c_scene_vehicle_component_base& piece)
{
    const mm_vec3i p = piece.voxel_position;
    const mm_vec3i x = get_signed_axis(piece, 0), y = get_signed_axis(piece, 1), z = get_signed_axis(piece, 2);
    if (is_hinge_piece(piece, component_flag_has_second_half))
        return frame_piece{{p + y - z, vec3i_negated(z)}, {p + y + z, z}, x};
    if (!piece.as_door_custom())
        return {};
    switch (get_piece_type(piece))
    {
    case e_custom_door_piece::frame_edge:
        return frame_piece{{p, vec3i_negated(x)}, {p, x}, z};
    case e_custom_door_piece::frame_corner:
        return frame_piece{{p - x, vec3i_negated(x)}, {p + y, y}, z, true};
    case e_custom_door_piece::frame_controller:
        return frame_piece{{p, x}, {p - x, vec3i_negated(x)}, z};
    default:
        return {};
    }
}

std::optional<frame_piece> dock_frame_ports(c_scene_vehicle_component_base& piece)
{
    const mm_vec3i p = piece.voxel_position;
    const mm_vec3i x = get_signed_axis(piece, 0), y = get_signed_axis(piece, 1), z = get_signed_axis(piece, 2);
    if (is_hinge_piece(piece, component_flag_is_second_half))
        return frame_piece{{p - z, vec3i_negated(z)}, {p + z, z}, x};
    if (!piece.as_door_custom())
        return {};
    switch (get_piece_type(piece))
    {
    case e_custom_door_piece::panel_edge:
        return frame_piece{{p, vec3i_negated(x)}, {p, x}, z};
    case e_custom_door_piece::panel_corner:
        return frame_piece{{p, vec3i_negated(x)}, {p, y}, z, true};
    default:
        return {};
    }
}

struct closed_frame
{
    c_vehicle_opening_area outline; // includes the frame's own cells
    c_scene_vehicle_component_door_custom* controller = nullptr;
};

// Walks from a corner's port A until it arrives at its port B. A corner that an earlier walk has passed belongs to a
// frame that is already known to be broken, which keeps the total work linear.
std::optional<closed_frame> trace_frame(const c_scene_vehicle_body& body, const frame_piece& start,
                                        frame_ports_function get_ports, std::unordered_set<const void*>& passed_corners)
{
    closed_frame frame;
    mm_vec3i low = start.a.cell, high = low;
    const auto include = [&](const frame_piece& piece)
    {
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            low[axis] = std::min({low[axis], piece.a.cell[axis], piece.b.cell[axis]});
            high[axis] = std::max({high[axis], piece.a.cell[axis], piece.b.cell[axis]});
        }
    };
    include(start);
    for (frame_port at = start.a; at.cell + at.direction != start.b.cell;)
    {
        const frame_port entry = {at.cell + at.direction, vec3i_negated(at.direction)};
        c_scene_vehicle_component_base* const next = body.find_component_at_voxel(entry.cell);
        std::optional<frame_piece> piece = next && next->has_valid_rotation() ? get_ports(*next) : std::nullopt;
        if (piece && piece->b == entry)
            std::swap(piece->a, piece->b);
        if (!piece || piece->a != entry || piece->normal != start.normal ||
            (piece->is_corner && !passed_corners.insert(next).second))
            return {};
        if (next->as_door_custom() && get_piece_type(*next) == e_custom_door_piece::frame_controller)
            frame.controller = next->as_door_custom();
        include(*piece);
        at = piece->b;
    }

    const mm_vec3i a = start.a.direction * start.a.direction, b = start.b.direction * start.b.direction; // positive
    frame.outline = {start.normal, a, b, vec3i_dot(high - low, a), vec3i_dot(high - low, b), low};
    return frame;
}

std::vector<closed_frame> find_closed_frames(const c_scene_vehicle_body& body, frame_ports_function get_ports)
{
    std::vector<closed_frame> frames;
    std::unordered_set<const void*> passed_corners;
    for (c_scene_vehicle_component_base* component : body.dynamic_components)
    {
        const std::optional<frame_piece> piece =
            component->as_door_custom() && component->has_valid_rotation() ? get_ports(*component) : std::nullopt;
        if (piece && piece->is_corner && passed_corners.insert(component).second)
            if (const std::optional<closed_frame> frame = trace_frame(body, *piece, get_ports, passed_corners))
                frames.push_back(*frame);
    }
    return frames;
}

c_vehicle_opening_area get_defined_opening(const c_scene_vehicle_component_base& component)
{
    const c_component_settings& settings = *component.definition->settings;
    return {to_signed_body_vector(component, settings.door_normal),
            to_signed_body_vector(component, settings.door_side),
            to_signed_body_vector(component, settings.door_up),
            static_cast<int32_t>(settings.door_side_dist),
            static_cast<int32_t>(settings.door_up_dist),
            component.voxel_position + to_signed_body_vector(component, settings.door_base_pos)};
}
} // namespace

void c_scene_vehicle_body::build_door_openings(uint32_t vehicle_id)
{
    door_openings.clear();
    opening_ends.clear();
    const auto add_opening = [&](const c_vehicle_opening_area& area)
    {
        c_vehicle_door_opening* const opening =
            door_openings.push_back(std::make_unique<c_vehicle_door_opening>(c_vehicle_door_opening{area})).get();
        opening->id = static_cast<int32_t>(vehicle_id);
        return opening;
    };

    for (c_scene_vehicle_component_base* component : dynamic_components)
        if (c_scene_vehicle_component_door_custom* const piece = component->as_door_custom())
            piece->opening = nullptr;
    for (const closed_frame& frame : find_closed_frames(*this, door_frame_ports))
    {
        c_vehicle_opening_area hole = frame.outline;
        hole.voxel = hole.voxel + hole.axis_a + hole.axis_b;
        hole.extent_a -= 2;
        hole.extent_b -= 2;
        c_vehicle_door_opening* const opening = add_opening(hole);
        opening->is_frame_opening = opening->open = true;
        if (frame.controller)
            frame.controller->opening = opening;
    }

    for (c_scene_vehicle_component_base* component : dynamic_components)
        if (c_scene_vehicle_component_door* const door = component->as_door(); door && door->has_valid_rotation())
        {
            door->opening = add_opening(get_defined_opening(*door));
            door->opening->is_docking = door->as_door_dock() != nullptr;
        }
    for (c_scene_vehicle_component_base* component : dynamic_components)
        if (c_scene_vehicle_component_multibody* const ring = component->as_multibody();
            ring && ring->has_valid_rotation() &&
            ring->definition->name.find("multibody_turret") != std::string_view::npos)
        {
            ring->opening = add_opening(get_defined_opening(*ring));
            ring->opening->is_docking = ring->opening->open = true;
        }

    for (const closed_frame& frame : find_closed_frames(*this, dock_frame_ports))
        opening_ends.push_back(std::make_unique<c_vehicle_opening_end>(c_vehicle_opening_end{frame.outline, this}));
}
