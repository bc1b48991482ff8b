#include "editor/panels/component_pictures.h"

#include "editor/panels/component_item.h"
#include "editor/vehicle/editor_voxels.h"
#include "editor/vehicle/triangle_mesh.h"
#include "foundation/io/file_system.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/resources/resource_texture.h"
#include "vehicle/framework/component_factory.h"

c_component_pictures::~c_component_pictures()
{
    for (const auto& [source, texture] : textures)
        if (texture)
            resources.textures.release_resource(texture);
}

mm_buffer draw_mesh_picture(const c_triangle_mesh& mesh, uint32_t side)
{
    // The axes of an isometric view. `toward` points at the viewer. The world is left-handed: up x right is `toward`.
    const mm_vec3 toward = vec3_normalized({0.6f, 0.55f, 0.75f}), right = vec3_normalized({-0.75f, 0, 0.6f}),
                  up = vec3_cross(right, toward);
    std::vector<mm_vec3> points;
    mm_vec2 min = {1e9f, 1e9f}, max = {-1e9f, -1e9f};
    for (const c_triangle_mesh::vertex& vertex : mesh.vertices)
    {
        const mm_vec3 p = vec3_init_from_vec3d(vertex.position);
        points.push_back({vec3_dot(p, right), vec3_dot(p, up), vec3_dot(p, toward)});
        min = {std::min(min.x, points.back().x), std::min(min.y, points.back().y)};
        max = {std::max(max.x, points.back().x), std::max(max.y, points.back().y)};
    }
    constexpr uint32_t samples = 2; // per pixel and axis
    const uint32_t width = side * samples;
    const float scale = 0.9f * static_cast<float>(width) / std::max({max.x - min.x, max.y - min.y, 0.01f});
    for (mm_vec3& point : points)
    {
        point.x = (point.x - (min.x + max.x) / 2) * scale + static_cast<float>(width) / 2;
        point.y = (point.y - (min.y + max.y) / 2) * scale + static_cast<float>(width) / 2;
    }

    std::vector<float> depths(width * width, -1e9f);
    std::vector<mm_color8> pixels(width * width);
    for (size_t i = 0; i + 2 < mesh.indices.size(); i += 3)
    {
        const mm_vec3 a = points[mesh.indices[i]], b = points[mesh.indices[i + 1]], c = points[mesh.indices[i + 2]];
        const c_triangle_mesh::vertex& vertex = mesh.vertices[mesh.indices[i]];
        const float area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y);
        if (std::abs(area) < 1e-6f)
            continue;
        const float light = 0.45f + 0.55f * std::abs(vec3_dot(vertex.normal, vec3_normalized({0.35f, 0.85f, 0.4f})));
        const auto shade = [&](uint8_t channel) { return static_cast<uint8_t>(static_cast<float>(channel) * light); };
        const mm_color8 color = {shade(vertex.color.r), shade(vertex.color.g), shade(vertex.color.b), 255};
        const auto clamped = [&](float value)
        { return static_cast<uint32_t>(std::clamp(value, 0.0f, static_cast<float>(width - 1))); };
        for (uint32_t y = clamped(std::min({a.y, b.y, c.y})); y <= clamped(std::max({a.y, b.y, c.y})); ++y)
            for (uint32_t x = clamped(std::min({a.x, b.x, c.x})); x <= clamped(std::max({a.x, b.x, c.x})); ++x)
            {
                const mm_vec2 p = {static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
                const float v = ((p.x - a.x) * (c.y - a.y) - (c.x - a.x) * (p.y - a.y)) / area;
                const float w = ((b.x - a.x) * (p.y - a.y) - (p.x - a.x) * (b.y - a.y)) / area;
                const float depth = a.z + v * (b.z - a.z) + w * (c.z - a.z);
                if (v < 0 || w < 0 || v + w > 1 || depth <= depths[y * width + x])
                    continue;
                depths[y * width + x] = depth;
                pixels[y * width + x] = color;
            }
    }

    mm_buffer out;
    out.resize(size_t{side} * side * 4);
    for (uint32_t y = 0; y < side; ++y)
        for (uint32_t x = 0; x < side; ++x)
        {
            uint32_t sums[4] = {};
            for (uint32_t sample = 0; sample < samples * samples; ++sample)
            {
                const mm_color8 c = pixels[(y * samples + sample / samples) * width + x * samples + sample % samples];
                const uint32_t weight = c.a / 255;
                sums[0] += c.r * weight, sums[1] += c.g * weight, sums[2] += c.b * weight, sums[3] += weight;
            }
            const uint32_t count = std::max(sums[3], 1u);
            const uint8_t bytes[] = {static_cast<uint8_t>(sums[0] / count), static_cast<uint8_t>(sums[1] / count),
                                     static_cast<uint8_t>(sums[2] / count),
                                     static_cast<uint8_t>(sums[3] * 255 / (samples * samples))};
            std::memcpy(out.data + (size_t{y} * side + x) * 4, bytes, sizeof bytes);
        }
    return out;
}

static c_triangle_mesh build_component_mesh(const c_vehicle_component_definition& definition)
{
    c_scene_vehicle vehicle(mm_mat4d{});
    if (std::unique_ptr<c_editor_component> component = create_vehicle_component(definition, {}, 1))
        editing::provide_body(vehicle, 1, {}).add_component(component);
    return build_triangle_mesh(vehicle);
}

// The symbol's mesh lies in the plane z = 0; the picture shows it from above.
static mm_buffer draw_symbol(const c_microprocessor_definition& definition, uint32_t side)
{
    constexpr mm_color8 colors[] = {{96, 96, 96, 255}, {220, 220, 220, 255}, {64, 64, 64, 255}};
    mm_buffer out;
    out.resize(size_t{side} * side * 4);
    for (uint32_t y = 0; y < side; ++y)
        for (uint32_t x = 0; x < side; ++x)
        {
            const uint32_t column = x * 18 / side, row = y * 18 / side;
            const bool is_frame = column == 0 || column == 17 || row == 0 || row == 17;
            const uint32_t kind = is_frame ? 2 : definition.symbol[row - 1] >> (column - 1) & 1;
            std::memcpy(out.data + (size_t{y} * side + x) * 4, &colors[kind], 4);
        }
    return out;
}

const mm_resource_texture* c_component_pictures::find(const component_chooser_item& item)
{
    constexpr uint32_t rgba_pixels = 2; // a type of mm_texture_data
    const void* const source =
        item.definition ? static_cast<const void*>(item.definition) : static_cast<const void*>(item.microcontroller);
    if (!source)
        return nullptr;
    if (const auto known = textures.find(source); known != textures.end())
        return known->second;
    if (budget == 0)
        return nullptr;
    --budget;
    const mm_buffer pixels = item.definition ? draw_mesh_picture(build_component_mesh(*item.definition), side)
                                             : draw_symbol(item.microcontroller->definition, side);
    mm_resource_texture* const texture =
        resources.create_texture(mm_file_root::rom, "", {.minification = e_texture_filter::linear});
    if (!texture->set_texture_data(rgba_pixels, side, side, pixels))
        mm_assert(false);
    return textures[source] = texture;
}

void c_component_pictures::forget(const component_chooser_item& item)
{
    const auto known = textures.find(item.microcontroller);
    if (known == textures.end())
        return;
    resources.textures.release_resource(known->second);
    textures.erase(known);
}
