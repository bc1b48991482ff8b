#include "vehicle/assembly/scene_vehicle.h"

#include "environment/weather/scene_weather.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "logic/lua/script_account.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "serialisation/game_settings.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

// ---- Its parts ----

template <class function> void c_scene_vehicle::for_each_dynamic_component(function visit) const
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            visit(*component);
}

c_scene_vehicle_body& c_scene_vehicle::add_body(uint32_t body_id)
{
    return *bodies.push_back(std::make_unique<c_scene_vehicle_body>(body_id));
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
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        if (body->find_component_at_voxel(voxel))
            return body.get();
    return nullptr;
}

c_scene_vehicle_component_base* c_scene_vehicle::find_component_at_voxel(const mm_vec3i& voxel) const
{
    const c_scene_vehicle_body* body = find_body_at_voxel(voxel);
    return body ? body->find_component_at_voxel(voxel) : nullptr;
}

bool c_scene_vehicle::get_bounds(mm_aabb& bounds) const
{
    for (uint32_t i = 0; i < bodies.size(); ++i)
    {
        const mm_aabb box = aabb_transform(mat4d_init_from_mat4(bodies[i]->local_transform), bodies[i]->local_bounds);
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            bounds.min[axis] = i ? min(bounds.min[axis], box.min[axis]) : box.min[axis];
            bounds.max[axis] = i ? max(bounds.max[axis], box.max[axis]) : box.max[axis];
        }
    }
    return !bodies.empty();
}

// ---- After loading ----

bool c_scene_vehicle::load(const c_vehicle_serialize_context& context, const mm_buffer& source, e_archive_format format)
{
    if (!read(context, source, format))
        return false;
    is_static |= force_static;

    validate_after_load();
    for (uint32_t i = 0; i < bodies.size();)
    {
        if (bodies[i]->components.empty())
            bodies.remove_at(i);
        else
            ++i;
    }
    has_no_sleep_component = false;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
            has_no_sleep_component |= component->as_no_sleep() != nullptr;

    bool has_bounds = false;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        body->build_after_load(vehicle_id);
        mm_vec3i low, high;
        body->voxel_map.get_bounds(low, high);
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            voxel_min[axis] = has_bounds ? min(voxel_min[axis], low[axis]) : low[axis];
            voxel_max[axis] = has_bounds ? max(voxel_max[axis], high[axis]) : high[axis];
        }
        has_bounds = true;
    }
    body_group_index = find_joined_bodies(true);
    balance_body_masses();
    rebuild_link_islands();
    return true;
}

void c_scene_vehicle::validate_after_load()
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        mm_mat4d place = make_rigid_transform(mat4d_init_from_mat4(body->initial_local_transform));
        mat4d_get_translation(place) = limit_position(mat4d_get_translation(place));
        body->local_transform = body->initial_local_transform = mat4_init_from_mat4d(place);
    }
    for (uint32_t i = 0; i < bodies.size(); ++i)
        remove_overlapping_components(i);
    for (c_vehicle_logic_node_link& link : mm_ring_queue<c_vehicle_logic_node_link>(std::move(logic_node_links)))
        if (repair_link(link))
            logic_node_links.push_back(link);
}

/// Drops the components that reach into another body. Those of a single voxel stay.
void c_scene_vehicle::remove_overlapping_components(uint32_t body_index)
{
    c_scene_vehicle_body& body = *bodies[body_index];
    const auto overlaps = [&](const c_scene_vehicle_component_base& component)
    {
        std::span<const c_vehicle_component_voxel> voxels = component.get_voxels();
        if (voxels.size() < 2)
            return false;
        const mm_mat4d to_vehicle = mat4d_init_from_mat4(body.local_transform);
        const mm_vec3d place = to_vehicle * vec3d_init_from_vec3(voxel_to_position(component.voxel_position));
        for (uint32_t i = 0; i < bodies.size(); ++i)
        {
            if (i == body_index)
                continue;
            const mm_vec3i corner =
                position_to_voxel(place - vec3d_init_from_vec3(bodies[i]->local_transform.columns[3].xyz));
            for (const c_vehicle_component_voxel& voxel : voxels)
                if (bodies[i]->find_component_at_voxel(corner + component.rotation * voxel.position))
                    return true;
        }
        return false;
    };
    for (uint32_t i = 0; i < body.components.size();)
    {
        if (overlaps(*body.components[i]))
            body.detach_component_at(i);
        else
            ++i;
    }
}

/// A definition may have moved or lost the node at one end: the link then goes to its first node that fits. False when
/// there is none.
bool c_scene_vehicle::repair_link(c_vehicle_logic_node_link& link) const
{
    c_scene_vehicle_component_base* const components[] = {find_component_at_voxel(link.voxel_pos_0),
                                                          find_component_at_voxel(link.voxel_pos_1)};
    if (!components[0] || !components[1])
        return false;
    const c_logic_node_definition* const nodes[] = {
        components[0]->find_logic_node_at(components[0]->to_definition_voxel(link.voxel_pos_0)),
        components[1]->find_logic_node_at(components[1]->to_definition_voxel(link.voxel_pos_1))};
    if (nodes[0] && nodes[1])
        return true;
    if (!nodes[0] && !nodes[1])
        return false;

    const uint32_t lost = nodes[0] ? 1 : 0;
    const c_logic_node_definition& kept = *nodes[1 - lost];
    const e_logic_node_mode mode =
        kept.mode == e_logic_node_mode::input ? e_logic_node_mode::output : e_logic_node_mode::input;
    const c_logic_node_definition* const found = components[lost]->find_logic_node(0, mode, kept.type);
    if (!found || (components[0] == components[1] && found == &kept))
        return false;
    (lost ? link.voxel_pos_1 : link.voxel_pos_0) = components[lost]->to_body_voxel(found->position);
    return true;
}

/// For each body the number of its group, counted from 0.
std::vector<uint32_t> c_scene_vehicle::find_joined_bodies(bool with_winches) const
{
    std::vector<uint32_t> group(bodies.size());
    for (uint32_t i = 0; i < group.size(); ++i)
        group[i] = i;
    for (uint32_t i = 0; i < bodies.size(); ++i)
        for (c_scene_vehicle_component_dynamic_base* component : bodies[i]->dynamic_components)
        {
            const c_scene_vehicle_component_base* const second = component->get_secondary_component();
            if (!second || (component->as_winch() && !with_winches))
                continue;
            const uint32_t from = group[i];
            for (uint32_t other = 0; other < bodies.size(); ++other)
                if (bodies[other].get() == second->body)
                    std::replace(group.begin(), group.end(), std::max(from, group[other]),
                                 std::min(from, group[other]));
        }
    uint32_t count = 0;
    for (uint32_t i = 0; i < group.size(); ++i)
        group[i] = group[i] == i ? count++ : group[group[i]];
    return group;
}

// ---- Masses ----

void c_scene_vehicle::balance_body_masses()
{
    if (!bodies.empty())
        bodies[0]->is_static = is_static;
    total_mass = 0;
    const std::vector<uint32_t> group = find_joined_bodies(false);
    for (uint32_t number = 0; number < bodies.size(); ++number)
    {
        std::vector<c_scene_vehicle_body*> joined;
        for (uint32_t i = 0; i < bodies.size(); ++i)
            if (group[i] == number)
                joined.push_back(bodies[i].get());
        balance_masses_of(joined);
    }
    body_group_mass.assign(bodies.size(), 0);
    for (uint32_t i = 0; i < bodies.size(); ++i)
        for (uint32_t other = 0; other < bodies.size(); ++other)
            if (body_group_index[i] == body_group_index[other])
                body_group_mass[i] += bodies[other]->physics_mass;
}

/// Joints hold only between bodies of similar mass. Light ones become heavier, at the expense of the others, and fall
/// more slowly, so that each keeps its weight.
void c_scene_vehicle::balance_masses_of(const std::vector<c_scene_vehicle_body*>& joined)
{
    struct part
    {
        float* mass;
        float* gravity;
        float least_share; // of the heaviest one's mass
    };
    std::vector<part> parts;
    for (c_scene_vehicle_body* body : joined)
    {
        body->physics_mass = 0;
        if (!body->is_static)
        {
            body->compute_centre_of_mass(body->physics_mass);
            parts.push_back({&body->physics_mass, &body->gravity, 1 / 40.0f});
        }
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            if (component->has_vehicle_link())
                parts.push_back({component->get_vehicle_link_value(), component->get_vehicle_link_state(), 1 / 120.0f});
    }
    float heaviest = 0;
    float sum = 0;
    for (const part& part : parts)
    {
        heaviest = max(heaviest, *part.mass);
        sum += *part.mass;
    }
    float raised_sum = 0;
    for (const part& part : parts)
        raised_sum += max(*part.mass, heaviest * part.least_share);
    if (!(raised_sum > 0))
        return;
    for (const part& part : parts)
    {
        const float balanced = max(*part.mass, heaviest * part.least_share) * (sum / raised_sum);
        *part.gravity = *part.mass / balanced * 10;
        *part.mass = balanced;
        total_mass += balanced;
    }
}

// ---- Networks and links ----

c_vehicle_slot_base* c_scene_vehicle::find_slot_at(const mm_vec3i& voxel, e_logic_node_type type) const
{
    c_scene_vehicle_component_base* const component = find_component_at_voxel(voxel);
    c_scene_vehicle_component_dynamic_base* const dynamic = component ? component->as_dynamic() : nullptr;
    if (!dynamic)
        return nullptr;
    const mm_vec3i place = component->to_definition_voxel(voxel);
    const auto fits = [&](const c_vehicle_slot_base* slot)
    { return slot->node && slot->node->position == place && slot->node->type == type; };
    for (uint32_t i = 0; i < dynamic->get_logic_slot_count(); ++i)
        if (fits(dynamic->get_logic_slot(i)))
            return dynamic->get_logic_slot(i);
    for (uint32_t i = 0; i < dynamic->get_electric_slot_count(); ++i)
        if (fits(dynamic->get_electric_slot(i)))
            return dynamic->get_electric_slot(i);
    for (uint32_t i = 0; i < dynamic->get_rope_slot_count(); ++i)
        if (fits(dynamic->get_rope_slot(i)))
            return dynamic->get_rope_slot(i);
    return nullptr;
}

void c_scene_vehicle::rebuild_link_islands()
{
    for_each_dynamic_component([](auto& component) { component.detach_slot_networks(); });
    fluid_islands.clear();
    torque_islands.clear();
    electric_islands.clear();
    rope_islands.clear();
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        build_slot_networks(*body, fluid_islands, torque_islands);

    for (c_vehicle_logic_node_link& link : logic_node_links)
    {
        link.slot_0 = link.slot_1 = nullptr;
        // Only ropes lead to bodies that no joint holds.
        if (link.type != e_logic_node_type::rope && !is_within_group(link))
            continue;
        c_vehicle_slot_base* const slot_0 = find_slot_at(link.voxel_pos_0, link.type);
        c_vehicle_slot_base* const slot_1 = find_slot_at(link.voxel_pos_1, link.type);
        if (!slot_0 || !slot_1)
            continue;
        link.slot_0 = slot_0;
        link.slot_1 = slot_1;
        if (link.type == e_logic_node_type::electric)
            join_slots(electric_islands, *slot_0->as_electric_slot(), *slot_1->as_electric_slot());
        else if (link.type == e_logic_node_type::rope)
            join_slots(rope_islands, *slot_0->as_rope_slot(), *slot_1->as_rope_slot());
    }
}

bool c_scene_vehicle::is_within_group(const c_vehicle_logic_node_link& link) const
{
    uint32_t groups[2] = {};
    for (uint32_t end = 0; end < 2; ++end)
    {
        const c_scene_vehicle_body* const body = find_body_at_voxel(end ? link.voxel_pos_1 : link.voxel_pos_0);
        for (uint32_t i = 0; i < bodies.size(); ++i)
            if (bodies[i].get() == body)
                groups[end] = body_group_index[i];
    }
    return groups[0] == groups[1];
}

// ---- Its life in the world ----

void c_scene_vehicle::build(const c_vehicle_build_services& services, bool is_first_spawn)
{
    mm_physics_scene& physics = services.physics;
    resources = services.resources;
    for (uint32_t i = 0; i < bodies.size(); ++i)
    {
        bodies[i]->physics_user.index = i;
        bodies[i]->create_physics_object(physics, transform);
    }
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            if (c_scene_vehicle_component_base* const second = component->get_secondary_component())
                component->create_constraint(physics, *body->physics_object, *second->body->physics_object,
                                             body->centre_of_mass, second->body->centre_of_mass);
    for (const c_vehicle_logic_node_link& link : logic_node_links)
        if (c_vehicle_logic_slot* const output = link.slot_0 ? link.slot_0->as_logic_slot() : nullptr)
            output->add_connection(link.slot_1->as_logic_slot());
    start_components(services.sounds, is_first_spawn);
    update_count = 0;
}

// Each step is through for all components before the next begins.
void c_scene_vehicle::start_components(c_sound_bank& sounds, bool is_first_spawn)
{
    for_each_dynamic_component([&](auto& component) { component.bind_sounds(sounds); });
    for_each_dynamic_component(
        [](auto& component)
        {
            component.bind_sfx_definitions();
            component.register_update_lists(component.body->update_lists);
        });
    if (is_first_spawn)
        for_each_dynamic_component([](auto& component) { component.apply_initial_state(); });
    if (resources)
        for_each_dynamic_component([this](auto& component) { component.create_resources(*resources); });
}

void c_scene_vehicle::release(mm_physics_scene& physics)
{
    if (resources)
        for_each_dynamic_component([this](auto& component) { component.release_resources(*resources); });
    resources = nullptr;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            if (component->get_secondary_component())
                component->destroy_constraint(physics);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->release_physics(physics);
    logic_node_links.clear();
    fluid_islands.clear();
    torque_islands.clear();
    electric_islands.clear();
    rope_islands.clear();
    bodies.clear();
    authors.clear();
}

// ---- The tick ----

c_component_tick c_scene_vehicle::make_context(const c_vehicle_tick_services& services, uint32_t body_index) const
{
    c_scene_vehicle_body& body = *bodies[body_index];
    return {.physics = services.physics,
            .body_object = *body.physics_object,
            .center_of_mass = body.centre_of_mass,
            .group_mass = body_group_mass[body_index],
            .wind = body.wind,
            .droplets = body.spray.droplets,
            .water_trails = body.spray.water_trails,
            .ocean = services.ocean,
            .weather = services.weather,
            .clock = services.clock,
            .emitters = services.emitters,
            .network = services.network,
            .platform = services.platform,
            .vehicle_id = vehicle_id,
            .is_invulnerable = is_invulnerable,
            .script_account = script_account};
}

void c_scene_vehicle::queue_body_tick_tasks(const c_vehicle_tick_services& services, mm_task_thread& thread)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        const mm_vec3d& position = body->physics_object->transform.columns[3].xyz;
        const float shelter = body->is_hosted ? 1 : services.weather.get_wind_shelter(position);
        body->wind = services.weather.sample(position).wind_velocity * (1 - shelter);
        body->begin_tick(services.ocean, thread);
    }
}

void c_scene_vehicle::update_components(const c_vehicle_tick_services& services)
{
    ++update_count;
    if (!script_account)
        script_account = std::make_shared<c_script_account>();
    script_account->refill();
    for (uint32_t i = 0; i < bodies.size(); ++i)
        for (c_scene_vehicle_component_dynamic_base* component : bodies[i]->update_lists.emitters)
            component->register_emitters(make_context(services, i));
    solve_fluid_networks(fluid_islands);
    solve_torque_networks(torque_islands);
    pool_charge(electric_islands);
}

void c_scene_vehicle::post_task_update(const c_vehicle_tick_services& services)
{
    for (uint32_t i = 0; i < bodies.size(); ++i)
        bodies[i]->post_task_update(make_context(services, i));
}

void c_scene_vehicle::update(const c_vehicle_tick_services& services, c_vehicle_fire_reports& reports)
{
    for (uint32_t i = 0; i < bodies.size(); ++i)
    {
        const c_component_tick context = make_context(services, i);
        bodies[i]->update(context);
        update_fire(context, *bodies[i], reports);
    }
    for (const c_vehicle_logic_node_link& link : logic_node_links)
        if (link.slot_0)
            link.slot_0->push_value();
}

void c_scene_vehicle::finish_tick(const c_vehicle_tick_services& services)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->finish_tick(services.physics, {services.ocean, services.weather, services.oil_spill, services.emitters,
                                             static_cast<int32_t>(vehicle_id), services.tick});
    return_charge(electric_islands);
}

void c_scene_vehicle::read_back(mm_physics_scene& physics)
{
    if (bodies.empty())
        return;
    transform = bodies[0]->physics_object->transform;
    const mm_mat4d inverse = mat4d_inverse(transform);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        body->read_back(physics, inverse);
}

void c_scene_vehicle::set_transform(mm_physics_scene& physics, const mm_mat4d& new_transform)
{
    const mm_mat4d delta = new_transform * mat4d_inverse(transform);
    transform = new_transform;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        physics.set_transform(body->physics_object, delta * body->physics_object->transform);
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            component->move_physics_parts(physics, delta);
    }
}

void c_scene_vehicle::apply_emp(const mm_vec3d& centre, uint32_t ticks, float outer_radius, float inner_radius)
{
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        const double distance = vec3d_distance(mat4d_get_translation(body->physics_object->transform), centre);
        if (distance >= outer_radius)
            continue;
        const double share =
            distance <= inner_radius ? 1 : (outer_radius - distance) / (double(outer_radius) - inner_radius);
        for (c_scene_vehicle_component_dynamic_base* component : body->dynamic_components)
            component->add_emp(static_cast<uint32_t>(share * ticks));
    }
}

// ---- Fire ----

/// Of a joint; null for all other components.
c_scene_vehicle_component_base* c_scene_vehicle::find_other_half(c_scene_vehicle_component_base& component) const
{
    if (component.definition->flags & component_flag_has_second_half && component.as_dynamic())
        return component.as_dynamic()->get_secondary_component();
    if (!(component.definition->flags & component_flag_is_second_half))
        return nullptr;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        for (c_scene_vehicle_component_dynamic_base* first : body->dynamic_components)
            if (first->get_secondary_component() == &component)
                return first;
    return nullptr;
}

/// Fire alone does the least damage that there is.
void c_scene_vehicle::scorch(c_scene_vehicle_component_base& component, c_vehicle_fire_reports& reports) const
{
    if (component.damage > 0)
        return;
    component.set_damage(1);
    reports.damages.push_back({vehicle_id, component.body->physics_user.index, component.voxel_position, 1});
}

void c_scene_vehicle::update_fire(const c_component_tick& context, c_scene_vehicle_body& body,
                                  c_vehicle_fire_reports& reports) const
{
    std::vector<c_scene_vehicle_component_base*> reached;
    body.update_fire(context, reached);
    for (c_scene_vehicle_component_base* component : reached)
    {
        scorch(*component, reports);
        c_scene_vehicle_component_base* const other_half = find_other_half(*component);
        if (!other_half)
            continue;
        scorch(*other_half, reports);
        if (get_difficulty_settings().vehicle_damage)
            reports.ignition_requests.push_back(other_half);
    }
}
