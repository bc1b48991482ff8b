// The developer's view of the world: its internal state as lines and boxes over the picture.
#pragma once

#include <cstdint>
#include <span>

class c_scene;
class mm_camera;
class mm_immediate_drawing;

// The views of a developer. Tiles, vehicles and objects define further flags of the same set.
enum e_scene_debug_flag : uint32_t
{
    scene_debug_characters = 0x200,
    scene_debug_islands = 0x400,
    scene_debug_bounds = 0x1000,
    scene_debug_tracks = 0x4000,
    scene_debug_trees = 0x8000,
    scene_debug_zones = 0x10000,
    scene_debug_wildlife = 0x80000,
    scene_debug_projectiles = 0x100000,
    scene_debug_environment = 0x200000
};

// Draws the views that `flags` selects into the bound target. `component_types` has a flag for each component type
// whose debug overlay is shown. The world must not change during the call.
void draw_scene_debug(const c_scene& scene, mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t flags,
                      std::span<const bool> component_types);
