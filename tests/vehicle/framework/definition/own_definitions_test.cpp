// Checks the definitions that tools/make_world.py generates.
#include "foundation/io/file_system.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/hull/vehicle_hull.h"
#include "vehicle/body/voxels/vehicle_body_physics_cells.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"

// Returns the volume enclosed by the watertight surfaces, in voxels.
static float get_hull_volume(const c_vehicle_component_definition& definition)
{
    c_vehicle_hull hull;
    c_vehicle_body_physics_cells cells;
    for (const c_vehicle_component_voxel& voxel : definition.voxels)
        hull.add_voxel(voxel.position, voxel.buoy_pipes, {});
    for (const c_vehicle_component_surface& surface : definition.buoyancy_surfaces)
        hull.add_surface(surface.position, surface.get_matrix(), surface.shape, surface.get_normal_int());
    hull.build({}, {}, cells);
    return hull.get_interior_volume() / voxel_volume;
}

static float get_solid_volume(const c_vehicle_component_definition& definition)
{
    float volume = 0;
    for (const c_vehicle_component_voxel& voxel : definition.voxels)
    {
        if (!(voxel.flags & 1) && !(definition.flags & component_flag_collision_box))
            continue; // space that is only kept free, such as that of a propeller's blades
        const c_vehicle_body_physics_cell cell(voxel.physics_shape, voxel.position, definition.mirror_bits, {},
                                               voxel.physics_shape_rotation);
        volume += cell.is_cut() ? 0.5f : 1; // as the hull counts them
        // The collision shape is on the same side of the cut as the visible surfaces.
        for (const c_vehicle_component_surface& surface : definition.surfaces)
            if (cell.is_cut() && !surface.is_face_aligned())
            {
                EXPECT_EQ(cell.plane.normal, surface.get_normal_int()) << definition.name;
            }
    }
    return volume;
}

TEST(own_definitions, are_watertight_and_solid_in_all_their_mirror_images)
{
    mm_file_system files;
    c_vehicle_component_definition_library library;
    library.load_definitions(files);
    ASSERT_GE(library.definitions.size(), 8u);
    for (const c_vehicle_component_definition* definition : library.definitions)
        for (const c_vehicle_component_definition* variant : definition->variants)
        {
            const float solid = get_solid_volume(*variant);
            if (!variant->buoyancy_surfaces.empty())
            {
                // The hull can only approximate the long slopes and the inverted pyramids.
                const bool is_approximate = definition->settings->block_type > 2;
                const float volume = get_hull_volume(*variant);
                EXPECT_GE(volume, is_approximate ? 0.49f : solid - 0.01f) << definition->name << +variant->mirror_bits;
                EXPECT_LE(volume, is_approximate ? variant->voxels.size() + 0.01f : solid + 0.01f)
                    << definition->name << +variant->mirror_bits;
            }
            // An advanced wheel's name for mesh 0 is the stem of its own meshes.
            const c_component_mesh* const mesh_0 =
                definition->type == 41 ? definition->family_meshes->wheel_lod_meshes[0] : definition->mesh_0;
            const c_component_settings& settings = *definition->settings;
            const auto expect_loaded = [&](std::string_view name, const c_component_mesh& mesh)
            {
                EXPECT_EQ(!name.empty(), mesh.loaded)
                    << definition->name << "'s mesh " << name << ": see the letters in component_list.h";
            };
            expect_loaded(settings.mesh_data_name, *definition->mesh_data);
            expect_loaded(settings.mesh_0_name, *mesh_0);
            expect_loaded(settings.mesh_1_name, *definition->mesh_1);
            expect_loaded(settings.mesh_2_name, *definition->mesh_2);
            expect_loaded(settings.mesh_editor_only_name, *definition->mesh_editor_only);
        }
}

// Two faces in the same plane flicker where they overlap.
TEST(own_definitions, open_sliding_doors_end_inside_their_frames)
{
    mm_file_system files;
    c_vehicle_component_definition_library library;
    library.load_definitions(files);
    for (const char* const name : {"door", "hatch", "door_manual_sliding_small"})
    {
        SCOPED_TRACE(name);
        const c_vehicle_component_definition* const door = library.find_definition(name);
        ASSERT_NE(door, nullptr);
        const float open_end = door->mesh_0->pieces[0].at(0).bounds.max.z - door->door_upper_limit * voxel_size;
        for (const mm_vf_pos_clr_normal& vertex : door->mesh_data->vertices)
            EXPECT_FALSE(vertex.normal.z == 1 && std::abs(vertex.position.z - open_end) < 0.005f);
    }
}
