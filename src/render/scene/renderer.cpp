#include "render/scene/renderer.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

#include "foundation/io/file_system.h"
#include "foundation/math/random.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "render/base/resources/resource_target.h"
#include "render/base/resources/resource_texture.h"
#include "render/scene/draw_lists/render_resource_set.h"

c_frame_meshes get_frame_meshes(const c_render_resource_set& resources)
{
    c_frame_meshes meshes = {resources.sky_sphere.get_first_piece().geometry, resources.spot_cone.get(),
                             resources.light_quad.get()};
    for (uint32_t kind = 0; kind < 3; ++kind)
    {
        for (uint32_t level = 0; level < 3; ++level)
            meshes.foliage[kind][level] = c_mesh_slot::get_first_piece(resources.tree_mesh(kind, level)).geometry;
    }
    return meshes;
}

void c_render_target_set::create(mm_resource_manager& resources, const c_render_target_settings& settings)
{
    using enum e_target_format;
    *this = {settings};
    const char* const name = "mm_resource_target";
    const auto make = [&](uint32_t w, uint32_t h, e_target_format color, e_target_format depth_format)
    { return resources.create_target(w, h, color, depth_format, name); };

    constexpr uint32_t atlas_sides[] = {512, 512, 1024, 2048, 4096};
    const uint32_t side = shadow_resolution < std::size(atlas_sides) ? atlas_sides[shadow_resolution] : 1024;
    shadow_atlas = make(side, side, rgba8, depth_comparison);
    std::ranges::fill(shadow_cascade_sizes, side / 2);
    light_target = make(width, height, rgba16f, depth_stencil);
    post_target = make(width, height, rgba16f, depth_stencil);
    history_target = make(width, height, rgba16f, depth);
    depth_pyramid = resources.targets.add(std::make_unique<mm_resource_target_mipmapped>(width, height, r16f, 6, name));
    ssao_target = make(width / 2, height / 2, r8, depth);
    ssao_blur_target = make(width / 2, height / 2, r8, depth);
    gbuffer = resources.targets.add(std::make_unique<mm_resource_target_multiple>(
        width, height, std::vector{rgba16f, rgba8, rg16f}, depth_stencil, name));
    if (ocean_foam_enabled)
        foam_depth_target = make(width, height, r16f, depth_stencil);
    light_volume_target = make(width / light_volume_divisor, height / light_volume_divisor, rgba16f, depth);
    light_volume_blur_target = make(width / light_volume_divisor, height / light_volume_divisor, rgba16f, depth);
    for (uint32_t level = 1; bloom_enabled && level <= 5; ++level)
    {
        bloom_levels.push_back(make(width >> level, height >> level, rgba16f, depth));
        bloom_blur_levels.push_back(make(width >> level, height >> level, rgba16f, depth));
    }
    rain_depth_target = make(128, 128, none, depth);
    water_height_target = make(1024, 1024, r16f, depth);
    water_depth_target = make(width, height, r16f, depth_stencil);
    heat_target = make(512, 512, rgba16f, depth);
    heat_blur_target = make(512, 512, rgba16f, depth);
}

void c_render_target_set::release(mm_resource_manager& resources)
{
    resources.targets.release_resource(gbuffer);
    resources.targets.release_resource(depth_pyramid);
    for (mm_resource_target* target :
         {light_target, history_target, post_target, ssao_target, ssao_blur_target, light_volume_target,
          light_volume_blur_target, foam_depth_target, rain_depth_target, water_depth_target, water_height_target,
          shadow_atlas, heat_target, heat_blur_target})
        resources.targets.release_resource(target);
    for (uint32_t i = 0; i < bloom_levels.size(); ++i)
    {
        resources.targets.release_resource(bloom_levels[i]);
        resources.targets.release_resource(bloom_blur_levels[i]);
    }
    *this = {};
}

void c_renderer::release(mm_resource_manager& resources)
{
    for (c_scene_material& material : materials)
        material.release(resources);
    main_targets.release(resources);
    secondary_targets.release(resources);
    for (mm_resource_target*& target : spot_shadow_maps)
        resources.targets.release_resource(std::exchange(target, nullptr));
    for (mm_resource_texture** texture :
         {&fractal_noise[0], &fractal_noise[1], &blue_noise, &white_noise, &foam_falloff, &ssao_noise})
        resources.textures.release_resource(std::exchange(*texture, nullptr));
    screen_quad.release(resources);
    screen_quad_colored.release(resources);
    screen_quad_lit.release(resources);
}

void c_renderer::create_ssao_samples(mm_resource_manager& resources)
{
    const auto random_unit = [] { return static_cast<float>(mm_rand()) / 32767; };
    const auto random_direction = [&]
    {
        const float z = random_unit() * 2 - 1, y = random_unit() * 2 - 1, x = random_unit() * 2 - 1;
        return vec3_normalized({x, y, z});
    };
    constexpr uint32_t kernel_sizes[] = {7, 10, 15};
    for (uint32_t k = 0; k < 3; ++k)
    {
        ssao_kernels[k].resize(kernel_sizes[k]);
        for (uint32_t i = 0; i < kernel_sizes[k]; ++i)
        {
            const mm_vec3 direction = random_direction();
            const float t = static_cast<float>(i) / static_cast<float>(kernel_sizes[k]);
            ssao_kernels[k][i] = direction * ((random_unit() * 0.95f + 0.05f) * (t * t * 0.4f + 0.6f));
        }
    }

    mm_vec4 texels[16];
    for (mm_vec4& texel : texels)
        texel = {random_direction(), random_unit()};
    mm_buffer pixels;
    pixels.resize(sizeof(texels));
    std::memcpy(pixels.data, texels, sizeof(texels));
    ssao_noise =
        resources.create_texture(mm_file_root::plain_too, "", {e_texture_filter::nearest, e_texture_filter::nearest});
    [[maybe_unused]] const bool is_set = ssao_noise->set_texture_data(/*four floats*/ 5, 4, 4, pixels);
    mm_assert(is_set);
}

void c_renderer::initialise(const mm_platform& platform, const c_application_data& application_data,
                            mm_resource_manager& resources, const c_persistent_data_graphics::data& graphics)
{
    std::string gpu(application_data.hardware.gpu.view());
    for (char& letter : gpu)
        letter = static_cast<char>(std::tolower(static_cast<unsigned char>(letter)));
    is_amd_gpu = gpu.find("vega") != gpu.npos || gpu.find("amd") != gpu.npos;

    for (uint32_t i = 0; i < materials.size(); ++i)
        materials[i].load(resources, static_cast<e_material>(i), graphics);
    const auto load = [&](const char* path) { return resources.create_texture(mm_file_root::rom, path, {}); };
    fractal_noise[0] = load("graphics/noise/fractal_noise_0.txtr");
    fractal_noise[1] = load("graphics/noise/fractal_noise_1.txtr");
    blue_noise = load("graphics/noise/blue_noise.txtr");
    white_noise = load("graphics/noise/white_noise.txtr");
    foam_falloff = load("graphics/effects/foam/foam_particle.txtr");
    create_ssao_samples(resources);
    for (uint32_t i = 0; i < max_spot_lights; ++i)
    {
        const uint32_t side = i < 4 ? 512 : 256; // the most prominent lights come first
        spot_shadow_maps[i] = resources.create_target(side, side, e_target_format::none,
                                                      e_target_format::depth_comparison, "spot shadow");
    }

    c_render_target_settings view = {
        .width = static_cast<uint32_t>(platform.framebuffer_width),
        .height = static_cast<uint32_t>(platform.framebuffer_height),
        .shadow_resolution = static_cast<uint32_t>(graphics.shadow_resolution),
        .shadow_quality = static_cast<uint32_t>(graphics.shadow_quality),
        .ocean_foam_enabled = (graphics.flags & graphics_flag_ocean_foam) != 0,
        .bloom_enabled = (graphics.flags & graphics_flag_bloom) != 0,
        .motion_blur_enabled = (graphics.flags & graphics_flag_motion_blur) != 0,
        .antialiasing_mode = graphics.antialiasing_mode,
        .ssao_quality = static_cast<uint32_t>(graphics.ssao_quality),
        .ssao_enabled = graphics.ssao_quality != e_graphics_quality::disabled,
        .light_volumes_enabled = graphics.light_volume_quality != e_graphics_quality::disabled,
        .foam_particles_enabled = (application_data.settings.input_flags & input_flag_vehicle_foam) != 0};
    main_targets.create(resources, view);
    secondary_targets.create(resources, {.width = 1152,
                                         .height = 640,
                                         .shadow_resolution = 1,
                                         .shadow_quality = std::min(view.shadow_quality, 1u),
                                         .light_volume_divisor = 4,
                                         .ocean_foam_enabled = view.ocean_foam_enabled,
                                         .ssao_quality = 1,
                                         .light_volumes_enabled = view.light_volumes_enabled,
                                         .light_volume_mip_level = 2,
                                         .foam_particles_enabled = view.foam_particles_enabled});

    const auto create_quad = [&](auto& quad)
    {
        quad.create_quad(resources);
        quad.set_quad_positions(0, -1, 1, -1, 1);
    };
    create_quad(screen_quad);
    screen_quad.set_quad_uv(0, 0, 1, 0, 1);
    create_quad(screen_quad_colored);
    screen_quad_colored.set_quad_uv(0, 0, 1, 0, 1);
    screen_quad_colored.set_color({255, 255, 255, 255});
    create_quad(screen_quad_lit);
    screen_quad_lit.set_color({255, 255, 255, 255});
    screen_quad_lit.set_quad_normal(0, {0, 0, -1});

    mat4d_get_translation(screen_camera.transform) = {0, 0, -1};
    screen_camera.far_distance = 2;
    screen_camera.update();
    timing_table_dirty = true;
}

void c_renderer::draw_white_noise(float time_offset, float time, float noise_amount) const
{
    c_material_pass pass(get_material(e_material::white_noise), screen_camera.view_projection);
    pass.set_texture("texture_noise", white_noise);
    pass.set_texture("texture_noise_perlin", fractal_noise[0]);
    pass.set("rand_xy_0", make_random_pair());
    pass.set("rand_xy_1", make_random_pair());
    pass.set("time_offset", time_offset);
    pass.set("time", time);
    pass.set("noise_amount", noise_amount);
    pass.draw(screen_quad);
}
