// Draws a script's monitor draw list with OpenGL. Render thread only.
#pragma once

#include <functional>

#include "foundation/math/vector.h"
#include "render/base/material.h"

class c_screen_draw_list;

class c_screen_draw_renderer
{
public:
    // Usable after the manager's next creation pass. The manager must outlive it.
    explicit c_screen_draw_renderer(mm_resource_manager& manager);
    ~c_screen_draw_renderer();
    c_screen_draw_renderer(const c_screen_draw_renderer&) = delete;
    c_screen_draw_renderer& operator=(const c_screen_draw_renderer&) = delete;

    // Draws into the bound target, which has the monitor's size. `draw_map` draws the map on the given background
    // color.
    void render(const c_screen_draw_list& list, uint32_t width, uint32_t height, const mm_resource_texture& font,
                const std::function<void(mm_color8 ground)>& draw_map);

private:
    mm_resource_manager& resources;
    mm_material_basic plain;
    mm_material_basic_texture textured;
    mm_resource_buffer* plain_vertices;
    mm_resource_buffer* text_vertices;
};
