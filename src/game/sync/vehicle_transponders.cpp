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

// Returns the transponder that an addon has given to the vehicle as a whole, or null.
static c_active_transponder* find_own_transponder(c_vehicle_record& record)
{
    for (c_active_transponder& stored : record.active_transponders)
        if (stored.body_id == c_active_transponder::no_body && stored.is_transmitting)
            return &stored;
    return nullptr;
}

void keep_vehicle_transponders(c_scene& scene)
{
    auto& transponders = scene.env_data->transponders;
    const auto find_carrier = [&](const c_scene_transponder& transponder)
    { return scene.vehicles->find_record(static_cast<uint32_t>(transponder.vehicle_global_id)); };
    for (const mm_shared_ptr<c_scene_transponder>& transponder : transponders)
    {
        if (c_vehicle_record* const carrier = find_carrier(*transponder); carrier && is_loaded_whole(*carrier))
            remove_ended(carrier->active_transponders, [](const c_active_transponder& stored)
                         { return stored.body_id != c_active_transponder::no_body; });
    }
    remove_ended(transponders,
                 [&](const mm_shared_ptr<c_scene_transponder>& transponder)
                 {
                     c_vehicle_record* const carrier = find_carrier(*transponder);
                     if (carrier && !is_loaded_whole(*carrier))
                         return false;
                     if (carrier && static_cast<uint32_t>(transponder->body_id) == c_active_transponder::no_body)
                         return !find_own_transponder(*carrier);
                     const bool is_held = transponder.owner_count() > 1;
                     if (carrier && is_held)
                         carrier->active_transponders.push_back(
                             {carrier->id, static_cast<uint32_t>(transponder->body_id), transponder->voxel_position,
                              transponder->is_transmitting, transponder->position});
                     return !is_held;
                 });

    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
        if (c_active_transponder* const own = find_own_transponder(*record))
            scene.env_data->get_transponder(static_cast<int32_t>(record->id), -1, {})->position = own->position =
                record->get_position();
}
