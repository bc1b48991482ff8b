#include "render/base/render_state.h"

#include "render/base/opengl.h"

// In the order of the enumerations.
static constexpr uint32_t compare_functions[] = {GL_NEVER,   GL_LESS,     GL_EQUAL,  GL_LEQUAL,
                                                 GL_GREATER, GL_NOTEQUAL, GL_GEQUAL, GL_ALWAYS};
static constexpr uint32_t blend_factors[] = {GL_ZERO,
                                             GL_ONE,
                                             GL_SRC_COLOR,
                                             GL_DST_ALPHA,
                                             GL_ONE_MINUS_SRC_COLOR,
                                             GL_ONE_MINUS_DST_ALPHA,
                                             GL_SRC_ALPHA,
                                             GL_DST_COLOR,
                                             GL_ONE_MINUS_SRC_ALPHA,
                                             GL_ONE_MINUS_DST_COLOR};
static constexpr uint32_t stencil_operations[] = {GL_KEEP, GL_INCR_WRAP, GL_DECR_WRAP, GL_REPLACE};
static constexpr uint32_t faces[] = {GL_FRONT, GL_BACK};

template <class enumeration, uint32_t count> static uint32_t to_gl(const uint32_t (&values)[count], enumeration value)
{
    const auto index = static_cast<uint32_t>(value);
    return index < count ? values[index] : 0;
}

static void set_enabled(uint32_t capability, bool enabled)
{
    if (enabled)
        glEnable(capability);
    else
        glDisable(capability);
}

void mm_render_state::set_cull_face(e_face face)
{
    if (const uint32_t known = to_gl(faces, face))
        glCullFace(known);
}

void mm_render_state::set_cull_enabled(bool enabled)
{
    set_enabled(GL_CULL_FACE, enabled);
}

void mm_render_state::set_depth(bool test, bool write)
{
    set_enabled(GL_DEPTH_TEST, test);
    glDepthMask(write);
}

void mm_render_state::clear_depth()
{
    glDepthMask(GL_TRUE);
    glClear(GL_DEPTH_BUFFER_BIT);
}

void mm_render_state::set_depth_func(e_compare_function function)
{
    glDepthFunc(to_gl(compare_functions, function));
}

void mm_render_state::set_depth_clamp(bool enabled)
{
    set_enabled(GL_DEPTH_CLAMP, enabled);
}

void mm_render_state::set_stencil_enabled(bool enabled)
{
    set_enabled(GL_STENCIL_TEST, enabled);
}

void mm_render_state::set_stencil_func(e_compare_function function, int32_t reference)
{
    glStencilFunc(to_gl(compare_functions, function), reference, 0xFF);
}

void mm_render_state::set_stencil_op(e_face face, e_stencil_operation depth_fail, e_stencil_operation pass)
{
    if (const uint32_t known = to_gl(faces, face))
        glStencilOpSeparate(known, GL_KEEP, to_gl(stencil_operations, depth_fail), to_gl(stencil_operations, pass));
}

void mm_render_state::set_blend_enabled(bool enabled)
{
    set_enabled(GL_BLEND, enabled);
}

void mm_render_state::set_blend_func(e_blend_factor source, e_blend_factor target)
{
    glBlendFunc(to_gl(blend_factors, source), to_gl(blend_factors, target));
}

void mm_render_state::set_polygon_offset_fill(bool enabled)
{
    set_enabled(GL_POLYGON_OFFSET_FILL, enabled);
}

void mm_render_state::set_polygon_offset(float factor, float units)
{
    glPolygonOffset(factor, units);
}
