#include "render/base/opengl.h"

#include "foundation/log.h"

inline namespace mm_opengl
{
#define DEFINE_OPENGL_FUNCTION(type, name) type name = nullptr;
OPENGL_FUNCTIONS(DEFINE_OPENGL_FUNCTION)
#undef DEFINE_OPENGL_FUNCTION
} // namespace mm_opengl

bool initialise_opengl(mm_opengl_function (*get_function)(const char* name))
{
    bool is_complete = true;
    const auto load = [&](const char* name)
    {
        const mm_opengl_function function = get_function(name);
        if (!function)
            log_line("OpenGL function %s is missing", name);
        is_complete &= function != nullptr;
        return function;
    };
#define LOAD_OPENGL_FUNCTION(type, name) name = reinterpret_cast<type>(load(#name));
    OPENGL_FUNCTIONS(LOAD_OPENGL_FUNCTION)
#undef LOAD_OPENGL_FUNCTION
    if (!is_complete)
        return false;

    // A core context refuses every draw call without a vertex array object.
    uint32_t vertex_array = 0;
    glGenVertexArrays(1, &vertex_array);
    glBindVertexArray(vertex_array);
    return true;
}

void bind_texture(uint32_t unit, uint32_t gl_texture)
{
    glActiveTexture(gl_texture_unit(unit));
    glBindTexture(GL_TEXTURE_2D, gl_texture);
}

static float to_unit_range(uint8_t channel)
{
    return static_cast<float>(channel) / 255;
}

void set_color_uniform(int32_t location, mm_color8 color)
{
    glUniform4f(location, to_unit_range(color.r), to_unit_range(color.g), to_unit_range(color.b),
                to_unit_range(color.a));
}

void set_clear_color(mm_color8 color)
{
    glClearColor(to_unit_range(color.r), to_unit_range(color.g), to_unit_range(color.b), to_unit_range(color.a));
}

void set_float_attribute(int32_t location, int32_t count, size_t stride, size_t offset)
{
    if (location >= 0)
        glVertexAttribPointer(static_cast<uint32_t>(location), count, GL_FLOAT, GL_FALSE, static_cast<int32_t>(stride),
                              reinterpret_cast<const void*>(offset));
}

void set_color_attribute(int32_t location, size_t stride, size_t offset)
{
    if (location >= 0)
        glVertexAttribPointer(static_cast<uint32_t>(location), 4, GL_UNSIGNED_BYTE, GL_TRUE,
                              static_cast<int32_t>(stride), reinterpret_cast<const void*>(offset));
}
