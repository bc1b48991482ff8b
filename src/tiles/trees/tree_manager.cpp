#include "tiles/tree_manager.h"

#include "audio/audio_positional_manager.h"
#include "audio/sound_bank.h"
#include "environment/particles/particle_manager.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "network/events/tile_events.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "tiles/pseudo_data_tile.h"
#include "tiles/tile_grid.h"
#include "tiles/tile_streaming_manager.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/body/scene_vehicle_body.h"

static constexpr float tree_height = 10;        // meters at scale 1
static constexpr float trunk_radius = 0.5f;     // meters
static constexpr float trunk_center_height = 2; // a fallen trunk's center of mass, in meters at scale 1

static bool boxes_touch(const mm_aabb& a, const mm_aabb& b)
{
    return a.min.x <= b.max.x && b.min.x <= a.max.x && a.min.y <= b.max.y && b.min.y <= a.max.y && a.min.z <= b.max.z &&
           b.min.z <= a.max.z;
}

// Seeded with a constant, so that a tree leans the same way on the server and on every client.
const mm_mat3& c_tree_manager::get_tree_rotation(uint32_t index)
{
    static const std::array<mm_mat3, 8> rotations = []
    {
        constexpr float max_tilt = 0.05f;
        std::array<mm_mat3, 8> table;
        uint32_t state = 1;
        for (mm_mat3& rotation : table)
        {
            const mm_vec3 angles = {random_lcg_range_f32(state, -max_tilt, max_tilt),
                                    random_lcg_range_f32(state, -pi, pi),
                                    random_lcg_range_f32(state, -max_tilt, max_tilt)};
            rotation = mat3_from_euler(angles.x, angles.y, angles.z);
        }
        return table;
    }();
    return rotations[index % rotations.size()];
}

// Returns the unscaled transform of the point on the trunk that is `height` meters up at scale 1.
static mm_mat4d get_trunk_transform(const c_tree_manager::tree_cell& cell, uint32_t index, float height)
{
    mm_mat4d transform;
    mat4d_set_rotation(transform, c_tree_manager::get_tree_rotation(index));
    transform.columns[3].xyz =
        cell.get_tree_position(index) + transform.columns[1].xyz * (height * cell.trees[index].scale);
    return transform;
}

// ---- Cells ----

mm_vec2i c_tree_manager::get_cell_coordinates(const mm_vec3d& position)
{
    const auto to_cell = [](double coordinate)
    { return round_to_int(clamped(coordinate * (1 / cell_side), -1e6, 1e6)); };
    return {to_cell(position.x), to_cell(position.z)};
}

c_tree_manager::tree_cell* c_tree_manager::find_cell(const mm_vec2i& coordinates) const
{
    tree_cell* const* const cell = cell_grid.find_leaf(coordinates);
    return cell ? *cell : nullptr;
}

std::vector<c_tree_manager::tree_cell*> c_tree_manager::find_cells(const mm_aabb& box) const
{
    mm_ring_queue<tree_cell*> found;
    const mm_vec2i low = get_cell_coordinates(box.min), high = get_cell_coordinates(box.max);
    if (max(low.x, low.y) <= cell_grid.max_cell && min(high.x, high.y) >= cell_grid.min_cell)
        cell_grid.query_rect(found, low, high);
    return {found.begin(), found.end()};
}

void c_tree_manager::add_tree(float scale, const mm_vec3d& position)
{
    const mm_vec2i coordinates = get_cell_coordinates(position);
    tree_cell** const slot = cell_grid.insert_cell(coordinates);
    if (!slot)
        return;
    if (!*slot)
    {
        *slot = cells.emplace_back(std::make_unique<tree_cell>()).get();
        (*slot)->coordinates = coordinates;
        (*slot)->origin = {coordinates.x * cell_side, 0, coordinates.y * cell_side};
        (*slot)->bounds = {position, position};
    }
    tree_cell& cell = **slot;
    cell.trees.push_back({vec3_init_from_vec3d(position - cell.origin), clamped(scale, 0.01f, 100.0f)});
    cell.states.emplace_back();
    cell.bounds = {vec3d_min(cell.bounds.min, position),
                   vec3d_max(cell.bounds.max, position + mm_vec3d{0, tree_height, 0})};
    cell.is_render_dirty = true;
}

void c_tree_manager::add_tile_trees(const mm_vec2i& tile, std::span<const mm_vec4> positions_and_scales)
{
    for (const mm_vec4& tree : positions_and_scales)
        add_tree(tree.w, tile_index_to_world(tile) + vec3d_init_from_vec3(tree.xyz));
}

void c_tree_manager::write_tree_states(mm_buffer& out) const
{
    static_assert(sizeof(tree_state) == sizeof(uint16_t));
    uint32_t size = sizeof(uint32_t);
    for (const auto& cell : cells)
        size += static_cast<uint32_t>(sizeof(mm_vec2i) + sizeof(uint32_t) + cell->states.size() * sizeof(tree_state));
    out.resize(size);

    mm_byte_stream stream(out, true);
    uint32_t cell_count = static_cast<uint32_t>(cells.size());
    stream.serialize(cell_count);
    for (const auto& cell : cells)
    {
        uint32_t tree_count = static_cast<uint32_t>(cell->states.size());
        stream.serialize(cell->coordinates, tree_count);
        for (tree_state& state : cell->states)
            stream.serialize(state.fire_level, state.flags);
    }
}

// Writes no cells, since reading one restarts its fires.
static void write_trunks(mm_buffer& out, std::span<const c_tree_manager::dynamic_tree* const> trunks)
{
    uint32_t cell_count = 0;
    out.resize(static_cast<uint32_t>(sizeof(cell_count) + trunks.size() * (sizeof(uint32_t) + sizeof(mm_mat4d))));
    mm_byte_stream stream(out, true);
    stream.serialize(cell_count);
    for (const c_tree_manager::dynamic_tree* const trunk : trunks)
    {
        uint32_t id = trunk->id;
        mm_mat4d transform = trunk->body->transform;
        stream.serialize(id, transform);
    }
}

void c_tree_manager::read_tree_states(c_scene& scene, mm_byte_stream& stream)
{
    uint32_t cell_count = 0;
    stream.serialize(cell_count);
    for (uint32_t i = 0; i < cell_count; ++i)
    {
        mm_vec2i coordinates;
        uint32_t tree_count = 0;
        stream.serialize(coordinates, tree_count);
        stream.failed |= tree_count > stream.bytes_left / sizeof(tree_state);
        if (stream.has_failed())
            return;
        std::vector<tree_state> states(tree_count);
        for (tree_state& state : states)
            stream.serialize(state.fire_level, state.flags);

        tree_cell* const cell = find_cell(coordinates);
        if (!cell || cell->states.size() != tree_count)
            continue;
        cell->states = std::move(states);
        cell->burning.clear();
        cell->is_render_dirty = true;
        for (uint32_t index = 0; index < tree_count; ++index)
        {
            if (cell->states[index].fire_level > 0 && !(cell->states[index].flags & tree_state::felled))
                add_burning_entry(scene, *cell, index);
        }
    }
    while (stream.bytes_left > 0 && !stream.has_failed())
    {
        uint32_t id = 0;
        mm_mat4d transform;
        stream.serialize(id, transform);
        if (dynamic_tree* const trunk = stream.has_failed() ? nullptr : find_dynamic_tree(id))
        {
            scene.physics->set_transform(trunk->body, make_rigid_transform(transform));
            scene.physics->put_to_sleep(trunk->body);
        }
    }
}

// ---- The tick ----

static void follow_trunk_body(c_tree_manager::dynamic_tree& tree)
{
    tree.render_transform = tree.body->transform;
    tree.render_transform.columns[3].xyz -= tree.render_transform.columns[1].xyz * (trunk_center_height * tree.scale);
    for (uint32_t axis = 0; axis < 3; ++axis)
        tree.render_transform.columns[axis].xyz *= tree.scale;
}

void c_tree_manager::update(c_scene& scene, mm_network_api& network, const mm_vec3d& viewpoint)
{
    if (scene.resources)
        update_render_list(*scene.resources);
    update_capsules(*scene.physics);
    for (dynamic_tree& tree : dynamic_trees)
    {
        const c_pseudo_data_tile* const tile = scene.tiles->find_tile_at(tree.body->transform.columns[3].xyz);
        if (!tile || !tile->is_simulating()) // the ground below it isn't there
            scene.physics->put_to_sleep(tree.body);
        follow_trunk_body(tree);
    }
    update_fires(scene);
    send_changes(network);
    if (g_is_server)
        send_moved_trunks(network);
    update_wind(scene, viewpoint);
}

mm_vec3d c_tree_manager::get_wind_offset(const c_weather_sample& weather)
{
    mm_vec2 direction = vec3_get_xz(weather.wind_velocity);
    vec2_normalize(direction);
    return mm_vec3d{direction.x, 0, direction.y} * weather.wind;
}

void c_tree_manager::update_wind(c_scene& scene, const mm_vec3d& viewpoint)
{
    const c_weather_sample weather = scene.weather->sample(viewpoint);
    mm_vec2 direction = vec3_get_xz(weather.wind_velocity);
    vec2_normalize(direction);
    if (direction.x * wind_target.x + direction.y * wind_target.y < 0.99f && wind_blend >= 1)
    {
        wind_previous = std::exchange(wind_target, direction);
        wind_blend = 0;
    }
    wind_blend = min(wind_blend + 0.01f, 1.0f);
    wind_offset = get_wind_offset(weather);
}

void c_tree_manager::announce(e_tree_change kind, const tree_cell& cell, uint32_t index)
{
    if (g_is_server)
        unsent_changes.push_back({kind, &cell, index, 0, cell.states[index].to_word()});
}

void c_tree_manager::announce(e_tree_change kind, const dynamic_tree& tree)
{
    if (g_is_server)
        unsent_changes.push_back({kind, nullptr, 0, tree.id, tree.state.to_word()});
}

void c_tree_manager::send_changes(mm_network_api& network)
{
    for (const change& sent : std::exchange(unsent_changes, {}))
    {
        const int32_t kind = static_cast<int32_t>(sent.kind);
        if (sent.cell)
            network.send_to_remote_peers<c_server_to_client_event_update_tree>(
                kind, sent.cell->coordinates.x, sent.cell->coordinates.y, static_cast<int32_t>(sent.index),
                sent.dynamic_id, sent.state);
        else
            network.send_to_remote_peers<c_server_to_client_event_update_tree_dynamic>(kind, sent.dynamic_id,
                                                                                       sent.state);
    }
}

// Each machine lets a felled tree fall by itself, but only on the server do vehicles push the trunk. Without this,
// players would run into trunks that they see elsewhere.
void c_tree_manager::send_moved_trunks(mm_network_api& network)
{
    constexpr int32_t ticks_between = 30, ticks_to_settle = 60;
    constexpr float slow = 0.1f;        // m/s and rad/s
    constexpr double max_offset = 0.25; // meters
    trunk_send_ticks = max(trunk_send_ticks - 1, 0);
    std::vector<const dynamic_tree*> moved;
    for (dynamic_tree& tree : dynamic_trees)
    {
        const mm_physics_scene_object& body = *tree.body;
        if (tree.still_ticks < ticks_to_settle)
        {
            const bool is_slow = vec3_length(body.linear_velocity) < slow && vec3_length(body.angular_velocity) < slow;
            tree.still_ticks = is_slow ? tree.still_ticks + 1 : 0;
            continue;
        }
        const auto get_offset = [&](double height)
        {
            const mm_vec3d point = {0, height * tree.scale, 0};
            return vec3d_distance(body.transform * point, tree.sent_transform * point);
        };
        if (trunk_send_ticks > 0 || max(get_offset(0), get_offset(tree_height / 2)) < max_offset)
            continue;
        tree.sent_transform = body.transform;
        moved.push_back(&tree);
    }
    if (moved.empty())
        return;
    trunk_send_ticks = ticks_between;
    c_server_to_client_event_load_tree_states event;
    write_trunks(event.tree_states, moved);
    network.send_to_remote_peers<c_server_to_client_event_load_tree_states>(event.tree_states);
}

// ---- Collision ----

void c_tree_manager::keep_collisions(mm_physics_scene& physics, const mm_aabb& box)
{
    constexpr int32_t keep_ticks = 10;
    for (tree_cell* cell : find_cells(box))
    {
        if (!boxes_touch(cell->bounds, box))
            continue;
        if (cell->capsules.empty())
            create_capsules(physics, *cell);
        cell->capsule_ticks_left = keep_ticks;
    }
}

void c_tree_manager::keep_vehicle_collisions(c_scene& scene)
{
    constexpr mm_vec3d margin = {10, 10, 10};
    for (const auto& entry : scene.local_vehicles->entries)
    {
        if (!entry->is_ready())
            continue;
        for (const auto& body : entry->vehicle->bodies)
        {
            if (!body->physics_object)
                continue;
            const mm_aabb box = aabb_transform(body->physics_object->transform, body->physics_object->local_bounds);
            keep_collisions(*scene.physics, {box.min - margin, box.max + margin});
        }
    }
}

void c_tree_manager::create_capsules(mm_physics_scene& physics, tree_cell& cell)
{
    // On a client, trees only stop characters; the server decides what vehicles do.
    const int32_t group = g_is_server ? 0 : 8, mask = g_is_server ? 0 : 0xa0;
    cell.capsules.resize(cell.trees.size());
    capsule_cells.push_back(&cell);
    for (uint32_t i = 0; i < cell.trees.size(); ++i)
    {
        if (cell.states[i].flags & tree_state::felled)
            continue;
        const mm_mat4d center = get_trunk_transform(cell, i, tree_height / 2);
        tree_cell::capsule& capsule = cell.capsules[i];
        capsule.user = {.kind = e_physics_user::tree, .index = i, .link = &cell};
        capsule.body = physics.create_capsule_tree(center.columns[3].xyz, trunk_radius,
                                                   tree_height * cell.trees[i].scale, 0, group, mask);
        capsule.body->owner = &capsule.user;
        physics.set_transform(capsule.body, center);
    }
}

static void destroy_tree_capsule(mm_physics_scene& physics, c_tree_manager::tree_cell::capsule& capsule)
{
    if (!capsule.body)
        return;
    capsule.body->owner = nullptr;
    physics.destroy_capsule_tree(std::exchange(capsule.body, nullptr));
}

void c_tree_manager::update_capsules(mm_physics_scene& physics)
{
    const auto expire = [&](tree_cell* cell)
    {
        if (cell->capsule_ticks_left-- > 0)
            return false;
        for (tree_cell::capsule& capsule : cell->capsules)
            destroy_tree_capsule(physics, capsule);
        cell->capsules = std::vector<tree_cell::capsule>();
        return true;
    };
    std::erase_if(capsule_cells, expire);
}

// ---- Felling ----

void c_tree_manager::on_tree_contact(c_scene& scene, tree_cell& cell, uint32_t index)
{
    if (g_is_server)
        fell_tree(scene, cell, index, next_dynamic_id);
}

c_tree_manager::dynamic_tree& c_tree_manager::add_trunk(const c_scene& scene, uint32_t id, float scale,
                                                        tree_state state, const mm_mat4d& center)
{
    constexpr float trunk_mass = 2500;
    mm_physics_scene& physics = *scene.physics;
    while (dynamic_trees.size() >= max_dynamic_trees)
        physics.destroy_compound_shape(dynamic_trees.pop_front().body);
    dynamic_tree& tree = dynamic_trees.push_back({.id = id, .scale = scale, .state = state});
    tree.fire_effect = std::make_unique<c_particle_effect_forest_fire_object>(scene.particles->forest_fire_effects);

    tree.body =
        physics.create_compound_shape(center.columns[3].xyz, trunk_mass, 0, 0, /*driven*/ false, /*keep_awake*/ false);
    mm_mat4d trunk;
    trunk.columns[3].xyz.y = (tree_height / 2 - trunk_center_height) * scale;
    tree.body->add_child_box(trunk, trunk_radius, 4.75f * scale, trunk_radius);
    tree.body->owner = &dynamic_tree_user;
    physics.set_transform(tree.body, center);
    physics.set_damping(0.2f, 0.2f, tree.body);
    physics.set_deactivation_time(5, tree.body);
    tree.sent_transform = center;
    follow_trunk_body(tree);
    return tree;
}

namespace
{
struct trunk_record
{
    uint32_t id = 0;
    float scale = 1;
    uint32_t state = 0;
    mm_mat4d center;

    void serialize(mm_archive& archive)
    {
        archive.serialize("id", id);
        archive.serialize("scale", scale);
        archive.serialize("state", state);
        archive.serialize("center", center);
    }
};
} // namespace

void c_tree_manager::serialize_trunks(const c_scene& scene, mm_archive& archive)
{
    mm_ring_queue<trunk_record> trunks;
    for (const dynamic_tree& tree : dynamic_trees)
        trunks.push_back({tree.id, tree.scale, tree.state.to_word(), tree.body->transform});
    archive.serialize_list("trunks", "trunk", trunks);
    if (archive.is_writing())
        return;
    while (!dynamic_trees.empty())
        scene.physics->destroy_compound_shape(dynamic_trees.pop_front().body);
    for (const trunk_record& trunk : trunks)
    {
        const dynamic_tree& added =
            add_trunk(scene, trunk.id, clamped(trunk.scale, 0.1f, 10.0f),
                      tree_state::from_word(static_cast<uint16_t>(trunk.state)), make_rigid_transform(trunk.center));
        scene.physics->put_to_sleep(added.body); // the ground below it may not have loaded yet
    }
}

void c_tree_manager::fell_tree(c_scene& scene, tree_cell& cell, uint32_t index, uint32_t dynamic_id)
{
    constexpr uint32_t falling_sound = 84; // in the sound bank
    if (index >= cell.trees.size() || cell.states[index].flags & tree_state::felled)
        return;
    mm_physics_scene& physics = *scene.physics;
    if (index < cell.capsules.size())
        destroy_tree_capsule(physics, cell.capsules[index]);
    std::erase_if(cell.burning, [&](const tree_cell::burning_tree& entry) { return entry.index == index; });
    const mm_mat4d center = get_trunk_transform(cell, index, trunk_center_height);
    physics.set_activate(add_trunk(scene, dynamic_id, cell.trees[index].scale, cell.states[index], center).body);
    cell.states[index].flags |= tree_state::felled;
    cell.is_render_dirty = true;
    scene.positional_audio->play(scene.sound_bank->get_slot(falling_sound), center.columns[3].xyz, 10, 200, 1, 1, 0.5f);

    if (g_is_server)
    {
        unsent_changes.push_back({e_tree_change::felled, &cell, index, dynamic_id, 0});
        ++next_dynamic_id;
    }
}

c_tree_manager::dynamic_tree* c_tree_manager::find_dynamic_tree(uint32_t id)
{
    const auto found =
        std::find_if(dynamic_trees.begin(), dynamic_trees.end(), [&](const auto& tree) { return tree.id == id; });
    return found == dynamic_trees.end() ? nullptr : &*found;
}

// ---- Drawing ----

static void build_tree_instances(c_resource_manager_deferred& resources, c_tree_manager::tree_cell& cell)
{
    using tree_state = c_tree_manager::tree_state;
    if (!std::exchange(cell.is_render_dirty, false))
        return;
    std::vector<mm_mat4> instances[2];
    for (uint32_t i = 0; i < cell.trees.size(); ++i)
    {
        if (cell.states[i].flags & tree_state::felled)
            continue;
        mm_mat4& instance = instances[cell.states[i].flags & tree_state::burnt ? 1 : 0].emplace_back();
        for (uint32_t axis = 0; axis < 3; ++axis)
            instance.columns[axis].xyz = c_tree_manager::get_tree_rotation(i).columns[axis] * cell.trees[i].scale;
        instance.columns[3].xyz = cell.trees[i].position;
    }
    for (uint32_t i = 0; i < 2; ++i)
    {
        auto& [buffer, count] = cell.render_slots[i];
        count = static_cast<uint32_t>(instances[i].size());
        if (count > 0)
            resources.update_instance_buffer_subdata(buffer.get(),
                                                     {instances[i].data(), count * uint32_t{sizeof(mm_mat4)}});
    }
}

void c_tree_manager::keep_cells_rendered(c_resource_manager_deferred& resources, const mm_vec3d& viewpoint,
                                         float view_distance)
{
    constexpr int32_t keep_ticks = 60;
    const mm_vec3d reach = mm_vec3d{0.2, 0, 0.2} * view_distance;
    for (tree_cell* cell : find_cells({viewpoint - reach, viewpoint + reach}))
    {
        if (std::exchange(cell->render_ticks_left, keep_ticks) > 0)
            continue;
        for (tree_cell::render_slot& slot : cell->render_slots)
            resources.create_instance_buffer(static_cast<uint32_t>(cell->trees.size()), slot.instances.bind(resources));
        cell->is_render_dirty = true;
        build_tree_instances(resources, *cell);
        render_list.push_back(cell);
    }
}

void c_tree_manager::update_render_list(c_resource_manager_deferred& resources)
{
    const auto expire = [](tree_cell* cell)
    {
        if (--cell->render_ticks_left > 0)
            return false;
        for (tree_cell::render_slot& slot : cell->render_slots)
            slot = {};
        return true;
    };
    std::erase_if(render_list, expire);
    for (tree_cell* cell : render_list)
        build_tree_instances(resources, *cell);
}

uint32_t c_tree_manager::get_lod(const mm_vec3d& viewpoint, const mm_vec3d& point) const
{
    const double distance = vec3d_distance(viewpoint, point);
    return distance < lod_near ? 0 : distance < lod_far ? 1 : 2;
}

void c_tree_manager::set_detail_level(uint32_t level)
{
    lod_near = level == 1 ? -1 : level == 3 ? 1000 : 500;
    lod_far = level == 1 ? 500 : level == 3 ? 1500 : 1000;
}
