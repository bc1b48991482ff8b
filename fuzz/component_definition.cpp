// Reads arbitrary text as a component definition, and checks that mirroring twice on one axis restores it.
#include "vehicle/framework/definition/component_definition.h"
#include "foundation/io/file_system.h"
#include "require.h"
#include "vehicle/framework/definition/definition_loader.h"
#include "vehicle/framework/definition/definition_store.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static mm_file_system files;
    c_definition_loader loader;
    const mm_string text = std::string_view(reinterpret_cast<const char*>(data), size);
    const c_vehicle_component_definition* const definition = loader.parse(files, "fuzz", text);
    if (!definition)
        return 0;
    const c_vehicle_component_definition& original = *definition;
    require(original.name == "fuzz");
    for (uint8_t bits = 0; bits < mirror_variant_count; ++bits)
    {
        const c_vehicle_component_definition& variant = original.get_variant(bits);
        require(variant.mirror_bits == bits && variant.variants[0] == &original);
        require(variant.voxels.size() == original.voxels.size() && variant.surfaces.size() == original.surfaces.size());
        c_mesh_build_data mesh;
        for (const c_vehicle_component_surface& surface : variant.surfaces)
            if (mesh.vertices.size() < 1000)
                surface.build_mesh(mesh, bits & 1, bits & 2);
        variant.find_logic_node(0, e_logic_node_mode::input, e_logic_node_type::fluid, true, bits);
    }

    c_definition_store store;
    c_vehicle_component_definition again = original.get_variant(1);
    again.mirror(0, store);
    for (size_t i = 0; i < original.surfaces.size(); ++i)
        if (original.surfaces[i].rotation < 4 && original.surfaces[i].orientation < 6)
            require(again.surfaces[i].get_matrix() == original.surfaces[i].get_matrix() &&
                    again.surfaces[i].shape == original.surfaces[i].shape);
    return 0;
}
