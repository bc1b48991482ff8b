// Everything that a tile holds while it is loaded: its objects and its sea floor.
//
// The tile state file is a string (u16 length, bytes) with the definition's path, followed by the definition's state.
// It is applied only if both the path and the state's size match. Else the tile keeps it, and writes it after its own.
#pragma once

#include "tiles/definition/tile_definition.h"
#include "tiles/streaming/sea_floor.h"

#include <vector>

class c_simulating_tile
{
public:
    c_simulating_tile(const mm_vec2i& tile, const mm_string& path);

    void build_sea_floor(std::span<const c_island_position> islands); // on any thread

    // Puts the loaded tile into the world. `state_file` may be empty.
    void activate(c_scene& scene, const mm_buffer& state_file);
    void deactivate(c_scene& scene);
    void apply_purchases(mm_physics_scene& physics); // to all purchase points

    // Returns the content of the state file; empty if no object has state.
    mm_buffer write_state_file(mm_physics_scene& physics);
    float get_sea_floor_height(double x, double z) const;

    const mm_vec2i index;
    const mm_string definition_path;
    const float tile_noise_a, tile_noise_b; // 0 to 1; vary smoothly from tile to tile
    c_scene_tile_definition definition;
    c_tile_physics_quadrant quadrants[4];
    std::vector<uint32_t> sea_animals; // ids of those that came with the tile; only on the server

private:
    void read_state_file(mm_physics_scene& physics, mm_buffer state_file);
    void link_lava_to_volcano(c_scene& scene);

    std::vector<mm_buffer> other_states; // of other versions of the definition, newest first
};

// Five octaves of value noise over tile indices.
float tile_noise(int32_t a, int32_t b, uint32_t seed);
