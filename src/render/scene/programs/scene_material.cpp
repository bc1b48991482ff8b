#include "render/scene/programs/scene_material.h"

#include <algorithm>
#include <string>

#include "foundation/io/file_system.h"
#include "foundation/math/random.h"
#include "render/base/opengl.h"
#include "render/base/resources/resource_geometry.h"
#include "render/base/resources/resource_program.h"
#include "render/base/resources/resource_texture.h"

// Every layout also has "vertex_position_in" at offset 0. An offset of 0 means that the attribute is absent.
struct c_vertex_layout
{
    uint32_t stride;
    uint32_t offsets[6]; // Color, uv, normal, bone weights, velocity, binormal.
};

namespace
{

struct vertex_attribute
{
    const char* name;
    int32_t float_count; // 0 is four normalized bytes.
};

constexpr vertex_attribute optional_attributes[] = {{"vertex_color_in", 0},    {"vertex_coord0_in", 2},
                                                    {"vertex_normal_in", 3},   {"vertex_bone_weights_in", 4},
                                                    {"vertex_velocity_in", 3}, {"vertex_binormal_in", 3}};

namespace layouts
{
constexpr c_vertex_layout position = {12, {}}, colored = {16, {12}}, quad = {20, {0, 12}}, textured = {24, {12, 16}};
constexpr c_vertex_layout weather = {24, {0, 0, 12}}, mesh = {28, {12, 0, 16}}, patch = {32, {0, 12, 20}};
constexpr c_vertex_layout particle = {36, {12, 16, 24}}, animated = {40, {12, 0, 16, 0, 28}};
constexpr c_vertex_layout foam = {44, {0, 12, 20, 0, 0, 32}}, skinned = {52, {12, 16, 24, 36}};
} // namespace layouts

enum class e_outputs
{
    color,
    gbuffer,
    motion
};

struct material_row
{
    const char* path;
    const c_vertex_layout* layout;
    e_outputs outputs;
    std::string_view defines;
};

#define RENDER_MATERIAL_ROW(name, program, layout, outputs, defines)                                                   \
    {"graphics/shaders/" program, &layouts::layout, e_outputs::outputs, defines},
constexpr material_row material_rows[] = {RENDER_MATERIALS(RENDER_MATERIAL_ROW)};
#undef RENDER_MATERIAL_ROW

const void* get_index_offset(uint32_t first_index)
{
    return reinterpret_cast<const void*>(first_index * sizeof(uint16_t));
}

} // namespace

mm_vec2 make_random_pair()
{
    const float y = static_cast<float>(mm_rand()) / 32767;
    return {static_cast<float>(mm_rand()) / 32767, y};
}

void c_scene_material::load(mm_resource_manager& resources, e_material id,
                            const c_persistent_data_graphics::data& graphics)
{
    const material_row& row = material_rows[static_cast<uint32_t>(id)];
    program = resources.create_program(mm_file_root::rom, row.path);
    layout = row.layout;
    attribute_locations = {&program->add_attribute("vertex_position_in")};
    for (size_t i = 0; i < std::size(optional_attributes); ++i)
        attribute_locations.push_back(layout->offsets[i] ? &program->add_attribute(optional_attributes[i].name)
                                                         : nullptr);

    const auto define = [&](std::string_view name, std::string_view value)
    {
        program->add_vertex_define(name, value);
        program->add_fragment_define(name, value);
    };
    for (std::string_view rest = row.defines; !rest.empty();)
    {
        const std::string_view pair = rest.substr(0, rest.find(' '));
        rest.remove_prefix(std::min(pair.size() + 1, rest.size()));
        define(pair.substr(0, pair.find('=')), pair.substr(pair.find('=') + 1));
    }
    if (id == e_material::water)
        define("ENABLE_REFLECTION", graphics.flags & graphics_flag_ocean_reflections ? "1" : "0");
    if (id == e_material::light)
    {
        define("SHADOW_QUALITY", std::to_string(static_cast<int32_t>(graphics.shadow_quality)));
        define("ENABLE_SSAO", graphics.ssao_quality != e_graphics_quality::disabled ? "1" : "0");
    }
    if (row.outputs == e_outputs::color)
        return;
    const bool has_velocity =
        row.outputs == e_outputs::motion &&
        (graphics.antialiasing_mode == e_antialiasing_mode::taa || graphics.flags & graphics_flag_motion_blur);
    define("VELOCITY_ENABLED", has_velocity ? "1" : "0");
    program->add_fragment_output(0, "gnormal_light_factor_out");
    program->add_fragment_output(1, "gcolor_out");
    if (has_velocity)
        program->add_fragment_output(2, "gvelocity_out");
}

c_material_pass::c_material_pass(const c_scene_material& material, const mm_mat4& view_projection)
    : material(material), is_bound(material.program->bind())
{
    set("mat_view_proj", view_projection);
}

c_material_pass::~c_material_pass()
{
    glBindBuffer(GL_ARRAY_BUFFER, 0);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
    while (unit_count > 0)
        bind_texture(static_cast<uint32_t>(--unit_count), 0);
    material.unbind();
}

c_material_pass::uniform& c_material_pass::find(const char* name)
{
    for (uniform& known : uniforms)
    {
        if (known.name == name)
            return known;
    }
    uniforms.push_back({name, is_bound ? glGetUniformLocation(material.program->gl_program, name) : -1});
    return uniforms.back();
}

void c_material_pass::set(const char* name, int32_t value)
{
    if (is_bound)
        glUniform1i(find(name).location, value);
}

void c_material_pass::set(const char* name, float value)
{
    if (is_bound)
        glUniform1f(find(name).location, value);
}

void c_material_pass::set(const char* name, mm_vec2 value)
{
    if (is_bound)
        glUniform2f(find(name).location, value.x, value.y);
}

void c_material_pass::set(const char* name, const mm_vec3& value)
{
    set_array(name, {&value, 1});
}

void c_material_pass::set(const char* name, const mm_vec3d& value)
{
    set(name, vec3_init_from_vec3d(value));
}

void c_material_pass::set(const char* name, const mm_vec4& value)
{
    if (is_bound)
        glUniform4f(find(name).location, value.xyz.x, value.xyz.y, value.xyz.z, value.w);
}

void c_material_pass::set(const char* name, mm_color8 value)
{
    if (is_bound)
        set_color_uniform(find(name).location, value);
}

void c_material_pass::set(const char* name, const mm_plane& value)
{
    set(name, mm_vec4{value.normal, static_cast<float>(value.distance)});
}

void c_material_pass::set(const char* name, const mm_mat4& value)
{
    set_array(name, {&value, 1});
}

void c_material_pass::set_array(const char* name, std::span<const mm_mat4> values)
{
    if (is_bound && !values.empty())
        glUniformMatrix4fv(find(name).location, static_cast<int32_t>(values.size()), GL_FALSE, &values[0][0]);
}

void c_material_pass::set_array(const char* name, std::span<const mm_vec3> values)
{
    if (is_bound && !values.empty())
        glUniform3fv(find(name).location, static_cast<int32_t>(values.size()), &values[0].x);
}

void c_material_pass::set_texture(const char* name, uint32_t gl_texture)
{
    uniform& sampler = find(name);
    if (sampler.location < 0)
        return;
    if (sampler.unit < 0)
        glUniform1i(sampler.location, sampler.unit = unit_count++);
    bind_texture(static_cast<uint32_t>(sampler.unit), gl_texture);
}

void c_material_pass::set_texture(const char* name, const mm_resource_texture* texture)
{
    set_texture(name, texture ? texture->gl_texture : 0u);
}

void c_material_pass::bind_buffers(uint32_t vertex_buffer, uint32_t stride, uint32_t index_buffer) const
{
    glBindBuffer(GL_ARRAY_BUFFER, vertex_buffer);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, index_buffer);
    set_float_attribute(*material.attribute_locations[0], 3, stride, 0);
    for (size_t i = 0; i < std::size(optional_attributes); ++i)
    {
        const int32_t* const location = material.attribute_locations[i + 1];
        if (location && optional_attributes[i].float_count == 0)
            set_color_attribute(*location, stride, material.layout->offsets[i]);
        else if (location)
            set_float_attribute(*location, optional_attributes[i].float_count, stride, material.layout->offsets[i]);
    }
}

int32_t c_material_pass::bind_range(const c_geometry_handle& geometry, uint32_t first_index, uint32_t index_count) const
{
    const mm_resource_geometry* const mesh = get_handle_resource(geometry);
    if (!is_bound || !mesh || mesh->vertices.uploaded_count == 0 || first_index >= mesh->indices.uploaded_count)
        return 0;
    bind_buffers(mesh->vertices.gl_buffer, mesh->vertex_stride ? mesh->vertex_stride : material.layout->stride,
                 mesh->indices.gl_buffer);
    const uint32_t available = mesh->indices.uploaded_count - first_index;
    return static_cast<int32_t>(index_count == 0 ? available : std::min(index_count, available));
}

void c_material_pass::draw(const c_geometry_handle& geometry, uint32_t first_index, uint32_t index_count)
{
    if (const int32_t count = bind_range(geometry, first_index, index_count))
        glDrawElements(GL_TRIANGLES, count, GL_UNSIGNED_SHORT, get_index_offset(first_index));
}

void c_material_pass::draw_buffers(const mm_resource_buffer& vertices, const mm_resource_buffer& indices)
{
    if (!is_bound)
        return;
    bind_buffers(vertices.gl_buffer, vertices.stride, indices.gl_buffer);
    glDrawElements(GL_TRIANGLES, static_cast<int32_t>(indices.uploaded_count), GL_UNSIGNED_SHORT, nullptr);
}

void c_material_pass::draw_mesh_instanced(const c_draw_range& range, const c_draw_instances& instances,
                                          const mm_vec3& offset)
{
    constexpr uint32_t batch_size = 1000; // The length of the shaders' array.

    const mm_resource_buffer_instance* const buffer = get_handle_resource(instances.instance_buffer);
    const int32_t count =
        buffer && buffer->gl_buffer ? bind_range(range.geometry, range.first_index, range.index_count) : 0;
    if (count == 0)
        return;
    set("instance_offset_world", mm_vec4{offset, 0});
    const uint32_t program = material.program->gl_program;
    glUniformBlockBinding(program, glGetUniformBlockIndex(program, "instance_data"), 0);
    const uint32_t skipped = std::min(instances.instance_offset / buffer->stride, buffer->count);
    const uint32_t total = std::min(instances.instance_count, buffer->count - skipped);
    for (uint32_t first = 0; first < total; first += batch_size)
    {
        const uint32_t batch = std::min(batch_size, total - first);
        glBindBufferRange(GL_UNIFORM_BUFFER, 0, buffer->gl_buffer, instances.instance_offset + first * buffer->stride,
                          batch * buffer->stride);
        glDrawElementsInstanced(GL_TRIANGLES, count, GL_UNSIGNED_SHORT, get_index_offset(range.first_index),
                                static_cast<int32_t>(batch));
    }
    glBindBuffer(GL_UNIFORM_BUFFER, 0);
}
