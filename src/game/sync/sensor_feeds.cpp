#include "game/sync/sensor_feeds.h"

#include "environment/hazards/scene_emitter_registry.h"
#include "network/network_api.h"
#include "scene/scene.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "vehicle/assembly/vehicle_record_list.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

void update_audio_captures(c_scene& scene, const mm_network_api& network)
{
    constexpr double earshot = 20; // meters
    constexpr int32_t anyone = -1;
    for (const mm_shared_ptr<c_scene_audio_capture>& capture : scene.env_data->audio_captures)
    {
        capture->samples.clear();
        if (!capture->is_active)
            continue;
        for (const auto& player : network.players)
        {
            const c_pseudo_object* const record = player->character;
            if (record && record->is_speaking &&
                (capture->owner_id == anyone || capture->owner_id == player->peer_id) &&
                vec3d_distance(record->get_position(), capture->position) < earshot)
                capture->samples.push_back(player->peer_id);
        }
    }
}

void update_audio_sources(c_scene& scene)
{
    for (const mm_shared_ptr<c_scene_audio_source>& source : scene.env_data->audio_sources)
        source->flags = !source->samples.empty();
}

void update_vehicle_snapshots(c_scene& scene)
{
    scene.env_data->vehicle_snapshots.clear();
    for (const std::unique_ptr<c_vehicle_record>& record : scene.vehicles->records)
    {
        if (record->entry && record->entry->is_ready())
            continue;
        const auto strength = static_cast<float>(100 * vec3d_distance_squared(record->bounds.min, record->bounds.max));
        scene.env_data->vehicle_snapshots.push_back({record->get_position(), strength, record->id});
    }
}
