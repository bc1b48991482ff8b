// The world's volcanoes. They are simulated and saved whether or not their tile is loaded. Logic thread only.
//
// Every machine runs the same eruption, started by one event; only the server applies damage and throws lava bombs.
#pragma once

#include "foundation/containers/shared_ptr.h"
#include "foundation/math/vector.h"
#include "render/base/resources/owned_resource.h"

class c_particle_emitter;
class c_scene;
class c_scene_object_volcano_marker;
class mm_archive;
class mm_network_api;
struct c_scene_volcanic_source;

class c_volcano_manager
{
public:
    struct volcano
    {
        volcano();
        ~volcano();

        void serialize(mm_archive& archive);
        void load_heightmaps(mm_file_system& files, c_resource_manager_deferred* resources);
        void trigger_eruption(); // starts the rumble that leads to one, unless one is under way
        void update(c_scene& scene, mm_network_api& network);

        float sample_heightmap(const mm_vec3d& point) const; // the slope's height in meters
        float get_lava_factor(const mm_vec3d& point) const;  // 1 inside the eruption's cloud, fading to 0 around it

        mm_vec2i tile;
        mm_vec3d position;
        float radius = 1; // of the crater
        mm_string heightmap_filename;
        mm_vec3 heightmap_size; // the map is centered on the tile
        float eruption_radius = 0;
        bool is_eruption_capable = true;
        bool is_eruption_triggered = false;
        bool is_erupting = false;
        float eruption_anim_prev = 0; // the progress in the previous tick
        float eruption_anim_next = 0; // the eruption's progress, 0 to 1
        float volcanic_heat = 0;      // 0 to 1; scales the damage of the tile's lava surfaces
        float rumble_volume = 0;      // 0 to 1
        uint32_t eruption_ticks = 0;  // until the next lava bomb
        uint32_t particle_effect = 0; // nonzero adds a steam plume to a volcano that cannot erupt
        mm_vec3 particle_offset;
        float particle_radius = 0;

        c_owned_texture heightmap_texture;
        uint32_t heightmap_width = 0;
        std::vector<uint8_t> heightmap; // in rows of equal z
        std::vector<uint8_t> noise;     // makes the lava front ragged, once around the compass

    private:
        void start_erupting(c_scene& scene);
        void update_eruption(c_scene& scene, mm_network_api& network);
        void update_heat_source(c_scene& scene);
        void emit_smoke(c_scene& scene);
        void apply_lava_damage(c_scene& scene, mm_network_api& network) const;
        void throw_lava_bomb(c_scene& scene, mm_network_api& network);

        mm_shared_ptr<c_particle_emitter> smoke_emitter, splash_emitter, steam_emitter;
        mm_shared_ptr<c_scene_volcanic_source> heat_source;
    };

    // Returns the tile's volcano, creating it if there is none. Call load_heightmaps afterwards.
    volcano& add_from_marker(const mm_vec2i& tile, const c_scene_object_volcano_marker& marker);
    volcano* find_by_tile(const mm_vec2i& tile) const; // null if there is none, as below
    volcano* find_nearest(const mm_vec3d& position) const;
    void load_heightmaps(mm_file_system& files, c_resource_manager_deferred* resources);
    void update(c_scene& scene, mm_network_api& network);
    void serialize(mm_archive& archive); // reading updates the records of known tiles in place

    // Makes the nearest volcano erupt and calls "onVolcano" (server only). Returns false if its tile isn't simulating.
    bool erupt_nearest(c_scene& scene, mm_network_api& network, const mm_vec3d& position);
    float get_camera_shake(const mm_vec3d& point) const; // 0 to 0.75

    std::vector<std::unique_ptr<volcano>> volcanoes; // never removed; lava surfaces point to them
};
