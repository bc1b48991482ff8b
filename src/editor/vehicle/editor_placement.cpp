#include "editor/vehicle/editor_placement.h"

#include "logic/blocks/logic_gate.h"
#include "logic/links/logic_node_definition.h"
#include "logic/microprocessor/vehicle_microprocessor.h"
#include "vehicle/components/crew/button.h"
#include "vehicle/components/machinery/plants/steam.h"
#include "vehicle/components/machinery/water.h"
#include "vehicle/components/propulsion/couplings/connector.h"
#include "vehicle/components/propulsion/doors/door_custom.h"
#include "vehicle/components/propulsion/flight/rudder.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/definition_library.h"

#include <map>
#include <set>

namespace
{
constexpr uint32_t component_flag_stretches_x = 0x8; // the next two bits are y and z

// Returns whether the part is a pipe, which carries fluid or torque.
bool is_line(const c_vehicle_component_definition& definition)
{
    return definition.type == static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_transmission_line);
}

// By the side that a surface faces: the rotation that points a part's y axis that way.
constexpr mm_mat3i surface_rotations[6] = {{{{0, 0, -1}, {1, 0, 0}, {0, -1, 0}}}, {{{0, 0, 1}, {-1, 0, 0}, {0, -1, 0}}},
                                           {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}},   {{{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}},
                                           {{{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}},  {{{1, 0, 0}, {0, 0, -1}, {0, 1, 0}}}};

constexpr mm_mat3i half_turn = {{{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}}}; // about a part's z axis

// How a new part is turned at a face.
enum class e_stance
{
    on_face,     // Its y axis points away from the face,
    top_to_face, // or toward it.
    top_up,      // As on_face, and on a wall its z axis points up,
    top_down,    // or down.
    upright,     // As on a deck.
    facing_away, // On a wall as on a deck, with its back to the wall.
    hanging      // As under a deck, unless it is on one.
};

e_stance get_stance(const c_vehicle_component_definition& definition)
{
    using enum e_component_type;
    using enum e_stance;
    using enum e_logic_gate_type;
    constexpr e_logic_gate_type forward_sensors[] = {logic_gate_wind_sensor, logic_gate_radar_sensor,
                                                     logic_gate_active_physics_sensor, logic_gate_physics_sensor};
    constexpr e_steam_kind vessels[] = {e_steam_kind::boiler, e_steam_kind::firebox, e_steam_kind::funnel,
                                        e_steam_kind::hopper, e_steam_kind::furnace, e_steam_kind::large_furnace};
    const auto is_in = [](const auto& kinds, auto kind) { return std::ranges::find(kinds, kind) != std::end(kinds); };
    const c_component_settings& settings = *definition.settings;
    switch (static_cast<e_component_type>(definition.type))
    {
    case c_scene_vehicle_component_button:
        return static_cast<e_button_type>(settings.button_type) == e_button_type::lever ? facing_away : top_up;
    case c_scene_vehicle_component_indicator:
    case c_scene_vehicle_component_sign:
    case c_scene_vehicle_component_composite:
    case c_scene_vehicle_component_monitor:
    case c_scene_vehicle_component_inventory:
    case c_scene_vehicle_component_door_dock:
    case c_scene_vehicle_component_door_manual:
    case c_scene_vehicle_component_wheel: // Below the axle, the mount would drag on the ground.
    case c_scene_vehicle_component_wheel_advanced:
        return top_up;
    case c_scene_vehicle_component_winch:
        return top_down;
    case c_scene_vehicle_component_multibody: // A door hinge has its leaf below its frame.
        return static_cast<e_custom_door_piece>(settings.custom_door_type) == e_custom_door_piece::hinge ? top_to_face
                                                                                                         : on_face;
    case c_scene_vehicle_component_seat:
    case c_scene_vehicle_component_radar:
    case c_scene_vehicle_component_sonar:
        return upright;
    case c_scene_vehicle_component_logic_gate:
        return is_in(forward_sensors, static_cast<e_logic_gate_type>(settings.logic_gate_type)) ? upright : on_face;
    case c_scene_vehicle_component_steam:
        return is_in(vessels, static_cast<e_steam_kind>(settings.steam_component_type)) ? upright : on_face;
    case c_scene_vehicle_component_light_dynamic:
    case c_scene_vehicle_component_door: // It fills an opening from its edge.
    case c_scene_vehicle_component_door_manual_sliding:
    case c_scene_vehicle_component_oil_rig: // The rod stands in front of it.
        return facing_away;
    case c_scene_vehicle_component_ski:
    case c_scene_vehicle_component_train:
        return hanging;
    default:
        return on_face;
    }
}

bool is_window(const c_vehicle_component_definition& definition)
{
    constexpr uint32_t windows = 15; // category
    return definition.category == windows;
}

mm_mat3i get_surface_rotation(const c_vehicle_component_definition& definition, const mm_vec3i& facing)
{
    // A pane continues the wall that it is placed in.
    if (is_window(definition))
        return facing.z == 0 ? mm_mat3i() : mm_mat3i{{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}};
    constexpr auto control_surface = static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_rudder);
    mm_mat3i rotation = surface_rotations[vector_to_voxel_direction(facing)];
    // Across the vehicle's motion, a control surface on a side would only brake.
    if (definition.type == control_surface && facing.x != 0)
        return {{{0, -facing.x, 0}, {facing.x, 0, 0}, {0, 0, 1}}};
    // With its hinge along the motion, it would not steer: at the stern, a fin stands up and a rudder hangs down.
    if (definition.type == control_surface && facing.z != 0)
        return surface_rotations[definition.flags & c_scene_vehicle_component_rudder::flag_air_lift ? 2 : 3];
    const e_stance stance = get_stance(definition);
    switch (stance)
    {
    case e_stance::on_face:
        break;
    case e_stance::top_to_face:
        return rotation * half_turn;
    case e_stance::top_up:
    case e_stance::top_down:
        if (rotation.columns[2].y == (stance == e_stance::top_up ? -1 : 1))
            for (const uint32_t axis : {0, 2})
                rotation.columns[axis] = editing::scaled(rotation.columns[axis], -1);
        break;
    case e_stance::upright:
        return {};
    case e_stance::facing_away:
        return facing.y != 0 ? rotation : mm_mat3i{{{facing.z, 0, -facing.x}, {0, 1, 0}, facing}};
    case e_stance::hanging:
        if (facing.y > 0)
            break;
        // A train's wheels roll along their x axis.
        return definition.type == static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_train)
                   ? mm_mat3i{{{0, 0, 1}, {0, -1, 0}, {1, 0, 0}}}
                   : surface_rotations[3];
    }
    return rotation;
}

// Returns the rotation in which a connector faces the other one and lies along it.
mm_mat3i get_partner_rotation(const c_vehicle_component_definition& definition, const c_editor_component& partner)
{
    const bool is_mirrored = definition.connector_axis.y != partner.definition->connector_axis.y;
    return is_mirrored ? partner.rotation : partner.rotation * half_turn;
}

// Returns whether the part, turned like this, has a coupling of the same type that faces the direction.
bool has_coupling_toward(const c_vehicle_component_definition& definition, const mm_mat3i& rotation,
                         const c_vehicle_component_coupling& wanted, const mm_vec3i& direction)
{
    const auto fits = [&](const c_vehicle_component_coupling& coupling)
    {
        const mm_vec3i side = definition.get_mirror_signs() * voxel_direction_to_vector(coupling.orientation);
        return coupling.coupling_type == wanted.coupling_type && rotation * side == direction;
    };
    return std::ranges::any_of(definition.couplings, fits);
}

// Returns `rotation`, or the one in which the part couples with its neighbor's coupling at this face, such as a starter
// with a crankshaft's end.
mm_mat3i align_couplings(const c_vehicle_component_definition& definition, const mm_mat3i& rotation,
                         const c_editor_component& neighbor, const mm_vec3i& voxel, const mm_vec3i& facing)
{
    constexpr mm_mat3i half_turns[] = {
        {}, {{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}}}, {{{1, 0, 0}, {0, -1, 0}, {0, 0, -1}}}, half_turn};
    const mm_vec3i signs = neighbor.definition->get_mirror_signs(), back = editing::scaled(facing, -1);
    std::vector<const c_vehicle_component_coupling*> couplings;
    for (const c_vehicle_component_coupling& coupling : neighbor.definition->couplings)
        if (neighbor.to_body_voxel(signs * coupling.position) == voxel &&
            neighbor.rotation * (signs * voxel_direction_to_vector(coupling.orientation)) == facing)
            couplings.push_back(&coupling);
    const auto couples = [&](const mm_mat3i& turned)
    {
        return std::ranges::any_of(couplings, [&](const c_vehicle_component_coupling* coupling)
                                   { return has_coupling_toward(definition, turned, *coupling, back); });
    };
    if (couplings.empty() || couples(rotation))
        return rotation;
    // A part of the same kind follows its neighbor, and any other one stands upright if it can.
    const bool is_same = definition.name == neighbor.definition->name;
    const mm_mat3i bases[] = {is_same ? neighbor.rotation : mm_mat3i(), is_same ? mm_mat3i() : neighbor.rotation};
    for (const mm_mat3i& turn : half_turns)
        for (const mm_mat3i& base : bases)
            if (const mm_mat3i turned = base * turn; couples(turned))
                return turned;
    return rotation;
}

// Returns `rotation`, or its reverse if a jet engine's part would have its inlet at its neighbor's inlet. This happens
// to an engine that is built from its exhaust forward.
mm_mat3i align_jet_openings(const c_vehicle_component_definition& definition, const mm_mat3i& rotation,
                            const c_editor_component& neighbor, const mm_vec3i& facing)
{
    const auto has_opening =
        [](std::span<const c_jet_engine_connection> openings, const mm_mat3i& turned, const mm_vec3i& direction)
    {
        return std::ranges::any_of(openings, [&](const c_jet_engine_connection& opening)
                                   { return turned * opening.normal == direction; });
    };
    const bool is_reversed =
        has_opening(neighbor.definition->jet_engine_connections_prev, neighbor.rotation, facing) &&
        has_opening(definition.jet_engine_connections_prev, rotation, editing::scaled(facing, -1)) &&
        has_opening(definition.jet_engine_connections_next, rotation, facing);
    return is_reversed ? rotation * half_turn : rotation;
}

// By block type: the shape that alternates with a pyramid along a diagonal.
constexpr const char* inverted_shapes[16] = {nullptr,
                                             nullptr,
                                             "04_invpyramid",
                                             "03_pyramid",
                                             nullptr,
                                             "07_invpyramid_2",
                                             "06_pyramid_2",
                                             nullptr,
                                             "10_invpyramid_4",
                                             "09_pyramid_4",
                                             "14_invpyramid_2x2",
                                             "15_invpyramid_2x4",
                                             "16_invpyramid_4x4",
                                             "11_pyramid_2x2",
                                             "12_pyramid_2x4",
                                             "13_pyramid_4x4"};

mm_vec3i absolute_voxel(const mm_vec3i& v)
{
    return {std::abs(v.x), std::abs(v.y), std::abs(v.z)};
}

uint32_t get_longest_axis(const mm_vec3& v)
{
    uint32_t axis = 0;
    for (uint32_t i = 1; i < 3; ++i)
        if (std::abs(v[i]) > std::abs(v[axis]))
            axis = i;
    return axis;
}

mm_vec3i cross_voxels(const mm_vec3i& a, const mm_vec3i& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

const c_vehicle_component_surface* find_facing_surface(const c_editor_component* component, const mm_vec3i& voxel,
                                                       const mm_vec3i& direction)
{
    return component
               ? component->find_surface_at(component->to_definition_voxel(voxel), vector_to_voxel_direction(direction))
               : nullptr;
}

// Returns whether a pipe can be joined to this face of the part.
bool accepts_line(const c_editor_component* component, const mm_vec3i& voxel, const mm_vec3i& facing)
{
    const c_vehicle_component_surface* const surface = find_facing_surface(component, voxel, facing);
    return surface && surface->shape == surface_shape_round_port &&
           (surface->trans_type != 0 || is_line(*component->definition)); // other pipes carry anything
}

mm_mat3i turned_by_quarter(mm_mat3i rotation, const mm_vec3i& axis)
{
    for (mm_vec3i& column : rotation.columns)
        column += cross_voxels(axis, column) + cross_voxels(axis, cross_voxels(axis, column));
    return rotation;
}

bool is_port(const c_logic_node_definition& node)
{
    return node.type == e_logic_node_type::power || node.type == e_logic_node_type::fluid;
}

// Returns whether fluid and torque pass the part's ports both ways. Their nodes have a mode nevertheless.
bool has_two_way_ports(const c_vehicle_component_definition& definition)
{
    switch (static_cast<e_component_type>(definition.type))
    {
    case e_component_type::c_scene_vehicle_component_multibody:
    case e_component_type::c_scene_vehicle_component_connector:
    case e_component_type::c_scene_vehicle_component_winch:
    case e_component_type::c_scene_vehicle_component_rope_hook:
        return true;
    case e_component_type::c_scene_vehicle_component_water:
        switch (static_cast<e_water_kind>(definition.settings->water_component_type))
        {
        case e_water_kind::port:
        case e_water_kind::port_end:
        case e_water_kind::compartment_tank:
        case e_water_kind::tank:
        case e_water_kind::large_tank:
            return true;
        default:
            return false;
        }
    default:
        return false;
    }
}

// Returns the round port at this face of the part, or nothing if there is none.
std::optional<c_round_port> find_round_port(const c_editor_component& component, const mm_vec3i& voxel,
                                            const mm_vec3i& facing)
{
    const c_vehicle_component_surface* const surface = find_facing_surface(&component, voxel, facing);
    if (!surface || surface->shape != surface_shape_round_port)
        return {};
    const auto is_at_face = [&](const c_logic_node_definition& node)
    {
        return is_port(node) && component.to_body_voxel(node.position) == voxel &&
               component.rotation * node.get_direction() == facing;
    };
    const auto& nodes = component.definition->logic_nodes;
    const auto node = std::ranges::find_if(nodes, is_at_face);
    if (node == nodes.end() && !is_line(*component.definition))
        return {};
    if (node == nodes.end())
        return c_round_port{voxel + facing, facing};
    return c_round_port{voxel + facing, facing, &*node, has_two_way_ports(*component.definition)};
}

// Returns 2 for an output, 1 for a port that can be one, and otherwise 0.
int rate_source(const c_round_port& port)
{
    return port.is_two_way ? 1 : port.node && port.node->mode == e_logic_node_mode::output ? 2 : 0;
}

// Returns the round port at this face of the part. A pipe stands for what it leads to, preferably an output.
std::optional<c_round_port> find_supplied_port(const c_scene_vehicle& vehicle, const c_editor_component& component,
                                               const mm_vec3i& voxel, const mm_vec3i& facing)
{
    std::optional<c_round_port> found = find_round_port(component, voxel, facing);
    if (!found || found->node)
        return found;
    std::vector<const c_editor_component*> pipes = {&component};
    std::set<const c_editor_component*> seen = {&component};
    for (size_t i = 0; i < pipes.size(); ++i)
        for (const c_vehicle_component_surface& end : pipes[i]->get_surfaces())
        {
            const mm_vec3i direction = pipes[i]->rotation * voxel_direction_to_vector(end.orientation);
            const mm_vec3i beyond = pipes[i]->to_body_voxel(end.position) + direction;
            const c_editor_component* const neighbor = vehicle.find_component_at_voxel(beyond);
            if (end.shape != surface_shape_round_port || !neighbor)
                continue;
            const std::optional<c_round_port> port = find_round_port(*neighbor, beyond, editing::scaled(direction, -1));
            if (port && !port->node && seen.insert(neighbor).second)
                pipes.push_back(neighbor);
            if (port && port->node && (!found->node || rate_source(*port) > rate_source(*found)))
                found->node = port->node, found->is_two_way = port->is_two_way;
        }
    return found;
}

// Returns whether a jet engine's gas can pass through this face of the part.
bool has_jet_opening(const c_editor_component& component, const mm_vec3i& voxel, const mm_vec3i& facing)
{
    const auto is_at_face = [&](const c_jet_engine_connection& opening)
    { return component.to_body_voxel(opening.pos) == voxel && component.rotation * opening.normal == facing; };
    return std::ranges::any_of(component.definition->jet_engine_connections_prev, is_at_face) ||
           std::ranges::any_of(component.definition->jet_engine_connections_next, is_at_face);
}

// Returns the voxels at which a side of the part joins the other part: the openings of a jet engine's part, or the
// middle of a connector.
std::vector<mm_vec3i> list_joints(const c_editor_component& part, const c_vehicle_component_definition& other,
                                  const mm_vec3i& facing)
{
    std::vector<mm_vec3i> joints;
    for (const auto& openings :
         {part.definition->jet_engine_connections_prev, part.definition->jet_engine_connections_next})
        for (const c_jet_engine_connection& opening : openings)
            if (part.rotation * opening.normal == facing)
                joints.push_back(part.to_body_voxel(opening.pos));
    if (can_connect(*part.definition, other) && get_connecting_side(part) == facing)
        joints.push_back(part.voxel_position);
    return joints;
}

// Returns 0 if the part's node can't connect with the port, and 2 if one is an input and the other an output. A two-way
// port is a source for what is built onto it.
int rate_connection(const c_logic_node_definition& node, const mm_mat3i& rotation, const c_round_port& port)
{
    if (!is_port(node) || rotation * node.get_direction() != editing::scaled(port.facing, -1) ||
        (port.node && node.type != port.node->type))
        return 0;
    const bool is_source = rate_source(port) > 0;
    return port.node && is_source == (node.mode == e_logic_node_mode::input) ? 2 : 1;
}

// Returns whether the port is in the middle of its side. Any other one needs the part to be moved aside.
bool is_central_port(const c_logic_node_definition& node)
{
    const mm_vec3i side = node.get_direction();
    return is_port(node) && node.position == editing::scaled(side, editing::dot(node.position, side));
}

// Returns whether the part continues a shaft or a pipe, such as a gearbox or a pump.
bool continues_line(const c_vehicle_component_definition& definition)
{
    const auto has_end = [&](int32_t z)
    {
        return std::ranges::any_of(definition.logic_nodes,
                                   [&](const c_logic_node_definition& node) {
                                       return is_central_port(node) && node.get_direction() == mm_vec3i{0, 0, z};
                                   });
    };
    return has_end(-1) && has_end(1);
}
} // namespace

void vehicle_editor_placement::begin_transition()
{
    transition_step = 0;
    start_orientation = quat_from_mat3(mat3i_to_mat3(rotation));
    rotation = base_rotation * user_rotation;
    target_orientation = quat_from_mat3(mat3i_to_mat3(rotation));
}

uint32_t vehicle_editor_placement::step_transition()
{
    const float time = static_cast<float>(transition_step) / transition_steps, share = time * time * time;
    mm_mat4d turn;
    quat_to_mat4d_rotation(quat_slerp(start_orientation, target_orientation, share), turn);
    shown_rotation = mat4d_get_rotation(turn);
    shown_position = vec3_lerp(start_position, target_position, share);
    return transition_step = std::min(transition_step + 1, transition_steps);
}

c_editor_placement::c_editor_placement(c_editor_document& document)
    : microcontroller(std::make_unique<c_microprocessor_definition>()), document(document)
{
}

c_editor_placement::~c_editor_placement() = default;

// ---- The part to place ----

void c_editor_placement::choose_definition(const c_vehicle_component_definition& chosen)
{
    definition = &chosen;
    placement.adjacent = placement.hit; // so that the part is also aligned with the face that the last one was on
    placement.user_rotation = {};
    placement.is_turned_by_user = false;
    placement.begin_transition();
    microcontroller->set_mirror(chosen.mirror_bits);
}

bool c_editor_placement::choose_microcontroller(c_microprocessor_definition& design)
{
    const c_vehicle_component_definition* const carrier = document.library.find_definition("microprocessor");
    if (!carrier)
        return false;
    microcontroller->copy_from(design);
    microcontroller->resolve_node_components();
    microcontroller->build();
    choose_definition(*carrier);
    return true;
}

void c_editor_placement::put_away()
{
    definition = nullptr;
    clear_preview();
}

void c_editor_placement::rotate(const mm_mat3i& quarter_turn)
{
    placement.user_rotation = editing::transposed(placement.base_rotation) * quarter_turn * placement.rotation;
    placement.is_turned_by_user = true;
    placement.begin_transition();
}

void c_editor_placement::flip(uint32_t axis)
{
    if (!definition)
        return;
    definition = &definition->get_variant(definition->mirror_bits ^ 1 << axis);
    microcontroller->set_mirror(definition->mirror_bits);
}

// ---- Previews ----

c_editor_cell c_editor_placement::get_placement_origin(const mm_vec3i& hit, const c_editor_cell& adjacent,
                                                       const mm_mat3i& rotation) const
{
    for (uint32_t i = 0; i < 3; ++i)
    {
        const mm_vec3i& axis = rotation.columns[i];
        if (const int32_t side = editing::dot(adjacent.voxel - hit, axis); side != 0)
        {
            const int32_t depth = (side > 0 ? definition->voxel_physics_min : definition->voxel_physics_max)[i];
            return {adjacent.voxel - editing::scaled(axis, depth), adjacent.body_id};
        }
    }
    return adjacent;
}

// Returns whether the part, turned like this, would be in the workbench and in no other part.
bool c_editor_placement::has_room(const mm_vec3i& origin, const mm_mat3i& rotation) const
{
    const std::unique_ptr<c_editor_component> part = make_component({{origin}, definition});
    if (!part)
        return false;
    part->rotation = rotation;
    return std::ranges::all_of(
        get_footprint(*part), [&](const mm_vec3i& voxel)
        { return document.is_in_workbench(voxel) && !document.vehicle->find_component_at_voxel(voxel); });
}

// Returns where the part, turned like this, connects with the port, or nothing if it can't or has no room there.
std::optional<mm_vec3i> c_editor_placement::find_connected_origin(const c_round_port& port,
                                                                  const mm_mat3i& rotation) const
{
    std::optional<mm_vec3i> found;
    int best = 0;
    for (const c_logic_node_definition& node : definition->logic_nodes)
        if (const int rating = rate_connection(node, rotation, port); rating > best)
            if (const mm_vec3i origin = port.beyond - rotation * node.position; has_room(origin, rotation))
                found = origin, best = rating;
    return found;
}

// Returns the origin at which the part joins its neighbor, or nothing if it already does or can't. The faces of such
// parts can be several voxels wide, and the player may point at any of them. The part still covers that one.
std::optional<mm_vec3i> c_editor_placement::find_origin_in_line(const c_editor_component& neighbor,
                                                                const mm_vec3i& origin) const
{
    const std::unique_ptr<c_editor_component> part = make_component({{origin}, definition});
    if (!part)
        return {};
    const mm_vec3i facing = placement.adjacent.voxel - placement.hit.voxel;
    const std::vector<mm_vec3i> footprint = get_footprint(*part);
    for (const mm_vec3i& joint : list_joints(neighbor, *definition, facing))
        for (const mm_vec3i& own_joint : list_joints(*part, *neighbor.definition, editing::scaled(facing, -1)))
        {
            const mm_vec3i shift = joint + facing - own_joint;
            if (shift != mm_vec3i{} &&
                std::ranges::find(footprint, placement.adjacent.voxel - shift) != footprint.end() &&
                has_room(origin + shift, placement.rotation))
                return origin + shift;
        }
    return {};
}

// Returns the origin of a part that is clicked onto the current face. A part that would be beside the opening,
// connector or port that it fits is moved in front of it.
c_editor_cell c_editor_placement::find_click_origin() const
{
    const c_editor_cell origin = get_placement_origin(placement.hit.voxel, placement.adjacent, placement.rotation);
    const c_editor_component* const neighbor = document.find(placement.hit);
    if (const auto in_line = neighbor ? find_origin_in_line(*neighbor, origin.voxel) : std::nullopt)
        return {*in_line, origin.body_id};
    const std::optional<c_round_port> port =
        neighbor ? find_round_port(*neighbor, placement.hit.voxel, placement.adjacent.voxel - placement.hit.voxel)
                 : std::nullopt;
    const auto connects = [&](const c_logic_node_definition& node)
    {
        return rate_connection(node, placement.rotation, *port) > 0 &&
               origin.voxel + placement.rotation * node.position == port->beyond;
    };
    if (!port || std::ranges::any_of(definition->logic_nodes, connects))
        return origin;
    return {find_connected_origin(*port, placement.rotation).value_or(origin.voxel), origin.body_id};
}

// Returns `rotation`, or the one in which the part connects with the port. An input goes to an output if it can.
mm_mat3i c_editor_placement::align_ports(const mm_mat3i& rotation, const c_round_port& port) const
{
    const auto rate = [&](const mm_mat3i& turned)
    {
        int best = 0;
        for (const c_logic_node_definition& node : definition->logic_nodes)
            if (is_central_port(node))
                best = std::max(best, rate_connection(node, turned, port));
        return best;
    };
    // Only a part that continues a shaft or a pipe is laid on its back for a vertical one.
    const bool continues = continues_line(*definition);
    const mm_mat3i upside_down = rotation * half_turn;
    const mm_mat3i candidates[] = {rotation,
                                   {},
                                   {{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}}},
                                   {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}},
                                   {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}},
                                   continues ? surface_rotations[4] : rotation,
                                   continues ? surface_rotations[5] : rotation};
    const mm_mat3i& best = *std::ranges::max_element(candidates, {}, rate); // the first of several
    const mm_mat3i& central = rate(best) < 2 && rate(upside_down) == 2 ? upside_down : best;
    const auto has_connection = [&](const mm_mat3i& turned) { return find_connected_origin(port, turned).has_value(); };
    if (rate(central) == 0)
        if (const auto* const turned = std::ranges::find_if(candidates, has_connection); turned != std::end(candidates))
            return *turned;
    // A part that lies on its side can lie the other way around if there is no room, for example above a deck.
    const bool can_turn_over = port.facing.y == 0 && (central == rotation || central == upside_down);
    return can_turn_over && !has_connection(central) && has_connection(central * half_turn) ? central * half_turn
                                                                                            : central;
}

// Returns the port that the node of a part in this rotation would join, if any.
std::optional<c_round_port> c_editor_placement::find_joined_port(const c_logic_node_definition& node,
                                                                 const mm_mat3i& rotation) const
{
    const mm_vec3i facing = rotation * node.get_direction();
    const mm_vec3i origin = get_placement_origin(placement.hit.voxel, placement.adjacent, rotation).voxel;
    const mm_vec3i beyond = origin + rotation * node.position + facing;
    const c_editor_component* const neighbor = document.vehicle->find_component_at_voxel(beyond);
    if (!neighbor)
        return {};
    const auto port = find_supplied_port(*document.vehicle, *neighbor, beyond, editing::scaled(facing, -1));
    return port && rate_connection(node, rotation, *port) > 0 ? port : std::nullopt;
}

bool c_editor_placement::joins_line(const mm_mat3i& rotation) const
{
    return std::ranges::any_of(definition->logic_nodes, [&](const c_logic_node_definition& node)
                               { return find_joined_port(node, rotation).has_value(); });
}

// Returns the turn from `upright` after which a part that continues a line has its input at an output or its output at
// an input.
mm_mat3i c_editor_placement::find_flow_turn(const mm_mat3i& upright) const
{
    constexpr mm_mat3i turns[] = {{{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}}},
                                  {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}},
                                  {{{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}}},
                                  surface_rotations[4],
                                  surface_rotations[5]};
    const auto has_room_turned = [&](const mm_mat3i& rotation)
    { return has_room(get_placement_origin(placement.hit.voxel, placement.adjacent, rotation).voxel, rotation); };
    const auto rate = [&](const mm_mat3i& rotation)
    {
        constexpr int right = 2, unknown = 1, wrong = -1;
        const auto rate_port = [&](const c_logic_node_definition& node, const c_round_port& port)
        {
            if (port.is_two_way)
                return node.mode == e_logic_node_mode::input ? unknown : 0;
            return !port.node ? unknown : port.node->mode != node.mode ? right : wrong;
        };
        int rating = 0;
        for (const c_logic_node_definition& node : definition->logic_nodes)
            if (const std::optional<c_round_port> port = find_joined_port(node, rotation))
                rating += rate_port(node, *port);
        return rating;
    };
    mm_mat3i best;
    int best_rating = rate(upright);
    for (const mm_mat3i& turn : turns)
        if (const int rating = rate(upright * turn); rating > best_rating && has_room_turned(upright * turn))
            best = turn, best_rating = rating;
    return best;
}

// Turns a pipe so that one of its ends faces the direction, and as many others as possible face other ports. Returns
// false if they already do.
bool c_editor_placement::turn_line_toward(const mm_vec3i& direction, const mm_vec3i& voxel)
{
    // Returns how many ends are joined, or 0 if none faces the direction.
    const auto count_joined_ends = [&](const mm_mat3i& base)
    {
        int joined = 0;
        bool is_aligned = false;
        for (const c_vehicle_component_surface& end : definition->surfaces)
        {
            const mm_vec3i facing = base * placement.user_rotation * voxel_direction_to_vector(end.orientation);
            const c_editor_component* const neighbor = document.vehicle->find_component_at_voxel(voxel + facing);
            joined += accepts_line(neighbor, voxel + facing, editing::scaled(facing, -1));
            is_aligned |= facing == direction;
        }
        return is_aligned ? joined : 0;
    };
    mm_mat3i best = placement.base_rotation;
    if (count_joined_ends(best) == 0)
        for (const c_vehicle_component_surface& end : definition->surfaces)
            if (const mm_vec3i facing = placement.rotation * voxel_direction_to_vector(end.orientation);
                editing::dot(facing, direction) == 0)
            {
                best = turned_by_quarter(best, cross_voxels(facing, direction));
                break;
            }
    for (mm_mat3i turned : surface_rotations)
        for (int i = 0; i < 4; ++i, turned = turned_by_quarter(turned, turned.columns[1]))
            if (count_joined_ends(turned) > count_joined_ends(best))
                best = turned;
    return std::exchange(placement.base_rotation, best) != best;
}

// Aligns the part with the surface under the pointer, or else with the first one next to it.
void c_editor_placement::orient(const c_vehicle_voxel_hit& hit)
{
    const bool is_own_line = is_line(*definition);
    const mm_vec3i center = is_own_line ? hit.adjacent : placement.origin.voxel;
    const auto try_surface = [&](const c_editor_component* component, const mm_vec3i& voxel, const mm_vec3i& facing)
    {
        const c_vehicle_component_surface* const surface = find_facing_surface(component, voxel, facing);
        if (!surface || (is_own_line && !accepts_line(component, voxel, facing)))
            return false;
        const bool meets_partner = can_connect(*definition, *component->definition) &&
                                   editing::dot(component->voxel_position - voxel, facing) == 0 &&
                                   get_connecting_side(*component) == facing;
        mm_mat3i upright = get_surface_rotation(*definition, facing);
        if (meets_partner)
            upright = get_partner_rotation(*definition, *component);
        else if (const auto port = find_supplied_port(*document.vehicle, *component, voxel, facing))
            upright = align_ports(upright, *port);
        else if (surface->shape != surface_shape_round_port)
            upright = align_couplings(*definition, upright, *component, voxel, facing);
        upright = align_jet_openings(*definition, upright, *component, facing);
        if (is_window(*component->definition) && is_window(*definition) &&
            editing::dot(component->rotation.columns[2], facing) == 0)
            upright = component->rotation; // They make one pane.
        if (continues_line(*definition))
        {
            const mm_mat3i turn = find_flow_turn(upright);
            if (!placement.is_turned_by_user)
                placement.user_rotation = turn;
            else if (!joins_line(upright * placement.user_rotation) && joins_line(upright * turn))
                upright = upright * turn * editing::transposed(placement.user_rotation);
        }
        if (is_own_line)
            turn_line_toward(editing::scaled(facing, -1), center);
        else
            placement.base_rotation = upright;
        if (placement.base_rotation * placement.user_rotation != placement.rotation)
            placement.begin_transition();
        return true;
    };
    if (try_surface(hit.component, hit.voxel, hit.adjacent - hit.voxel))
        return;
    for (uint32_t side = 0; side < 6; ++side)
    {
        const mm_vec3i step = voxel_direction_to_vector(side);
        if (step != hit.voxel - hit.adjacent && try_surface(document.vehicle->find_component_at_voxel(center + step),
                                                            center + step, editing::scaled(step, -1)))
            return;
    }
}

mm_vec3i c_editor_placement::get_stretch_mask() const
{
    mm_vec3i mask;
    for (uint32_t i = 0; i < 3; ++i)
        if (definition->flags & component_flag_stretches_x << i)
            mask += absolute_voxel(placement.rotation.columns[i]);
    return mask;
}

// A drag keeps its two longest axes.
void c_editor_placement::drag_on_vehicle(const c_vehicle_voxel_hit& hit, const mm_vec3i& mask)
{
    const mm_vec3i travel = hit.voxel - drag_box_start.hit.voxel, size = absolute_voxel(travel);
    const uint32_t shorter = size.y < size.x ? 1 : 0;
    mm_vec3i kept = mask;
    kept[size.z < size[shorter] ? 2 : shorter] = 0;
    drag_box_end = drag_box_start;
    drag_box_end.hit.voxel += travel * kept;
    drag_box_end.origin.voxel += (hit.adjacent - drag_box_start.origin.voxel) * kept;
}

// Returns the voxel under the pointer in the axis plane through a cell, if the ray reaches it within the body's grid.
std::optional<mm_vec3i> c_editor_placement::find_voxel_in_plane(const c_editor_pick& pick, const c_editor_cell& cell,
                                                                uint32_t axis) const
{
    const mm_vec3d anchor = document.to_world(cell);
    const double distance = (anchor[axis] - pick.ray.origin[axis]) / pick.ray.direction[axis];
    if (!(distance >= 0 && distance <= pick.max_distance))
        return {};
    const mm_vec3d travel = pick.ray.origin + vec3d_init_from_vec3(pick.ray.direction) * distance - anchor;
    const mm_vec3i voxel = cell.voxel + position_to_voxel(travel) * get_stretch_mask();
    return c_scene_vehicle_body::is_in_grid(voxel) ? std::optional(voxel) : std::nullopt;
}

// Off the vehicle, the drag continues in the axis plane that faces the camera best.
void c_editor_placement::drag_in_plane(const c_editor_pick& pick, uint32_t axis)
{
    if (const std::optional<mm_vec3i> voxel = find_voxel_in_plane(pick, drag_box_start.origin, axis))
        drag_box_end.hit = drag_box_end.origin = {*voxel, drag_box_start.hit.body_id};
}

// Raises the row that was dragged along the pressed face, such as a wall from a deck. The drag keeps the axis that the
// face points along and the longer one of the others.
void c_editor_placement::drag_away_from_face(const c_editor_pick& pick, uint32_t face_axis)
{
    const uint32_t first = (face_axis + 1) % 3, second = (face_axis + 2) % 3;
    const mm_vec3& forward = pick.camera.forward;
    const uint32_t plane = std::abs(forward[first]) > std::abs(forward[second]) ? first : second;
    std::optional<mm_vec3i> voxel = find_voxel_in_plane(pick, drag_box_end.origin, plane);
    if (!voxel)
        return;
    const mm_vec3i &start = drag_box_start.origin.voxel, size = absolute_voxel(*voxel - start);
    const uint32_t shorter = size[first] < size[second] ? first : second;
    (*voxel)[shorter] = start[shorter];
    drag_box_end.hit = drag_box_end.origin = {*voxel, drag_box_start.hit.body_id};
}

void c_editor_placement::update_drag(const c_editor_pick& pick, bool is_plane_switched)
{
    const mm_vec3i facing = placement.adjacent.voxel - placement.hit.voxel;
    const uint32_t face_axis = get_longest_axis(vec3i_to_vec3(facing)),
                   camera_axis = get_longest_axis(pick.camera.forward);
    const mm_vec3i along_face = get_stretch_mask() * (mm_vec3i{1, 1, 1} - absolute_voxel(facing));
    // Behind the face that the camera looks at, the vehicle is no guide: a roof that is drawn from above its posts
    // would become a wall down to the floor.
    const auto is_behind_face = [&](const c_vehicle_voxel_hit& hit)
    {
        return camera_axis == face_axis && along_face != mm_vec3i{} &&
               editing::dot(hit.voxel - drag_box_start.hit.voxel, facing) < 0;
    };
    const bool is_on_vehicle = !pick.hits.empty() && pick.hits[0].body->unique_id == drag_box_start.hit.body_id &&
                               !is_behind_face(pick.hits[0]);
    // The other plane stays the same while the pointer crosses the vehicle's outline.
    if (!is_plane_switched)
        is_drag_along_face = is_on_vehicle || camera_axis == face_axis;
    if (is_plane_switched && is_drag_along_face)
        drag_away_from_face(pick, face_axis);
    else if (is_plane_switched)
        drag_in_plane(pick, camera_axis == 1 ? 2 : 1);
    else if (is_on_vehicle)
        drag_on_vehicle(pick.hits[0], get_stretch_mask());
    else
    {
        // A row toward the camera, such as a ladder that is seen from above, needs a plane that it lies in.
        const mm_vec3i mask = get_stretch_mask();
        mm_vec3 forward = pick.camera.forward;
        if (mask[camera_axis] != 0 && mask.x + mask.y + mask.z == 1)
            forward[camera_axis] = 0;
        drag_in_plane(pick, get_longest_axis(forward));
    }
    if (is_line(*definition)) // It forms a row, never an area.
    {
        const mm_vec3i start = drag_box_start.origin.voxel, travel = drag_box_end.origin.voxel - start;
        const uint32_t longest = get_longest_axis(vec3i_to_vec3(travel));
        drag_box_end = drag_box_start;
        drag_box_end.origin.voxel[longest] += travel[longest];
    }
}

void c_editor_placement::update_place(const c_editor_pick& pick, bool is_dragging, bool is_plane_switched)
{
    clear_preview();
    if (!definition)
        return;
    const c_vehicle_voxel_hit* const hit = pick.hits.empty() ? nullptr : &pick.hits[0];
    if (is_dragging)
    {
        update_drag(pick, is_plane_switched);
        return fill_drag_placement();
    }
    if (!hit)
        return;
    const uint32_t body_id = hit->body->unique_id;
    const bool has_moved = hit->voxel != placement.hit.voxel || hit->adjacent != placement.adjacent.voxel;
    const bool is_other_body = body_id != placement.hit.body_id;
    placement.hit = {hit->voxel, body_id};
    placement.adjacent = {hit->adjacent, body_id};
    placement.origin = get_placement_origin(hit->voxel, placement.adjacent, placement.rotation);
    if (has_moved)
        orient(*hit);
    placement.origin = find_click_origin();
    placement.target_position = vec3i_to_vec3(placement.origin.voxel);
    if (is_other_body)
        placement.shown_position = placement.target_position;
    placement.start_position = placement.shown_position;
    ghost_entries.push_back({placement.origin, definition});
}

void c_editor_placement::update_erase(const c_editor_pick& pick, bool is_dragging)
{
    clear_preview();
    if (pick.hits.empty())
        return;
    const c_vehicle_voxel_hit& hit = pick.hits[0];
    c_voxel_box box = {hit.voxel, hit.voxel};
    if (is_dragging)
    {
        if (hit.body->unique_id != drag_box_start.hit.body_id)
            return;
        drag_on_vehicle(hit, {1, 1, 1});
        box = c_voxel_box::between(drag_box_start.hit.voxel, drag_box_end.hit.voxel);
    }
    else
    {
        placement.hit = {hit.voxel, hit.body->unique_id};
        placement.origin = {hit.adjacent, hit.body->unique_id};
        placement.shown_position = placement.start_position = placement.target_position = vec3i_to_vec3(hit.adjacent);
    }
    std::set<const c_editor_component*> seen;
    box.for_each(
        [&](const mm_vec3i& voxel)
        {
            const c_editor_component* const component = document.vehicle->find_component_at_voxel(voxel);
            if (component && seen.insert(component).second &&
                !(document.edit_grid.is_static && component->definition->flags & component_flag_not_researched))
                erase_targets.push_back({voxel, component->body_id});
        });
}

// Repeats the part in both directions within the drag box, each time with an optional partner beside it.
void c_editor_placement::fill_steps(const mm_vec3i& step, const c_vehicle_component_definition* partner,
                                    const mm_vec3i& forward_offset, const mm_vec3i& backward_offset)
{
    const c_editor_cell& start = drag_box_start.origin;
    const c_voxel_box box = c_voxel_box::between(start.voxel, drag_box_end.origin.voxel);
    for (const int32_t sign : {1, -1})
    {
        const mm_vec3i stride = editing::scaled(step, sign);
        for (mm_vec3i voxel = start.voxel + stride; box.contains(voxel); voxel += stride)
        {
            ghost_entries.push_back({{voxel, start.body_id}, definition});
            if (partner)
                ghost_entries.push_back(
                    {{voxel + (sign > 0 ? forward_offset : backward_offset), start.body_id}, partner});
        }
    }
}

void c_editor_placement::fill_drag_placement()
{
    ghost_entries.clear();
    const c_editor_cell& start = drag_box_start.origin;
    const mm_vec3i travel = drag_box_end.origin.voxel - start.voxel;
    const mm_vec3i moved = {travel.x != 0, travel.y != 0, travel.z != 0};
    const mm_vec3i signs = definition->get_mirror_signs();
    const mm_mat3i& rotation = placement.rotation;
    const uint32_t type = definition->settings->block_type;
    mm_vec3i size = definition->voxel_max - definition->voxel_min + mm_vec3i{1, 1, 1};
    const mm_vec3i extent = size * signs;

    if (type == 1 || type == 4 || type == 7) // wedges form a row or a stepped slope
    {
        ghost_entries.push_back({start, definition});
        if (const mm_vec3i row = rotation * mm_vec3i{extent.x, 0, 0} * moved; row != mm_vec3i{})
            return fill_steps(row, nullptr, {}, {});
        return fill_steps(rotation * mm_vec3i{0, extent.y, extent.z},
                          &definition->get_variant(definition->mirror_bits ^ 7),
                          rotation * mm_vec3i{0, -extent.y, signs.z - extent.z}, rotation * mm_vec3i{0, 0, signs.z});
    }
    if (type < std::size(inverted_shapes) && inverted_shapes[type]) // pyramids form a diagonal
    {
        ghost_entries.push_back({start, definition});
        const mm_vec3i d = rotation * (extent * mm_vec3i{-1, 1, -1}) * moved;
        mm_vec3i step = d, forward = d, backward = d;
        if (d.x == 0)
            step = {0, -d.y, d.z}, forward = {0, d.y, 0}, backward = {0, 0, d.z};
        if (d.y == 0)
            step = {-d.x, 0, d.z}, forward = {d.x, 0, 0}, backward = {0, 0, d.z};
        if (d.z == 0)
            step = {d.x, -d.y, 0}, forward = {0, d.y, 0}, backward = {d.x, 0, 0};
        if (const bool is_inverted = type == 3 || type == 6 || type == 9 || type >= 13; !is_inverted)
            forward = editing::scaled(std::exchange(backward, editing::scaled(forward, -1)), -1);
        const c_vehicle_component_definition* const partner = document.library.find_definition(inverted_shapes[type]);
        if ((step.x != 0) + (step.y != 0) + (step.z != 0) >= 2)
            fill_steps(step, partner ? &partner->get_variant(definition->mirror_bits) : nullptr, forward, backward);
        return;
    }
    if (definition->is_microprocessor())
        size = {static_cast<int32_t>(std::max(microcontroller->width, 1u)), 1,
                static_cast<int32_t>(std::max(microcontroller->length, 1u))};
    // The drag's start is already an origin, so the part rests on the clicked face in every cell.
    c_voxel_box::between(start.voxel, drag_box_end.origin.voxel)
        .for_each(
            [&](const mm_vec3i& voxel)
            {
                if (!document.vehicle->find_component_at_voxel(voxel))
                    ghost_entries.push_back({{voxel, start.body_id}, definition});
            },
            absolute_voxel(rotation * size));
}

std::unique_ptr<c_editor_component> c_editor_placement::make_component(const c_ghost_entry& entry) const
{
    std::unique_ptr<c_editor_component> component =
        create_vehicle_component(*entry.definition, {entry.cell.voxel}, entry.cell.body_id);
    if (!component)
        return nullptr;
    component->rotation = placement.rotation;
    if (c_scene_vehicle_component_microprocessor* const carrier = component->as_microprocessor())
        carrier->set_design(*microcontroller);
    return component;
}

bool c_editor_placement::is_ghost_attached(const c_ghost_entry& entry) const
{
    const std::unique_ptr<c_editor_component> ghost = make_component(entry);
    if (!ghost)
        return false;
    for (const c_vehicle_component_surface& surface : ghost->get_surfaces())
    {
        const mm_vec3i facing = ghost->rotation * voxel_direction_to_vector(surface.orientation);
        const mm_vec3i beyond = ghost->to_body_voxel(surface.position) + facing;
        if (can_surfaces_join(&surface, find_facing_surface(document.find({beyond, entry.cell.body_id}), beyond,
                                                            editing::scaled(facing, -1))))
            return true;
    }
    return false;
}

std::vector<c_round_port> c_editor_placement::list_shown_ports() const
{
    const std::unique_ptr<c_editor_component> part =
        ghost_entries.size() == 1 ? make_component(ghost_entries[0]) : nullptr;
    return part ? list_shown_ports(*part) : std::vector<c_round_port>();
}

std::vector<c_round_port> c_editor_placement::list_shown_ports(const c_editor_component& part) const
{
    std::vector<c_round_port> ports, joined;
    for (const c_vehicle_component_surface& surface : part.get_surfaces())
    {
        const mm_vec3i facing = part.rotation * voxel_direction_to_vector(surface.orientation);
        const std::optional<c_round_port> port = find_round_port(part, part.to_body_voxel(surface.position), facing);
        const c_editor_component* const neighbor =
            port ? document.vehicle->find_component_at_voxel(port->beyond) : nullptr;
        if (port)
            (neighbor && find_round_port(*neighbor, port->beyond, editing::scaled(facing, -1)) ? joined : ports)
                .push_back(*port);
    }
    for (const c_jet_engine_connection& outlet : part.definition->jet_engine_connections_next)
    {
        const mm_vec3i facing = part.rotation * outlet.normal, beyond = part.to_body_voxel(outlet.pos) + facing;
        const c_editor_component* const neighbor = document.vehicle->find_component_at_voxel(beyond);
        if (!neighbor || !has_jet_opening(*neighbor, beyond, editing::scaled(facing, -1)))
            ports.push_back({beyond, facing});
    }
    return ports.empty() && continues_line(*part.definition) ? joined : ports;
}

std::vector<mm_vec3i> c_editor_placement::get_footprint(const c_editor_component& part) const
{
    std::vector<mm_vec3i> footprint;
    for (const c_vehicle_component_voxel& voxel : part.get_voxels())
        footprint.push_back(part.to_body_voxel(voxel.position));
    if (part.definition->flags & component_flag_has_second_half)
        if (const auto* const child = document.library.find_definition(part.definition->settings->child_name))
            for (const c_vehicle_component_voxel& voxel : child->get_variant(part.definition->mirror_bits).voxels)
                footprint.push_back(part.to_body_voxel(voxel.position + part.definition->voxel_location_child));
    return footprint;
}

e_placement_obstacle c_editor_placement::find_obstacle(bool is_mirrored) const
{
    using enum e_placement_obstacle;
    std::map<const c_vehicle_component_definition*, std::vector<mm_vec3i>> footprints; // at the origin
    const auto get_footprint_of = [&](const c_ghost_entry& entry) -> const std::vector<mm_vec3i>&
    {
        const auto [footprint, is_new] = footprints.try_emplace(entry.definition);
        if (is_new)
            if (const std::unique_ptr<c_editor_component> part = make_component({{}, entry.definition}))
                footprint->second = get_footprint(*part);
        return footprint->second;
    };
    std::set<c_editor_cell> taken; // by a single part, which may overlap its mirror image
    if (is_mirrored && ghost_entries.size() == 1)
        for (const mm_vec3i& offset : get_footprint_of(ghost_entries[0]))
            taken.insert({ghost_entries[0].cell.voxel + offset});
    e_placement_obstacle found = none;
    for (const c_ghost_entry& ghost : ghost_entries)
    {
        const std::optional<c_ghost_entry> entry = is_mirrored ? get_mirror_image(ghost) : ghost;
        if (!entry)
            continue;
        const std::vector<mm_vec3i>& footprint = get_footprint_of(*entry);
        if (std::ranges::all_of(footprint,
                                [&](const mm_vec3i& offset) { return taken.contains({entry->cell.voxel + offset}); }))
            continue; // A part in the middle is its own mirror image.
        for (const mm_vec3i& offset : footprint)
        {
            const mm_vec3i voxel = entry->cell.voxel + offset;
            if (!document.is_in_workbench(voxel))
                return document.can_make_room_for(voxel) ? outside_for_now : outside;
            if (document.vehicle->find_component_at_voxel(voxel) || taken.contains({voxel}))
                found = other_part;
        }
    }
    return found;
}

std::optional<c_ghost_entry> c_editor_placement::get_mirror_image(const c_ghost_entry& entry) const
{
    const std::optional<mm_vec3i> voxel = document.symmetry.mirror(entry.cell.voxel);
    if (!voxel)
        return {};
    return c_ghost_entry{
        {*voxel, entry.cell.body_id},
        &editing::get_mirror_variant(*entry.definition, placement.rotation, document.symmetry.get_axis())};
}

std::optional<c_ghost_entry> c_editor_placement::mirror_placement(const c_ghost_entry& entry) const
{
    std::optional<c_ghost_entry> twin = get_mirror_image(entry);
    if (const std::unique_ptr<c_editor_component> ghost = twin ? make_component(*twin) : nullptr)
        for (const auto& body : document.vehicle->bodies)
            for (const c_vehicle_component_surface& surface : ghost->get_surfaces())
                if (body->find_component_at_voxel(
                        ghost->to_body_voxel(surface.position + voxel_direction_to_vector(surface.orientation))))
                {
                    twin->cell.body_id = body->unique_id;
                    return twin;
                }
    return twin;
}

// Returns the id of the body at the mirror image of the clicked face.
std::optional<uint32_t> c_editor_placement::find_mirror_anchor(const mm_vec3i& hit, const mm_vec3i& adjacent) const
{
    if (const auto* const body = document.vehicle->find_body_at_voxel(document.symmetry.mirror(hit).value_or(hit)))
        return body->unique_id;
    const mm_vec3i center = document.symmetry.mirror(adjacent).value_or(adjacent);
    for (const auto& body : document.vehicle->bodies)
        for (uint32_t side = 0; side < 6; ++side)
            if (body->find_component_at_voxel(center + voxel_direction_to_vector(side)))
                return body->unique_id;
    return {};
}

// ---- Commits ----

// Does nothing if the part is locked, collides or leaves the workbench, or if its body is gone. A connector that faces
// its partner starts a body of its own, since they couple two bodies.
void c_editor_placement::place(const c_ghost_entry& entry, mm_color8 color, std::vector<c_editor_component*>& placed)
{
    c_scene_vehicle& vehicle = *document.vehicle;
    const c_scene_vehicle_body* const body = vehicle.find_body_by_id(entry.cell.body_id);
    std::unique_ptr<c_editor_component> component = make_component(entry), second;
    if (!body || !component || document.is_locked(*entry.definition))
        return;
    if (c_scene_vehicle::faces_partner(*component, *body))
        component->body_id = vehicle.next_body_id + 1;
    if (entry.definition->flags & component_flag_has_second_half)
    {
        const c_vehicle_component_definition* const child =
            document.library.find_definition(entry.definition->settings->child_name);
        if (child)
            second = make_component(
                {{component->to_body_voxel(entry.definition->voxel_location_child), vehicle.next_body_id + 1},
                 &child->get_variant(entry.definition->mirror_bits)});
        if (!second || !second->as_dynamic() || !component->as_dynamic())
            return;
    }
    for (c_editor_component* const half : {component.get(), second.get()})
    {
        if (!half)
            continue;
        for (const c_vehicle_component_voxel& element : half->get_voxels())
            if (const mm_vec3i voxel = half->to_body_voxel(element.position);
                !document.is_in_workbench(voxel) || vehicle.find_component_at_voxel(voxel))
                return;
        half->set_color(color);
    }
    if (c_editor_component* const added =
            document.add(std::move(component), body->local_transform, std::move(second), body->local_transform))
        placed.push_back(added);
}

void c_editor_placement::place_click(mm_color8 color)
{
    if (!definition)
        return;
    const c_ghost_entry entry = {find_click_origin(), definition};
    std::optional<c_ghost_entry> twin = mirror_placement(entry);
    if (twin)
        twin->cell.body_id =
            find_mirror_anchor(placement.hit.voxel, placement.adjacent.voxel).value_or(twin->cell.body_id);
    std::vector<c_editor_component*> placed;
    place(entry, color, placed);
    if (twin && !placed.empty())
        place(*twin, color, placed);
    document.record_added(placed);
}

void c_editor_placement::place_drag(mm_color8 color)
{
    std::vector<c_editor_component*> placed;
    for (const c_ghost_entry& entry : ghost_entries)
        place(entry, color, placed);
    for (size_t i = 0, count = placed.size(); i < count; ++i)
    {
        std::optional<c_ghost_entry> twin =
            mirror_placement({{placed[i]->voxel_position, placed[i]->body_id}, placed[i]->definition});
        if (!twin)
            continue;
        // Twins that land on the side of the press, beyond it, continue the pressed body.
        const uint32_t axis = document.symmetry.get_axis();
        const int32_t press = drag_box_start.hit.voxel[axis], side = press - document.symmetry.get_voxel()[axis];
        if ((side == 0 || side * (twin->cell.voxel[axis] - press) > 0) &&
            find_mirror_anchor(drag_box_start.hit.voxel, drag_box_start.origin.voxel))
            twin->cell.body_id = drag_box_start.hit.body_id;
        place(*twin, color, placed);
    }
    document.record_added(placed);
}

void c_editor_placement::erase()
{
    std::vector<c_editor_component*> erased;
    for (const c_editor_cell& cell : erase_targets)
        if (c_editor_component* const component = document.find(cell))
        {
            erased.push_back(component);
            if (c_editor_component* const twin = document.find_mirrored_component(*component))
                erased.push_back(twin);
        }
    document.remove_and_record(erased);
}
