// Small pictures of vehicle components and saved microcontrollers. They are drawn on the CPU when first shown.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"

#include <unordered_map>

class mm_resource_manager;
class mm_resource_texture;
struct c_triangle_mesh;
struct component_chooser_item;

class c_component_pictures
{
public:
    static constexpr uint32_t side = 128; // pixels

    explicit c_component_pictures(mm_resource_manager& resources) : resources(resources) {}
    ~c_component_pictures();

    // Call once per update. Each update draws a few pictures at most.
    void begin_update() { budget = pictures_per_update; }
    // Returns null for an item with an icon, and until this update's budget allows drawing the picture.
    const mm_resource_texture* find(const component_chooser_item& item);
    // Call when a microcontroller's file has changed.
    void forget(const component_chooser_item& item);

private:
    static constexpr uint32_t pictures_per_update = 4;

    mm_resource_manager& resources;
    std::unordered_map<const void*, mm_resource_texture*> textures; // by the item's definition or microcontroller
    uint32_t budget = pictures_per_update;
};

// Draws a mesh from above and in front, as large as fits. Returns RGBA rows, bottom row first.
mm_buffer draw_mesh_picture(const c_triangle_mesh& mesh, uint32_t side);
