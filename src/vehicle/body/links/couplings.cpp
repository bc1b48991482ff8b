// Pairs the couplings of neighboring components, which the engine, steam and train groups then follow.
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/slots/vehicle_slots.h"
#include "vehicle/body/voxels/voxel_grid.h"
#include "vehicle/framework/definition/component_definition.h"

namespace
{
// A coupling in body coordinates.
struct placed_coupling
{
    placed_coupling(const c_scene_vehicle_component_base& component, const c_vehicle_component_coupling& coupling)
        : coupling(coupling)
    {
        const mm_vec3i signs = component.definition->get_mirror_signs();
        cell = component.to_body_voxel(signs * coupling.position);
        facing = component.rotation * (signs * voxel_direction_to_vector(coupling.orientation));
        if (coupling.alignment_required)
            alignment = component.rotation * (signs * voxel_direction_to_vector(coupling.alignment));
    }

    bool matches(const placed_coupling& other) const
    {
        const uint32_t gender = coupling.coupling_gender, other_gender = other.coupling.coupling_gender;
        const bool genders_fit = gender == 0 || other_gender == 0 || (gender <= 2 && gender + other_gender == 3);
        const bool is_bipolar = coupling.allow_bipolar_alignment || other.coupling.allow_bipolar_alignment;
        const bool is_aligned =
            alignment == other.alignment || (is_bipolar && alignment + other.alignment == mm_vec3i{});
        return coupling.coupling_type == other.coupling.coupling_type && genders_fit && is_aligned &&
               other.cell == cell + facing && other.cell + other.facing == cell;
    }

    const c_vehicle_component_coupling& coupling;
    mm_vec3i cell, facing, alignment;
};

void link_coupling(c_scene_vehicle_component_dynamic_base& component, c_vehicle_coupling_slot& slot)
{
    const placed_coupling own(component, *slot.coupling);
    c_scene_vehicle_component_base* const found = component.body->find_component_at_voxel(own.cell + own.facing);
    c_scene_vehicle_component_dynamic_base* const neighbor =
        found && found != &component ? found->as_dynamic() : nullptr;
    for (uint32_t i = 0; neighbor && i < neighbor->get_coupling_slot_count(); ++i)
    {
        c_vehicle_coupling_slot& other = *neighbor->get_coupling_slot(i);
        if (!other.coupling || other.partner || !own.matches({*neighbor, *other.coupling}))
            continue;
        slot.partner_coupling = other.coupling;
        slot.partner = neighbor;
        other.partner_coupling = slot.coupling;
        other.partner = &component;
        return;
    }
}
} // namespace

void c_scene_vehicle_body::link_couplings()
{
    for (c_scene_vehicle_component_dynamic_base* component : dynamic_components)
        for (uint32_t i = 0; i < component->get_coupling_slot_count(); ++i)
            if (c_vehicle_coupling_slot& slot = *component->get_coupling_slot(i); slot.coupling && !slot.partner)
                link_coupling(*component, slot);
}
