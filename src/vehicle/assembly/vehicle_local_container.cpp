#include "vehicle/assembly/vehicle_local_container.h"

#include "foundation/io/archive.h"
#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread_task.h"
#include "physics/physics_scene_object.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "world_objects/pseudo_objects/letting_go.h"

// Reads a vehicle from its file. Nobody else touches the vehicle until it has ended.
class c_vehicle_local_thread_task_load final : public mm_thread_task
{
public:
    c_vehicle_local_thread_task_load(c_scene_vehicle& loaded, mm_buffer file,
                                     const c_vehicle_serialize_context& read_with)
        : vehicle(loaded), vehicle_file(std::move(file)), context(read_with)
    {
    }
    ~c_vehicle_local_thread_task_load() override { wait_until_unused(); }

    void run() override { vehicle.load_failed = !vehicle.load(context, vehicle_file, e_archive_format::xml); }

private:
    c_scene_vehicle& vehicle;
    const mm_buffer vehicle_file;
    const c_vehicle_serialize_context context;
};

c_vehicle_local_container_entry::c_vehicle_local_container_entry(uint32_t id, const mm_mat4d& transform)
    : vehicle_id(id), vehicle(std::make_unique<c_scene_vehicle>(transform))
{
    vehicle->vehicle_id = id;
}

c_vehicle_local_container_entry::~c_vehicle_local_container_entry() = default;

bool c_vehicle_local_container_entry::is_ready() const
{
    return state == e_vehicle_entry_state::ready && !vehicle->bodies.empty();
}

c_vehicle_local_container::c_vehicle_local_container()
    : save_thread(std::make_unique<mm_task_thread>("vehicle_save")),
      priority_task(std::make_unique<mm_thread_task_set_priority>()),
      tick_thread(std::make_unique<mm_task_thread>("vehicle_tick"))
{
    tick_thread->push_task(priority_task.get());
}

c_vehicle_local_container::~c_vehicle_local_container() = default;

// ---- Coming and going ----

c_vehicle_local_container_entry& c_vehicle_local_container::add_entry(uint32_t vehicle_id, const mm_mat4d& transform)
{
    return *entries.push_back(std::make_unique<c_vehicle_local_container_entry>(vehicle_id, transform));
}

void c_vehicle_local_container::queue_load(c_vehicle_local_container_entry& entry, mm_buffer vehicle_file,
                                           c_vehicle_component_definition_library& definitions)
{
    if (entry.state != e_vehicle_entry_state::requested)
        return;
    entry.state = e_vehicle_entry_state::loading;
    // What comes from a workbench is as new, whatever fire or damage its file holds from before a reset.
    c_vehicle_serialize_context context = {.library = &definitions, .flags = 1 << c_vehicle_serialize_context::design};
    if (!entry.is_first_spawn || entry.edit_grid_id.empty())
        context.flags |= 1 << c_vehicle_serialize_context::running;
    entry.load_task =
        std::make_unique<c_vehicle_local_thread_task_load>(*entry.vehicle, std::move(vehicle_file), context);
    save_thread->push_task(entry.load_task.get());
}

bool c_vehicle_local_container::is_loaded(c_vehicle_local_container_entry& entry) const
{
    if (entry.state == e_vehicle_entry_state::loading && entry.load_task->get_state() != e_thread_task_state::queued)
        entry.state = e_vehicle_entry_state::file_loaded;
    return entry.state == e_vehicle_entry_state::file_loaded;
}

void c_vehicle_local_container::make_ready(c_vehicle_local_container_entry& entry,
                                           const c_vehicle_build_services& services, bool is_first_spawn)
{
    entry.load_task.reset();
    entry.vehicle->build(services, is_first_spawn);
    entry.state = e_vehicle_entry_state::ready;
    collect_hulls();
}

void c_vehicle_local_container::remove_entry(uint32_t vehicle_id, c_pseudo_object_table& holders,
                                             mm_physics_scene& physics)
{
    for (uint32_t i = 0; i < entries.size(); ++i)
    {
        c_vehicle_local_container_entry& entry = *entries[i];
        if (entry.vehicle_id != vehicle_id)
            continue;
        entry.load_task.reset();
        let_go_of({c_held_thing::vehicle, vehicle_id}, e_parting::until_it_returns, holders, physics);
        entry.vehicle->release(physics);
        entries.remove_at(i);
        return collect_hulls();
    }
}

void c_vehicle_local_container::collect_hulls()
{
    hulls.clear();
    for_each_body([&](const c_scene_vehicle_body& body) { hulls.push_back(&body.simulation); });
}

// ---- The tick ----

template <class function> void c_vehicle_local_container::for_each_ready(function visit) const
{
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : entries)
        if (entry->state == e_vehicle_entry_state::ready)
            visit(*entry);
}

template <class function> void c_vehicle_local_container::for_each_body(function visit) const
{
    for_each_ready(
        [&](const c_vehicle_local_container_entry& entry)
        {
            for (const std::unique_ptr<c_scene_vehicle_body>& body : entry.vehicle->bodies)
                visit(*body);
        });
}

void c_vehicle_local_container::queue_body_tick_tasks(const c_vehicle_tick_services& services)
{
    for_each_ready([&](const c_vehicle_local_container_entry& entry)
                   { entry.vehicle->queue_body_tick_tasks(services, *tick_thread); });
}

mm_ring_queue<c_vehicle_damage> c_vehicle_local_container::update(const c_vehicle_tick_services& services)
{
    const auto for_each_vehicle = [&](void (c_scene_vehicle::*step)(const c_vehicle_tick_services&))
    { for_each_ready([&](const c_vehicle_local_container_entry& entry) { (*entry.vehicle.*step)(services); }); };
    find_hosts();
    for_each_vehicle(&c_scene_vehicle::update_components);
    for_each_vehicle(&c_scene_vehicle::post_task_update);
    c_vehicle_fire_reports reports;
    for_each_ready([&](const c_vehicle_local_container_entry& entry) { entry.vehicle->update(services, reports); });
    for_each_body([&](const c_scene_vehicle_body& body) { extinguish_at_hits(body.spray.water_trails); });
    for (const c_scene_vehicle_component_base* component : reports.ignition_requests)
        component->body->fire.ignite_component(component->body->simulation, *component);
    for_each_vehicle(&c_scene_vehicle::finish_tick);
    return std::move(reports.damages);
}

// A body that lies in a room of a larger one floats on the water in there, from the next tick on. Of several rooms
// around it the innermost counts: that of the smallest body.
void c_vehicle_local_container::find_hosts() const
{
    mm_ring_queue<c_scene_vehicle_body*> bodies;
    mm_ring_queue<c_scene_vehicle_body*> hosts;
    for_each_body(
        [&](c_scene_vehicle_body& body)
        {
            bodies.push_back(&body);
            if (!body.simulation.compartments.empty())
                hosts.push_back(&body);
        });
    for (c_scene_vehicle_body* body : bodies)
    {
        body->is_hosted = false;
        uint32_t host_size = UINT32_MAX;
        for (const c_scene_vehicle_body* host : hosts)
        {
            float level;
            uint32_t room;
            if (host->components.size() <= body->components.size() || host->components.size() >= host_size ||
                !host->simulation.get_water_level_at(body->physics_object->transform.columns[3].xyz, level, room))
                continue;
            host_size = host->components.size();
            body->is_hosted = true;
            body->host_water_level = level;
        }
    }
}

void c_vehicle_local_container::read_back(mm_physics_scene& physics)
{
    for_each_ready([&](const c_vehicle_local_container_entry& entry) { entry.vehicle->read_back(physics); });
}

// ---- Fire and water ----

void c_vehicle_local_container::extinguish_at_hits(const c_particle_water_trail_list& water) const
{
    for (const c_particle_water_hit& hit : water.hits)
    {
        const c_scene_vehicle* const vehicle = find_vehicle(hit.vehicle_id);
        if (!vehicle || hit.body_index >= vehicle->bodies.size())
            continue;
        c_scene_vehicle_body& body = *vehicle->bodies[hit.body_index];
        body.fire.extinguish_around(body.world_to_voxel(hit.point));
    }
}

bool c_vehicle_local_container::douse_world_fire(c_scene_fire_source& fire) const
{
    bool is_put_out = false;
    for_each_body([&](c_scene_vehicle_body& body) { is_put_out |= body.spray.water_trails.apply_to_fire(fire); });
    return is_put_out;
}

void c_vehicle_local_container::clear_fire(uint32_t vehicle_id, uint32_t body_id) const
{
    const c_scene_vehicle* const vehicle = find_vehicle(vehicle_id);
    if (c_scene_vehicle_body* const body = vehicle ? vehicle->find_body_by_id(body_id) : nullptr)
        body->fire.clear();
}

// ---- Queries ----

c_vehicle_local_container_entry* c_vehicle_local_container::find_entry(uint32_t vehicle_id) const
{
    for (const std::unique_ptr<c_vehicle_local_container_entry>& entry : entries)
        if (entry->vehicle_id == vehicle_id)
            return entry.get();
    return nullptr;
}

c_scene_vehicle* c_vehicle_local_container::find_vehicle(uint32_t vehicle_id) const
{
    const c_vehicle_local_container_entry* entry = find_entry(vehicle_id);
    return entry && entry->is_ready() ? entry->vehicle.get() : nullptr;
}

bool c_vehicle_local_container::get_body_transform(uint32_t vehicle_id, uint32_t body_index, mm_mat4d& out) const
{
    const c_scene_vehicle* vehicle = find_vehicle(vehicle_id);
    if (!vehicle || body_index >= vehicle->bodies.size())
        return false;
    out = vehicle->bodies[body_index]->physics_object->transform;
    return true;
}

bool c_vehicle_local_container::get_vehicle_transform(uint32_t vehicle_id, mm_mat4d& out) const
{
    const c_scene_vehicle* vehicle = find_vehicle(vehicle_id);
    if (vehicle)
        out = vehicle->transform;
    return vehicle;
}

bool c_vehicle_local_container::get_vehicle_bounds(uint32_t vehicle_id, mm_aabb& out) const
{
    const c_scene_vehicle* vehicle = find_vehicle(vehicle_id);
    if (!vehicle)
        return false;
    mm_aabb bounds;
    vehicle->get_bounds(bounds);
    out = aabb_transform(vehicle->transform, bounds);
    return true;
}
