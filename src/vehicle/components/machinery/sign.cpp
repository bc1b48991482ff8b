#include "vehicle/components/machinery/sign.h"

#include "foundation/io/archive.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/mesh/component_geometry.h"
#include "vehicle/framework/mesh/draw_item_collector.h"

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

// Returns the grid in its average color.
static c_scene_vehicle_component_sign::pixel_grid blur(const c_scene_vehicle_component_sign::pixel_grid& pixels)
{
    uint32_t r = 0, g = 0, b = 0;
    for (const mm_color8& pixel : pixels)
    {
        r += pixel.r;
        g += pixel.g;
        b += pixel.b;
    }
    const auto average = [&](uint32_t sum) { return static_cast<uint8_t>(sum / pixels.size()); };
    c_scene_vehicle_component_sign::pixel_grid blurred;
    blurred.fill({average(r), average(g), average(b), 255});
    return blurred;
}

// Draws the definition's mesh 0, a quad that covers the face, once per rectangle of glowing pixels of the same color.
void c_scene_vehicle_component_sign::render(mm_ring_queue<c_mesh_render_instance>& list,
                                            const mm_mat4d& world_transform, const mm_mat4d& previous_transform,
                                            const c_component_render_options& options)
{
    constexpr float pixel_size = 0.25f / side, center = side / 2;
    if (!propulsion::is_glow_pass(options))
        return;
    const bool is_detailed = !options.collector || list.size() < options.collector->max_detailed_items;
    const pixel_grid pixels = is_detailed ? pixel_colors_additive : blur(pixel_colors_additive);
    std::array<bool, side* side> is_drawn = {};
    for (uint32_t i = 0; i < pixels.size(); ++i)
    {
        const mm_color8 color = pixels[i];
        const auto continues = [&](uint32_t other) { return !is_drawn[other] && pixels[other] == color; };
        if (is_drawn[i] || !(color.r | color.g | color.b))
            continue;
        const uint32_t x = i % side, y = i / side;
        uint32_t width = 1, height = 1;
        while (x + width < side && continues(i + width))
            ++width;
        const auto row_continues = [&](uint32_t row)
        {
            for (uint32_t column = 0; column < width; ++column)
                if (!continues(i + row * side + column))
                    return false;
            return true;
        };
        while (y + height < side && row_continues(height))
            ++height;
        for (uint32_t row = 0; row < height; ++row)
            std::fill_n(is_drawn.begin() + i + row * side, width, true);

        const auto get_middle = [](uint32_t first, uint32_t count)
        { return (static_cast<float>(first) + static_cast<float>(count - 1) / 2 - center) * pixel_size; };
        mm_mat4d pose =
            propulsion::make_scale({static_cast<float>(width) / side, 1, static_cast<float>(height) / side});
        pose.columns[3].xyz = {get_middle(x, width), 0, get_middle(y, height)};
        c_component_drawing drawing =
            propulsion::make_drawing(*this, list, world_transform * pose, previous_transform * pose);
        drawing.colors = {color, color, color};
        render_mesh_0(*definition, drawing);
    }
}
