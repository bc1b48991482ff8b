// The ambient birds and fish of the world, and the disturbances that scare them. Logic thread only.
//
// Birds are local to each machine. Fish belong to the server. A spawn event carries no id: every machine counts the
// events itself, starting from the counter that it received on joining.
#pragma once

#include <memory>

#include "foundation/containers/ring_queue.h"
#include "wildlife/disturbance.h"

class c_fish;
class c_owned_mesh;
class c_pseudo_data_tile;
class c_scene;
class c_scene_bird;
class c_skeletal_animation;
class mm_archive;
class mm_camera;
class mm_immediate_drawing;
class mm_network_api;
class mm_physics_scene;

class c_wildlife_manager
{
public:
    static constexpr uint32_t fish_per_spawn_rate = 32;
    static constexpr uint32_t max_fish = 4096; // also limits those that are spawned on request

    c_wildlife_manager();
    ~c_wildlife_manager();

    // Activates the wildlife. A process that renders also loads the bird skeletons and the fish meshes.
    void load_models(c_scene& scene);
    // Deactivates the wildlife and removes all birds and fish.
    void unload_models(mm_physics_scene& physics);

    // `focus` is the local view's position; birds far from it are removed.
    void update(c_scene& scene, mm_network_api& network, const mm_vec3d& focus);
    void add_disturbance(const mm_vec3d& position, float radius); // applies to the next update

    // ---- Birds ----

    void spawn_birds(const c_pseudo_data_tile& tile);    // when the tile becomes active
    void forget_perches(const c_pseudo_data_tile& tile); // before the tile's perches are destroyed

    // ---- Fish ----

    // Creates a fish with the next id. Returns null for an unknown species.
    c_fish* add_fish(int32_t species, const mm_vec3d& position, const mm_vec3& heading, float scale);
    // Creates a fish on the server and on all clients. Does nothing while inactive or at max_fish.
    void spawn_fish(mm_network_api& network, int32_t species, const mm_vec3d& position, const mm_vec3& heading,
                    float scale);
    c_fish* find_fish(uint32_t uid) const;
    void remove_fish(mm_physics_scene& physics, uint32_t uid);
    void draw_fish_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const;

    // Reads or writes the fish and their id counter, for saves and joining players. Reading replaces the fish.
    void serialize(mm_archive& archive, mm_physics_scene& physics);

    mm_ring_queue<std::unique_ptr<c_scene_bird>> birds;
    mm_ring_queue<std::unique_ptr<c_fish>> fish;
    std::vector<c_owned_mesh> fish_meshes; // by species; empty where nothing is drawn
    c_wildlife_disturbances pending_disturbances;
    uint32_t fish_limit = fish_per_spawn_rate; // of natural spawning
    uint32_t next_fish_id = 0;
    bool active = false;

private:
    void update_birds(c_scene& scene, const mm_vec3d& focus, const c_wildlife_disturbances& disturbances);
    void update_fish(c_scene& scene, mm_network_api& network, const c_wildlife_disturbances& disturbances);
    void update_fish_population(c_scene& scene, mm_network_api& network);
    void spawn_fish_near(c_scene& scene, mm_network_api& network, const mm_vec3d& center);
    void despawn_fish(mm_physics_scene& physics, mm_network_api& network, uint32_t index);
    void clear_fish(mm_physics_scene& physics);

    std::vector<const c_skeletal_animation*> bird_models; // empty on the dedicated server
    uint32_t sync_cursor = 0;                             // the fish that is probed and sent in this tick
    uint32_t random_seed = 0;
};
