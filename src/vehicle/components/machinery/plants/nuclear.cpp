#include "vehicle/components/machinery/plants/nuclear.h"

#include "environment/hazards/emitter_records.h"
#include "foundation/io/archive.h"
#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "serialisation/game_settings.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_tick.h"
#include "vehicle/framework/definition/component_definition.h"

static constexpr float melting_temperature = 1000;

e_reactor_kind c_scene_vehicle_component_nuclear::get_kind() const
{
    return static_cast<e_reactor_kind>(get_settings().nuclear_component_type);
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
    constexpr float melt_radiation = 10;
    enabled = !read_bool(0);
    if (!partner)
        pull.apply(context.physics, *this, get_settings().magnet_force, corners);
    pull.clear();

    if (get_kind() == e_reactor_kind::control_rod)
        slow_neighbours();
    heat_water(context);
    write_number(0, temperature);
    write_number(1, fuel_level);
    publish_heat(context, heat, temperature);
    publish_radiation(context, radiation, fuel_level * (get_condition() > 0 ? 1 : melt_radiation));
}

// A control rod in an assembly takes half of the power of each fuel rod beside the assembly.
void c_scene_vehicle_component_nuclear::slow_neighbours()
{
    if (!partner || partner->get_kind() != e_reactor_kind::assembly)
        return;
    for (const mm_vec3i& side : {mm_vec3i{1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}})
    {
        auto* const neighbour = partner->body->find_component_at_voxel(partner->to_body_voxel(side));
        auto* const part = dynamic_cast<c_scene_vehicle_component_nuclear*>(neighbour);
        if (!part)
            continue;
        c_scene_vehicle_component_nuclear& rod = part->partner && !part->is_fuel_rod() ? *part->partner : *part;
        rod.inserted_rods += 0.5f;
    }
}

// The rod heats the water above it. Above 300 degrees the relief valve lets steam off, until a dry rod melts.
void c_scene_vehicle_component_nuclear::heat_water(const c_component_tick& context)
{
    constexpr float fuel_per_tick = 1 / (60 * 60 * 60 * 2.0f); // two hours at full power
    constexpr float heat_capacity = 16;                        // in units of water, of 10 kg
    constexpr float kilojoules_per_degree = heat_capacity * 10 * 4.2f;
    constexpr float dry_conduction = 0.0001f, wet_conduction = 0.0005f, open_air_temperature = 20;
    constexpr float relief_temperature = 300, melted_temperature = 1500;
    constexpr float latent_heat = 540; // as in a boiler
    const float control = clamped(read_number(0) + std::exchange(inserted_rods, 0.0f), 0.0f, 1.0f);
    if (is_fuel_rod())
    {
        const float solid = (melted_temperature - temperature) / (melted_temperature - melting_temperature);
        const float power = fuel_level * (1 - control) * get_condition() * clamped(solid, 0.0f, 1.0f);
        temperature += get_settings().engine_max_force / (kilojoules_per_degree * ticks_per_second) * power;
        if (!get_game_mode_settings().infinite_fuel)
            fuel_level = max(fuel_level - fuel_per_tick * power, 0.0f);
    }
    if (!compartment)
    {
        temperature += (open_air_temperature - temperature) * dry_conduction;
    }
    else
    {
        c_vehicle_fluid_contents& water = compartment->contents;
        const float wet = clamped(compartment->fill * 5, 0.0f, 1.0f);
        const float transferred = (temperature - water.temp) * lerp(dry_conduction, wet_conduction, wet);
        temperature -= transferred;
        water.temp += transferred * heat_capacity / max(water.vol_total, 0.05f);
        if (const float excess = water.temp - relief_temperature; excess > 0 && is_fuel_rod())
        {
            const float boiled = min(0.1f * excess / latent_heat, 1.0f);
            for (const e_fluid_type type : {fluid_fresh_water, fluid_sea_water})
                water.vol[type] *= 1 - boiled;
            water.temp -= boiled * latent_heat * wet;
            water.update_total();
            compartment->update_fill();
        }
    }
    if (is_fuel_rod() && update_overheating(temperature, melting_temperature) && !context.is_invulnerable)
        context.ignition_requests.push_back(this);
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

mm_string c_scene_vehicle_component_nuclear::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    if (is_fuel_rod() && fuel_level == 0)
        propulsion::append_fault(text, "No uranium");
    else if (is_fuel_rod() && (!compartment || compartment->is_dry()))
        propulsion::append_fault(text, "No water");
    if (is_fuel_rod() && temperature > melting_temperature && propulsion::is_damaged_by_heat())
        propulsion::append_fault(text, "Overheating");
    return text;
}

void c_scene_vehicle_component_nuclear::refund_contents(c_component_refund& refund)
{
    constexpr float rounding = 0.001f; // of an ingot; stored vehicles keep six decimals of the level
    if (is_fuel_rod())
        refund.uranium += static_cast<uint32_t>(
            std::ceil(max(static_cast<float>(get_voxel_count()) * std::exchange(fuel_level, 0.0f) - rounding, 0.0f)));
}
