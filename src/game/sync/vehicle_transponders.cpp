#include "game/sync/vehicle_transponders.h"

#include "environment/expiring_records.h"
#include "environment/hazards/scene_emitter_registry.h"
#include "scene/scene.h"
#include "vehicle/assembly/scene_vehicle.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"

// A vehicle with missing components may have transponders that aren't registered.
static bool is_loaded_whole(const c_vehicle_record& record)
{
    return record.entry && record.entry->is_ready() && record.entry->vehicle->can_be_stored();
}

void keep_vehicle_transponders(c_scene& scene)
{
    auto& transponders = scene.env_data->transponders;
    const auto find_carrier = [&](const c_scene_transponder& transponder)
    { return scene.vehicles->find_record(static_cast<uint32_t>(transponder.vehicle_global_id)); };
    for (const mm_shared_ptr<c_scene_transponder>& transponder : transponders)
    {
        if (c_vehicle_record* const carrier = find_carrier(*transponder); carrier && is_loaded_whole(*carrier))
            carrier->active_transponders.clear();
    }
    remove_ended(transponders,
                 [&](const mm_shared_ptr<c_scene_transponder>& transponder)
                 {
                     c_vehicle_record* const carrier = find_carrier(*transponder);
                     if (carrier && !is_loaded_whole(*carrier))
                         return false;
                     const bool is_held = transponder.owner_count() > 1;
                     if (carrier && is_held)
                         carrier->active_transponders.push_back(
                             {carrier->id, static_cast<uint32_t>(transponder->body_id), transponder->voxel_position,
                              transponder->is_transmitting, transponder->position});
                     return !is_held;
                 });
}
