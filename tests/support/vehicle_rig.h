// Builds vehicles from the definitions in rom/ and ticks them on a flat sea, as a server without players does.
//
//     vehicle_rig rig;
//     c_scene_vehicle& boat = rig.spawn(vehicle_design().fill({0, 0, 0}, {4, 0, 8})
//                                           .add("battery_small", {0, 1, 0}, R"(custom_name="Main")")
//                                           .add("motor", {2, 1, 0}).turn("0,0,1,0,1,0,-1,0,0")
//                                           .link({0, 1, 0}, {2, 1, 0}, e_logic_node_type::electric), {0, 1, 0});
//     rig.set_input(boat, {2, 2, 0}, 0.5f);
//     rig.tick(60);
//     EXPECT_GT(get_component<c_scene_vehicle_component_electric>(boat, {2, 1, 0}).speed, 1);
#pragma once

#include "foundation/io/file_system.h"
#include "network/network_api.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"

#include <functional>
#include <stdexcept>
#include <string>

// The text of a vehicle file. Unless turned, a component has the axes of its definition.
class vehicle_design
{
public:
    // `attributes` and `children` are XML for the component's "o" element, which holds its settings.
    vehicle_design& add(const std::string& definition, const mm_vec3i& voxel, const std::string& attributes = "",
                        const std::string& children = "");
    // These two change the component that was added last.
    vehicle_design& turn(const std::string& rotation); // nine numbers: the images of the x, y and z axes
    vehicle_design& mirror(uint32_t mirror_bits);

    // Boxes of blocks, both corners included. They leave out the positions of components already in this body.
    vehicle_design& fill(const mm_vec3i& min, const mm_vec3i& max, const std::string& definition = "01_block");
    vehicle_design& shell(const mm_vec3i& min, const mm_vec3i& max);

    // Starts another body; the first one has the id 1, the next one 2.
    vehicle_design& next_body();
    // Links the nodes at two voxels; for logic links `from` is the output.
    vehicle_design& link(const mm_vec3i& from, const mm_vec3i& to, e_logic_node_type type);
    // Fixes the first body in the world.
    vehicle_design& make_static();

    std::string to_xml() const;

private:
    struct part
    {
        std::string definition, attributes, children;
        mm_vec3i voxel;
        std::string rotation = "1,0,0,0,1,0,0,0,1";
        uint32_t mirror_bits = 0;
    };
    vehicle_design& add_box(const mm_vec3i& min, const mm_vec3i& max, const std::string& definition, bool is_hollow);

    std::vector<std::vector<part>> bodies{1};
    std::string links;
    bool is_static = false;
};

// Sets the role and restores it, and the game settings, afterwards. Failures throw, which fails the test.
class vehicle_rig
{
public:
    explicit vehicle_rig(bool is_server = true);
    ~vehicle_rig();

    // Loads and builds a vehicle as a first spawn. The position is that of voxel (0, 0, 0); sea level is y = 0.
    c_scene_vehicle& spawn(const vehicle_design& design, const mm_vec3d& position = {});
    c_scene_vehicle& spawn(const std::string& vehicle_file, const mm_mat4d& transform);
    // Unloads the vehicle and loads it again from the texts of its two files. The argument is destroyed.
    c_scene_vehicle& reload(c_scene_vehicle& vehicle);
    // Loads the vehicle as new, as its return to a workbench does. The argument is destroyed.
    c_scene_vehicle& reset(c_scene_vehicle& vehicle);
    void remove(c_scene_vehicle& vehicle);
    // Adds static ground, 2 km wide, whose top is at this height.
    mm_physics_scene_object& add_ground(double height);

    void tick(int count = 1);
    [[nodiscard]] bool run_until(const std::function<bool()>& is_done, int max_ticks);

    // Access to the logic node at a voxel, for bool, float and the other logic types. An input keeps the value unless a
    // link feeds it.
    template <class T> static void set_input(const c_scene_vehicle& vehicle, const mm_vec3i& voxel, const T& value)
    {
        get_logic_slot(vehicle, voxel, logic_node_type_of<T>, e_logic_node_mode::input).set_value(value);
    }
    template <class T> static const T& get_output(const c_scene_vehicle& vehicle, const mm_vec3i& voxel)
    {
        c_vehicle_logic_slot& slot = get_logic_slot(vehicle, voxel, logic_node_type_of<T>, e_logic_node_mode::output);
        return slot.as_output<T>()->value;
    }

    c_vehicle_build_services get_build_services();
    c_vehicle_tick_services get_tick_services();

    mm_file_system files;
    mm_platform platform;
    mm_network_api network; // has no peers; its request queue collects what components ask of the server
    c_scene scene;
    mm_physics_scene& physics = *scene.physics;
    c_vehicle_local_container& container = *scene.local_vehicles;
    float physics_rate = 180;
    std::vector<c_vehicle_damage> damages; // of all ticks
    uint32_t last_vehicle_id = 0;

private:
    c_scene_vehicle& load(uint32_t id, const std::string& vehicle_file, const mm_mat4d& transform, bool is_first_spawn,
                          bool is_reset = false);
    static c_vehicle_logic_slot& get_logic_slot(const c_scene_vehicle& vehicle, const mm_vec3i& voxel,
                                                e_logic_node_type type, e_logic_node_mode mode);

    const bool was_server;
};

template <class component_type = c_scene_vehicle_component_base>
component_type& get_component(const c_scene_vehicle& vehicle, const mm_vec3i& voxel)
{
    auto* const component = dynamic_cast<component_type*>(vehicle.find_component_at_voxel(voxel));
    if (!component)
        throw std::runtime_error("The vehicle has no component of this class at the voxel");
    return *component;
}
