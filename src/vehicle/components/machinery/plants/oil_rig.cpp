#include "vehicle/components/machinery/plants/oil_rig.h"

#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "network/events/component_events.h"
#include "network/events/object_events.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "network/requests/world_requests.h"
#include "physics/physics_scene.h"
#include "platform/role.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/joints/multibody.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"
#include "world_objects/pseudo_objects/pseudo_object_table.h"

e_oil_rig_kind c_scene_vehicle_component_oil_rig::get_kind() const
{
    return static_cast<e_oil_rig_kind>(get_settings().oil_component_type);
}

uint32_t c_scene_vehicle_component_oil_rig::get_rod_rank() const
{
    constexpr uint32_t ranks[] = {3, 3, 1, 2, 4};
    const uint32_t kind = get_settings().oil_component_type;
    return kind < std::size(ranks) ? ranks[kind] : 0;
}

float c_scene_vehicle_component_oil_rig::get_drill_position() const
{
    if (!drill_data || drill_data->p1 == drill_data->p2)
        return 0;
    const mm_vec3d axis = drill_data->p2 - drill_data->p1;
    const mm_vec3d center = drill_data->p1 + axis * 0.5;
    return static_cast<float>(vec3d_dot(get_world_position(definition->magnet_offset * voxel_size) - center, axis) /
                              vec3d_distance(drill_data->p1, drill_data->p2));
}

mm_vec3 c_scene_vehicle_component_oil_rig::get_drill_axis() const
{
    return get_world_direction(get_kind() == e_oil_rig_kind::storage ? mm_vec3{0, 0, 1} : mm_vec3{0, 1, 0});
}

void c_scene_vehicle_component_oil_rig::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.design))
        archive.serialize("has_spawn_rod", has_spawn_rod);
    if (context.has_flag(context.running))
        archive.serialize("contents", contents, context);
}

void c_scene_vehicle_component_oil_rig::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    if (get_kind() == e_oil_rig_kind::storage)
        rows.add_checkbox("Spawn With Rod", &has_spawn_rod);
}

static bool is_link_of(const c_env_vehicle_constraint& link, const c_scene_vehicle_component_base& rig)
{
    return link.vehicle_id == rig.body->vehicle->vehicle_id && link.body_id == rig.body->unique_id &&
           link.voxel_position == rig.voxel_position;
}

void c_scene_vehicle_component_oil_rig::on_vehicle_built(const c_vehicle_build_services& services, bool is_reset)
{
    attach_drill_rope(services.emitters);
    if (g_is_server && is_reset && has_spawn_rod && get_kind() == e_oil_rig_kind::storage)
        send_record<c_client_to_server_request_spawn_drill_rod_storage>(
            services.network.requests, body->vehicle->vehicle_id, body->unique_id, voxel_position);
}

// Resumes the hold on a rod whose data lists this rig. The next update creates the constraint.
void c_scene_vehicle_component_oil_rig::attach_drill_rope(const c_scene_emitter_registry& emitters)
{
    for (const mm_shared_ptr<c_env_drill_rod>& rod : emitters.drill_rods)
    {
        if (!rod || rod->removed)
            continue;
        for (c_env_vehicle_constraint& link : rod->vehicle_constraints)
        {
            if (drill_data || !is_link_of(link, *this))
                continue;
            link.component = this;
            drill_data = rod;
            is_rod_inverted = link.invert_alignment;
        }
    }
}

// The link stays in the rod's data, so the rig takes hold again when its vehicle is loaded.
void c_scene_vehicle_component_oil_rig::on_vehicle_released(const c_vehicle_build_services& services)
{
    destroy_rod_constraint(services.physics);
    if (!drill_data)
        return;
    for (c_env_vehicle_constraint& link : drill_data->vehicle_constraints)
    {
        if (link.component == this)
            link.component = nullptr;
    }
    drill_data = nullptr;
}

// Returns whether this is the first of its vehicle's rigs that hold the rod.
static bool is_first_holder(const c_env_drill_rod& rod, const c_scene_vehicle_component_base& rig)
{
    for (const c_env_vehicle_constraint& link : rod.vehicle_constraints)
    {
        if (link.component && link.vehicle_id == rig.body->vehicle->vehicle_id)
            return link.component == &rig;
    }
    return false;
}

// Puts the rod back into the grip of the moved rig: it has been falling since the vehicle was unloaded. A dormant rod
// only has its record moved.
void c_scene_vehicle_component_oil_rig::move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta)
{
    constexpr double least_move = 0.01; // meters; any vehicle that is loaded moves by a rounding error
    const mm_vec3d grip = get_world_position(definition->magnet_offset * voxel_size);
    if (!drill_data || !(vec3d_distance(delta * grip, grip) > least_move) || !is_first_holder(*drill_data, *this))
        return;

    // Turns the rod's z axis to that of a storage, or to the y axis of the other kinds.
    const mm_mat3 turn = get_kind() == e_oil_rig_kind::storage
                             ? propulsion::rotation_y(is_rod_inverted ? pi : 0)
                             : propulsion::rotation_x(is_rod_inverted ? pi / 2 : -pi / 2);
    mm_mat4d transform =
        body->physics_object->transform * propulsion::make_frame(propulsion::rigid_rotation(*this) * turn);
    const mm_vec3d axis = transform.columns[2].xyz;
    const double half_length = vec3d_distance(drill_data->p1, drill_data->p2) / 2;
    const mm_vec3d moved_center = delta * ((drill_data->p1 + drill_data->p2) * 0.5);
    const mm_vec3d center = grip - axis * clamped(vec3d_dot(grip - moved_center, axis), -half_length, half_length);
    mat4d_get_translation(transform) = center;
    drill_data->p1 = center - axis * half_length;
    drill_data->p2 = center + axis * half_length;

    c_pseudo_object_table& objects = body->vehicle->services->objects;
    if (c_pseudo_object* const record = objects.find_object(drill_data->pseudo_id))
    {
        record->transform = transform;
        objects.move_object(*record, center);
    }
    if (mm_physics_scene_object* const rod = drill_data->body)
    {
        physics.set_transform(rod, transform);
        physics.set_linear_velocity(rod, propulsion::velocity_at(*body->physics_object, center));
        physics.set_angular_velocity(rod, body->physics_object->angular_velocity);
    }
}

void c_scene_vehicle_component_oil_rig::weld_rod(mm_physics_scene& physics, const mm_shared_ptr<c_env_drill_rod>& rod,
                                                 bool invert_alignment)
{
    if (drill_data.get() == rod.get() && is_rod_inverted == invert_alignment)
        return;
    unweld_rod(physics);
    drill_data = rod;
    is_rod_inverted = invert_alignment;
    remove_rod_link(*rod, body->vehicle->vehicle_id, body->unique_id, voxel_position);
    rod->vehicle_constraints.push_back({voxel_position, body->vehicle->vehicle_id, body->unique_id, invert_alignment,
                                        get_kind() == e_oil_rig_kind::storage, this});
    rebuild_rod_constraint(physics);
}

void c_scene_vehicle_component_oil_rig::unweld_rod(mm_physics_scene& physics)
{
    if (!drill_data)
        return;
    destroy_rod_constraint(physics);
    if (drill_data->body)
        physics.set_activate(drill_data->body);
    remove_rod_link(*drill_data, body->vehicle->vehicle_id, body->unique_id, voxel_position);
    drill_data = nullptr;
}

void c_scene_vehicle_component_oil_rig::destroy_rod_constraint(mm_physics_scene& physics)
{
    constrained_rod = nullptr;
    if (!rod_constraint)
        return;
    if (get_kind() == e_oil_rig_kind::storage)
        physics.destroy_constraint_fixed(std::exchange(rod_constraint, nullptr));
    else
        physics.destroy_constraint_slider(std::exchange(rod_constraint, nullptr));
}

void c_scene_vehicle_component_oil_rig::rebuild_rod_constraint(mm_physics_scene& physics)
{
    destroy_rod_constraint(physics);
    mm_physics_scene_object* const rod = drill_data ? drill_data->body : nullptr;
    if (!g_is_server || !rod)
        return;
    constrained_rod = rod;
    physics.set_activate(rod);
    const mm_vec3 origin = get_body_position(definition->magnet_offset * voxel_size);
    const mm_mat3 axes = propulsion::rigid_rotation(*this);
    if (get_kind() == e_oil_rig_kind::storage)
    {
        const mm_mat3 turn = is_rod_inverted ? propulsion::rotation_y(pi) : mm_mat3();
        rod_constraint =
            physics.create_constraint_fixed(body->physics_object, rod, propulsion::make_frame(axes * turn, origin),
                                            propulsion::make_frame({}, {0, 0, get_drill_position()}), true);
        return;
    }
    // A slider moves along its frames' x axes: the rig's +y and the rod's z.
    const mm_mat3 rig_frame = axes * propulsion::rotation_z(pi / 2);
    const mm_mat3 rod_frame = propulsion::rotation_y(is_rod_inverted ? pi / 2 : -pi / 2);
    rod_constraint = physics.create_constraint_slider(
        body->physics_object, rod, propulsion::make_frame(rig_frame, origin), propulsion::make_frame(rod_frame), true);
    const auto half_length = static_cast<float>(vec3d_distance(drill_data->p1, drill_data->p2) / 2);
    physics.set_constraint_slider_linear_limits(-half_length, half_length, rod_constraint);
    physics.set_constraint_slider_angular_limits(1, -1, rod_constraint); // reversed limits let it turn freely
}

void c_scene_vehicle_component_oil_rig::update(const c_component_tick& context)
{
    if (drill_data && drill_data->removed)
        unweld_rod(context.physics);
    if (g_is_server)
    {
        update_grip(context);
        if (drill_data && drill_data->body != constrained_rod)
            rebuild_rod_constraint(context.physics);
        if (rod_constraint && get_kind() != e_oil_rig_kind::storage)
            drive_rod(context);
    }
    feed_pumpjack(context);
    write_bool(0, static_cast<bool>(drill_data));
    // Along the rig's own axis, whichever way round the rod went in.
    write_number(0, is_rod_inverted ? -get_drill_position() : get_drill_position());
}

void c_scene_vehicle_component_oil_rig::update_grip(const c_component_tick& context)
{
    constexpr double reach = 0.5;      // meters from the rod's axis
    constexpr double alignment = 0.95; // cosine
    const bool is_storage = get_kind() == e_oil_rig_kind::storage;
    const bool wants_rod = read_bool(0) != is_storage && get_condition() > 0;
    const auto announce = [&](e_rod_link_action action)
    {
        context.network.send_to_remote_peers<c_server_to_client_event_component_drill_rod_constraint>(
            action, drill_data->pseudo_id, context.vehicle_id, context.body_id, voxel_position, is_rod_inverted);
    };
    if (drill_data && !wants_rod)
    {
        announce(rod_link_remove);
        unweld_rod(context.physics);
    }
    if (drill_data || !wants_rod)
        return;
    const mm_vec3d point = get_world_position(definition->magnet_offset * voxel_size);
    for (const mm_shared_ptr<c_env_drill_rod>& rod : context.emitters.drill_rods)
    {
        if (!rod || !rod->body || rod->removed || (is_storage && !rod->vehicle_constraints.empty()))
            continue;
        const double length = vec3d_distance(rod->p1, rod->p2);
        const mm_vec3d axis = (rod->p2 - rod->p1) / length;
        const double along = clamped(vec3d_dot(point - rod->p1, axis), 0.0, length);
        const double facing = vec3d_dot(axis, vec3d_init_from_vec3(get_drill_axis()));
        if (vec3d_distance(rod->p1 + axis * along, point) < reach && std::abs(facing) > alignment &&
            context.vehicles.part_events.take(context.vehicle_id))
        {
            weld_rod(context.physics, rod, facing < 0);
            return announce(rod_link_add);
        }
    }
}

void c_scene_vehicle_component_oil_rig::drive_rod(const c_component_tick& context)
{
    constexpr float power_draw = 0.0005f, noise_radius = 100;
    const c_component_settings& settings = get_settings();
    const float input = read_bool(1) ? clamped(read_number(0), -1.0f, 1.0f) : 0;
    const float speed =
        input == 0 ? 0 : input * settings.max_motor_speed * draw_working_power(power_draw * std::abs(input));
    if (get_kind() == e_oil_rig_kind::rotary_table)
        context.physics.set_constraint_slider_power_angular(rod_constraint, true, speed, settings.max_motor_force);
    else
        context.physics.set_constraint_slider_power(rod_constraint, settings.max_motor_force > 0, speed,
                                                    settings.max_motor_force);
    if (speed == 0)
        return;
    context.physics.set_activate(drill_data->body);
    context.emitters.add_influence_sphere(noise_radius, get_world_position());
}

static bool is_on_ground(const mm_vec3d& point, mm_physics_scene& physics)
{
    constexpr double reach = 1; // meters above and below the point
    mm_ring_queue<mm_raycast_hit> hits;
    physics.raycast_all_solid({point + mm_vec3d{0, reach, 0}, point - mm_vec3d{0, reach, 0}}, hits);
    return std::any_of(hits.begin(), hits.end(),
                       [](const mm_raycast_hit& hit)
                       { return !hit.object || (hit.object->mass == 0 && !hit.object->owner); });
}

// The well reaches as deep as the rod in it, and a rod that stands on the ground reaches the deposit below.
c_scene_oil_deposit*
c_scene_vehicle_component_oil_rig::find_tapped_deposit(const c_vehicle_build_services& services) const
{
    c_scene_oil_deposit* const deposit = find_oil_deposit(get_world_position(), services.emitters);
    if (deposit || !drill_data)
        return deposit;
    const mm_vec3d& end = drill_data->p1.y < drill_data->p2.y ? drill_data->p1 : drill_data->p2;
    if (c_scene_oil_deposit* const reached = find_oil_deposit(end, services.emitters))
        return reached;
    return is_on_ground(end, services.physics) ? find_oil_below(end, services.emitters) : nullptr;
}

mm_string c_scene_vehicle_component_oil_rig::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    const std::optional<c_vehicle_build_services>& services = body->vehicle->services;
    if (get_kind() == e_oil_rig_kind::drill && services && !find_tapped_deposit(*services))
        propulsion::append_fault(text, drill_data     ? "Rod doesn't reach oil"
                                       : read_bool(0) ? "No drill rod"
                                                      : "Grip is off");
    return text;
}

void c_scene_vehicle_component_oil_rig::feed_pumpjack(const c_component_tick& context)
{
    constexpr float reservoir_capacity = 10, yield_per_meter = 8, max_stroke = 0.1f;
    for (const c_vehicle_coupling_slot& slot : couplings)
    {
        c_scene_vehicle_component_multibody* const pumpjack = slot.partner ? slot.partner->as_multibody() : nullptr;
        const float stroke = pumpjack ? pumpjack->previous_stroke_position - pumpjack->stroke_position : 0;
        if (!(stroke > 0 && stroke < max_stroke)) // a vehicle that was just loaded seems to jump
            continue;
        c_scene_oil_deposit* const deposit = find_tapped_deposit(context);
        if (!deposit)
            continue;
        c_vehicle_fluid_contents& reservoir = pumpjack->reservoir;
        const float yield = deposit->oil / deposit->oil_max * yield_per_meter * stroke * drill_speed * get_condition();
        const float pumped =
            clamped(yield, 0.0f, min(max(reservoir_capacity - reservoir.vol_total, 0.0f), deposit->oil));
        deposit->oil -= pumped;
        reservoir.vol[fluid_oil] += pumped;
        reservoir.update_total();
    }
}

void remove_rod_link(c_env_drill_rod& rod, uint32_t vehicle_id, uint32_t body_id, const mm_vec3i& voxel)
{
    for (uint32_t i = 0; i < rod.vehicle_constraints.size(); ++i)
    {
        const c_env_vehicle_constraint& link = rod.vehicle_constraints[i];
        if (link.vehicle_id == vehicle_id && link.body_id == body_id && link.voxel_position == voxel)
            return rod.vehicle_constraints.remove_at(i);
    }
}
