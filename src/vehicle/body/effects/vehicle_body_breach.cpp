#include "vehicle/body/effects/vehicle_body_breach.h"

#include "environment/oil/scene_oil_spill.h"
#include "physics/physics_scene_object.h"
#include "vehicle/body/scene_vehicle_body.h"
#include "vehicle/body/surrounding_water.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{
constexpr float no_water_level = -1000;
constexpr float flow_per_breach_face = 0.0003f; // units of 10 liters per tick

uint64_t breach_face_id(int32_t key, const mm_vec3i& voxel)
{
    uint64_t id = static_cast<uint32_t>(key);
    for (uint32_t axis = 0; axis < 3; ++axis)
        id = id << 9 | static_cast<uint32_t>(voxel[axis] + 256);
    return id;
}

// The flow through one breach in one tick. A null compartment is the outside.
struct breach_flow
{
    c_vehicle_compartment* find_compartment(const c_vehicle_body_breach_side& side) const
    {
        const auto index = static_cast<uint32_t>(side.key);
        return index < body.simulation.compartments.size() ? body.simulation.compartments[index].get() : nullptr;
    }

    float get_sea_level() const
    {
        const mm_mat4d& transform = body.physics_object->transform;
        const float height =
            get_surrounding_water_level(body, transform * vec3d_init_from_vec3(breach.position), ocean);
        const mm_aabb box = {vec3d_init_from_vec3(voxel_to_position(breach.voxel_min, body.centre_of_mass)),
                             vec3d_init_from_vec3(voxel_to_position(breach.voxel_max, body.centre_of_mass))};
        return aabb_transform(transform, box).min.y > height ? no_water_level : height;
    }

    void take_from_sea(c_vehicle_fluid_contents& to, float amount) const
    {
        const mm_vec3d& position = mat4d_get_translation(body.physics_object->transform);
        const float oil = std::min(amount, oil_spill.get_oil_amount(position) * amount / 20);
        to.vol[fluid_sea_water] += amount;
        if (oil > 0)
            to.vol[fluid_oil] -= oil_spill.add_oil(-oil, static_cast<int32_t>(body.physics_user.id), position);
    }

    void move(c_vehicle_compartment* from, c_vehicle_compartment* to, float amount) const
    {
        if (to)
            amount = std::min(amount, to->capacity - to->contents.vol_total);
        if (!(amount > 0) || from == to)
            return;
        if (to)
            to->floodwater += amount;
        if (!from)
            take_from_sea(to->contents, amount);
        else
        {
            const float share = std::min(amount / from->contents.vol_total, 1.0f);
            float spilled = 0;
            for (uint32_t type = 0; type < fluid_type_count; ++type)
            {
                const float moved = from->contents.vol[type] * share;
                from->contents.vol[type] -= moved;
                if (to)
                    to->contents.vol[type] += moved;
                else if (type == fluid_diesel || type == fluid_jet_fuel || type == fluid_oil)
                    spilled += moved;
            }
            if (spilled > 0)
                oil_spill.add_oil(spilled, static_cast<int32_t>(body.physics_user.id),
                                  mat4d_get_translation(body.physics_object->transform));
        }
        for (c_vehicle_compartment* compartment : {from, to})
            if (compartment)
            {
                compartment->contents.update_total();
                compartment->update_fill();
            }
    }

    // The side with the highest level feeds all others in equal parts.
    void run() const
    {
        constexpr float min_flow = 0.00001f;
        const bool leads_outside =
            std::ranges::any_of(breach.sides, [this](const auto& side) { return !find_compartment(side); });
        const c_vehicle_body_breach_side* source = nullptr;
        float source_level = no_water_level;
        for (const c_vehicle_body_breach_side& side : breach.sides)
        {
            c_vehicle_compartment* const compartment = find_compartment(side);
            if (compartment && leads_outside)
                compartment->contents.remove_gases(); // they escape
            if (const float level = compartment ? compartment->get_water_level() : get_sea_level();
                level > source_level)
            {
                source = &side;
                source_level = level;
            }
        }
        if (!source)
            return breach.leak.update(false, false);
        c_vehicle_compartment* const from = find_compartment(*source);
        float flow = static_cast<float>(source->faces.size()) * flow_per_breach_face;
        if (from)
            flow = std::min(flow, from->contents.vol_total);
        const float share = flow / static_cast<float>(breach.sides.size() - 1);
        for (const c_vehicle_body_breach_side& side : breach.sides)
            if (&side != source && share > min_flow)
                move(from, find_compartment(side), share);
        breach.leak.update(!from, from && leads_outside && share > min_flow);
    }

    c_vehicle_body_breach& breach;
    c_scene_vehicle_body& body;
    const c_scene_ocean& ocean;
    c_scene_oil_spill& oil_spill;
};
} // namespace

c_vehicle_body_breach_side& c_vehicle_body_breach::find_or_add_side(int32_t key)
{
    const auto found = std::ranges::find(sides, key, &c_vehicle_body_breach_side::key);
    return found != sides.end() ? *found : sides.emplace_back(c_vehicle_body_breach_side{key});
}

void c_vehicle_body_breach_list::add(c_vehicle_body_breach breach)
{
    bool has_new_face = false;
    for (const c_vehicle_body_breach_side& side : breach.sides)
        for (const c_vehicle_body_breach_face& face : side.faces)
            has_new_face |= !face_counts.contains(breach_face_id(side.key, face.voxel));
    if (!has_new_face || breach.sides.size() < 2)
        return;
    for (const c_vehicle_body_breach_side& side : breach.sides)
        for (const c_vehicle_body_breach_face& face : side.faces)
            ++face_counts[breach_face_id(side.key, face.voxel)];
    breaches.push_back(std::move(breach));
}

void c_vehicle_body_breach_list::forget_face(int32_t key, const mm_vec3i& voxel)
{
    const auto found = face_counts.find(breach_face_id(key, voxel));
    if (--found->second == 0)
        face_counts.erase(found);
}

void c_vehicle_body_breach_list::remove_repaired()
{
    for (c_vehicle_body_breach& breach : breaches)
    {
        for (c_vehicle_body_breach_side& side : breach.sides)
            std::erase_if(side.faces,
                          [&](const c_vehicle_body_breach_face& face)
                          {
                              if (face.block->damage == 0)
                                  forget_face(side.key, face.voxel);
                              return face.block->damage == 0;
                          });
        std::erase_if(breach.sides, [](const c_vehicle_body_breach_side& side) { return side.faces.empty(); });
        if (breach.sides.size() == 1)
            for (const c_vehicle_body_breach_face& face : breach.sides[0].faces)
                forget_face(breach.sides[0].key, face.voxel);
    }
    std::erase_if(breaches, [](const c_vehicle_body_breach& breach) { return breach.sides.size() < 2; });
}

void c_vehicle_body_breach_list::exchange_fluids(c_scene_vehicle_body& body, const c_scene_ocean& ocean,
                                                 c_scene_oil_spill& oil_spill)
{
    remove_repaired();
    for (c_vehicle_body_breach& breach : breaches)
        breach_flow{breach, body, ocean, oil_spill}.run();
}

bool c_vehicle_body_breach_list::is_leaking() const
{
    return std::ranges::any_of(breaches, [](const auto& breach) { return breach.leak.is_leaking(); });
}
