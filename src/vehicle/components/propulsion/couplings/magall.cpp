#include "vehicle/components/propulsion/couplings/magall.h"

#include "network/events/component_events.h"
#include "network/network_api.h"
#include "physics/physics_ghost_object.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/components/propulsion/couplings/magnetic_pull.h"
#include "world_objects/movables/scene_object_movable.h"

using namespace propulsion;

c_scene_vehicle_component_magall::~c_scene_vehicle_component_magall()
{
    if (held_object)
        held_object->remove_removal_callback(on_attached_object_removed, this);
}

void c_scene_vehicle_component_magall::bind_definition_nodes()
{
    bind_slot(*this, on_off_input);
    bind_slot(*this, attached_output);
    bind_slot(*this, force_output);
    bind_slot(*this, electric_slot);
    attached_output.value = false;
}

void c_scene_vehicle_component_magall::register_slots()
{
    clear_slot_lists();
    register_logic_slot(on_off_input);
    register_logic_slot(attached_output);
    register_logic_slot(force_output);
    register_electric_slot(electric_slot, false);
}

void c_scene_vehicle_component_magall::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("input_on_off", on_off_input);
    archive.serialize("output_bool", attached_output);
    archive.serialize("output_float", force_output);
    archive.serialize("input_electric", electric_slot);
    archive.serialize("is_attracting", is_attracting);
}

void c_scene_vehicle_component_magall::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, sound, vehicle_id, "magall");
}

void c_scene_vehicle_component_magall::release_sfx_definitions()
{
    sound.clear();
}

void c_scene_vehicle_component_magall::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
}

void c_scene_vehicle_component_magall::create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                                      const mm_vec3&)
{
    sensor = create_sphere_ghost(physics, body_object.transform * to_f64(get_magnet_body_point(*this)), 0.125f);
    sensor->owner = body_object.owner;
    physics.set_object_ghost_ignore_collisions(sensor, &body_object, true);
}

void c_scene_vehicle_component_magall::destroy_physics(mm_physics_scene& physics)
{
    if (joint)
        release(physics);
    if (sensor)
        physics.destroy_ghost(std::exchange(sensor, nullptr));
}

void c_scene_vehicle_component_magall::place_sensor(mm_physics_scene& physics) const
{
    physics.set_transform_ghost(sensor, body->physics_object->transform * make_frame({}, get_magnet_body_point(*this)));
}

// Clients simulate loose objects themselves, and don't have the magnet's joint. This also lets them see the object
// fall.
static void send_motion_of(const mm_physics_scene_object& object)
{
    constexpr uint32_t ticks_after_release = 120;
    if (object.owner && object.owner->kind == e_physics_user::movable)
        static_cast<c_scene_object_movable*>(object.owner->owner)->snapshot_ticks = ticks_after_release;
}

void c_scene_vehicle_component_magall::update(const c_component_tick& context)
{
    constexpr float max_load = 200;
    constexpr uint32_t overload_ticks = 30;
    is_attracting = on_off_input.value && damage == 0;
    if (!sensor)
        return;
    place_sensor(context.physics);
    if (g_is_server && is_attached != (joint != nullptr))
        send_state(context);

    if (joint && (!is_attracting || !joint->object_a)) // the load may have been torn off
        release(context.physics);
    else if (!is_attached)
    {
        constexpr uint32_t ticks_after_loading = 30;
        // The grip isn't saved, but the output is.
        if (std::exchange(attached_output.value, false) && g_is_server)
            recovery_ticks = ticks_after_loading;
        if (is_attracting && cooldown == 0)
            seek_grip(context);
    }

    if (g_is_server && held_object)
        send_motion_of(*held_object);
    if (g_is_server || !is_attached) // a client gets the load from the server, since it has no joint
        force_output.value = joint ? std::abs(joint->applied_impulse) : 0;
    if (joint && force_output.value > max_load * electric_slot.get_power_factor())
    {
        release(context.physics);
        cooldown = overload_ticks;
    }
    if (cooldown != 0)
        --cooldown;
    if (recovery_ticks != 0)
        --recovery_ticks;
}

void c_scene_vehicle_component_magall::send_state(const c_component_tick& context)
{
    is_attached = joint != nullptr;
    context.network.send_to_remote_peers<c_server_to_client_event_update_magall_state>(
        voxel_position, context.vehicle_id, context.body_id, is_attached, truncate_to_u32(force_output.value));
}

void c_scene_vehicle_component_magall::apply_server_state(bool attached, uint32_t force)
{
    is_attached = attached_output.value = attached;
    force_output.value = static_cast<float>(force);
    if (body->physics_object)
        sound.play(1, 1, position_of(*body->physics_object), false);
}

static bool is_magnetic(const mm_physics_scene_object& object)
{
    constexpr e_physics_user other_magnetic_kind{6};
    const e_physics_user kind = object.owner ? object.owner->kind : e_physics_user::none;
    return object.mass == 0 || kind == e_physics_user::vehicle_body || kind == e_physics_user::movable ||
           kind == other_magnetic_kind;
}

mm_physics_scene_object* c_scene_vehicle_component_magall::find_load(const c_component_tick& context,
                                                                     mm_vec3d& point) const
{
    point = position_of(*sensor);
    const auto found = std::find_if(sensor->contacts.begin(), sensor->contacts.end(),
                                    [](const mm_physics_ghost_contact& contact)
                                    { return contact.other && contact.other->body && is_magnetic(*contact.other); });
    if (found != sensor->contacts.end())
        return (*found).other;
    // A stretched cable pulls the magnet off its load before the sensor reports the first contacts.
    constexpr float reach = 1;
    mm_raycast_hit hit;
    const auto is_skipped = [&](const mm_physics_scene_object& object)
    { return &object == &context.body_object || !is_magnetic(object); };
    if (recovery_ticks == 0 ||
        !cast_ground_ray(context.physics, get_world_position(),
                         get_world_direction({0, reach * mirror_signs(*this).y, 0}), is_skipped, hit))
        return nullptr;
    point = hit.point;
    return hit.object;
}

void c_scene_vehicle_component_magall::seek_grip(const c_component_tick& context)
{
    electric_slot.draw_power(0.0001f);
    if (!(electric_slot.get_power_factor() > 0))
        return;
    mm_vec3d point;
    mm_physics_scene_object* const load = find_load(context, point);
    if (!load || (g_is_server && !context.vehicles.part_events.take(context.vehicle_id)))
        return;
    attached_output.value = true;
    if (!g_is_server)
        return;

    held_object = load;
    held_object->add_removal_callback(on_attached_object_removed, this);
    joint = context.physics.create_constraint_ball_socket(&context.body_object, held_object,
                                                          to_f64(get_magnet_body_point(*this)),
                                                          to_object_space(*held_object, point), false);
    context.physics.set_constraint_ball_socket_feedback(joint, true);
    sound.play(1, 1, point, false);
    context.emitters.add_audible_emitter(sound);
}

void c_scene_vehicle_component_magall::release(mm_physics_scene& physics)
{
    if (mm_physics_scene_object* const object = std::exchange(held_object, nullptr))
    {
        object->remove_removal_callback(on_attached_object_removed, this);
        physics.set_activate(object);
    }
    if (joint)
    {
        physics.set_activate(body->physics_object);
        physics.set_constraint_ball_socket_feedback(joint, false);
        physics.destroy_constraint_ball_socket(std::exchange(joint, nullptr));
        sound.play(1, 1, position_of(*sensor), false);
    }
    attached_output.value = false;
}

void c_scene_vehicle_component_magall::on_attached_object_removed(void* magnet, mm_physics_scene& physics,
                                                                  mm_physics_scene_object*)
{
    auto& self = *static_cast<c_scene_vehicle_component_magall*>(magnet);
    self.held_object = nullptr;
    self.release(physics);
    self.cooldown = std::max(self.cooldown, 5u); // until the sensor no longer reports the object
}

auto c_scene_vehicle_component_magall::list_required_links() const -> std::vector<required_link>
{
    return {{&electric_slot, electric_not_connected}, {&on_off_input, "Missing Input"}};
}

void c_scene_vehicle_component_magall::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                              const mm_mat4d& previous_transform,
                                              const c_component_render_options& options)
{
    if (is_glow_pass(options))
        render_magnet_glow(*this, 0, make_drawing(*this, list, world_transform, previous_transform),
                           is_attracting && !is_attached, electric_slot.get_power_factor());
}
