#include "render/base/ui/ui_drawer.h"

#include "render/base/opengl.h"
#include "render/base/render_state.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"
#include "render/base/ui/ui_draw_context.h"

mm_ui_drawer::mm_ui_drawer(mm_resource_manager& resources)
    : resources(resources),
      quad_buffer(create_unit_quad_buffer(resources)),
      batch_buffer(resources.buffers.add(std::make_unique<mm_resource_buffer_vertex_type<mm_vf_pos_uv_clr>>(0)))
{
    material_basic.create_program(resources);
    material_basic_texture.create_program(resources);
    material_ui_quad.create(resources, *quad_buffer);
    material_ui_quad_texture.create(resources, *quad_buffer);
}

mm_ui_drawer::~mm_ui_drawer()
{
    material_basic.release(resources);
    material_basic_texture.release(resources);
    material_ui_quad.release(resources);
    material_ui_quad_texture.release(resources);
    resources.release_buffer(quad_buffer);
    resources.release_buffer(batch_buffer);
}

bool mm_ui_drawer::use(const mm_material_transformed& material, const mm_mat4& view_projection)
{
    if (bound == &material)
        return true;
    if (bound)
        bound->unbind();
    bound = material.bind(view_projection) ? &material : nullptr;
    return bound != nullptr;
}

// Maps the unit quad to the record's rectangle, rotated about its center.
static mm_mat4 get_quad_matrix(const mm_ui_drawing& drawing)
{
    const float cosine = std::cos(drawing.angle), sine = std::sin(drawing.angle);
    const mm_vec2 across = mm_vec2{cosine, sine} * drawing.size.x, up = mm_vec2{-sine, cosine} * drawing.size.y;
    const mm_vec2 corner = drawing.position + (drawing.size - across - up) * 0.5f;
    mm_mat4 world;
    world.columns[0].xyz = {across.x, across.y, 0};
    world.columns[1].xyz = {up.x, up.y, 0};
    world.columns[3].xyz = {corner.x, corner.y, 0};
    return world;
}

bool mm_ui_drawer::draw_one(const mm_ui_drawing& drawing, const mm_mat4& view_projection)
{
    const mm_ui_picture& picture = drawing.picture;
    const mm_uv_rectangle uv = {picture.uv_min.x, picture.uv_max.x, picture.uv_min.y, picture.uv_max.y};
    if (drawing.text)
    {
        if (!use(material_basic_texture, view_projection))
            return false;
        const mm_vec2 centre = drawing.position + drawing.size * 0.5f;
        mm_mat4 world;
        world.columns[3].xyz = {centre.x, centre.y, 0};
        material_basic_texture.draw_indexed(*drawing.text, *picture.texture, world, 1, drawing.color);
    }
    else if (drawing.target || picture.texture)
    {
        if (!use(material_ui_quad_texture, view_projection))
            return false;
        if (drawing.target)
            material_ui_quad_texture.draw_target(get_quad_matrix(drawing), *drawing.target, uv, drawing.color, 1);
        else
            material_ui_quad_texture.draw(get_quad_matrix(drawing), *picture.texture, uv, drawing.color, 1);
    }
    else
    {
        if (!use(material_ui_quad, view_projection))
            return false;
        material_ui_quad.draw(1, get_quad_matrix(drawing), drawing.color);
    }
    return true;
}

bool mm_ui_drawer::draw_batch(std::span<const mm_ui_drawing> sprites, const mm_mat4& view_projection)
{
    if (!use(material_basic_texture, view_projection))
        return false;
    batch_buffer->resize(6 * static_cast<uint32_t>(sprites.size()));
    auto vertex = batch_buffer->get_vertices().begin();
    for (const mm_ui_drawing& sprite : sprites)
    {
        const mm_vec2 points[] = {sprite.position, sprite.position + sprite.size};
        const mm_vec2 uvs[] = {sprite.picture.uv_min, sprite.picture.uv_max};
        for (const auto& [x, y] : {std::pair(0, 1), {0, 0}, {1, 0}, {1, 0}, {1, 1}, {0, 1}})
            *vertex++ = {{points[x].x, points[y].y, 0}, sprite.color, {uvs[x].x, uvs[y].y}};
    }
    batch_buffer->upload();
    material_basic_texture.draw_arrays(*batch_buffer, *sprites[0].picture.texture, {}, 1, {255, 255, 255, 255});
    return true;
}

// A texture without an image would sample as opaque black.
static bool is_drawable(const mm_ui_drawing& drawing)
{
    if (drawing.color.a == 0)
        return false;
    if (drawing.target)
        return drawing.target->color.gl_texture != 0;
    return drawing.picture.texture ? drawing.picture.texture->gl_texture != 0 : !drawing.text;
}

// Returns how many records at the front are unrotated sprites with the same texture and clip.
static size_t count_batchable(std::span<const mm_ui_drawing> drawings)
{
    const auto fits = [&first = drawings[0]](const mm_ui_drawing& drawing)
    {
        return drawing.picture.texture && !drawing.text && !drawing.target && drawing.angle == 0 &&
               drawing.picture.texture == first.picture.texture && drawing.clip == first.clip;
    };
    return static_cast<size_t>(std::ranges::find_if_not(drawings, fits) - drawings.begin());
}

static void apply_clip(const std::optional<mm_pixel_rectangle>& clip)
{
    if (!clip)
        return glDisable(GL_SCISSOR_TEST);
    glEnable(GL_SCISSOR_TEST);
    glScissor(clip->x, clip->y, clip->width, clip->height);
}

uint32_t mm_ui_drawer::draw(std::span<const mm_ui_drawing> drawings, const mm_mat4& view_projection)
{
    if (quad_buffer->gl_buffer == 0)
        return 0;
    mm_render_state::set_depth(false, false);
    mm_render_state::set_cull_enabled(false);
    mm_render_state::set_blend_enabled(true);
    mm_render_state::set_blend_func(e_blend_factor::source_alpha, e_blend_factor::one_minus_source_alpha);

    uint32_t call_count = 0;
    while (!drawings.empty())
    {
        size_t count = 1;
        if (is_drawable(drawings[0]))
        {
            apply_clip(drawings[0].clip);
            count = std::max(count, count_batchable(drawings));
            call_count +=
                count > 1 ? draw_batch(drawings.first(count), view_projection) : draw_one(drawings[0], view_projection);
        }
        drawings = drawings.subspan(count);
    }

    if (bound)
        std::exchange(bound, nullptr)->unbind();
    apply_clip({});
    mm_render_state::set_depth(true, true);
    mm_render_state::set_cull_enabled(true);
    return call_count;
}
