#include "render/scene/screen_draw_renderer.h"

#include <cstddef>

#include "foundation/io/file_system.h"
#include "logic/microprocessor/microprocessor_screen.h"
#include "render/base/opengl.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_program.h"
#include "render/base/resources/resource_texture.h"

static_assert(sizeof(c_screen_vertex) == sizeof(mm_vf_pos_clr) &&
              offsetof(c_screen_vertex, color) == offsetof(mm_vf_pos_clr, color));
static_assert(sizeof(c_screen_text_vertex) == sizeof(mm_vf_pos_uv_clr) &&
              offsetof(c_screen_text_vertex, color) == offsetof(mm_vf_pos_uv_clr, color));

c_screen_draw_renderer::c_screen_draw_renderer(mm_resource_manager& manager)
    : resources(manager),
      plain_vertices(manager.buffers.add(std::make_unique<mm_resource_buffer_vertex_type<mm_vf_pos_clr>>(0))),
      text_vertices(manager.buffers.add(std::make_unique<mm_resource_buffer_vertex_type<mm_vf_pos_uv_clr>>(0)))
{
    plain.create_program(manager);
    textured.create_program(manager);
}

c_screen_draw_renderer::~c_screen_draw_renderer()
{
    resources.release_buffer(plain_vertices);
    resources.release_buffer(text_vertices);
    plain.release(resources);
    textured.release(resources);
}

template <class vertex_type>
static void upload_vertices(mm_resource_buffer& buffer, const std::vector<vertex_type>& vertices)
{
    buffer.resize(static_cast<uint32_t>(vertices.size()));
    std::memcpy(buffer.data.data, vertices.data(), buffer.data.size);
    buffer.upload();
}

void c_screen_draw_renderer::render(const c_screen_draw_list& list, uint32_t width, uint32_t height,
                                    const mm_resource_texture& font,
                                    const std::function<void(mm_color8 ground)>& draw_map)
{
    // Lines pass through whole coordinates, filled shapes end on them one row higher, and glyphs start half a pixel
    // earlier. All three cover the intended pixels if pixel (x, y) has its center at (x + 0.125, y - 0.125).
    static constexpr float left = -0.375f, top = -0.625f;
    static constexpr mm_color8 white = {255, 255, 255, 255};
    mm_mat4 projection;
    projection(0, 0) = 2 / static_cast<float>(width);
    projection(1, 1) = -2 / static_cast<float>(height);
    projection(0, 3) = -1 - left * projection(0, 0);
    projection(1, 3) = 1 - top * projection(1, 1);

    using e_kind = c_screen_draw_command::e_kind;
    for (const c_screen_draw_command& command : list.commands)
    {
        switch (command.kind)
        {
        case e_kind::lines:
        case e_kind::triangles:
            if (command.vertices.empty() || !plain.bind(projection))
                break;
            upload_vertices(*plain_vertices, command.vertices);
            plain.draw_arrays(*plain_vertices,
                              command.kind == e_kind::lines ? e_primitive::lines : e_primitive::triangles, {}, 1,
                              white);
            plain.unbind();
            break;
        case e_kind::text:
            if (command.text_vertices.empty() || !textured.bind(projection))
                break;
            upload_vertices(*text_vertices, command.text_vertices);
            textured.draw_arrays(*text_vertices, font, {}, 1, white);
            textured.unbind();
            break;
        case e_kind::map:
            if (draw_map)
                draw_map(command.color);
            break;
        case e_kind::clear:
            glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
            glDepthMask(GL_TRUE);
            set_clear_color(command.color);
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            break;
        }
    }
}
