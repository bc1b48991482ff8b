// OpenGL depth, stencil, blend and cull state. Render thread only.
#pragma once

#include <cstdint>

// Depth and stencil comparisons, of the incoming value with the stored one.
enum class e_compare_function : uint8_t
{
    never,
    less,
    equal,
    less_or_equal,
    greater,
    not_equal,
    greater_or_equal,
    always
};

enum class e_blend_factor : uint8_t
{
    zero,
    one,
    source_color,
    target_alpha,
    one_minus_source_color,
    one_minus_target_alpha,
    source_alpha,
    target_color,
    one_minus_source_alpha,
    one_minus_target_color
};

enum class e_stencil_operation : uint8_t
{
    keep,
    increase, // increase and decrease wrap around.
    decrease,
    replace
};

enum class e_face : uint8_t
{
    front,
    back
};

struct mm_render_state
{
    static void set_cull_face(e_face face);
    static void set_cull_enabled(bool enabled);
    static void set_depth(bool test, bool write);
    static void clear_depth(); // of the bound target
    static void set_depth_func(e_compare_function function);
    static void set_depth_clamp(bool enabled);
    static void set_stencil_enabled(bool enabled);
    static void set_stencil_func(e_compare_function function, int32_t reference);
    // Sets the stencil operations for a failed depth test and for a passed one.
    static void set_stencil_op(e_face face, e_stencil_operation depth_fail, e_stencil_operation pass);
    static void set_blend_enabled(bool enabled);
    static void set_blend_func(e_blend_factor source, e_blend_factor target);
    static void set_polygon_offset_fill(bool enabled);
    static void set_polygon_offset(float factor, float units);
};
