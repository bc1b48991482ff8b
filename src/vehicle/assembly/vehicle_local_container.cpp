#include "vehicle/assembly/vehicle_local_container.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "foundation/clock.h"
#include "foundation/io/archive.h"
#include "foundation/log.h"
#include "foundation/threads/task_thread.h"
#include "foundation/threads/thread_task.h"
#include "logic/lua/script_schedule.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/machine/memory.h"
#include "platform/role.h"
#include "serialisation/vehicle_serialize_context.h"
#include "serialisation/world/component_address.h"
#include "vehicle/assembly/coupling_matcher.h"
#include "vehicle/assembly/overlapping_bodies.h"
#include "vehicle/assembly/scene_ropes_base.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "vehicle/components/machinery/machinery_registry.h"
#include "vehicle/components/machinery/rx.h"
#include "vehicle/components/machinery/weapons/weapon.h"
#include "world_objects/pseudo_objects/detach.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <map>

// Loads a vehicle from its file. No other thread touches the vehicle until the task has ended.
class c_vehicle_local_thread_task_load final : public mm_thread_task
{
public:
    c_vehicle_local_thread_task_load(c_vehicle_local_container_entry& entry,
                                     c_vehicle_local_container::file_reader read,
                                     const c_vehicle_serialize_context& context)
        : entry(entry), read(std::move(read)), context(context)
    {
    }
    ~c_vehicle_local_thread_task_load() override { wait_until_unused(); }

    void run() override
    {
        if (!is_abandoned)
            load();
        if (is_abandoned) // here rather than on the logic thread, because it takes long for a big vehicle
            entry.vehicle->clear();
    }

    std::atomic<bool> is_abandoned = false; // nobody needs the vehicle any more

private:
    void load()
    {
        c_scene_vehicle& vehicle = *entry.vehicle;
        mm_buffer vehicle_file;
        mm_string state_file;
        vehicle.load_failed =
            !read(vehicle_file, state_file) || !vehicle.load(context, vehicle_file, e_archive_format::xml);
        prepare_free_memory(); // for the bodies, scripts and states that the logic thread builds
        if (vehicle.load_failed || !is_server)
            return;
        vehicle.plain_text = std::make_shared<const c_vehicle_plain_text>(vehicle);
        if (vehicle.can_be_stored()) // the players who are already there request it as soon as the vehicle is ready
            entry.sent_design->compressed =
                c_vehicle_snapshot(vehicle, 1 << c_vehicle_serialize_context::design).get_compressed_design();
        entry.is_too_large = vehicle.load_failed = !can_be_sent(vehicle, entry.sent_design->compressed.get());
        if (entry.is_too_large)
            return;
        if (state_file.empty())
            return;
        entry.saved_state = std::make_unique<mm_archive>(e_archive_format::xml, false);
        entry.is_state_damaged =
            !entry.saved_state->load_text(state_file) || !entry.saved_state->begin_object("vehicle_state");
        if (entry.is_state_damaged)
            entry.saved_state.reset();
        else
            entry.saved_state->end_object();
    }

    c_vehicle_local_container_entry& entry;
    const c_vehicle_local_container::file_reader read;
    const c_vehicle_serialize_context context;
    const bool is_server = g_is_server;
};

// Runs the gates, microcontrollers and scripts of all vehicles.
class c_vehicle_local_container::logic_task final : public mm_thread_task
{
public:
    explicit logic_task(const c_vehicle_local_container& vehicles) : container(vehicles) {}
    ~logic_task() override { wait_until_unused(); }

    void run() override
    {
        times = container.time_step(
            [&](c_scene_vehicle& vehicle)
            {
                if (!vehicle.is_switched_off)
                    vehicle.update_logic(*services);
            });
    }

    const c_vehicle_tick_services* services = nullptr; // set before each run
    vehicle_times times;

private:
    const c_vehicle_local_container& container;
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

bool c_vehicle_local_container_entry::is_loading() const
{
    return state == e_vehicle_entry_state::requested || state == e_vehicle_entry_state::loading ||
           state == e_vehicle_entry_state::waiting_for_state;
}

c_vehicle_local_container::c_vehicle_local_container()
    : save_thread(std::make_unique<mm_task_thread>("vehicle_save")),
      tick_thread(std::make_unique<mm_task_thread>("vehicle_tick")),
      logic_thread(std::make_unique<mm_task_thread>("vehicle_logic")),
      logic(std::make_unique<logic_task>(*this))
{
    for (std::unique_ptr<mm_thread_task_set_priority>& task : priority_tasks)
        task = std::make_unique<mm_thread_task_set_priority>();
    tick_thread->push_task(priority_tasks[0].get());
    logic_thread->push_task(priority_tasks[1].get());
}

// Doesn't run the loads and jobs that are still queued.
c_vehicle_local_container::~c_vehicle_local_container()
{
    save_thread.reset();
}

// ---- Adding and removing vehicles ----

c_vehicle_local_container_entry& c_vehicle_local_container::add_entry(uint32_t vehicle_id, const mm_mat4d& transform)
{
    return *entries.push_back(std::make_unique<c_vehicle_local_container_entry>(vehicle_id, transform));
}

void c_vehicle_local_container::queue_load(c_vehicle_local_container_entry& entry, mm_buffer vehicle_file,
                                           c_vehicle_component_definition_library& definitions)
{
    const auto hand_over = [file = std::move(vehicle_file)](mm_buffer& out, mm_string&) mutable
    {
        out = std::move(file);
        return true;
    };
    queue_load(entry, file_reader(hand_over), definitions);
}

void c_vehicle_local_container::queue_load(c_vehicle_local_container_entry& entry, file_reader read,
                                           c_vehicle_component_definition_library& definitions)
{
    if (entry.state != e_vehicle_entry_state::requested)
        return;
    entry.state = e_vehicle_entry_state::loading;
    entry.vehicle->is_drawn = is_drawn;
    // A vehicle from a workbench or a reset starts as new, even if its file holds fire or damage from before a reset.
    // What a client receives may have caught fire since then.
    const bool starts_as_new = g_is_server && entry.is_first_spawn && (!entry.edit_grid_id.empty() || entry.is_reset);
    c_vehicle_serialize_context context = {.library = &definitions, .flags = 1 << c_vehicle_serialize_context::design};
    if (!starts_as_new)
        context.flags |= 1 << c_vehicle_serialize_context::running;
    entry.load_task = std::make_unique<c_vehicle_local_thread_task_load>(entry, std::move(read), context);
    save_thread->push_task(entry.load_task.get());
}

uint32_t c_vehicle_local_container::get_owner_number(uint64_t account)
{
    if (account == 0)
        return 0;
    return owner_numbers.try_emplace(account, static_cast<uint32_t>(owner_numbers.size() + 1)).first->second;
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
    if (is_first_spawn)
        ropes->create_vehicle_link_ropes(services.physics, entry.vehicle_id, *entry.vehicle);
    ropes->activate_vehicle_ropes(entry.vehicle_id);
}

void c_vehicle_local_container::remove_entry(uint32_t vehicle_id, c_pseudo_object_table& holders,
                                             mm_physics_scene& physics)
{
    for (uint32_t i = 0; i < entries.size(); ++i)
    {
        c_vehicle_local_container_entry& entry = *entries[i];
        if (entry.vehicle_id != vehicle_id)
            continue;
        detach_all_from({c_detach_target::vehicle, vehicle_id}, e_removal::temporary, holders, physics);
        ropes->deactivate_vehicle_ropes(physics, vehicle_id);
        if (entry.load_task && !entry.load_task->is_unused())
        {
            entry.load_task->is_abandoned = true;
            abandoned_loads.push_back(entries.take_at(i));
            return;
        }
        entry.vehicle->release();
        entries.remove_at(i);
        return collect_hulls();
    }
}

void c_vehicle_local_container::collect_hulls()
{
    hulls.clear();
    for_each_body(
        [&](const c_scene_vehicle_body& body)
        {
            if (!body.simulation.compartments.empty())
                hulls.push_back(&body.simulation);
        });
    collect_burning_bodies();
}

void c_vehicle_local_container::collect_burning_bodies()
{
    burning_bodies.clear();
    for_each_body(
        [&](const c_scene_vehicle_body& body)
        {
            if (body.physics_object && body.fire.count_cells() != 0)
                burning_bodies.push_back(&body);
        });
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

template <class function> void c_vehicle_local_container::run_step(function step) const
{
    add_times(time_step(step));
}

void c_vehicle_local_container::add_times(const vehicle_times& times)
{
    for (const auto& [vehicle, time] : times)
        vehicle->tick_time += time;
}

template <class function>
c_vehicle_local_container::vehicle_times c_vehicle_local_container::time_step(function step) const
{
    // Reading the CPU time costs about as much as a small vehicle's step. So the vehicles share the CPU time of all
    // steps by the time that passed during each.
    vehicle_times times;
    times.reserve(entries.size());
    const uint64_t cpu_start = get_thread_time_nanoseconds(), start = get_time_nanoseconds();
    uint64_t mark = start;
    for_each_ready(
        [&](const c_vehicle_local_container_entry& entry)
        {
            if (entry.vehicle->is_resting())
                return;
            step(*entry.vehicle);
            const uint64_t now = get_time_nanoseconds();
            times.emplace_back(entry.vehicle.get(), now - std::exchange(mark, now));
        });
    if (times.empty() || mark == start)
        return {};
    const double share =
        static_cast<double>(get_thread_time_nanoseconds() - cpu_start) / static_cast<double>(mark - start);
    for (auto& [vehicle, time] : times)
        time = static_cast<uint64_t>(static_cast<double>(time) * share);
    return times;
}

void c_vehicle_local_container::queue_body_tick_tasks(const c_vehicle_tick_services& services)
{
    std::vector<mm_thread_task*> tasks; // queued together, because waking the thread for each body is slow
    run_step([&](c_scene_vehicle& vehicle) { vehicle.begin_body_ticks(services, tasks); });
    tick_thread->push_tasks(tasks);
}

void c_vehicle_local_container::update(const c_vehicle_tick_services& services)
{
    std::erase_if(abandoned_loads, [](const auto& entry) { return entry->load_task->is_unused(); });
    const auto for_each_running = [&](void (c_scene_vehicle::*step)(const c_vehicle_tick_services&))
    {
        run_step(
            [&](c_scene_vehicle& vehicle)
            {
                if (!vehicle.is_switched_off)
                    (vehicle.*step)(services);
            });
    };

    part_events.begin_tick();
    get_script_schedule().begin_tick();
    for_each_ready(
        [](const c_vehicle_local_container_entry& entry)
        {
            entry.vehicle->is_no_sleep = entry.is_no_sleep;
            if (!entry.vehicle->is_switched_off)
                entry.vehicle->begin_scripts();
        });
    logic->services = &services;
    if (entries.empty())
        logic->run(); // not worth waking the thread
    else
        logic_thread->push_task(logic.get());
    find_hosts();
    services.emitters.laser_points.clear();
    services.emitters.engine_noises.clear();
    services.emitters.radar_detected_vehicles.clear();
    services.emitters.radar_targets.clear();
    for_each_running(&c_scene_vehicle::update_components);
    logic->wait_until_unused();
    add_times(logic->times);
    for_each_running(&c_scene_vehicle::post_task_update);
    for_each_running(&c_scene_vehicle::update);
    for_each_running(&c_scene_vehicle::update_trains);

    for_each_body([&](const c_scene_vehicle_body& body) { extinguish_at_hits(body.spray.water_trails); });
    for (const c_scene_vehicle_component_base* component : std::exchange(ignition_requests, {}))
        component->body->fire.ignite_component(component->body->simulation, *component);

    relay_radio_signals(services.machinery.radios, radio_turns);
    pair_belt_feeds(belt_feed_weapons, belt_turns);
    if (g_is_server)
        note_belt_couplings();
    c_coupling_matcher(*this, services.physics, services.network, coupling_turns).match_connectors();
    tick_thread->wait_until_idle();
    run_step([&](c_scene_vehicle& vehicle) { vehicle.finish_tick(services); });
    contact_effects.clear();
    for_each_body([&](const c_scene_vehicle_body& body) { collect_contact_effects(body); });
    if (g_is_server)
    {
        release_parted_body(*this, services.physics);
        group_crowded_bodies(*this, services.physics);
    }
}

// Belts pass ammunition wherever their ends meet.
void c_vehicle_local_container::note_belt_couplings()
{
    const auto previous = std::exchange(belt_couplings, {});
    for (const c_scene_vehicle_component_weapon* const weapon : belt_feed_weapons)
        if (weapon->belt_partner && weapon->belt_partner->body->vehicle != weapon->body->vehicle)
            belt_couplings.insert(
                std::minmax({weapon->body->vehicle->vehicle_id, weapon->belt_partner->body->vehicle->vehicle_id}));
    std::ranges::set_difference(belt_couplings, previous, std::inserter(new_couplings, new_couplings.end()));
}

void c_vehicle_local_container::collect_contact_effects(const c_scene_vehicle_body& body)
{
    if (body.vehicle->is_switched_off)
        return;
    std::vector<c_component_contact> contacts;
    for (uint32_t list = 0; list < std::size(body.update_lists.contacts); ++list)
    {
        contacts.clear();
        for (const c_scene_vehicle_component_dynamic_base* component : body.update_lists.contacts[list])
            component->collect_contacts(contacts);
        for (const c_component_contact& contact : contacts)
            if (contact.object && contact.object->owner)
                contact_effects.push_back(
                    {static_cast<e_contact_effect>(list), contact.object, contact.value, body.vehicle->vehicle_id});
    }
}

// A hull that is wedged in the ground takes many blows per tick. The scripts get one sum for each component.
mm_ring_queue<c_vehicle_damage> c_vehicle_local_container::take_damages()
{
    constexpr int32_t max_damage = c_scene_vehicle_component_base::max_damage;
    mm_ring_queue<c_vehicle_damage> all;
    for_each_ready(
        [&](const c_vehicle_local_container_entry& entry)
        {
            std::map<std::tuple<uint32_t, int32_t, int32_t, int32_t>, uint32_t> places; // in `all`
            for (const c_vehicle_damage& damage : std::exchange(entry.vehicle->damages, {}))
            {
                const auto& [x, y, z] = damage.voxel;
                if (const auto [place, is_new] = places.try_emplace({damage.body_index, x, y, z}, all.size()); is_new)
                    all.push_back(damage);
                else
                    all[place->second].amount = min(all[place->second].amount + damage.amount, max_damage);
            }
        });
    return all;
}

// A body inside a compartment of a larger body floats on that compartment's water from the next tick on. If several
// bodies contain it, the smallest one is the host.
void c_vehicle_local_container::find_hosts()
{
    struct possible_host
    {
        mm_aabb bounds;
        const c_scene_vehicle_body* body;
        double farthest_end = 0; // the greatest max.x of this host and those before it
    };
    std::vector<possible_host> hosts;
    std::vector<c_scene_vehicle_body*> bodies;
    for_each_body(
        [&](c_scene_vehicle_body& body)
        {
            bodies.push_back(&body);
            if (body.simulation.compartments.empty())
                return;
            constexpr mm_vec3d margin = {1, 1, 1};
            const mm_aabb box = aabb_transform(body.physics_object->transform, body.bounds_about_center);
            if (!std::isfinite(box.min.x)) // Bullet has lost control of it
                return;
            hosts.push_back({{box.min - margin, box.max + margin}, &body});
        });
    const auto get_start = [](const possible_host& host) { return host.bounds.min.x; };
    const auto is_near = [](const possible_host& host, const mm_vec3d& point)
    {
        const auto& [min, max] = host.bounds;
        return point.x <= max.x && point.y >= min.y && point.y <= max.y && point.z >= min.z && point.z <= max.z;
    };
    std::ranges::stable_sort(hosts, {}, get_start);
    double farthest_end = -std::numeric_limits<double>::infinity();
    for (possible_host& host : hosts)
        host.farthest_end = farthest_end = std::max(farthest_end, host.bounds.max.x);

    host_turns.begin_tick();
    for (c_scene_vehicle_body* const searcher : bodies)
    {
        if (!host_turns.take(searcher->vehicle->get_owner_key(), 1))
            continue; // it keeps its host
        c_scene_vehicle_body& body = *searcher;
        const mm_vec3d& position = body.physics_object->transform.columns[3].xyz;
        body.is_hosted = false;
        uint32_t host_size = UINT32_MAX;
        for (auto near = std::ranges::lower_bound(hosts, position.x, {}, &possible_host::farthest_end);
             near != hosts.end() && near->bounds.min.x <= position.x; ++near)
        {
            host_turns.add_tests(1);
            const c_scene_vehicle_body& host = *near->body;
            float level;
            uint32_t room;
            if (!is_near(*near, position) || host.components.size() <= body.components.size() ||
                host.components.size() >= host_size || !host.simulation.get_water_level_at(position, level, room))
                continue;
            host_size = host.components.size();
            body.is_hosted = true;
            body.host_water_level = level;
            body.host_water_velocity = host.simulation.get_velocity_at(position);
        }
    }
}

void c_vehicle_local_container::read_back(mm_physics_scene& physics)
{
    run_step([&](c_scene_vehicle& vehicle) { vehicle.read_back(physics); });
}

// ---- Couplings ----

void c_vehicle_local_container::apply_body_impulse(mm_physics_scene& physics, uint32_t vehicle_id, uint32_t body_index,
                                                   const mm_vec3& impulse, const mm_vec3& position) const
{
    if (const c_scene_vehicle_body* const body = find_body(vehicle_id, body_index))
        physics.set_impulse_clamped(body->physics_object, impulse, position, true, 150, body->physics_object->mass);
}

bool c_vehicle_local_container::join_components(mm_physics_scene& physics, uint32_t vehicle_id_a,
                                                const mm_vec3i& voxel_a, uint32_t vehicle_id_b,
                                                const mm_vec3i& voxel_b) const
{
    c_scene_vehicle_component_base* const a = find_component(vehicle_id_a, voxel_a);
    c_scene_vehicle_component_base* const b = find_component(vehicle_id_b, voxel_b);
    return a && b && a->as_dynamic() && b->as_dynamic() && join_components(physics, *a->as_dynamic(), *b->as_dynamic());
}

bool c_vehicle_local_container::join_components(mm_physics_scene& physics, c_scene_vehicle_component_dynamic_base& a,
                                                c_scene_vehicle_component_dynamic_base& b)
{
    if (&a == &b || a.get_type() != b.get_type() || a.get_partner() || b.get_partner())
        return false;
    a.join_partner(physics, b);
    return a.get_partner() != nullptr;
}

void c_vehicle_local_container::part_components(mm_physics_scene& physics, uint32_t vehicle_id,
                                                const mm_vec3i& voxel) const
{
    c_scene_vehicle_component_base* const found = find_component(vehicle_id, voxel);
    if (found && found->as_dynamic())
        part_components(physics, *found->as_dynamic());
}

void c_vehicle_local_container::part_components(mm_physics_scene& physics,
                                                c_scene_vehicle_component_dynamic_base& component)
{
    if (!component.get_partner())
        return;
    const c_scene_vehicle_body* const bodies[] = {component.body, component.get_partner()->body};
    for (const c_scene_vehicle_body* body : bodies)
        physics.set_activate(body->physics_object);
    component.part_from_partner(physics);
    if (!component.as_connector())
        return;

    // Joined connectors change the masses of their bodies.
    const auto is_joined_connector = [](c_scene_vehicle_component_dynamic_base* other)
    { return other->as_connector() && other->get_partner(); };
    for (const c_scene_vehicle_body* body : bodies)
        if (!body->is_static &&
            std::none_of(body->dynamic_components.begin(), body->dynamic_components.end(), is_joined_connector))
            physics.set_mass(body->physics_mass, body->physics_object);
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

c_scene_vehicle_body* c_vehicle_local_container::find_body(uint32_t vehicle_id, uint32_t body_index) const
{
    const c_scene_vehicle* const vehicle = find_vehicle(vehicle_id);
    return vehicle && body_index < vehicle->bodies.size() ? vehicle->bodies[body_index].get() : nullptr;
}

c_scene_vehicle_component_base* c_vehicle_local_container::find_component(uint32_t vehicle_id,
                                                                          const mm_vec3i& voxel) const
{
    const c_scene_vehicle* const vehicle = find_vehicle(vehicle_id);
    return vehicle ? vehicle->find_component_at_voxel(voxel) : nullptr;
}

c_scene_vehicle_component_base* c_vehicle_local_container::find_component(const c_component_address& address) const
{
    const c_scene_vehicle_body* const body = find_body(address.vehicle_id, static_cast<uint32_t>(address.body_index));
    return body ? body->find_component_at_voxel(address.voxel) : nullptr;
}

const c_vehicle_voxel_entry* c_vehicle_local_container::find_voxel_entry(uint32_t vehicle_id, uint32_t body_id,
                                                                         const mm_vec3i& voxel) const
{
    const c_scene_vehicle* const vehicle = find_vehicle(vehicle_id);
    const c_scene_vehicle_body* const body = vehicle ? vehicle->find_body_by_id(body_id) : nullptr;
    return body && body->is_in_grid(voxel) ? body->voxel_map.find(voxel) : nullptr;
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
