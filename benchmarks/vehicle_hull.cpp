// Compares a floating hull's tick against a plain loop over its wet faces, and building a ship's hull against a flood
// fill of its bounding box.
#include "vehicle/body/hull/vehicle_hull.h"
#include "environment/ocean/scene_ocean.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "ratio.h"
#include "vehicle/body/hull/hull_forces.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/voxels/vehicle_body_physics_cells.h"

namespace
{

// A boat with a deck, pointed at both ends. Sizes in voxels of 0.25 m.
struct boat
{
    explicit boat(int32_t length) : length(length), width(length / 4), height(length / 5)
    {
        for (int32_t x = -width; x < width; ++x)
            for (int32_t y = 0; y < height; ++y)
                for (int32_t z = 0; z < length; ++z)
                    if (is_block(x, y, z))
                        blocks.push_back({x, y, z});
    }

    bool contains(int32_t x, int32_t y, int32_t z) const
    {
        const float along = static_cast<float>(2 * z + 1 - length) / static_cast<float>(length);
        const float depth = static_cast<float>(y + 1) / static_cast<float>(height);
        const float half_width = static_cast<float>(width) / 2 * (1 - along * along) * std::sqrt(depth);
        return z >= 0 && z < length && y >= 0 && y < height && std::abs(static_cast<float>(x) + 0.5f) < half_width;
    }

    bool is_block(int32_t x, int32_t y, int32_t z) const
    {
        return contains(x, y, z) && !(contains(x - 1, y, z) && contains(x + 1, y, z) && contains(x, y - 1, z) &&
                                      contains(x, y + 1, z) && contains(x, y, z - 1) && contains(x, y, z + 1));
    }

    void build(c_vehicle_hull& hull) const
    {
        hull.clear();
        for (const mm_vec3i& voxel : blocks)
        {
            hull.add_voxel(voxel, 0, {});
            for (uint32_t kind = 0; kind < 6; ++kind)
                hull.add_surface(voxel, {}, 1, voxel_face_kind_normal(kind));
        }
        c_vehicle_body_physics_cells cells;
        hull.build({}, {}, cells);
    }

    int32_t length, width, height;
    std::vector<mm_vec3i> blocks;
};

// Counts the cells reachable from outside without crossing a block. A border of occupied cells bounds the fill.
size_t flood_fill(const boat& ship)
{
    const size_t side_z = static_cast<size_t>(ship.length) + 4;
    const size_t side_yz = (static_cast<size_t>(ship.height) + 4) * side_z;
    const size_t side_x = 2 * static_cast<size_t>(ship.width) + 4;
    std::vector<uint8_t> is_taken(side_x * side_yz);
    const auto index = [&](int32_t x, int32_t y, int32_t z)
    {
        return static_cast<size_t>(x + ship.width + 2) * side_yz + static_cast<size_t>(y + 2) * side_z +
               static_cast<size_t>(z + 2);
    };
    for (int32_t x = -ship.width - 2; x < ship.width + 2; ++x)
        for (int32_t y = -2; y < ship.height + 2; ++y)
            for (int32_t z = -2; z < ship.length + 2; ++z)
                is_taken[index(x, y, z)] = x == -ship.width - 2 || x == ship.width + 1 || y == -2 ||
                                           y == ship.height + 1 || z == -2 || z == ship.length + 1;
    for (const mm_vec3i& v : ship.blocks)
        is_taken[index(v.x, v.y, v.z)] = 1;

    const size_t steps[] = {1, side_z, side_yz, size_t(0) - 1, size_t(0) - side_z, size_t(0) - side_yz};
    std::vector<size_t> open = {index(-ship.width - 1, -1, -1)};
    is_taken[open[0]] = 1;
    size_t count = 0;
    while (!open.empty())
    {
        const size_t at = open.back();
        open.pop_back();
        ++count;
        for (const size_t step : steps)
        {
            if (is_taken[at + step])
                continue;
            is_taken[at + step] = 1;
            open.push_back(at + step);
        }
    }
    return count;
}

void compare_tick(ratio_report& report, const char* name, int32_t length, const c_scene_ocean& ocean)
{
    const boat boat(length);
    c_vehicle_hull hull;
    boat.build(hull);

    // Submerge half of the boat.
    const mm_vec3d position = {300, ocean.get_surface_height({300, 0, 200}) - boat.height * 0.125, 200};
    mm_physics_scene_object_box object(position, {1, 1, 1}, 5000, 0, 0, false, false);
    object.linear_velocity = {1, 0.5f, 6};
    object.angular_velocity = {0.1f, 0.05f, 0.1f};
    c_vehicle_hull_inputs inputs;
    mat4d_set_rotation_euler(inputs.world_transform, 0.05, 0.7, 0.1);
    inputs.world_transform.columns[3].xyz = position;
    hull.set_tick_inputs(inputs, ocean, object);
    hull.sample_water();

    struct looked_at
    {
        const c_hull_tree_face* face;
        float wet;
    };
    std::vector<looked_at> faces;
    walk_hull_tree(hull.face_tree, hull.get_ocean_grid(), inputs.world_transform,
                   [&](const c_hull_tree_node& node, float wet, const c_ocean_sample&)
                   {
                       for (const c_hull_tree_face& face : hull.face_tree.faces_of(node))
                           if (wet > 0)
                               faces.push_back({&face, wet});
                   });
    std::printf("%s: waves from %.1f to %.1f m, %zu faces, %zu and %zu nodes\n", name, hull.get_ocean_grid().min_height,
                hull.get_ocean_grid().max_height, faces.size(), hull.face_tree.nodes.size(),
                hull.volume_tree.nodes.size());

    const c_hull_motion motion = {object.mass, object.linear_velocity, object.angular_velocity, {}, {},
                                  position,    length * 0.25f,         hull.get_outer_area()};
    report.compare(
        name, 2.5, [&] { hull.sample_water(); },
        [&]
        {
            c_hull_forces forces(motion, inputs.world_transform, nullptr);
            for (const looked_at& at : faces)
            {
                const mm_vec3d position = inputs.world_transform * vec3d_init_from_vec3(at.face->center);
                c_ocean_sample surface;
                hull.get_ocean_grid().sample(position.x, position.z, surface);
                forces.add_faces({at.face, 1}, at.wet, surface);
            }
            keep(forces);
        });
}

} // namespace

int main()
{
    g_is_server = true;
    c_scene_ocean ocean;
    uint32_t random_state = 1;
    ocean.start_session(random_state, nullptr);
    for (uint32_t tick = 1; tick < 100; ++tick)
        ocean.update(tick);

    ratio_report report;
    compare_tick(report, "tick of a boat of 4 m", 16, ocean);
    compare_tick(report, "tick of a boat of 12 m", 48, ocean);
    compare_tick(report, "tick of a ship of 50 m", 200, ocean);

    const boat ship(200);
    c_vehicle_hull hull;
    report.compare(
        "hull of a ship of 50 m", 100, [&] { ship.build(hull); }, [&] { keep(flood_fill(ship)); });
    std::printf("its area %.1f m2, volume %.1f m3, %u rooms\n", hull.get_outer_area(), hull.get_interior_volume(),
                hull.compartments.count());
    return report.exit_code();
}
