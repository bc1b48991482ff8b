// Draws a script's monitor draw list with OpenGL. Render thread only.
#pragma once

#include <functional>

#include "foundation/math/vector.h"

class c_screen_draw_buffers;
class c_screen_draw_list;
class mm_resource_manager;
class mm_resource_program;
class mm_resource_texture;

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
    struct program // with where its values go
    {
        program(mm_resource_manager& manager, const char* path, bool is_textured);
        bool bind(const float (&projection)[16]) const;

        mm_resource_program& resource;
        const int32_t &position, &colour, &projection_matrix, &world_matrix, &alpha, &multiply_color;
        const int32_t* uv = nullptr;
        const int32_t* sampler = nullptr;
    };

    mm_resource_manager& resources;
    program plain, textured;
    c_screen_draw_buffers& buffers;
};
