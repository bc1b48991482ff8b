#include "support/vehicle_rig.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "environment/particles/particle_manager.h"
#include "foundation/io/archive.h"
#include "platform/local_player_rights.h"
#include "platform/role.h"
#include "scene/streaming/vehicle_streaming.h"
#include "serialisation/game_settings.h"
#include "tiles/tree_manager.h"
#include "vehicle/assembly/vehicle_snapshot.h"
#include "vehicle/framework/definition/definition_library.h"

#include <set>
#include <thread>

namespace
{
std::string voxel_element(const char* name, const mm_vec3i& voxel)
{
    return std::string("<") + name + " x=\"" + std::to_string(voxel.x) + "\" y=\"" + std::to_string(voxel.y) +
           "\" z=\"" + std::to_string(voxel.z) + "\"/>";
}
} // namespace

vehicle_design& vehicle_design::add(const std::string& definition, const mm_vec3i& voxel, const std::string& attributes,
                                    const std::string& children)
{
    bodies.back().push_back({definition, attributes, children, voxel});
    return *this;
}

vehicle_design& vehicle_design::turn(const std::string& rotation)
{
    bodies.back().back().rotation = rotation;
    return *this;
}

vehicle_design& vehicle_design::mirror(uint32_t mirror_bits)
{
    bodies.back().back().mirror_bits = mirror_bits;
    return *this;
}

vehicle_design& vehicle_design::fill(const mm_vec3i& min, const mm_vec3i& max, const std::string& definition)
{
    return add_box(min, max, definition, false);
}

vehicle_design& vehicle_design::shell(const mm_vec3i& min, const mm_vec3i& max)
{
    return add_box(min, max, "01_block", true);
}

vehicle_design& vehicle_design::add_box(const mm_vec3i& min, const mm_vec3i& max, const std::string& definition,
                                        bool is_hollow)
{
    std::set<std::array<int32_t, 3>> taken;
    for (const part& part : bodies.back())
        taken.insert({part.voxel.x, part.voxel.y, part.voxel.z});
    for (int32_t x = min.x; x <= max.x; ++x)
        for (int32_t y = min.y; y <= max.y; ++y)
            for (int32_t z = min.z; z <= max.z; ++z)
            {
                const bool is_inside = x > min.x && x < max.x && y > min.y && y < max.y && z > min.z && z < max.z;
                if (!(is_hollow && is_inside) && !taken.contains({x, y, z}))
                    add(definition, {x, y, z});
            }
    return *this;
}

vehicle_design& vehicle_design::next_body()
{
    bodies.emplace_back();
    return *this;
}

vehicle_design& vehicle_design::link(const mm_vec3i& from, const mm_vec3i& to, e_logic_node_type type)
{
    links += "<logic_node_link type=\"" + std::to_string(static_cast<uint32_t>(type)) + "\">" +
             voxel_element("voxel_pos_0", from) + voxel_element("voxel_pos_1", to) + "</logic_node_link>";
    return *this;
}

vehicle_design& vehicle_design::make_static()
{
    is_static = true;
    return *this;
}

std::string vehicle_design::to_xml() const
{
    std::string text = "<vehicle data_version=\"3\" bodies_id=\"" + std::to_string(bodies.size()) + "\" is_static=\"" +
                       (is_static ? "true" : "false") + "\"><bodies>";
    for (size_t i = 0; i < bodies.size(); ++i)
    {
        text += "<body unique_id=\"" + std::to_string(i + 1) + "\"><components>";
        for (const part& part : bodies[i])
            text += "<c d=\"" + part.definition + "\" t=\"" + std::to_string(part.mirror_bits) + "\"><o r=\"" +
                    part.rotation + "\" " + part.attributes + ">" + voxel_element("vp", part.voxel) + part.children +
                    "</o></c>";
        text += "</components></body>";
    }
    return text + "</bodies><logic_node_links>" + links + "</logic_node_links></vehicle>";
}

vehicle_rig::vehicle_rig(bool is_server) : was_server(std::exchange(g_is_server, is_server))
{
    g_may_local_player_use_workbench = true;
    physics.init(&scene, nullptr);
    scene.particles->load_definitions(files);
    scene.env_data->trees = scene.trees.get();
    scene.env_data->particles = scene.particles.get();
    scene.tech_tree->load_definitions(files);
}

vehicle_rig::~vehicle_rig()
{
    while (!container.entries.empty())
        container.remove_entry(container.entries.back()->vehicle_id, *scene.dynamics, physics);
    physics.apply_commands();
    get_game_settings().reset(false);
    g_is_server = was_server;
}

c_vehicle_build_services vehicle_rig::get_build_services()
{
    return get_vehicle_build_services(scene, network);
}

c_vehicle_tick_services vehicle_rig::get_tick_services()
{
    return {get_build_services(), platform, network.network_tick};
}

c_scene_vehicle& vehicle_rig::load(uint32_t id, const std::string& vehicle_file, const mm_mat4d& transform,
                                   bool is_first_spawn, bool is_reset)
{
    c_vehicle_local_container_entry& entry = container.add_entry(id, transform);
    entry.is_first_spawn = entry.vehicle->fills_on_spawn = entry.vehicle->is_new_design = is_first_spawn;
    entry.is_reset = is_reset;
    container.queue_load(entry, mm_buffer(vehicle_file.data(), static_cast<uint32_t>(vehicle_file.size())),
                         *scene.tech_tree);
    while (!container.is_loaded(entry))
        std::this_thread::yield();
    if (entry.vehicle->load_failed || entry.vehicle->is_incomplete)
        throw std::runtime_error("The vehicle is unreadable or names a definition that doesn't exist");
    container.make_ready(entry, get_build_services(), is_first_spawn);
    return *entry.vehicle;
}

c_scene_vehicle& vehicle_rig::spawn(const vehicle_design& design, const mm_vec3d& position)
{
    mm_mat4d transform;
    mat4d_get_translation(transform) = position;
    return spawn(design.to_xml(), transform);
}

c_scene_vehicle& vehicle_rig::spawn(const std::string& vehicle_file, const mm_mat4d& transform)
{
    return load(++last_vehicle_id, vehicle_file, transform, true);
}

c_scene_vehicle& vehicle_rig::reset(c_scene_vehicle& vehicle)
{
    const uint32_t id = vehicle.vehicle_id;
    const mm_mat4d transform = vehicle.transform;
    const auto snapshot = take_vehicle_snapshot(scene, vehicle);
    remove(vehicle);
    return load(id, std::string(snapshot->get_design_text().view()), transform, true, true);
}

c_scene_vehicle& vehicle_rig::reload(c_scene_vehicle& vehicle)
{
    const uint32_t id = vehicle.vehicle_id;
    const mm_mat4d transform = vehicle.transform;
    const auto snapshot = take_vehicle_snapshot(scene, vehicle);
    remove(vehicle);
    c_scene_vehicle& loaded = load(id, std::string(snapshot->get_design_text().view()), transform, false);
    mm_archive state(e_archive_format::xml, false);
    if (!state.load_text(snapshot->get_state_text()))
        throw std::runtime_error("The vehicle's state is unreadable");
    loaded.serialize_state_file(state, physics);
    return loaded;
}

void vehicle_rig::remove(c_scene_vehicle& vehicle)
{
    container.remove_entry(vehicle.vehicle_id, *scene.dynamics, physics);
}

mm_physics_scene_object& vehicle_rig::add_ground(double height)
{
    return *physics.create_box({0, height - 10, 0}, {1000, 10, 1000}, 0, 0, 0, false, false);
}

void vehicle_rig::tick(int count)
{
    for (int i = 0; i < count; ++i)
    {
        ++network.network_tick;
        const c_vehicle_tick_services services = get_tick_services();
        container.queue_body_tick_tasks(services);
        (void)scene.env_data->update(*scene.ocean, container.hulls);
        container.update(services);
        physics.apply_commands();
        physics.step(1 / 60.0f, 1 / physics_rate);
        physics.sync_from_world();
        container.read_back(physics);
        for (const c_vehicle_damage& damage : container.take_damages())
            damages.push_back(damage);
    }
}

bool vehicle_rig::run_until(const std::function<bool()>& is_done, int max_ticks)
{
    for (int i = 0; i < max_ticks && !is_done(); ++i)
        tick();
    return is_done();
}

c_vehicle_logic_slot& vehicle_rig::get_logic_slot(const c_scene_vehicle& vehicle, const mm_vec3i& voxel,
                                                  e_logic_node_type type, e_logic_node_mode mode)
{
    auto& component = get_component<c_scene_vehicle_component_dynamic_base>(vehicle, voxel);
    for (uint32_t i = 0; i < component.get_logic_slot_count(); ++i)
    {
        c_vehicle_logic_slot& slot = *component.get_logic_slot(i);
        if (slot.type == type && slot.mode == mode && slot.node &&
            component.to_body_voxel(slot.node->position) == voxel)
            return slot;
    }
    throw std::runtime_error("The component has no logic node of this type at the voxel");
}
