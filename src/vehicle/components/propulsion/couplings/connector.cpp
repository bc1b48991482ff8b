#include "vehicle/components/propulsion/couplings/connector.h"

#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_list.h"

using namespace propulsion;

bool can_connect(const c_vehicle_component_definition& a, const c_vehicle_component_definition& b)
{
    constexpr auto connector = static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_connector);
    const auto get_type = [](const c_vehicle_component_definition& definition)
    { return static_cast<e_connector_type>(definition.settings->connector_type); };
    return a.type == connector && b.type == connector && get_type(b) == get_partner_type(get_type(a));
}

mm_vec3i get_connecting_side(const c_scene_vehicle_component_base& connector)
{
    const mm_vec3& axis = connector.definition->connector_axis;
    return connector.rotation *
           mm_vec3i{static_cast<int32_t>(axis.x), static_cast<int32_t>(axis.y), static_cast<int32_t>(axis.z)};
}

e_connector_type c_scene_vehicle_component_connector::get_connector_type() const
{
    return static_cast<e_connector_type>(definition->settings->connector_type);
}

bool c_scene_vehicle_component_connector::is_latching() const
{
    return definition->flags & flag_latching;
}

// These are also the types with a fixed joint.
bool c_scene_vehicle_component_connector::passes_torque() const
{
    using enum e_connector_type;
    const e_connector_type type = get_connector_type();
    return type == fixed || type == hardpoint || type == ordinance;
}

bool c_scene_vehicle_component_connector::passes_electricity() const
{
    using enum e_connector_type;
    const e_connector_type type = get_connector_type();
    return type == electric || type == hardpoint || type == ordinance;
}

void c_scene_vehicle_component_connector::bind_definition_nodes()
{
    bind_slot(*this, attract_input, 0);
    bind_slot(*this, second_input, 1);
    bind_slot(*this, connected_output, 0);
    bind_slot(*this, received_bool, 1);
    bind_slot(*this, number_input);
    bind_slot(*this, received_number);
    bind_slot(*this, composite_input);
    bind_slot(*this, composite_output);
    bind_slot(*this, video_input);
    bind_slot(*this, video_output);
    bind_slot(*this, torque_slot);
    bind_slot(*this, fluid_slot);
    bind_slot(*this, electric_slot);
    connected_output.value = received_bool.value = false;
    received_number.value = 0;
    if (get_connector_type() == e_connector_type::ordinance)
    {
        electric_slot.p_charge = 1;
        electric_slot.p_capacity = 300;
    }
}

void c_scene_vehicle_component_connector::register_slots()
{
    clear_slot_lists();
    for (c_vehicle_logic_slot* slot : std::initializer_list<c_vehicle_logic_slot*>{
             &attract_input, &second_input, &connected_output, &received_bool, &number_input, &received_number,
             &composite_input, &composite_output, &video_input, &video_output})
        register_logic_slot(*slot);
    register_torque_slot(torque_slot);
    register_fluid_slot(fluid_slot);
    register_electric_slot(electric_slot, get_connector_type() == e_connector_type::ordinance);
}

void c_scene_vehicle_component_connector::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (context.has_flag(context.running))
    {
        archive.serialize("input_on_off", attract_input);
        archive.serialize("input_bool", second_input);
        archive.serialize("input_float", number_input);
        archive.serialize("output_bool", connected_output);
        archive.serialize("output_bool2", received_bool);
        archive.serialize("output_float", received_number);
        archive.serialize("input_torque", torque_slot);
        archive.serialize("input_electric", electric_slot);
        archive.serialize("is_attracting", is_attracting);
        archive.serialize("slider_target_pos", slider_target_pos);
        archive.serialize("is_launch", is_launch);
    }
    if (context.has_flag(context.design))
        archive.serialize("ordinance_type", ordinance_type);
}

void c_scene_vehicle_component_connector::reset()
{
    is_attracting = is_launch = false;
    release_timer = 0;
}

void c_scene_vehicle_component_connector::bind_sfx_definitions(uint32_t vehicle_id)
{
    bind_sound(*this, sound, vehicle_id, "connector");
}

void c_scene_vehicle_component_connector::release_sfx_definitions()
{
    sound.clear();
}

void c_scene_vehicle_component_connector::register_update_lists(c_component_update_lists& lists)
{
    lists.update.push_back(this);
    lists.post_update.push_back(this);
}

// ---- The tick ----

void c_scene_vehicle_component_connector::update(const c_component_tick& context)
{
    const bool is_ordinance = get_connector_type() == e_connector_type::ordinance;
    update_attracting();
    connected_output.value = is_ordinance ? is_launch : partner != nullptr;
    if (!partner)
        return;
    if (joint && get_connector_type() == e_connector_type::gripper)
        update_gripper(context.physics);

    partner->received_bool.value = second_input.value;
    partner->received_number.value = is_ordinance ? static_cast<float>(ordinance_type) : number_input.value;
    partner->composite_output.value = composite_input.value;
    partner->video_output.value = video_input.value;
    if (is_initiator && fluid_slot.network)
        pass_fluid(fluid_slot, partner->fluid_slot, get_world_position(), 0.5f);
}

void c_scene_vehicle_component_connector::update_attracting()
{
    constexpr uint32_t release_ticks = 120;
    bool is_commanded = attract_input.value;
    if (get_connector_type() == e_connector_type::hardpoint && second_input.value)
    {
        is_commanded = true;
        if (partner)
            partner->is_launch = true;
    }
    if (is_latching() && is_commanded && damage == 0)
        release_timer = release_ticks;
    is_attracting =
        (is_latching() || (is_commanded && electric_slot.get_power_factor() != 0)) && damage == 0 && release_timer == 0;
    if (release_timer != 0)
        --release_timer;
}

// A gripper lets go at the ends of its rail, and its second input locks it in place.
void c_scene_vehicle_component_connector::update_gripper(mm_physics_scene& physics)
{
    float position = joint->get_value();
    if (mirror_signs(*partner).z < 0)
        position += partner->slide_min + partner->slide_max;
    if (position < partner->slide_min || position > partner->slide_max)
    {
        is_attracting = false;
        return;
    }
    const bool was_locked = std::exchange(is_locked, second_input.value);
    if (is_locked && !was_locked)
        slider_target_pos = position;
    if (is_locked != was_locked)
        physics.set_activate(body->physics_object);
    physics.set_constraint_slider_power(joint, is_locked, is_locked ? slider_target_pos - position : 0,
                                        is_locked ? 10000 : 0);
}

void c_scene_vehicle_component_connector::post_update(const c_component_tick& context)
{
    if (is_attracting && !is_latching() && !partner)
    {
        static constexpr mm_vec3 corners[] = {{0, 0, 1}, {0, 0, -1}, {1, 0, 0}, {-1, 0, 0}};
        const e_connector_type type = get_connector_type();
        const size_t corner_count = type == e_connector_type::fixed ? 4 : type == e_connector_type::hinge ? 2 : 0;
        pull.apply(context.physics, *this, definition->settings->magnet_force * ticks_per_second,
                   {corners, corner_count});
        electric_slot.draw_power(0.09999999f * static_cast<float>(pull.center_targets.size()));
    }
    pull.clear();
}

// ---- Coupling ----

void c_scene_vehicle_component_connector::join_partner(mm_physics_scene& physics,
                                                       c_scene_vehicle_component_dynamic_base& other)
{
    if (c_scene_vehicle_component_connector* const connector = other.as_connector())
        connect(physics, *connector);
}

void c_scene_vehicle_component_connector::part_from_partner(mm_physics_scene& physics)
{
    disconnect(physics);
}

void c_scene_vehicle_component_connector::connect(mm_physics_scene& physics, c_scene_vehicle_component_connector& other)
{
    const bool is_gripper = get_connector_type() == e_connector_type::gripper;
    // A rail only takes part through its root, and only with grippers. A client gets the pair from the network.
    const bool fits = is_gripper
                          ? other.rail_root != nullptr
                          : !rail_root && !other.rail_root && other.get_connector_type() != e_connector_type::gripper;
    if (partner || other.partner || other.body == body || !fits)
        return;
    partner = is_gripper ? other.rail_root : &other;
    is_initiator = true;
    partner->is_initiator = false;
    sound.play(1, 1, get_world_position(), false);
    if (is_gripper)
        partner->grippers.push_back(this);
    else
        partner->partner = this;

    if (g_is_server)
        create_joint(physics);
    if (passes_torque())
        link_torque_slots(torque_slot, partner->torque_slot);
    if (passes_electricity())
    {
        electric_slot.linked_slot = &partner->electric_slot;
        partner->electric_slot.linked_slot = &electric_slot;
    }
}

void c_scene_vehicle_component_connector::create_joint(mm_physics_scene& physics)
{
    mm_physics_scene_object* const object = body->physics_object;
    mm_physics_scene_object* const other_object = partner->body->physics_object;
    const c_vehicle_component_definition& other_definition = *partner->definition;
    const c_coupling_axes own_axes = {definition->connector_axis, definition->connector_up};
    const c_coupling_axes facing_axes = {-other_definition.connector_axis, other_definition.connector_up};
    const mm_mat4d frame = make_frame(rigid_rotation(*this), get_magnet_body_point(*this));
    switch (get_connector_type())
    {
    case e_connector_type::fixed:
    case e_connector_type::hardpoint:
    case e_connector_type::ordinance:
        joint = partner->joint = physics.create_constraint_fixed(
            object, other_object, frame, get_snapped_frame(*this, own_axes, *partner, facing_axes), true);
        break;
    case e_connector_type::ball:
    case e_connector_type::hose:
    case e_connector_type::electric:
        ball_joint = partner->ball_joint = physics.create_constraint_ball_socket(
            object, other_object, to_f64(get_magnet_body_point(*this)), to_f64(get_magnet_body_point(*partner)), false);
        break;
    case e_connector_type::hinge:
    {
        // The two z axes line up in either sense, and the hinge must not turn the partner over.
        const bool is_reversed = vec3_dot(get_world_direction({0, 0, 1}), partner->get_world_direction({0, 0, 1})) < 0;
        const mm_mat3 other_rotation = rigid_rotation(*partner) * rotation_x(is_reversed ? pi : 0);
        joint = partner->joint = physics.create_constraint_hinge(
            object, other_object, frame, make_frame(other_rotation, get_magnet_body_point(*partner)), false);
        break;
    }
    case e_connector_type::gripper:
    {
        // The slider runs along the rail's -z axis.
        const mm_mat4d x_to_rail = make_frame(rotation_y(quarter_turn));
        const mm_mat4d rail_frame = make_frame(rigid_rotation(*partner), partner->get_body_position());
        joint = physics.create_constraint_slider(other_object, object, rail_frame * x_to_rail,
                                                 get_snapped_frame(*partner, facing_axes, *this, own_axes) * x_to_rail,
                                                 false);
        break;
    }
    default:
        break;
    }
}

void c_scene_vehicle_component_connector::destroy_joint(mm_physics_scene& physics)
{
    if (ball_joint)
        physics.destroy_constraint_ball_socket(ball_joint);
    else if (joint && get_connector_type() == e_connector_type::gripper)
        physics.destroy_constraint_slider(joint);
    else if (joint && get_connector_type() == e_connector_type::hinge)
        physics.destroy_constraint_hinge(joint);
    else if (joint)
        physics.destroy_constraint_fixed(joint);
}

void c_scene_vehicle_component_connector::clear_link()
{
    partner = nullptr;
    joint = nullptr;
    ball_joint = nullptr;
    is_initiator = is_locked = false;
    received_bool.reset_value();
    received_number.reset_value();
    composite_output.reset_value();
    video_output.reset_value();
    torque_slot.link = nullptr;
    electric_slot.linked_slot = nullptr;
}

void c_scene_vehicle_component_connector::disconnect(mm_physics_scene& physics)
{
    for (c_scene_vehicle_component_connector* gripper : std::exchange(grippers, {}))
    {
        physics.set_activate(gripper->body->physics_object);
        gripper->disconnect(physics);
    }
    if (!partner)
        return;
    destroy_joint(physics);
    std::erase(partner->grippers, this);
    partner->clear_link();
    clear_link();
    sound.play(1, 1, get_world_position(), false);
}

// ---- Presentation ----

void c_scene_vehicle_component_connector::build_property_panel(c_property_rows& rows)
{
    c_scene_vehicle_component_extended_base::build_property_panel(rows);
    if (get_connector_type() == e_connector_type::ordinance)
        rows.add_dropdown("Ordnance", &ordinance_type,
                          {{1, "Utility"},
                           {2, "Fuel"},
                           {3, "Unguided bomb"},
                           {4, "Laser Guided Bomb"},
                           {5, "GPS Guided Bomb"},
                           {6, "Rocket"},
                           {7, "Rocket Pod"},
                           {8, "Laser Guided Missile"},
                           {9, "GPS Guided Missile"},
                           {10, "Radar Guided Missile"},
                           {11, "Torpedo"},
                           {12, "Cannon"}});
}

auto c_scene_vehicle_component_connector::list_required_links() const -> std::vector<required_link>
{
    // A hardpoint releases its ordnance by either input, and ordnance doesn't have to release itself.
    const e_connector_type type = get_connector_type();
    if (type == e_connector_type::ordinance || (type == e_connector_type::hardpoint && second_input.editor_connected))
        return {{&electric_slot, electric_not_connected}};
    return {{&electric_slot, electric_not_connected}, {&attract_input, "Missing On/Off"}};
}

void c_scene_vehicle_component_connector::render(c_mesh_render_list& list, const mm_mat4d& world_transform,
                                                 const mm_mat4d& previous_transform,
                                                 const c_component_render_options& options)
{
    if (!is_latching() && is_glow_pass(options))
        render_magnet_glow(*this, 0, make_drawing(*this, list, world_transform, previous_transform),
                           is_attracting && !partner, electric_slot.get_power_factor());
}

void c_scene_vehicle_component_connector::draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                                             const mm_mat4d& world_transform) const
{
    const mm_vec3d point = world_transform * to_f64(definition->magnet_offset * voxel_size);
    const auto draw_axis = [&](const mm_vec3& axis, uint32_t color)
    {
        drawing.draw_line(camera, point, point + mat4d_transform_vector(world_transform, to_f64(axis * 0.5f)),
                          packed_color(color));
    };
    draw_marker(drawing, camera, point, 0.05, packed_color(0xFFFF7F00));
    draw_axis(definition->connector_axis, 0xFFFF7F00);
    draw_axis(definition->connector_up, 0xFF007FFF);
    if (get_connector_type() == e_connector_type::hinge)
    {
        draw_axis({0, 0, 1}, 0xFF0000FF);
        draw_axis({0, 0, -1}, 0xFF00FF00);
    }
    if (rail_root != this || !body->physics_object)
        return;
    const mm_mat4d& transform = body->physics_object->transform;
    drawing.draw_line_transformed(camera, transform, to_f64(rail_start), to_f64(rail_end), packed_color(0xFF00FF00));
    for (const mm_vec3& end : {rail_start, rail_end})
        draw_marker(drawing, camera, transform * to_f64(end), 0.05, packed_color(0xFFFF00FF));
}
