// Water flow through open doors, between compartments and to and from the sea.
#include "environment/hazards/hazards.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/oil/scene_oil_spill.h"
#include "foundation/math/values.h"
#include "vehicle/body/hull/vehicle_door_opening.h"
#include "vehicle/body/hull/vehicle_hull.h"

namespace
{

// A door opening in world space.
struct doorway
{
    float bottom;
    float top;
    mm_vec3d center;
    float capacity; // maximum flow per tick, in units of 10 liters

    doorway(const c_vehicle_door_link& link, const mm_mat4d& transform)
    {
        double lowest = std::numeric_limits<double>::max();
        double highest = std::numeric_limits<double>::lowest();
        for (const mm_vec3& corner : link.corner)
        {
            const mm_vec3d position = transform * vec3d_init_from_vec3(corner);
            lowest = std::min(lowest, position.y);
            highest = std::max(highest, position.y);
            center += position / 4;
        }
        bottom = static_cast<float>(lowest) - 0.125f;
        top = std::max(static_cast<float>(highest) + 0.125f, bottom + 0.1f);
        // An opening that is one cell wide has an extent of 0 but still lets water through.
        capacity = 15.625f / ticks_per_second * static_cast<float>(std::max(link.opening->extent_a, 1)) *
                   static_cast<float>(std::max(link.opening->extent_b, 1));
    }

    float share_below(float level) const { return clamped((level - bottom) / (top - bottom), 0.0f, 1.0f); }
};

float height_of(const c_vehicle_compartment& room)
{
    return std::max(room.world_max_height - room.world_min_height, 0.001f);
}

// Returns half the volume that corresponds to a level difference, so that two levels converge without overshooting.
float amount_above(const c_vehicle_compartment& room, float level_difference)
{
    return level_difference / height_of(room) * room.capacity * 0.5f;
}

float fuel_in(const c_vehicle_fluid_contents& contents)
{
    return contents.vol[fluid_diesel] + contents.vol[fluid_jet_fuel] + contents.vol[fluid_oil];
}

void scale(c_vehicle_fluid_contents& contents, float factor)
{
    for (float& amount : contents.vol)
        amount *= factor;
    contents.update_total();
}

// This and flow_in return the amount, in units of 10 liters.
float flow_out(c_vehicle_compartment& room, const doorway& door, float sea_level,
               const c_vehicle_hull_surroundings& surroundings)
{
    c_vehicle_fluid_contents& contents = room.contents;
    const float level = room.get_water_level();
    const float flow = std::min({amount_above(room, level - std::max(sea_level, door.bottom)),
                                 door.share_below(level) * door.capacity, contents.vol_total});
    if (!(flow > 0))
        return 0;
    const float fuel = fuel_in(contents);
    scale(contents, (contents.vol_total - flow) / contents.vol_total);
    if (fuel > 0)
        surroundings.oil_spill.add_oil(fuel - fuel_in(contents), surroundings.vehicle_id, door.center);
    if (contents.rad > 0.0001f)
        add_fallout(door.center, surroundings.emitters, contents.rad * contents.vol_total);
    return flow;
}

float flow_in(c_vehicle_compartment& room, const doorway& door, float sea_level, bool is_temperature_due,
              const c_vehicle_hull_surroundings& surroundings)
{
    c_vehicle_fluid_contents& contents = room.contents;
    const float flow = std::min({door.share_below(sea_level) * door.capacity, 0.5f * (1 - room.fill) * room.capacity,
                                 amount_above(room, sea_level - room.get_water_level())});
    if (!(flow > 0))
        return 0;
    contents.vol[fluid_sea_water] += flow;
    room.floodwater += flow;
    const float oil = std::min(flow, surroundings.oil_spill.get_oil_amount(door.center) * flow / 20);
    if (oil > 0)
        contents.vol[fluid_oil] -= surroundings.oil_spill.add_oil(-oil, surroundings.vehicle_id, door.center);
    contents.update_total();

    if (is_temperature_due && surroundings.emitters.may_sample_heat(surroundings.owner_key))
        room.temperature_target.set_target(
            get_local_temperature(door.center, surroundings.emitters, surroundings.ocean, surroundings.weather, false));
    room.temperature_target.update();
    contents.temp += (room.temperature_target.get() - contents.temp) * flow / contents.vol_total;
    return flow;
}

void flow_between(c_vehicle_compartment& giver, c_vehicle_compartment& receiver, const doorway& door)
{
    c_vehicle_fluid_contents& from = giver.contents;
    c_vehicle_fluid_contents& to = receiver.contents;
    const float level = giver.get_water_level();
    const float difference = level - receiver.get_water_level();
    const float flow = std::min({door.share_below(level) * door.capacity, amount_above(receiver, difference),
                                 amount_above(giver, difference), from.vol_total, receiver.capacity - to.vol_total});
    if (!(flow > 0))
        return;
    const float share = flow / from.vol_total;
    receiver.floodwater += flow;
    for (uint32_t i = 0; i < fluid_type_count; ++i)
        to.vol[i] += from.vol[i] * share;
    scale(from, 1 - share);
    to.update_total();
    const float mixed = std::min(flow / to.vol_total, 1.0f);
    to.temp += (from.temp - to.temp) * mixed;
    to.rad += (from.rad - to.rad) * mixed;
}

c_vehicle_compartment* any_room(const c_vehicle_door_link& link)
{
    return link.compartment_a ? link.compartment_a : link.compartment_b;
}

} // namespace

void c_vehicle_hull::finish_tick(const c_vehicle_hull_surroundings& surroundings)
{
    for (uint32_t i = 0; i < door_links.count(); ++i)
        door_links[i]->record_inflow(door_links[i]->opening->open ? move_water(*door_links[i], i, surroundings) : 0);
}

float c_vehicle_hull::move_water(const c_vehicle_door_link& link, uint32_t index,
                                 const c_vehicle_hull_surroundings& surroundings)
{
    c_vehicle_compartment* a = link.compartment_a;
    c_vehicle_compartment* b = link.compartment_b;
    const c_vehicle_door_opening& opening = *link.opening;
    if (opening.is_docking && opening.linked_opening)
    {
        // A docked door leads to the compartment behind its partner door.
        const c_vehicle_door_opening& other = *opening.linked_opening;
        if (!other.open || !other.link)
            return 0;
        a = any_room(link);
        b = any_room(*other.link);
    }
    if (a == b)
        return 0;

    float inflow = 0;
    const doorway door(link, inputs.world_transform);
    if (a && b)
    {
        const float level_a = a->get_water_level();
        const float level_b = b->get_water_level();
        if (std::max(level_a, level_b) > door.bottom && level_a != level_b)
            flow_between(level_a > level_b ? *a : *b, level_a > level_b ? *b : *a, door);
    }
    else
    {
        c_vehicle_compartment& room = a ? *a : *b;
        room.contents.remove_gases(); // they escape
        float sea_level = 0;
        if (!ocean_grid.get_height(door.center.x, door.center.z, sea_level))
            sea_level = surroundings.ocean.get_surface_height(door.center);
        if (sea_level <= room.get_water_level())
            inflow = -flow_out(room, door, sea_level, surroundings);
        else
            inflow = flow_in(room, door, sea_level, (surroundings.tick + index) % 16 == 0, surroundings);
    }
    for (c_vehicle_compartment* room : {a, b})
        if (room)
            room->update_fill();
    return inflow;
}
