#include "vehicle/framework/definition/definition_loader.h"

#include <algorithm>
#include <bit>

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/component_list.h"
#include "vehicle/framework/definition/definition_meshes.h"
#include "vehicle/framework/definition/definition_store.h"
#include "vehicle/framework/definition/definition_xml.h"

namespace
{
// Returns the tags in the file, followed by the name of each node type that the definition has.
std::span<const std::string_view> make_tags(const c_vehicle_component_definition& definition, c_definition_store& store)
{
    mm_ring_queue<mm_string> tags;
    if (!definition.settings->tags_text.empty())
        mm_string(definition.settings->tags_text).split(",", tags);
    uint32_t named_types = 0;
    for (const c_logic_node_definition& node : definition.logic_nodes)
    {
        const uint32_t bit = 1u << (static_cast<uint32_t>(node.type) & 31);
        if (!(named_types & bit))
            tags.push_back(get_logic_node_type_name(node.type));
        named_types |= bit;
    }
    const std::span<std::string_view> kept = store.add<std::string_view>(tags.size());
    for (uint32_t i = 0; i < tags.size(); ++i)
        kept[i] = store.keep_text(tags[i]);
    return kept;
}

mm_vec3 get_physics_voxel_centre(const c_vehicle_component_definition& definition)
{
    mm_vec3 sum;
    uint32_t count = 0;
    for (const c_vehicle_component_voxel& voxel : definition.voxels)
        if (voxel.flags & 1)
        {
            sum += voxel_to_position(voxel.position);
            ++count;
        }
    return count != 0 ? sum / static_cast<float>(count) : mm_vec3();
}

// Builds each variant by mirroring an earlier one along one axis.
void add_mirror_images(c_vehicle_component_definition& original, c_definition_store& store)
{
    original.variants[0] = &original;
    for (uint32_t bits = 1; bits < mirror_variant_count; ++bits)
    {
        const uint32_t axis = static_cast<uint32_t>(std::bit_width(bits)) - 1;
        std::span<const c_vehicle_component_definition> source = {original.variants[bits ^ 1u << axis], 1};
        original.variants[bits] = store.replace_by_copy(source).data();
        original.variants[bits]->mirror(axis, store);
    }
    for (uint32_t bits = 1; bits < mirror_variant_count; ++bits)
        std::ranges::copy(original.variants, original.variants[bits]->variants);
}
} // namespace

c_definition_loader::c_definition_loader() : store(std::make_unique<c_definition_store>()) {}
c_definition_loader::~c_definition_loader() = default;

c_vehicle_component_definition* c_definition_loader::load_component_definition_file(mm_file_system& files,
                                                                                    const mm_string& path)
{
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.get_xml_document()->load_file(files, mm_file_root::plain, path))
        return nullptr;
    const size_t start = path.view().rfind('/') + 1;
    return build(files, path.view().substr(start, path.view().rfind('.') - start), archive);
}

c_vehicle_component_definition* c_definition_loader::parse(mm_file_system& files, std::string_view name,
                                                           const mm_string& text)
{
    mm_archive archive(e_archive_format::xml, false);
    return archive.load_text(text) ? build(files, name, archive) : nullptr;
}

std::vector<const c_component_mesh*> c_definition_loader::get_meshes() const
{
    return store->get_meshes();
}

c_vehicle_component_definition* c_definition_loader::build(mm_file_system& files, std::string_view name,
                                                           mm_archive& archive)
{
    if (!archive.begin_object("definition"))
        return nullptr;
    c_vehicle_component_definition& original = store->add<c_vehicle_component_definition>(1).front();
    original.name = store->keep_text(name);
    read_component_definition_xml(archive, original, *store);
    finalise_component_definitions(files, original);
    return &original;
}

// Computes the derived data of a freshly read definition and creates its mirror variants.
void c_definition_loader::finalise_component_definitions(mm_file_system& files,
                                                         c_vehicle_component_definition& original)
{
    original.compute_voxel_bounds();
    load_definition_meshes(files, original, *store);
    original.tags = make_tags(original, *store);
    if (original.flags & component_flag_collision_box) // the box is centered, so all variants share it
        original.physics_shape = store->add_box_shape((original.bb_physics_max - original.bb_physics_min) * 0.5f);

    add_mirror_images(original, *store);
    const bool is_block = original.type == static_cast<uint32_t>(e_component_type::c_scene_vehicle_component_block);
    for (c_vehicle_component_definition* const variant : original.variants)
    {
        variant->physics_voxel_centre = get_physics_voxel_centre(*variant);
        if (is_block && !variant->physics_shape)
            variant->physics_shape = store->get_block_shape(variant->settings->block_type, variant->mirror_bits);
    }
}
