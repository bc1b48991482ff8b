// The one list of the renderer's materials, in loading order.
#pragma once

#include <cstdint>

// Columns: name, program in graphics/shaders, vertex layout, outputs (color, gbuffer, or motion for a G-buffer program
// that can write velocity), and defines as space-separated NAME=VALUE pairs.
#define RENDER_MATERIALS(X)                                                                                            \
    X(weather_particle, "weather_particle", weather, motion, "")                                                       \
    X(rain_splash, "rain_splash", weather, motion, "")                                                                 \
    X(depth, "depth", mesh, color, "")                                                                                 \
    X(depth_particle, "depth_particle", particle, color, "")                                                           \
    X(depth_below_water, "depth_below_water", mesh, color, "")                                                         \
    X(depth_height, "depth_height", mesh, color, "")                                                                   \
    X(depth_height_plane, "depth_height_plane", mesh, color, "")                                                       \
    X(depth_anim, "depth_anim", skinned, color, "")                                                                    \
    X(depth_ocean, "depth_ocean", patch, gbuffer, "")                                                                  \
    X(depth_instanced, "depth_instanced", mesh, color, "")                                                             \
    X(water, "ocean", patch, color, "")                                                                                \
    X(hull_water, "hull_water", mesh, color, "")                                                                       \
    X(foliage, "foliage_instanced", mesh, motion, "WIND_ANIMATION=1")                                                  \
    X(foliage_still, "foliage_instanced", mesh, motion, "WIND_ANIMATION=0")                                            \
    X(fish, "fish", mesh, motion, "IS_ADDITIVE=0")                                                                     \
    X(fish_glow, "fish", mesh, motion, "IS_ADDITIVE=1")                                                                \
    X(opaque, "opaque", mesh, motion, "CLIP_PLANE=0 DITHER=0")                                                         \
    X(opaque_damaged, "opaque_damaged", mesh, motion, "")                                                              \
    X(opaque_dither, "opaque", mesh, motion, "CLIP_PLANE=0 DITHER=1")                                                  \
    X(opaque_clip, "opaque", mesh, motion, "CLIP_PLANE=1 DITHER=0")                                                    \
    X(opaque_anim, "opaque_anim", skinned, motion, "")                                                                 \
    X(glass_anim, "glass_anim", skinned, color, "")                                                                    \
    X(additive_anim, "additive_anim", skinned, color, "")                                                              \
    X(opaque_animated_vertices, "opaque_animated_vertices", animated, motion, "")                                      \
    X(opaque_textured, "opaque_textured", patch, motion, "")                                                           \
    X(additive, "additive", mesh, color, "CLIP_PLANE=0")                                                               \
    X(additive_clip, "additive", mesh, color, "CLIP_PLANE=1")                                                          \
    X(additive_textured, "additive_textured", textured, color, "")                                                     \
    X(additive_monitor, "additive_monitor", textured, color, "")                                                       \
    X(additive_lava, "additive_lava", mesh, color, "")                                                                 \
    X(foam_particle, "foam_particle", foam, motion, "")                                                                \
    X(ocean_foam, "ocean_foam", patch, motion, "")                                                                     \
    X(glass, "glass", mesh, color, "CLIP_PLANE=0")                                                                     \
    X(glass_clip, "glass", mesh, color, "CLIP_PLANE=1")                                                                \
    X(brightness_filter, "bloom_filter", quad, color, "")                                                              \
    X(blur_horizontal, "gaussian_blur", quad, color, "HORIZONTAL_BLUR= DEPTH_AWARE=0")                                 \
    X(blur_vertical, "gaussian_blur", quad, color, "VERTICAL_BLUR= DEPTH_AWARE=0")                                     \
    X(blur_horizontal_depth, "gaussian_blur", quad, color, "HORIZONTAL_BLUR= DEPTH_AWARE=1")                           \
    X(blur_vertical_depth, "gaussian_blur", quad, color, "VERTICAL_BLUR= DEPTH_AWARE=1")                               \
    X(tonemap, "tonemap", quad, color, "")                                                                             \
    X(ssao, "ssao", quad, color, "")                                                                                   \
    X(ssao_blur_horizontal, "ssao_blur", quad, color, "BLUR_HORIZONTAL=")                                              \
    X(ssao_blur_vertical, "ssao_blur", quad, color, "BLUR_VERTICAL=")                                                  \
    X(fxaa, "fxaa", quad, color, "")                                                                                   \
    X(temporal_aa, "temporal_aa", quad, color, "")                                                                     \
    X(motion_blur, "motion_blur", quad, color, "")                                                                     \
    X(light, "light", quad, color, "")                                                                                 \
    X(light_heatmap_apply, "light_heatmap_apply", quad, color, "")                                                     \
    X(light_omni, "light_omni", mesh, color, "")                                                                       \
    X(light_omni_volume, "light_omni_volume", mesh, color, "")                                                         \
    X(light_omni_heatmap, "light_omni_heatmap", mesh, color, "")                                                       \
    X(light_lava_heatmap, "light_lava_heatmap", mesh, color, "")                                                       \
    X(light_tube, "light_tube", mesh, color, "")                                                                       \
    X(light_spot, "light_spot", mesh, color, "")                                                                       \
    X(light_spot_volume, "light_spot_volume", mesh, color, "")                                                         \
    X(light_spot_volume_composite, "light_spot_volume_composite", quad, color, "")                                     \
    X(light_spot_flare, "light_spot_flare", quad, color, "")                                                           \
    X(light_flare, "light_flare", quad, color, "")                                                                     \
    X(downsample, "downsample", quad, color, "")                                                                       \
    X(downsample_depth, "downsample_depth", quad, color, "")                                                           \
    X(debug, "debug", quad, color, "")                                                                                 \
    X(basic_texture, "basic_texture", textured, color, "")                                                             \
    X(smoke, "smoke_flare", mesh, motion, "")                                                                          \
    X(smoke_disolve, "smoke_flare_disolve", particle, motion, "")                                                      \
    X(bubbles, "bubbles", position, motion, "")                                                                        \
    X(fire, "fire", patch, motion, "")                                                                                 \
    X(flare, "flare", particle, motion, "")                                                                            \
    X(sky, "sky", mesh, motion, "")                                                                                    \
    X(wind_particle, "wind_particle", foam, color, "")                                                                 \
    X(underwater_plant, "underwater_plant", mesh, motion, "")                                                          \
    X(stars, "stars", colored, color, "")                                                                              \
    X(white_noise, "white_noise", quad, color, "")                                                                     \
    X(shockwave, "shockwave", mesh, color, "")                                                                         \
    X(tornado, "tornado", particle, gbuffer, "")                                                                       \
    X(volcanic_ash, "volcanic_ash", mesh, gbuffer, "")                                                                 \
    X(depth_cheap, "depth_cheap", mesh, color, "")                                                                     \
    X(depth_anim_cheap, "depth_anim_cheap", skinned, color, "")                                                        \
    X(depth_instanced_cheap, "depth_instanced_cheap", mesh, color, "")                                                 \
    X(depth_ocean_cheap, "depth_ocean_cheap", patch, gbuffer, "")                                                      \
    X(editor, "editor", mesh, color, "")                                                                               \
    X(opaque_solid_color, "editor_overlay", mesh, color, "SHADED=0")                                                   \
    X(selection_widget, "editor_overlay", mesh, color, "SHADED=1")

enum class e_material : uint32_t
{
#define RENDER_MATERIAL_ID(name, ...) name,
    RENDER_MATERIALS(RENDER_MATERIAL_ID)
#undef RENDER_MATERIAL_ID
        count
};
