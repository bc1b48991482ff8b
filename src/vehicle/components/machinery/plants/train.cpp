#include "vehicle/components/machinery/plants/train.h"

#include "foundation/math/values.h"
#include "network/events/vehicle_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/track_graph.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

namespace
{

using track_edge = c_scene_track_graph::edge;

const track_edge* find_track_edge(const c_scene_track_graph& tracks, uint32_t from, uint32_t to)
{
    const track_edge* found = nullptr;
    for (const track_edge& edge : tracks.nodes[from].edges)
        found = edge.target == to ? &edge : found;
    return found;
}

using track_branch = c_scene_vehicle_component_train::track_branch;

// Chooses the track that continues beyond a node. `sense` is 1 to go on along `direction` and -1 to go against it. At a
// junction, the branch that the car's end has taken counts, or else the switch.
const track_edge* choose_continuation(const c_scene_track_graph& tracks, uint32_t node_index, uint32_t came_from,
                                      const mm_vec3& direction, float sense, const track_branch& taken)
{
    const c_scene_track_graph::node& node = tracks.nodes[node_index];
    if (taken.junction == node_index && taken.target != came_from)
        if (const track_edge* const edge = find_track_edge(tracks, node_index, taken.target))
            return edge;
    const track_edge* first = nullptr;
    for (const track_edge& edge : node.edges)
    {
        if (edge.target == came_from || !(sense * vec3_dot(edge.direction, direction) > 0.5f))
            continue;
        if (!first)
        {
            first = &edge;
            continue;
        }
        // Left and right are those of the way that the train goes, not of the way that the wheel set faces.
        const auto side = [&](const track_edge& e)
        { return sense * (e.direction.x * direction.z - e.direction.z * direction.x); };
        return (side(edge) >= side(*first)) == node.switch_state ? &edge : first;
    }
    return first;
}

// Puts the wheel set on the segment from node_a to node_b, or takes it off its track.
void set_train_track(c_scene_vehicle_component_train& train, const c_vehicle_tick_services& world, bool is_attached)
{
    const track_edge* const edge =
        is_attached ? find_track_edge(world.track_graph, train.node_a, train.node_b) : nullptr;
    const mm_vec3d point = edge ? world.track_graph.nodes[train.node_a].position : mm_vec3d();
    const mm_vec3 direction = edge ? edge->direction : mm_vec3{0, 0, 1};
    train.attach_to_track(world.physics, point, direction, edge);
    train.has_unsent_track = true;
}

// Returns the direction of the track at a node that a train reaches along `direction`. All branches of a junction begin
// in the direction of the common track.
mm_vec3 get_direction_at_node(const c_scene_track_graph::node& node, const mm_vec3& direction)
{
    uint32_t ahead = 0, behind = 0;
    mm_vec3 next;
    for (const track_edge& edge : node.edges)
    {
        const float alignment = vec3_dot(edge.direction, direction);
        behind += alignment < -0.5f;
        if (alignment > 0.5f)
        {
            ++ahead;
            next = edge.direction;
        }
    }
    return ahead != 1 ? direction : behind > 1 ? next : vec3_normalized(direction + next);
}

struct track_point
{
    mm_vec3d position;
    mm_vec3 direction;
};

// Returns a point of the smooth curve that leads through the nodes, at a distance along the edge.
track_point get_track_point(const c_scene_track_graph& tracks, uint32_t source, const track_edge& edge, double along)
{
    const c_scene_track_graph::node &from = tracks.nodes[source], &to = tracks.nodes[edge.target];
    const double length = edge.length;
    const mm_vec3d chord = to.position - from.position;
    const mm_vec3d start = vec3d_init_from_vec3(get_direction_at_node(from, -edge.direction)) * -length;
    const mm_vec3d end = vec3d_init_from_vec3(get_direction_at_node(to, edge.direction)) * length;
    const double t = clamped(along / length, 0.0, 1.0);
    const mm_vec3d slope = chord * (6 * t * (1 - t)) + start * ((1 - t) * (1 - 3 * t)) + end * (t * (3 * t - 2));
    return {from.position + chord * (t * t * (3 - 2 * t)) + start * (t * (1 - t) * (1 - t)) - end * (t * t * (1 - t)),
            vec3_normalized(vec3_init_from_vec3d(slope))};
}

// Returns the point of the track at a distance from the edge's source, which may lie beyond the edge. That is where an
// end of a car belongs. `taken` is the branch that it took, if it is beyond a junction.
mm_vec3d find_point_ahead(const c_scene_track_graph& tracks, uint32_t source, const track_edge* edge, double along,
                          track_branch& taken)
{
    track_branch passed;
    while (along > edge->length)
    {
        const uint32_t node = edge->target;
        const track_edge* const next = choose_continuation(tracks, node, source, edge->direction, 1, taken);
        along -= edge->length;
        if (!next)
        {
            taken = passed;
            return tracks.nodes[node].position + vec3d_init_from_vec3(edge->direction) * along;
        }
        if (tracks.nodes[node].edges.size() > 2)
            passed = {node, next->target};
        source = node;
        edge = next;
    }
    taken = passed;
    return get_track_point(tracks, source, *edge, along).position;
}

// Returns whether the wheels climb the rail at a kink. They do from 27 degrees on up to 20 m/s, and from proportionally
// smaller angles on above that.
bool derails_at_kink(const c_scene_vehicle_component_train& train, const mm_vec3& before, const mm_vec3& after)
{
    constexpr float max_angle = 0.15f * pi, safe_speed = 20;
    const float speed = std::abs(vec3_dot(train.body->physics_object->linear_velocity, before));
    const float limit = max_angle * (speed == 0 ? 1 : clamped(safe_speed / speed, 0.0f, 1.0f));
    return get_difficulty_settings().vehicle_damage &&
           std::acos(clamped(std::abs(vec3_dot(before, after)), 0.0f, 1.0f)) > limit;
}

// Returns how far a car reaches from its body's origin along an axis of the body, up to where it meets its neighbor.
double get_reach(const c_scene_vehicle_body& body, const mm_vec3& axis)
{
    constexpr double least_reach = 0.5, half_coupling_gap = 0.125; // meters
    const mm_vec3d direction = vec3d_init_from_vec3(axis);
    const mm_aabb& bounds = body.bounds_about_center;
    return std::max({vec3d_dot(bounds.max, direction), vec3d_dot(bounds.min, direction), least_reach}) +
           half_coupling_gap;
}

void follow_track(c_scene_vehicle_component_train& train, const c_vehicle_tick_services& world)
{
    constexpr double overrun = 0.1; // meters
    constexpr uint32_t ticks_until_rerail = 120;
    const c_scene_track_graph& tracks = world.track_graph;
    const track_edge* edge = find_track_edge(tracks, train.node_a, train.node_b);
    if (!edge)
        return;
    const auto get_distance = [&]
    {
        return vec3d_dot(propulsion::position_of(*train.body->physics_object) - tracks.nodes[train.node_a].position,
                         vec3d_init_from_vec3(edge->direction));
    };
    const double along = get_distance();
    const bool is_behind = along < -overrun;
    if (is_behind || along > edge->length + overrun)
    {
        const uint32_t node = is_behind ? train.node_a : train.node_b;
        const uint32_t came_from = is_behind ? train.node_b : train.node_a;
        const track_edge* const next = choose_continuation(tracks, node, came_from, edge->direction, is_behind ? -1 : 1,
                                                           is_behind ? train.rear_branch : train.front_branch);
        const bool is_derailed = next && derails_at_kink(train, edge->direction, next->direction);
        if (is_derailed)
            train.rerail_cooldown = ticks_until_rerail;
        else if (next)
        {
            train.node_a = is_behind ? next->target : node;
            train.node_b = is_behind ? node : next->target;
            (is_behind ? train.front_branch : train.rear_branch) = {node, came_from};
        }
        set_train_track(train, world, next && !is_derailed);
        edge = find_track_edge(tracks, train.node_a, train.node_b);
    }
    if (!train.slider_constraint || !edge)
        return;
    // Both ends of a car lie on the track, so that it meets its neighbors there. Otherwise the couplings would hold a
    // slow train where the curvature changes. All wheel sets of a body start from its origin, or they would turn it in
    // different directions. Bullet closes a fifth of a constraint's error per substep, so the body trails the track by
    // five of them. Without a lead, the couplings would resist that, and brake the train in curves.
    constexpr double delay = 0.006; // seconds; by this long, the commands are late
    constexpr double max_lead = 10; // meters
    const double lead = clamped(vec3_dot(train.body->physics_object->linear_velocity, edge->direction) *
                                    (5 * world.physics.last_substep + delay),
                                -max_lead, max_lead);
    const double place = get_distance() + lead;
    const mm_vec3 axis = mat3i_to_mat3(train.rotation) * mm_vec3{1, 0, 0}; // from node_a to node_b
    const double front_reach = get_reach(*train.body, axis), rear_reach = get_reach(*train.body, -axis);
    const mm_vec3d front = find_point_ahead(tracks, train.node_a, edge, place + front_reach, train.front_branch);
    const mm_vec3d rear = find_point_ahead(tracks, train.node_b, find_track_edge(tracks, train.node_b, train.node_a),
                                           edge->length - place + rear_reach, train.rear_branch);
    train.move_track(world.physics, rear + (front - rear) * (rear_reach / (front_reach + rear_reach)),
                     vec3_normalized(vec3_init_from_vec3d(front - rear)));
}

// Puts the wheel set on the closest track. All wheel sets of a body choose by the body's origin, or those of a car that
// stands near a junction would take different branches.
void snap_to_track(c_scene_vehicle_component_train& train, const c_vehicle_tick_services& world)
{
    if (!(-train.get_world_up().y > 0.8f))
        return;
    const mm_vec3d probe = train.body->physics_object->transform * mm_vec3d{0, train.get_rail_point().y, 0};
    mm_ring_queue<c_scene_track_graph::located_edge> edges;
    world.track_graph.query_edges(edges, probe, probe);
    double least_distance = 0.25; // squared
    bool is_found = false;
    for (const c_scene_track_graph::located_edge& edge : edges)
    {
        const double along =
            vec3d_dot(probe - world.track_graph.nodes[edge.source].position, vec3d_init_from_vec3(edge.direction));
        if (!(along > 0 && along < edge.length))
            continue;
        const track_point closest = get_track_point(world.track_graph, edge.source, edge, along);
        const double distance = vec3d_distance_squared(closest.position, probe);
        if (distance < least_distance && probe.y > closest.position.y - 0.1 &&
            vec3_dot(train.get_world_direction({1, 0, 0}), closest.direction) > 0.99f)
        {
            least_distance = distance;
            train.node_a = edge.source;
            train.node_b = edge.target;
            is_found = true;
        }
    }
    if (is_found)
        set_train_track(train, world, true);
}

} // namespace

void c_scene_vehicle::update_trains(const c_vehicle_tick_services& world)
{
    if (!g_is_server)
        return;
    for (c_scene_vehicle_component_train* train : train_components)
    {
        if (train->slider_constraint)
            follow_track(*train, world);
        else if (train->rerail_cooldown > 0)
            --train->rerail_cooldown;
        else if (train->has_valid_rotation())
            snap_to_track(*train, world);
        if (!train->has_unsent_track || !world.vehicles.part_events.take(vehicle_id))
            continue;
        train->has_unsent_track = false;
        world.network.send_to_remote_peers<c_server_to_client_event_set_train_connector_state>(
            vehicle_id, train->voxel_position, train->track_point, train->track_direction,
            train->slider_constraint != nullptr);
    }
}

// A slow train would otherwise roll off in a storm, which pushes harder than its rolling resistance. Motors, couplings
// and whatever else moves the train act as before.
mm_vec3 c_scene_vehicle::get_held_axis(const c_scene_vehicle_body& body) const
{
    constexpr float max_held_speed = 2; // m/s
    mm_vec3 axis;
    for (const c_scene_vehicle_component_train* const train : train_components)
    {
        if (!train->slider_constraint ||
            body_group_index[train->body->get_index()] != body_group_index[body.get_index()] ||
            std::abs(vec3_dot(train->body->physics_object->linear_velocity, train->track_direction)) > max_held_speed)
            continue;
        axis = train->track_direction;
        if (train->body == &body) // or else the body rests on others
            break;
    }
    return axis;
}

mm_vec3 c_scene_vehicle_component_train::get_rail_point() const
{
    return get_body_position(
        {0, static_cast<float>(definition->get_mirror_signs().y) * get_settings().wheel_suspension_height, 0});
}

void c_scene_vehicle_component_train::attach_to_track(mm_physics_scene& physics, const mm_vec3d& point,
                                                      const mm_vec3& direction, bool is_attached)
{
    train_record = is_attached ? std::optional(c_vehicle_train_record{direction}) : std::nullopt;
    if (!g_is_server)
        attach_state = is_attached;
    else if (!is_attached)
    {
        if (slider_constraint)
            physics.destroy_constraint_slider(std::exchange(slider_constraint, nullptr));
        return;
    }
    track_point = point;
    track_direction = direction;
    if (g_is_server && !slider_constraint)
        slider_constraint = physics.create_constraint_slider(body->physics_object, physics.anchor_box, get_body_frame(),
                                                             get_track_frame(), true);
}

void c_scene_vehicle_component_train::move_track(mm_physics_scene& physics, const mm_vec3d& point,
                                                 const mm_vec3& direction)
{
    track_point = point;
    track_direction = direction;
    physics.set_constraint_slider_set_frames(slider_constraint, get_body_frame(), get_track_frame());
}

// Bullet slides the body along the x axes of these frames.
mm_mat4d c_scene_vehicle_component_train::get_body_frame() const
{
    return propulsion::make_frame(propulsion::rigid_rotation(*this) * propulsion::rotation_x(pi), get_rail_point());
}

mm_mat4d c_scene_vehicle_component_train::get_track_frame() const
{
    const auto mirror = static_cast<float>(definition->get_mirror_signs().y);
    const mm_vec3 side = {-mirror * track_direction.z, 0, mirror * track_direction.x};
    const mm_vec3 third = vec3_length_squared(side) > 0 ? vec3_normalized(side) : mm_vec3{1, 0, 0};
    mm_mat4d frame = propulsion::make_frame({{track_direction, vec3_cross(third, track_direction), third}});
    frame.columns[3].xyz = track_point;
    return frame;
}

void c_scene_vehicle_component_train::on_vehicle_released(const c_vehicle_build_services& services)
{
    attach_to_track(services.physics, {}, {0, 0, 1}, false);
}

void c_scene_vehicle_component_train::move_physics_parts(mm_physics_scene& physics, const mm_mat4d&)
{
    if (g_is_server) // the rails would pull a teleported train back
        attach_to_track(physics, {}, {0, 0, 1}, false);
}

void c_scene_vehicle_component_train::update(const c_component_tick& context)
{
    // In newtons. A surplus w of a shaft with mass 1 is worth 600 w watts, of which the rails get nearly all.
    constexpr float force_per_drive = 300, inertia = 10;
    if (!train_record)
    {
        for (c_vehicle_torque_slot& shaft : shafts)
            shaft.mass = 0;
        return;
    }
    // The rails hold the wheels to the train's speed, so only the shaft's surplus speed drives it.
    const float speed = vec3_dot(context.body_object.linear_velocity, track_direction);
    const float rolling_rps = finite_or_zero(speed / (2 * pi * get_settings().wheel_radius));
    for (c_vehicle_torque_slot& shaft : shafts)
    {
        if (!shaft.network)
            continue;
        shaft.mass = get_condition() * inertia;
        shaft.demand = rolling_rps;
        train_group->drive += (shaft.flow - rolling_rps) * shaft.mass;
    }
    const float limit = get_settings().force_emitter_max_force;
    const float force = clamped(
        train_group->previous_drive * force_per_drive / static_cast<float>(train_group->member_count), -limit, limit);
    // Brings a train without a driver to rest. The front wheel set acts for the whole body.
    constexpr float rolling_resistance = 0.05f; // m/s2
    const float resistance =
        front_component == this
            ? clamped(speed * ticks_per_second, -rolling_resistance, rolling_resistance) * context.body_object.mass
            : 0;
    if (g_is_server && force != resistance)
        context.physics.set_impulse(&context.body_object, track_direction * (force - resistance), {},
                                    std::abs(force) > 1);
}

// Workbenches put vehicles on the track in the direction of their z axis. In play, the wheels show whether they fit.
std::vector<mm_string> c_scene_vehicle_component_train::list_build_faults() const
{
    if (body->physics_object)
        return {};
    const mm_vec3i down = rotation * mm_vec3i{0, definition->get_mirror_signs().y, 0};
    if (down.y != -1)
        return {"Mount it upside down"};
    if (rotation.columns[0].z == 0)
        return {"Turn its axle across the vehicle"};
    return {};
}

mm_string c_scene_vehicle_component_train::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    if (!train_record)
        propulsion::append_fault(text, "Not on a track");
    return text;
}

mm_mat4d c_scene_vehicle_component_train::get_moving_part_pose() const
{
    const c_component_settings& settings = get_settings();
    const float height = (settings.wheel_suspension_height - settings.wheel_radius) *
                         static_cast<float>(definition->get_mirror_signs().y);
    return propulsion::make_frame(propulsion::rotation_z(train_group ? -2 * pi * train_group->wheel_phase : 0),
                                  {0, height, 0});
}
