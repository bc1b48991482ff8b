#include "vehicle/body/scene_vehicle_body.h"

#include "audio/sound_bank.h"
#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/particles/particle_emitter.h"
#include "foundation/clock.h"
#include "foundation/containers/visit_ahead.h"
#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread_task.h"
#include "network/network_api.h"
#include "network/requests/interaction_requests.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "serialisation/game_settings.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/links/vehicle_track.h"
#include "vehicle/body/mesh/vehicle_body_meshes.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/body/voxels/vehicle_body_physics_cells.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

#include <algorithm>

// Computes buoyancy, drag, foam and spray. The logic thread doesn't touch the results until it has waited for the task.
class c_scene_vehicle_body::threaded_tick_task final : public mm_thread_task
{
public:
    threaded_tick_task(c_vehicle_hull& sampled, c_vehicle_spray& thrown) : hull(sampled), spray(thrown) {}
    ~threaded_tick_task() override { wait_until_unused(); }

    void run() override
    {
        // Reading the CPU time takes a sixth as long as sampling a hull. So a body counts the time that passes, unless
        // that was long in the last tick: other programs may have had the processor.
        constexpr uint64_t short_time = 100'000; // nanoseconds
        const auto read_clock = was_long ? get_thread_time_nanoseconds : get_time_nanoseconds;
        const uint64_t start = read_clock();
        sample();
        const uint64_t used = read_clock() - start;
        time += was_long ? used : std::min(used, short_time);
        was_long = used > short_time;
    }

    uint64_t time = 0; // nanoseconds of CPU time

private:
    void sample()
    {
        if (g_is_dedicated_server)
            return hull.sample_water();
        spray.sources.clear();
        hull.sample_water(&spray.sources);
        spray.wake_patches.update_body(spray.sources.spray, hull.get_velocity());
        spray.particles.update_body_spray(spray.sources, hull.get_velocity());
    }

    c_vehicle_hull& hull;
    c_vehicle_spray& spray;
    bool was_long = false;
};

c_scene_vehicle_body::c_scene_vehicle_body(uint32_t id) : unique_id(id) {}

c_scene_vehicle_body::~c_scene_vehicle_body() = default;

// ---- Components ----

bool c_scene_vehicle_body::is_in_grid(const mm_vec3i& voxel)
{
    return std::max({voxel.x, voxel.y, voxel.z}) <= voxel_range &&
           std::min({voxel.x, voxel.y, voxel.z}) >= -voxel_range;
}

bool c_scene_vehicle_body::has_room_for(const c_scene_vehicle_component_base& component) const
{
    const auto is_free = [&](const c_vehicle_component_voxel& element)
    {
        const mm_vec3i voxel = component.to_body_voxel(element.position);
        return is_in_grid(voxel) && !voxel_map.find(voxel);
    };
    return !component.get_voxels().empty() && std::ranges::all_of(component.get_voxels(), is_free);
}

bool c_scene_vehicle_body::register_component_voxels(c_scene_vehicle_component_base& component)
{
    if (!has_room_for(component))
        return false;
    for (const c_vehicle_component_voxel& element : component.get_voxels())
    {
        const mm_vec3i voxel = component.to_body_voxel(element.position);
        if (voxel_map.find(voxel)) // a degenerate rotation maps two of its voxels to one
        {
            unregister_component_voxels(component);
            return false;
        }
        voxel_map.insert(voxel, {&component, element.flags & 7});
    }
    return true;
}

void c_scene_vehicle_body::unregister_component_voxels(const c_scene_vehicle_component_base& component)
{
    for (const c_vehicle_component_voxel& element : component.get_voxels())
        if (const mm_vec3i voxel = component.to_body_voxel(element.position);
            find_component_at_voxel(voxel) == &component)
            voxel_map.remove(voxel);
}

void c_scene_vehicle_body::remove_components_if(const std::function<bool(c_scene_vehicle_component_base&)>& is_removed)
{
    dynamic_components.clear();
    for (std::unique_ptr<c_scene_vehicle_component_base>& component : std::exchange(components, {}))
    {
        if (is_removed(*component))
        {
            unregister_component_voxels(*component);
            continue;
        }
        if (c_scene_vehicle_component_dynamic_base* const dynamic = component->as_dynamic())
            dynamic_components.push_back(dynamic);
        components.push_back(std::move(component));
    }
}

bool c_scene_vehicle_body::add_component(std::unique_ptr<c_scene_vehicle_component_base>& component)
{
    if (!register_component_voxels(*component))
        return false;
    component->body = this;
    component->body_id = unique_id;
    if (c_scene_vehicle_component_dynamic_base* dynamic = component->as_dynamic())
        dynamic_components.push_back(dynamic);
    components.push_back(std::move(component));
    return true;
}

bool c_scene_vehicle_body::remove_component(c_scene_vehicle_component_base* component)
{
    for (uint32_t i = 0; i < components.size(); ++i)
        if (components[i].get() == component)
            return detach_component_at(i) != nullptr;
    return false;
}

std::unique_ptr<c_scene_vehicle_component_base> c_scene_vehicle_body::detach_component_at(uint32_t index)
{
    std::unique_ptr<c_scene_vehicle_component_base> component = components.take_at(index);
    unregister_component_voxels(*component);
    if (c_scene_vehicle_component_dynamic_base* dynamic = component->as_dynamic())
        dynamic_components.remove_value(dynamic);
    component->body = nullptr;
    return component;
}

c_scene_vehicle_component_base* c_scene_vehicle_body::find_component_at_voxel(const mm_vec3i& voxel) const
{
    const c_vehicle_voxel_entry* entry = is_in_grid(voxel) ? voxel_map.find(voxel) : nullptr;
    return entry ? entry->component : nullptr;
}

mm_vec3 c_scene_vehicle_body::compute_centre_of_mass(float& total_mass) const
{
    mm_vec3 sum;
    total_mass = 0;
    for (const std::unique_ptr<c_scene_vehicle_component_base>& component : components)
    {
        mm_vec3 centre;
        float voxel_count = 0;
        for (const c_vehicle_component_voxel& voxel : component->get_voxels())
            if (voxel.flags & c_vehicle_voxel_entry::solid)
            {
                centre += voxel_to_position(voxel.position);
                ++voxel_count;
            }
        if (voxel_count > 0)
            centre /= voxel_count;
        const mm_vec3 position =
            mat3i_to_mat3(component->rotation) * centre + voxel_to_position(component->voxel_position);
        sum += position * component->get_mass();
        total_mass += component->get_mass();
    }
    return total_mass > 0 ? sum / total_mass : sum;
}

bool c_scene_vehicle_body::compute_local_bounds(mm_aabb& bounds) const
{
    mm_vec3i min, max;
    if (!voxel_map.get_bounds(min, max))
        return false;
    constexpr double half = voxel_size / 2;
    bounds.min = vec3d_init_from_vec3(voxel_to_position(min)) - mm_vec3d{half, half, half};
    bounds.max = vec3d_init_from_vec3(voxel_to_position(max)) + mm_vec3d{half, half, half};
    return true;
}

// ---- The build ----

void c_scene_vehicle_body::build_after_load(uint32_t vehicle_id)
{
    physics_user.id = vehicle_id;
    float total_mass;
    centre_of_mass = compute_centre_of_mass(total_mass);
    if (compute_local_bounds(local_bounds))
        bounds_about_center = {local_bounds.min - vec3d_init_from_vec3(centre_of_mass),
                               local_bounds.max - vec3d_init_from_vec3(centre_of_mass)};
    build_hull(vehicle_id);
    physics_cells->build_groups();
    if (meshes)
        build_debug_mesh();
    physics_cells->build_shapes(centre_of_mass);
    fire.fit_to(simulation);
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
        component->bind_neighbours(simulation, vehicle_id, unique_id);
}

void c_scene_vehicle_body::build_hull(uint32_t vehicle_id)
{
    physics_cells = std::make_unique<c_vehicle_body_physics_cells>();
    collect_voxel_shapes();
    build_door_openings(vehicle_id);
    fill_hull();
    for (const c_scene_vehicle_component_dynamic_base* component : dynamic_components)
        if (component->has_valid_rotation())
            component->add_to_hull(simulation);
    simulation.build(door_openings, opening_ends, *physics_cells);
}

// A component with an invalid rotation collides as full voxels and has neither hull surfaces nor a collision box.
void c_scene_vehicle_body::collect_voxel_shapes()
{
    for (const std::unique_ptr<c_scene_vehicle_component_base>& component : components)
    {
        const c_vehicle_component_definition& definition = *component->definition;
        const bool has_valid_rotation = component->has_valid_rotation();
        for (const c_vehicle_component_voxel& voxel : component->get_voxels())
        {
            if (!(voxel.flags & c_vehicle_voxel_entry::solid))
                continue;
            const mm_vec3i place = component->to_body_voxel(voxel.position);
            if (has_valid_rotation)
                physics_cells->add({voxel.physics_shape, place, definition.mirror_bits, component->rotation,
                                    voxel.physics_shape_rotation});
            else
                physics_cells->fill_voxel(place);
        }
        if (!has_valid_rotation || !(definition.flags & component_flag_collision_box) || !definition.physics_shape)
            continue;
        const mm_mat3 turn = mat3i_to_mat3(component->rotation);
        c_vehicle_body_extra_shape& box = physics_cells->extra_shapes.emplace_back();
        for (uint32_t column = 0; column < 3; ++column)
            box.transform.columns[column].xyz = turn.columns[column];
        box.transform.columns[3].xyz = turn * ((definition.bb_physics_min + definition.bb_physics_max) / 2) +
                                       voxel_to_position(component->voxel_position, centre_of_mass);
        box.shape = definition.physics_shape;
    }
}

void c_scene_vehicle_body::fill_hull()
{
    simulation.clear();
    for (const std::unique_ptr<c_scene_vehicle_component_base>& component : components)
    {
        if (!component->has_valid_rotation())
            continue;
        const mm_mat3i& rotation = component->rotation;
        for (const c_vehicle_component_voxel& voxel : component->get_voxels())
            simulation.add_voxel(component->to_body_voxel(voxel.position), voxel.buoy_pipes, rotation);
        for (const c_vehicle_component_surface& surface : component->get_buoyancy_surfaces())
            simulation.add_surface(component->to_body_voxel(surface.position), rotation * surface.get_matrix(),
                                   surface.shape, rotation * surface.get_normal_int());
    }
}

void c_scene_vehicle_body::build_debug_mesh()
{
    constexpr mm_vec3 half_voxel = {voxel_size / 2, voxel_size / 2, voxel_size / 2};
    meshes->debug_mesh = {};
    for (const c_vehicle_body_physics_group& group : physics_cells->groups)
    {
        const mm_vec3 low = voxel_to_position(group.min), high = voxel_to_position(group.max);
        if (group.planes.empty())
            meshes->debug_mesh.add_box(low - half_voxel, high + half_voxel);
        else if (group.hull)
            meshes->debug_mesh.add_triangle_mesh(*group.hull, (low + high) / 2);
    }
}

void c_scene_vehicle_body::configure_wake()
{
    if (is_static || g_is_dedicated_server)
        return;
    const mm_vec3d extent = local_bounds.max - local_bounds.min;
    const double diagonal = std::hypot(extent.x - voxel_size, extent.z - voxel_size); // between the voxels' centers
    spray.wake_patches.configure(static_cast<float>(diagonal), c_wake_patch_set::max_body_patches);
}

// ---- Physics ----

static bool has_own_physics(c_scene_vehicle_component_base& component)
{
    return component.definition->flags & 1 || component.as_solid_rocket() || component.as_jet_engine() ||
           component.as_steam();
}

void c_scene_vehicle_body::create_physics_object(mm_physics_scene& physics, const mm_mat4d& vehicle_transform)
{
    mm_mat4d transform = vehicle_transform * mat4d_init_from_mat4(local_transform);
    const mm_vec3d centre = transform * vec3d_init_from_vec3(centre_of_mass);
    transform.columns[3].xyz = centre;

    // A client's bodies follow the transforms that the server sends. There they only carry characters, loose objects,
    // ragdolls and the creatures' ground sensors.
    constexpr int32_t driven_mask = collision::loose | collision::living;
    const bool driven = !g_is_server;
    const bool rests = !driven && vehicle && vehicle->is_switched_off;
    physics_object = physics.create_compound_shape(centre, rests ? 0 : physics_mass, driven ? collision::driven : 0,
                                                   driven ? driven_mask : 0, driven, false);
    physics_cells->move_shapes_to(*physics_object);
    physics_cells.reset();
    physics_object->overlap_group = overlap_group;
    physics_object->min_inertia = min_inertia;
    physics.set_transform(physics_object, transform);
    physics.set_damping(0.1f, 0.1f, physics_object);
    physics.set_friction(physics_object, 0.8f);
    physics.set_gravity(gravity, physics_object);
    physics_user.kind = e_physics_user::vehicle_body;
    physics_user.owner = this;
    physics_object->owner = &physics_user;
    configure_wake();
    tick_task = std::make_unique<threaded_tick_task>(simulation, spray);

    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        if (!has_own_physics(*component))
            continue;
        component->create_physics(physics, *physics_object, centre_of_mass);
        if (mm_physics_scene_object* const object = component->get_own_physics_object())
            object->overlap_group = overlap_group;
    }
}

void c_scene_vehicle_body::load_sounds(c_sound_bank& sounds)
{
    const auto intern = [&](const char* name, uint32_t number)
    {
        return sounds.intern_sound_name(mm_string("audio/fx2/tidewright_") + name +
                                        mm_string::from_int(static_cast<int32_t>(number), "_%02u.ogg"));
    };
    door_open_sounds[0] = intern("door_open", 3);
    door_open_sounds[1] = intern("door_open", 2);
    for (uint32_t i = 0; i < 4; ++i)
        crash_small_sounds[i] = intern("crash_small", i + 1);
    for (uint32_t i = 0; i < 4; ++i)
        crash_large_sounds[i] = intern("crash_large", i + 1);
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
        component->bind_sounds(sounds);
}

void c_scene_vehicle_body::release_physics(mm_physics_scene& physics)
{
    tick_task.reset();
    update_lists = {};
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        component->release_sfx_definitions();
        if (has_own_physics(*component))
            component->destroy_physics(physics);
    }
    release_door_openings(physics);
    if (physics_object)
        physics.destroy_compound_shape(std::exchange(physics_object, nullptr));
}

// ---- The tick ----

mm_thread_task* c_scene_vehicle_body::begin_tick(const c_scene_ocean& ocean, bool is_manned)
{
    c_vehicle_hull_inputs inputs;
    mm_mat4d to_centre;
    to_centre.columns[3].xyz = -vec3d_init_from_vec3(centre_of_mass);
    inputs.world_transform = physics_object->transform * to_centre;
    inputs.center_of_mass = centre_of_mass;
    inputs.wind = wind;
    inputs.held_axis = held_axis;
    inputs.is_hosted = is_hosted;
    inputs.host_water_level = host_water_level;
    inputs.host_water_velocity = host_water_velocity;
    inputs.is_static = is_static;
    inputs.is_manned = is_manned;
    inputs.is_burning = !fire.outer_region.empty();
    inputs.is_drawn = meshes != nullptr;
    simulation.set_tick_inputs(inputs, ocean, *physics_object);
    return tick_task.get();
}

uint64_t c_scene_vehicle_body::take_task_time()
{
    return std::exchange(tick_task->time, 0);
}

void c_scene_vehicle_body::post_task_update(const c_component_tick& context)
{
    visit_ahead(update_lists.update, sizeof(c_scene_vehicle_component_extended_base),
                [&](c_scene_vehicle_component_dynamic_base* component) { component->update(context); });
    update_train_groups();
    update_compartment_heat(context);
}

void c_scene_vehicle_body::update(const c_component_tick& context)
{
    for (const std::unique_ptr<c_vehicle_track>& track : tracks)
        track->share_spin();
    visit_ahead(update_lists.post_update, sizeof(c_scene_vehicle_component_extended_base),
                [&](c_scene_vehicle_component_dynamic_base* component) { component->post_update(context); });
    for (c_scene_vehicle_component_dynamic_base* component : update_lists.after_body_tick)
        component->after_body_tick();
    if (may_have_emp)
        decay_emp();
    update_droplets(spray.droplets);
    spray.water_trails.update(context.physics);
    update_door_openings(context);
    emit_opening_flow_particles(context);

    breaches.exchange_fluids(*this, context.ocean, context.oil_spill);
    update_fire(context);
}

void c_scene_vehicle_body::decay_emp()
{
    may_have_emp = false;
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
    {
        component->decay_emp();
        for (uint32_t i = 0; i < component->get_electric_slot_count(); ++i)
            may_have_emp |= component->get_electric_slot(i)->emp > 0;
    }
}

void c_scene_vehicle_body::update_compartment_heat(const c_component_tick& context)
{
    constexpr uint32_t sample_interval = 16;  // ticks
    constexpr float heat_transfer = 0.00001f; // share of the difference per tick
    for (uint32_t i = 0; i < simulation.compartments.size(); ++i)
    {
        c_vehicle_compartment& compartment = *simulation.compartments[i];
        if ((i + context.tick) % sample_interval == 0 && context.emitters.may_sample_heat(context.owner_key))
        {
            const mm_vec3d center = simulation.get_world_transform() * vec3d_init_from_vec3(compartment.centroid);
            compartment.temperature_target.set_target(
                get_local_temperature(center, context.emitters, context.ocean, context.weather, false));
        }
        compartment.temperature_target.update();
        compartment.contents.temp += (compartment.temperature_target.get() - compartment.contents.temp) * heat_transfer;
        if (!compartment.keeps_fuels_apart)
            compartment.contents.convert_fuel_by_temperature();
    }
}

void c_scene_vehicle_body::update_fire(const c_component_tick& context)
{
    std::vector<mm_vec3i> voxels;
    if (fire.update(simulation, voxels))
        send_record<c_client_to_server_request_extinguish_vehicle_body_fire>(context.network.requests,
                                                                             context.vehicle_id, unique_id);
    if (fire.count_cells() == 0)
        return;
    for (const mm_vec3i& voxel : voxels)
    {
        c_scene_vehicle_component_base* const component = find_component_at_voxel(voxel);
        if (!component)
            continue;
        scorch(*component);
        c_scene_vehicle_component_base* const other_half =
            component->as_dynamic() ? component->as_dynamic()->other_half : nullptr;
        if (!other_half)
            continue;
        other_half->body->scorch(*other_half);
        if (get_difficulty_settings().vehicle_damage)
            context.ignition_requests.push_back(other_half);
    }
    if (!g_is_dedicated_server)
        fire.emit_fire_particles(context.particles, *physics_object, centre_of_mass);
    tick_task->wait(); // for the ocean samples
    fire.extinguish_submerged(simulation);
}

void c_scene_vehicle_body::finish_tick(mm_physics_scene& physics, const c_vehicle_hull_surroundings& surroundings)
{
    tick_task->wait();
    simulation.finish_tick(surroundings);
    simulation.post_forces(physics, *physics_object);
}

void c_scene_vehicle_body::process_impacts(mm_physics_scene& physics, const mm_mat4d& inverse_vehicle_transform)
{
    mm_mat4d to_centre;
    to_centre.columns[3].xyz = -vec3d_init_from_vec3(centre_of_mass);
    local_transform = mat4_init_from_mat4d(inverse_vehicle_transform * physics_object->transform * to_centre);
    for (c_scene_vehicle_component_dynamic_base* component : update_lists.body_forces)
        component->apply_body_forces(physics, *physics_object, centre_of_mass);
    apply_queued_impacts(physics);
}

// ---- World positions ----

mm_physics_scene_object* c_scene_vehicle_body::find_component_object(const mm_vec3i& voxel) const
{
    c_scene_vehicle_component_base* const component = find_component_at_voxel(voxel);
    return component && component->as_dynamic() ? component->as_dynamic()->get_own_physics_object() : nullptr;
}

mm_vec3i c_scene_vehicle_body::world_to_voxel(const mm_vec3d& point) const
{
    constexpr double far = 1000; // meters
    const mm_vec3d place = mat4d_inverse(physics_object->transform) * point + vec3d_init_from_vec3(centre_of_mass);
    return position_to_voxel(vec3d_length(place) < far ? place : mm_vec3d{far, far, far});
}
