#include "vehicle/components/machinery/plants/nuclear.h"

#include "environment/hazards/emitter_records.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

bool c_scene_vehicle_component_nuclear::is_fuel_rod() const
{
    return get_settings().nuclear_component_type == 1;
}

void c_scene_vehicle_component_nuclear::serialize(mm_archive& archive, const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (!context.has_flag(context.running))
        return;
    archive.serialize("fuel_level", fuel_level);
    archive.serialize("temperature", temperature, 20.0f);
    clamp(fuel_level, 0.0f, 1.0f);
}

void c_scene_vehicle_component_nuclear::bind_neighbours(const c_vehicle_hull& hull, uint32_t, uint32_t)
{
    compartment_index =
        has_valid_rotation() ? find_neighbour_at_offset(hull, {0, 1, 0}) : c_vehicle_hull::no_compartment;
    compartment = compartment_index < hull.compartments.size() ? hull.compartments[compartment_index].get() : nullptr;
}

void c_scene_vehicle_component_nuclear::update(const c_component_tick& context)
{
    constexpr float heating = 0.05f, conduction = 0.0001f, open_air_temperature = 20;
    enabled = !read_bool(0);
    if (!partner)
        pull.apply(context.physics, *this, get_settings().magnet_force, corners);
    pull.clear();

    if (is_fuel_rod())
        temperature += heating * fuel_level * (1 - clamped(read_number(0), 0.0f, 1.0f));
    const float transferred =
        (temperature - (compartment ? compartment->contents.temp : open_air_temperature)) * conduction;
    temperature -= transferred;
    if (compartment)
        compartment->contents.temp += transferred;

    write_number(0, temperature);
    write_number(1, fuel_level);
    publish_heat(context, heat, temperature);
    publish_radiation(context, radiation, fuel_level);
}

void c_scene_vehicle_component_nuclear::join_partner(mm_physics_scene& physics,
                                                     c_scene_vehicle_component_dynamic_base& other)
{
    c_scene_vehicle_component_nuclear* const second = other.as_nuclear();
    if (!second || second->body == body)
        return;
    partner = second;
    second->partner = this;
    if (!g_is_server)
        return;
    // The matching has already lined the parts up, so the joint keeps the bodies as they are.
    const mm_mat4d relative = mat4d_inverse(body->physics_object->transform) * second->body->physics_object->transform;
    constraint =
        physics.create_constraint_fixed(body->physics_object, second->body->physics_object, relative, {}, true);
}

void c_scene_vehicle_component_nuclear::part_from_partner(mm_physics_scene& physics)
{
    if (!partner)
        return;
    for (c_scene_vehicle_component_nuclear* part : {this, partner})
    {
        if (part->constraint)
            physics.destroy_constraint_fixed(std::exchange(part->constraint, nullptr));
        part->partner = nullptr;
    }
}

void c_scene_vehicle_component_nuclear::refund_contents(c_component_refund& refund)
{
    if (is_fuel_rod())
        refund.uranium += static_cast<uint32_t>(std::ceil(static_cast<float>(get_voxel_count()) * fuel_level));
}
