#include "vehicle/framework/component_construction_info.h"

#include "foundation/io/archive.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/framework/component_base.h"
#include "vehicle/framework/component_factory.h"
#include "vehicle/framework/definition/component_definition.h"

static constexpr c_vehicle_serialize_context design_only = {.flags = 1 << c_vehicle_serialize_context::design};

c_scene_object_construction_info_reconstruct_secondary_component::
    c_scene_object_construction_info_reconstruct_secondary_component(const c_scene_vehicle_component_base& second_half)
    : color_base(second_half.color_base),
      color_base_2(second_half.color_base_2),
      color_base_3(second_half.color_base_3),
      surface_colors(second_half.surface_colors)
{
}

c_scene_object_construction_info_vehicle_component::c_scene_object_construction_info_vehicle_component(
    c_scene_vehicle_component_base& component)
    : definition(component.definition), voxel_position(component.voxel_position), body_id(component.body_id)
{
    c_scene_vehicle_component_dynamic_base* const dynamic = component.as_dynamic();
    if (dynamic && definition->flags & component_flag_has_second_half)
        if (const c_scene_vehicle_component_base* second_half = dynamic->get_secondary_component())
        {
            secondary_body_id = second_half->body_id;
            secondary =
                std::make_shared<c_scene_object_construction_info_reconstruct_secondary_component>(*second_half);
        }
    state = write_binary([&](mm_archive& archive) { component.serialize(archive, design_only); });
}

std::unique_ptr<c_scene_vehicle_component_base>
c_scene_object_construction_info_vehicle_component::make_component() const
{
    std::unique_ptr<c_scene_vehicle_component_base> component =
        create_vehicle_component(*definition, {voxel_position, nullptr}, body_id);
    mm_archive archive(e_archive_format::binary, false);
    archive.load_buffer(state);
    component->serialize(archive, design_only);
    component->resize_surface_colors();
    return component;
}
