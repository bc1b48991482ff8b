#include "logic/microprocessor/vehicle_microprocessor.h"

#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "logic/links/vehicle_logic_slot.h"
#include "logic/microprocessor/components/property_components.h"
#include "logic/microprocessor/microprocessor_component_list.h"
#include "logic/microprocessor/own_programs.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/property_rows.h"

c_scene_vehicle_component_microprocessor::c_scene_vehicle_component_microprocessor() = default;
c_scene_vehicle_component_microprocessor::~c_scene_vehicle_component_microprocessor() = default;

// ---- The design ----

void c_scene_vehicle_component_microprocessor::set_design(c_microprocessor_definition& source)
{
    design.copy_from(source);
    rebuild();
    register_slots();
    resize_surface_colors();
}

void c_scene_vehicle_component_microprocessor::set_definition(const c_vehicle_component_definition* new_definition)
{
    definition = new_definition;
    if (design.cells.empty())
        rebuild();
    else
        design.set_mirror(definition->mirror_bits);
}

void c_scene_vehicle_component_microprocessor::rebuild()
{
    clamp(design.width, 1u, design.max_size);
    clamp(design.length, 1u, design.max_size);
    design.resolve_node_components();
    design.build();
    design.set_mirror(definition->mirror_bits);
    build_faults.reset();

    for (const auto& component : design.group.components)
        switch (static_cast<e_microprocessor_component_type>(component->get_type()))
        {
            using enum e_microprocessor_component_type;
        case c_microprocessor_component_property_slider:
        case c_microprocessor_component_property_selector:
        case c_microprocessor_component_property_toggle:
        case c_microprocessor_component_property_number:
        case c_microprocessor_component_property_text:
            has_property_rows = true;
            break;
        case c_microprocessor_component_property_output_number:
        case c_microprocessor_component_property_output_bool:
        case c_microprocessor_component_lua_script:
            has_tooltip_lines = true;
            break;
        default:
            break;
        }
}

template <class value_type>
static void add_microprocessor_slots(const std::vector<c_logic_node_definition>& nodes,
                                     std::vector<std::unique_ptr<c_vehicle_logic_slot>>& slots)
{
    for (const e_logic_node_mode mode : {e_logic_node_mode::input, e_logic_node_mode::output})
        for (const c_logic_node_definition& node : nodes)
        {
            if (node.type != logic_node_type_of<value_type> || node.mode != mode)
                continue;
            if (mode == e_logic_node_mode::input)
                slots.push_back(std::make_unique<c_vehicle_logic_slot_input<value_type>>());
            else
                slots.push_back(std::make_unique<c_vehicle_logic_slot_output<value_type>>());
            slots.back()->node = &node;
        }
}

void c_scene_vehicle_component_microprocessor::register_slots()
{
    clear_slot_lists();
    slots.clear();
    add_microprocessor_slots<bool>(design.built_nodes, slots);
    add_microprocessor_slots<float>(design.built_nodes, slots);
    add_microprocessor_slots<c_vehicle_logic_data_composite>(design.built_nodes, slots);
    add_microprocessor_slots<c_vehicle_logic_data_video>(design.built_nodes, slots);
    add_microprocessor_slots<c_vehicle_logic_data_audio>(design.built_nodes, slots);
    for (const std::unique_ptr<c_vehicle_logic_slot>& slot : slots)
        register_logic_slot(*slot);
    design.bind_slots(logic_slots);
}

void c_scene_vehicle_component_microprocessor::serialize(mm_archive& archive,
                                                         const c_vehicle_serialize_context& context)
{
    archive.serialize("microprocessor_definition", design, context);
    if (context.has_flag(context.design) && !archive.is_writing())
        rebuild();
    c_scene_vehicle_component_extended_base::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;

    // Slots are named by direction, type and position among their kind: "ib0", "of2", "ic1".
    const c_vehicle_logic_slot* previous = nullptr;
    uint32_t position = 0;
    for (c_vehicle_logic_slot* slot : logic_slots)
    {
        if (slot->type == e_logic_node_type::video || slot->type == e_logic_node_type::audio)
            break;
        position = previous && previous->type == slot->type && previous->mode == slot->mode ? position + 1 : 0;
        previous = slot;
        const char type = slot->type == e_logic_node_type::on_off   ? 'b'
                          : slot->type == e_logic_node_type::number ? 'f'
                                                                    : 'c';
        char name[16];
        std::snprintf(name, sizeof name, "%c%c%u", slot->mode == e_logic_node_mode::input ? 'i' : 'o', type, position);
        archive.serialize(name, *slot);
    }
    archive.serialize("damage_counter", damage_cycle.counter);
}

// ---- Footprint ----

std::span<const c_vehicle_component_voxel> c_scene_vehicle_component_microprocessor::get_voxels() const
{
    return design.cells;
}

std::span<const c_vehicle_component_surface> c_scene_vehicle_component_microprocessor::get_surfaces() const
{
    return design.surfaces;
}

std::span<const c_vehicle_component_surface> c_scene_vehicle_component_microprocessor::get_buoyancy_surfaces() const
{
    return design.bottom_surfaces;
}

const c_logic_node_definition* c_scene_vehicle_component_microprocessor::find_logic_node(uint32_t skip,
                                                                                         e_logic_node_mode mode,
                                                                                         e_logic_node_type type) const
{
    const bool is_undirected = type >= e_logic_node_type::power && type <= e_logic_node_type::electric;
    for (const c_logic_node_definition& node : design.built_nodes)
        if (node.type == type && (is_undirected || node.mode == mode) && skip-- == 0)
            return &node;
    return nullptr;
}

mm_vec3i c_scene_vehicle_component_microprocessor::get_far_corner() const
{
    return mm_vec3i{static_cast<int32_t>(design.width) - 1, 0, static_cast<int32_t>(design.length) - 1} *
           definition->get_mirror_signs();
}

mm_vec3i c_scene_vehicle_component_microprocessor::get_voxel_min() const
{
    const mm_vec3i corner = get_far_corner();
    return {min(corner.x, 0), 0, min(corner.z, 0)};
}

mm_vec3i c_scene_vehicle_component_microprocessor::get_voxel_max() const
{
    const mm_vec3i corner = get_far_corner();
    return {max(corner.x, 0), 0, max(corner.z, 0)};
}

// ---- Running ----

void c_scene_vehicle_component_microprocessor::bind_sfx_definitions(uint32_t vehicle_id)
{
    design.group.prepare_all();
    design.group.attach_all(
        {.properties = &design.group, .context_value = vehicle_id, .is_own = is_own_program(design.group)});
}

void c_scene_vehicle_component_microprocessor::update(const c_component_tick& context)
{
    if (damage == 0 || (damage == 1 && damage_cycle.step()))
        return design.tick(context);
    for (c_vehicle_logic_slot* slot : logic_slots)
        if (slot->mode == e_logic_node_mode::output)
            slot->reset_value();
}

// ---- Tooltip and properties ----

mm_string c_scene_vehicle_component_microprocessor::get_tooltip_text(const mm_vec3&, uint32_t) const
{
    mm_string lines;
    for (const auto& component : design.group.components)
        if (const mm_string line = component->get_tooltip_line(); !line.empty())
            lines += lines.empty() ? line : "\n" + line;
    return get_name() + "\n" + lines;
}

std::vector<mm_string> c_scene_vehicle_component_microprocessor::list_build_faults() const
{
    if (build_faults)
        return *build_faults;
    std::vector<mm_string>& faults = build_faults.emplace();
    for (const auto& component : design.group.components)
    {
        const mm_string warning = component->get_editor_warning();
        if (warning.empty())
            continue;
        const mm_string line = get_microprocessor_catalogue()[component->get_type()].name + ": " + warning;
        if (std::ranges::find(faults, line) == faults.end()) // Equal components often lack the same.
            faults.push_back(line);
    }
    return faults;
}

// Adds the row with which a player sets a property on a placed microcontroller. Other components add nothing.
static void add_exposed_property(c_microprocessor_component_base& component, c_property_rows& rows)
{
    if (auto* const slider = dynamic_cast<c_microprocessor_component_property_slider*>(&component))
        rows.add_slider_display_f32(slider->name, "%.1f", slider->range.get_low(), slider->range.get_high(),
                                    slider->rounding.value, &slider->value);
    else if (auto* const number = dynamic_cast<c_microprocessor_component_property_number*>(&component))
        rows.add_text_float(number->name, &number->value);
    else if (auto* const toggle = dynamic_cast<c_microprocessor_component_property_toggle*>(&component))
        rows.add_selector(toggle->name, &toggle->value, {{false, toggle->off_label}, {true, toggle->on_label}});
    else if (auto* const text = dynamic_cast<c_microprocessor_component_property_text*>(&component))
        rows.add_text_string(text->name, &text->text);
    else if (auto* const dropdown = dynamic_cast<c_microprocessor_component_property_selector*>(&component))
    {
        std::vector<c_property_option> options;
        for (const c_microprocessor_selector_item& item : dropdown->items)
            options.emplace_back(options.size(), item.label);
        if (!options.empty())
            rows.add_dropdown(dropdown->name, &dropdown->selected_index, std::move(options));
    }
}

void c_scene_vehicle_component_microprocessor::build_property_panel(c_property_rows& rows)
{
    rows.add_text_icon_button(get_name(), "action_dots", edit_action_id);
    const size_t count = rows.size();
    for (const auto& component : design.group.components)
        add_exposed_property(*component, rows);
    if (rows.size() == count)
        rows.add_text_label(get_localized_text(e_text::no_properties_exposed), "");
}

// ---- Meshes ----

namespace
{
constexpr uint32_t max_drawn_size = 32; // voxels

mm_mat4 place_microprocessor_piece(float x, float z, int32_t quarter_turns)
{
    mm_mat4 transform;
    mat4_set_rotation_euler(transform, 0, static_cast<float>(quarter_turns) * pi / 2, 0);
    mat4_get_translation(transform) = {x * voxel_size, 0, z * voxel_size};
    return transform;
}

// Calls visit(mesh, transform) for each piece of the housing, in unmirrored definition space.
template <class function>
void layout_microprocessor_block(const c_scene_vehicle_component_microprocessor& component, function visit)
{
    const auto& [corner, edge, top_edge, top_corner, top] = component.definition->family_meshes->microprocessor_meshes;
    const auto last_x = static_cast<float>(min(component.design.width, max_drawn_size) - 1);
    const auto last_z = static_cast<float>(min(component.design.length, max_drawn_size) - 1);
    const auto add = [&](const c_component_mesh* mesh, float x, float z, int32_t quarter_turns)
    { visit(*mesh, place_microprocessor_piece(x, z, quarter_turns)); };

    for (const c_component_mesh* mesh : {corner, top_corner})
    {
        add(mesh, 0, 0, 0);
        add(mesh, last_x, 0, -1);
        add(mesh, last_x, last_z, 2);
        add(mesh, 0, last_z, 1);
    }
    for (const c_component_mesh* mesh : {edge, top_edge})
    {
        for (float x = 0.5f; x < last_x; ++x)
        {
            add(mesh, x, 0, 0);
            add(mesh, x, last_z, 2);
        }
        for (float z = 0.5f; z < last_z; ++z)
        {
            add(mesh, 0, z, 1);
            add(mesh, last_x, z, -1);
        }
    }
    for (float x = 0.5f; x < last_x; ++x)
        for (float z = 0.5f; z < last_z; ++z)
            add(top, x, z, 0);
}
} // namespace

uint32_t c_scene_vehicle_component_microprocessor::get_static_mesh_vertex_count(bool) const
{
    uint32_t count = 0;
    layout_microprocessor_block(*this, [&](const c_component_mesh& mesh, const mm_mat4&)
                                { count += mesh.get_build_vertex_count(); });
    return count;
}

void c_scene_vehicle_component_microprocessor::add_to_static_mesh(c_vehicle_mesh_part& mesh, const mm_mat4& transform,
                                                                  bool) const
{
    const mm_mat4 mirrored = transform * definition->mirror_matrix();
    layout_microprocessor_block(*this,
                                [&](const c_component_mesh& piece, const mm_mat4& placement)
                                {
                                    for (uint32_t layer = 0; layer < piece.layer_count; ++layer)
                                        piece.append_pieces_to_build_data(
                                            layer, mirrored * placement, definition->mirror_flips_winding(),
                                            {color_base, color_base_2, color_base_3}, mesh.streams[layer]);
                                });
}

void c_scene_vehicle_component_microprocessor::build_static_geometry(c_mesh_render_list& list,
                                                                     const mm_mat4d& world_transform, bool use_outlined,
                                                                     const c_component_colors& colors) const
{
    const mm_mat4d mirrored = world_transform * mat4d_init_from_mat4(definition->mirror_matrix());
    const bool cull_front = definition->mirror_flips_winding();
    layout_microprocessor_block(*this,
                                [&](const c_component_mesh& piece, const mm_mat4& placement)
                                {
                                    const mm_mat4d placed = mirrored * mat4d_init_from_mat4(placement);
                                    piece.add_all_pieces_to_render_list(list, placed, placed, cull_front, colors, false,
                                                                        false);
                                });

    constexpr uint32_t whole_face = 1; // a surface shape, which faces +y
    for (uint32_t x = 0; x < min(design.width, max_drawn_size); ++x)
        for (uint32_t z = 0; z < min(design.length, max_drawn_size); ++z)
        {
            mm_mat4d underside;
            mat4d_set_scale(underside, -1, -1, 1);
            mat4d_get_translation(underside) = {x * double{voxel_size}, 0, z * double{voxel_size}};
            c_mesh_render_instance& face = list.emplace_back();
            face.surface_shape = whole_face;
            face.world_transform = face.second_transform = mirrored * underside;
            face.colors = colors;
            face.cull_front = cull_front;
            face.is_colored = face.flag_1 = true;
            face.is_outlined = use_outlined;
        }
}
