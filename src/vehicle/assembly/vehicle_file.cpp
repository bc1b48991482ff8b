// A vehicle's two files: its design and its state.
#include <unordered_set>

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "platform/role.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/body/voxels/voxel_limit.h"
#include "vehicle/components/machinery/plants/machinery_groups.h"

namespace
{
constexpr uint32_t written_data_version = 3;

// Serializes each network as its own element: "f_island_0", "f_island_1" and so on.
template <class list_type, class function>
void serialize_islands(mm_archive& archive, const char* name, list_type& islands, function serialize_island)
{
    for (uint32_t i = 0; i < islands.size(); ++i)
        if (archive.begin_object((name + mm_string::from_int(static_cast<int32_t>(i), "%u")).c_str()))
        {
            serialize_island(*islands[i]);
            archive.end_object();
        }
}
} // namespace

void c_vehicle_author::serialize(mm_archive& archive)
{
    archive.serialize("steam_id", steam_id);
    archive.serialize("username", username);
}

void c_scene_vehicle::remove_duplicate_authors()
{
    std::unordered_set<uint64_t> accounts;
    for (c_vehicle_author& author : mm_ring_queue<c_vehicle_author>(std::move(authors)))
        if (accounts.insert(author.steam_id).second)
            authors.push_back(std::move(author));
}

void c_scene_vehicle::make_body_ids_unique()
{
    std::unordered_set<uint32_t> ids;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        next_body_id = std::max(next_body_id, body->unique_id);
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
    {
        if (ids.insert(body->unique_id).second)
            continue;
        while (!ids.insert(++next_body_id).second) // the counter may have wrapped
            ;
        body->unique_id = next_body_id;
        for (const std::unique_ptr<c_scene_vehicle_component_base>& component : body->components)
            component->body_id = next_body_id;
    }
}

// Reads no more items from XML than the binary form can hold.
template <class list_type>
static void serialize_limited_list(mm_archive& archive, const char* name, const char* item_name, list_type& list)
{
    archive.serialize_list(name, item_name, list);
    while (!archive.is_writing() && list.size() > mm_byte_stream::max_list_count)
        list.pop_back();
}

void c_scene_vehicle::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    const bool has_design = context.has_flag(context.design);
    if (has_design)
    {
        archive.serialize("data_version", data_version);
        if (!archive.is_binary())
            archive.serialize("description", description);
        archive.serialize("editor_placement_offset", editor_placement_offset);
        serialize_limited_list(archive, "authors", "author", authors);
        if (!archive.is_writing())
            remove_duplicate_authors();
    }

    if (!archive.is_writing())
        bodies.clear();
    uint64_t voxel_count = 0;
    archive.serialize_items("bodies", "body", bodies.size(),
                            [&](uint32_t i)
                            {
                                load_failed |= i >= mm_byte_stream::max_list_count; // the limit applies to XML, too
                                if (load_failed) // in binary form nothing after a failed body can be read
                                    return;
                                c_scene_vehicle_body& body = archive.is_writing() ? *bodies[i] : add_body(0);
                                load_failed = !body.serialize(archive, context, data_version);
                                voxel_count += body.voxel_map.count();
                                load_failed |= !archive.is_writing() && voxel_count > max_vehicle_voxels;
                                is_incomplete |= body.is_incomplete;
                            });
    if (load_failed)
        return;
    if (!archive.is_writing())
    {
        if (data_version < 2)
            authors.clear();
        data_version = written_data_version;
    }
    if (has_design)
    {
        if (archive.is_writing() && !unmatched_links.empty())
        {
            mm_ring_queue<c_vehicle_logic_node_link> links = logic_node_links;
            for (const c_vehicle_logic_node_link& link : unmatched_links)
                links.push_back(link);
            serialize_limited_list(archive, "logic_node_links", "logic_node_link", links);
        }
        else
            serialize_limited_list(archive, "logic_node_links", "logic_node_link", logic_node_links);
        archive.serialize("is_static", is_static);
        archive.serialize("bodies_id", next_body_id);
        bool is_off = is_switched_off;
        if (!archive.is_binary())
            archive.serialize("is_switched_off", is_off);
        if (!g_is_server) // a server keeps it in its own record
            is_switched_off = is_off;
        if (!archive.is_binary())
        {
            uint32_t number = context.owner_number;
            archive.serialize("owner_number", number);
            if (!archive.is_writing() && !g_is_server)
                owner_number = number;
        }
        if (!archive.is_writing())
            make_body_ids_unique();
    }
}

void c_scene_vehicle::serialize_state(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    if (is_incomplete)
        return;
    if (context.has_flag(context.physics))
        archive.serialize("transform", transform);
    if (context.has_flag(context.running))
    {
        serialize_islands(archive, "f_island_", fluid_islands,
                          [&](c_vehicle_fluid_network& island)
                          { archive.serialize("volume", island.contents, context); });
        serialize_islands(archive, "t_island_", torque_islands,
                          [&](c_vehicle_torque_network& island) { archive.serialize("rps", island.rps); });
        serialize_islands(archive, "e_island_", engine_islands,
                          [&](c_vehicle_engine_island& island)
                          {
                              archive.serialize("rps", island.rps);
                              archive.serialize("fire", island.fire_count);
                              archive.serialize("temp", island.temperature);
                          });
        serialize_islands(archive, "m_island_", manifold_islands,
                          [&](c_vehicle_manifold_island& island)
                          {
                              archive.serialize("temp", island.temperature);
                              archive.serialize("coolant", island.coolant, context);
                              archive.serialize("degradation", island.degradation);
                          });
        serialize_islands(archive, "c_island_", coal_islands,
                          [&](c_vehicle_coal_island& island) { island.serialize(archive); });
        serialize_islands(archive, "p_island_", steam_piston_islands,
                          [&](c_vehicle_steam_piston_island& island)
                          {
                              archive.serialize("cam_rotation", island.cam_rotation);
                              archive.serialize("rotations_per_second", island.rotations_per_second);
                              archive.serialize("force", island.force);
                          });
        serialize_islands(archive, "r_island_", rocket_fuel,
                          [&](c_vehicle_rocket_fuel& fuel)
                          {
                              archive.serialize("fuel_factor", fuel.fuel_factor);
                              archive.serialize("fuel_capacity", fuel.fuel_capacity);
                              archive.serialize("fuel_burned", fuel.fuel_burned);
                              if (!archive.is_writing())
                                  fuel.limit_thrust();
                          });
    }
    for (uint32_t i = 0; i < bodies.size(); ++i)
        if (archive.begin_object(("b_" + mm_string::from_int(static_cast<int32_t>(i), "%u")).c_str()))
        {
            bodies[i]->serialize_state(archive, context);
            archive.end_object(false);
        }
}

bool c_scene_vehicle::read(const c_vehicle_serialize_context& context, const mm_buffer& source, e_archive_format format)
{
    mm_archive archive(format, false);
    if (!archive.load_buffer(source))
        return false;
    archive.serialize("vehicle", *this, context);
    return !load_failed;
}

mm_string c_scene_vehicle::write_text(uint32_t flags)
{
    mm_archive archive(e_archive_format::xml, true);
    archive.serialize("vehicle", *this, c_vehicle_serialize_context{.flags = flags});
    mm_string text;
    archive.get_output_text(text, false);
    return text;
}

void c_scene_vehicle::serialize_state_file(mm_archive& archive, mm_physics_scene& physics, c_component_printer* printer)
{
    if (archive.begin_object("vehicle_state"))
    {
        serialize_state(archive,
                        {.physics_scene = &physics,
                         .flags = 1 << c_vehicle_serialize_context::physics | 1 << c_vehicle_serialize_context::running,
                         .printer = printer});
        archive.end_object();
    }
    if (archive.is_writing())
        return;
    for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
        is_incomplete |= !body->changed_components.entries.empty();
    rebuild_damage_meshes();
    read_back(physics);
}

mm_buffer c_scene_vehicle::write_state(const c_vehicle_serialize_context& context)
{
    return write_binary([&](mm_archive& archive) { serialize_state(archive, context); });
}

void c_scene_vehicle::rebuild_damage_meshes()
{
    if (services && services->resources)
        for (const std::unique_ptr<c_scene_vehicle_body>& body : bodies)
            body->rebuild_all_damage_chunks(*services->resources);
}

void c_scene_vehicle::read_state(const c_vehicle_serialize_context& context, const mm_buffer& state)
{
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(state);
    serialize_state(archive, context);
}
