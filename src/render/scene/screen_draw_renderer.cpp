#include "render/scene/screen_draw_renderer.h"

#include <cstddef>

#include "foundation/io/file_system.h"
#include "logic/microprocessor/microprocessor_screen.h"
#include "render/base/opengl.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_program.h"
#include "render/base/resources/resource_texture.h"

// One buffer for all vertices in turn.
class c_screen_draw_buffers final : public mm_resource
{
public:
    void create(mm_file_system&) override
    {
        glGenVertexArrays(2, vertex_arrays);
        glGenBuffers(1, &vertices);
    }
    void release() override
    {
        glDeleteVertexArrays(2, vertex_arrays);
        glDeleteBuffers(1, &vertices);
    }

    uint32_t vertex_arrays[2] = {}; // without and with a texture
    uint32_t vertices = 0;
};

c_screen_draw_renderer::program::program(mm_resource_manager& manager, const char* path, bool is_textured)
    : resource(*manager.create_program(mm_file_root::system, path)),
      position(resource.add_attribute("vertexPosition_in")),
      colour(resource.add_attribute("vertexColor_in")),
      projection_matrix(resource.add_uniform("mat_view_proj")),
      world_matrix(resource.add_uniform("mat_world")),
      alpha(resource.add_uniform("alpha")),
      multiply_color(resource.add_uniform("multiply_color"))
{
    if (!is_textured)
        return;
    uv = &resource.add_attribute("vertexCoord0_in");
    sampler = &resource.add_uniform("textureDiffuse");
}

bool c_screen_draw_renderer::program::bind(const float (&projection)[16]) const
{
    static constexpr float identity[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    if (!resource.bind())
        return false;
    glUniformMatrix4fv(projection_matrix, 1, GL_FALSE, projection);
    glUniformMatrix4fv(world_matrix, 1, GL_FALSE, identity);
    glUniform1f(alpha, 1);
    glUniform4f(multiply_color, 1, 1, 1, 1);
    return true;
}

c_screen_draw_renderer::c_screen_draw_renderer(mm_resource_manager& manager)
    : resources(manager),
      plain(manager, "basic_shader_color", false),
      textured(manager, "basic_shader_color_texture", true),
      buffers(*manager.buffers.add(std::make_unique<c_screen_draw_buffers>()))
{
}

c_screen_draw_renderer::~c_screen_draw_renderer()
{
    resources.buffers.release_resource(&buffers);
    resources.programs.release_resource(&plain.resource);
    resources.programs.release_resource(&textured.resource);
}

static void set_attribute(int32_t location, int32_t count, uint32_t type, bool normalized, size_t stride, size_t offset)
{
    glVertexAttribPointer(static_cast<uint32_t>(location), count, type, normalized, static_cast<int32_t>(stride),
                          reinterpret_cast<const void*>(offset));
}

template <class vertex_type> static void send_vertices(const std::vector<vertex_type>& vertices)
{
    glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(vertices.size() * sizeof(vertex_type)), vertices.data(),
                 GL_STREAM_DRAW);
}

void c_screen_draw_renderer::render(const c_screen_draw_list& list, uint32_t width, uint32_t height,
                                    const mm_resource_texture& font,
                                    const std::function<void(mm_color8 ground)>& draw_map)
{
    // Lines run through whole coordinates, areas end there, one row higher, and characters begin half a pixel before.
    // All of them fill the pixels that they mean when pixel (x, y) has its middle at (x + 0.125, y - 0.125).
    static constexpr float left = -0.375f, top = -0.625f;
    const float scale_x = 2 / static_cast<float>(width), scale_y = -2 / static_cast<float>(height);
    const float projection[16] = {scale_x,           0, 0, 0, 0, scale_y, 0, 0, 0, 0, 1, 0, -1 - left * scale_x,
                                  1 - top * scale_y, 0, 1};

    using e_kind = c_screen_draw_command::e_kind;
    for (const c_screen_draw_command& command : list.commands)
    {
        // Each time, because the map may have bound its own.
        glBindVertexArray(buffers.vertex_arrays[command.kind == e_kind::text]);
        glBindBuffer(GL_ARRAY_BUFFER, buffers.vertices);
        switch (command.kind)
        {
        case e_kind::lines:
        case e_kind::triangles:
            if (command.vertices.empty() || !plain.bind(projection))
                break;
            send_vertices(command.vertices);
            set_attribute(plain.position, 3, GL_FLOAT, false, sizeof(c_screen_vertex), 0);
            set_attribute(plain.colour, 4, GL_UNSIGNED_BYTE, true, sizeof(c_screen_vertex),
                          offsetof(c_screen_vertex, colour));
            glDrawArrays(command.kind == e_kind::lines ? GL_LINES : GL_TRIANGLES, 0,
                         static_cast<int32_t>(command.vertices.size()));
            break;
        case e_kind::text:
            if (command.text_vertices.empty() || !textured.bind(projection))
                break;
            glActiveTexture(GL_TEXTURE0);
            glBindTexture(GL_TEXTURE_2D, font.gl_texture);
            glUniform1i(*textured.sampler, 0);
            send_vertices(command.text_vertices);
            set_attribute(textured.position, 3, GL_FLOAT, false, sizeof(c_screen_text_vertex), 0);
            set_attribute(*textured.uv, 2, GL_FLOAT, false, sizeof(c_screen_text_vertex),
                          offsetof(c_screen_text_vertex, u));
            set_attribute(textured.colour, 4, GL_UNSIGNED_BYTE, true, sizeof(c_screen_text_vertex),
                          offsetof(c_screen_text_vertex, colour));
            glDrawArrays(GL_TRIANGLES, 0, static_cast<int32_t>(command.text_vertices.size()));
            break;
        case e_kind::map:
            if (draw_map)
                draw_map(command.colour);
            break;
        case e_kind::clear:
            glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
            glDepthMask(GL_TRUE);
            const auto channel = [](uint8_t value) { return static_cast<float>(value) / 255; };
            glClearColor(channel(command.colour.r), channel(command.colour.g), channel(command.colour.b),
                         channel(command.colour.a));
            glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
            break;
        }
    }
    glBindVertexArray(0);
}
