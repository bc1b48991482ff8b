// The passes over whole images, and the debug views. Each draws every pixel of its target, so few need a clear.

#include "platform/platform.h"
#include "render/scene/passes/render_frame.h"

static void bind_output(const mm_platform& platform, const mm_resource_target* target)
{
    if (target)
        return target->bind();
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    glViewport(0, 0, platform.window_width, platform.window_height);
}

void copy_scene_depth(const mm_platform& platform, const c_render_target_set& targets, const mm_resource_target* target)
{
    targets.gbuffer->blit_to(target, /*copy_color*/ false, /*copy_depth*/ true, /*copy_stencil*/ false);
    bind_output(platform, target);
}

void bind_frame_target(const mm_platform& platform, const mm_resource_target* target)
{
    bind_output(platform, target);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glClearColor(2.0f / 3, 2.0f / 3, 2.0f / 3, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
}

void c_render_frame::bind_output() const
{
    bind_frame_target(platform, set.output);
}

void c_render_frame::draw_depth_pyramid(uint32_t depth_texture) const
{
    targets.depth_pyramid->bind();
    set_depth(false, false);
    c_material_pass pass = begin(e_material::downsample_depth, screen);
    pass.set("mat_proj", view.projection);
    pass.set_texture("gdepth", depth_texture);
    pass.draw(renderer.screen_quad);
}

void c_render_frame::draw_filter(e_material id, const mm_resource_target& source) const
{
    c_material_pass pass = begin(id, screen);
    pass.set_texture("texture_diffuse", source.color.gl_texture);
    pass.draw(renderer.screen_quad);
}

void c_render_frame::draw_ssao() const
{
    targets.ssao_target->bind();
    {
        const uint32_t quality = targets.ssao_quality;
        const std::vector<mm_vec3>& kernel = renderer.ssao_kernels[quality == 2                   ? 1
                                                                   : quality == 3 || quality == 4 ? 2
                                                                                                  : 0];
        c_material_pass pass = begin(e_material::ssao, screen);
        set_gbuffer(pass);
        pass.set_texture("texture_noise", renderer.ssao_noise);
        pass.set_array("sample_kernel", kernel);
        pass.set("kernel_size", static_cast<int32_t>(kernel.size()));
        pass.draw(renderer.screen_quad);
    }
    targets.ssao_blur_target->bind();
    draw_filter(e_material::ssao_blur_horizontal, *targets.ssao_target);
    targets.ssao_target->bind();
    draw_filter(e_material::ssao_blur_vertical, *targets.ssao_blur_target);
}

void c_render_frame::blur_target(const mm_resource_target& target, const mm_resource_target& temporary, float radius,
                                 bool is_depth_aware) const
{
    const auto blur =
        [&](e_material id, const mm_resource_target& source, const mm_resource_target& destination, uint32_t size)
    {
        destination.bind();
        c_material_pass pass = begin(id, screen);
        pass.set_texture("texture_diffuse", source.color.gl_texture);
        pass.set_texture("depth_pyramid", targets.depth_pyramid->color.gl_texture);
        pass.set("blur_radius", radius);
        pass.set("blur_size", 1 / static_cast<float>(size));
        pass.draw(renderer.screen_quad);
    };
    blur(is_depth_aware ? e_material::blur_horizontal_depth : e_material::blur_horizontal, target, temporary,
         target.width);
    blur(is_depth_aware ? e_material::blur_vertical_depth : e_material::blur_vertical, temporary, target,
         target.height);
}

void c_render_frame::draw_post_processing() const
{
    const mm_resource_target *image = targets.light_target, *spare = targets.post_target;
    if (targets.antialiasing_mode == e_antialiasing_mode::taa)
    {
        spare->bind();
        c_material_pass pass = begin(e_material::temporal_aa, screen);
        set_gbuffer(pass);
        const mm_resource_target* const history =
            std::exchange(targets.history_invalid, false) ? image : targets.history_target;
        pass.set_texture("texture_diffuse", image->color.gl_texture);
        pass.set_texture("texture_color_last_frame", history->color.gl_texture);
        pass.set_texture("texture_noise", renderer.blue_noise);
        pass.set("rand_offset", make_random_pair());
        pass.draw(renderer.screen_quad);
        std::swap(image, spare);
        image->blit_to(targets.history_target, true, false, false);
    }
    if (targets.bloom_enabled)
    {
        spare->bind();
        draw_filter(e_material::brightness_filter, *image);
        for (uint32_t i = 0; i < targets.bloom_levels.size(); ++i)
        {
            targets.bloom_levels[i]->bind();
            draw_filter(e_material::downsample, i == 0 ? *spare : *targets.bloom_levels[i - 1]);
            blur_target(*targets.bloom_levels[i], *targets.bloom_blur_levels[i], 10, /*is_depth_aware*/ false);
        }
    }
    if (targets.motion_blur_enabled && !set.has_editor_lighting())
    {
        const float random = make_random_pair().x;
        for (int round = 0; round < 2; ++round, std::swap(image, spare))
        {
            spare->bind();
            c_material_pass pass = begin(e_material::motion_blur, screen);
            set_gbuffer(pass);
            pass.set_texture("texture_diffuse", image->color.gl_texture);
            pass.set("rand_offset", mm_vec2{static_cast<float>(++renderer.motion_blur_counter / 2 % 2), random});
            pass.draw(renderer.screen_quad);
        }
    }
    if (targets.antialiasing_mode == e_antialiasing_mode::fxaa)
    {
        spare->bind();
        draw_tonemap(*image);
        bind_output();
        draw_filter(e_material::fxaa, *spare);
    }
    else
    {
        bind_output();
        draw_tonemap(*image);
    }
}

void c_render_frame::draw_tonemap(const mm_resource_target& image) const
{
    static constexpr const char* bloom_samplers[] = {"textures_bloom[0]", "textures_bloom[1]", "textures_bloom[2]",
                                                     "textures_bloom[3]", "textures_bloom[4]"};

    const c_tonemap_settings& settings = set.tonemap;
    c_material_pass pass = begin(e_material::tonemap, screen);
    pass.set_texture("texture_diffuse", image.color.gl_texture);
    for (uint32_t i = 0; i < std::size(bloom_samplers) && i < targets.bloom_levels.size(); ++i)
        pass.set_texture(bloom_samplers[i], targets.bloom_levels[i]->color.gl_texture);
    pass.set("is_bloom_enabled", !targets.bloom_levels.empty());
    pass.set("color_mode", settings.color_mode);
    pass.set("color_mode_factor", settings.color_mode_factor);
    pass.set("exposure", settings.exposure);
    pass.set("has_film_grain", settings.has_film_grain);
    pass.set("grain_strength", settings.grain_strength);
    pass.set("vignette_mode", settings.vignette_mode);
    pass.set("vignette_distance_threshold", settings.vignette_distance_threshold);
    pass.set("vignette_strength", settings.vignette_strength);
    pass.set("vignette_color", settings.vignette_color);
    pass.set("contrast", settings.contrast);
    pass.set("screen_aspect", settings.screen_aspect);
    pass.set("noise_offset", make_random_pair());
    pass.draw(renderer.screen_quad);
}

void c_render_frame::draw_gbuffer_view() const
{
    bind_output();
    c_material_pass pass = begin(e_material::debug, screen);
    set_gbuffer(pass);
    pass.set_texture("texture_ssao", targets.ssao_target->color.gl_texture);
    pass.set("texture_index", renderer.debug_gbuffer_channel % 6);
    pass.draw(renderer.screen_quad);
}

void c_render_frame::draw_stencil_view() const
{
    constexpr int32_t flat_color_channel = 6;

    set_cull_enabled(true);
    cull_front(false);
    set_depth_func(e_compare_function::less_or_equal);
    set_depth(false, false);
    // The output may have no stencil, so the colors are drawn into the post target and copied from there.
    targets.post_target->copy_stencil_from(*targets.water_depth_target);
    targets.post_target->bind_and_clear({0, 0, 0, 255}, false);
    set_stencil_enabled(true);
    glStencilMask(0);
    {
        c_material_pass pass = begin(e_material::debug, screen);
        pass.set("texture_index", flat_color_channel);
        for (int32_t count = -3; count <= 3; ++count)
        {
            const float shade = 1 - 0.1f * static_cast<float>(std::abs(count));
            set_stencil_func(e_compare_function::equal, count & 0xFF); // Counting wraps around.
            pass.set("color_override", count < 0   ? mm_vec3{shade, 0, 0}
                                       : count > 0 ? mm_vec3{0, 0, shade}
                                                   : mm_vec3{1, 1, 1});
            pass.draw(renderer.screen_quad);
        }
    }
    set_stencil_enabled(false);
    bind_output();
    draw_filter(e_material::light_spot_volume_composite, *targets.post_target); // A plain copy.
}
