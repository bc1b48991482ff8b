#include "vehicle/components/machinery/sign.h"

#include "foundation/io/archive.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_geometry.h"

static constexpr mm_color8 unpainted_pixel = {255, 255, 255, 255}, dark_pixel = {0, 0, 0, 0};

// Stores the grid as eight hexadecimal digits per pixel (RRGGBBAA), or as an empty string if all pixels are `blank`.
static void serialize_pixels(mm_archive& archive, const char* name, c_scene_vehicle_component_sign::pixel_grid& pixels,
                             mm_color8 blank)
{
    constexpr size_t digits = 8;
    mm_string text;
    if (archive.is_writing() && std::ranges::count(pixels, blank) != std::ssize(pixels))
    {
        for (const mm_color8& pixel : pixels)
        {
            char hex[digits + 1];
            std::snprintf(hex, sizeof(hex), "%02X%02X%02X%02X", pixel.r, pixel.g, pixel.b, pixel.a);
            text += hex;
        }
    }
    archive.serialize(name, text);
    if (archive.is_writing())
        return;
    pixels.fill(blank);
    for (size_t i = 0; i < pixels.size() && (i + 1) * digits <= text.length(); ++i)
    {
        uint32_t rgba = 0;
        std::from_chars(text.data() + i * digits, text.data() + (i + 1) * digits, rgba, 16);
        pixels[i] = {uint8_t(rgba >> 24), uint8_t(rgba >> 16), uint8_t(rgba >> 8), uint8_t(rgba)};
    }
}

c_scene_vehicle_component_sign::c_scene_vehicle_component_sign()
{
    pixel_colors.fill(unpainted_pixel);
    pixel_colors_additive.fill(dark_pixel);
}

bool c_scene_vehicle_component_sign::can_paint_additive() const
{
    return !(definition->flags & flag_no_additive_paint);
}

void c_scene_vehicle_component_sign::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (!context.has_flag(context.design))
        return;
    serialize_pixels(archive, "pixel_colors", pixel_colors, unpainted_pixel);
    serialize_pixels(archive, "pixel_colors_additive", pixel_colors_additive, dark_pixel);
}

// Draws the definition's mesh 0, a quad that covers the face, once per glowing pixel.
void c_scene_vehicle_component_sign::render(mm_ring_queue<c_mesh_render_instance>& list,
                                            const mm_mat4d& world_transform, const mm_mat4d& previous_transform,
                                            const c_component_render_options& options)
{
    constexpr float pixel_size = 0.25f / side, center = side / 2;
    if (!propulsion::is_glow_pass(options))
        return;
    for (uint32_t i = 0; i < pixel_colors_additive.size(); ++i)
    {
        const mm_color8 color = pixel_colors_additive[i];
        if (!(color.r | color.g | color.b))
            continue;
        mm_mat4d pose = propulsion::make_scale({1.0f / side, 1, 1.0f / side});
        pose.columns[3].xyz = {(static_cast<float>(i % side) - center) * pixel_size, 0,
                               (static_cast<float>(i / side) - center) * pixel_size};
        c_component_drawing drawing =
            propulsion::make_drawing(*this, list, world_transform * pose, previous_transform * pose);
        drawing.colors = {color, color, color};
        render_mesh_0(*definition, drawing);
    }
}
