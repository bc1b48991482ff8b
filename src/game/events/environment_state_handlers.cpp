#include "environment/hazards/scene_emitter_registry.h"
#include "environment/oil/scene_oil_spill.h"
#include "environment/weather/scene_weather.h"
#include "foundation/io/archive.h"
#include "game/events/event_handlers.h"
#include "network/events/tile_events.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "tiles/tree_manager.h"
#include "tiles/volcano_manager.h"
#include "wildlife/wildlife_manager.h"
#include "world_objects/mineral_manager.h"
#include "world_objects/ropes/ropes.h"

void apply_event(const c_session& session, c_server_to_client_event_load_tree_states& event)
{
    mm_byte_stream stream(event.tree_states, false);
    session.scene.trees->read_tree_states(session.scene, stream);
}

void apply_event(const c_session& session, c_server_to_client_event_load_oil_spill_states& event)
{
    mm_byte_stream stream(event.oil_spill_data, false);
    mm_vec3d position;
    float amount = 0;
    if (c_scene_oil_spill::are_changed_cells(event.oil_spill_data))
        return session.scene.oil_spill->apply_cells(stream);
    if (event.oil_spill_data.size != sizeof(position) + sizeof(amount))
        return session.scene.oil_spill->serialize_data(stream);
    stream.serialize(position, amount); // one change by a script
    session.scene.oil_spill->set_oil(position, amount);
}

// An empty state changes nothing.
template <class function> static void read_state(const mm_buffer& state, function serialize)
{
    mm_archive archive(e_archive_format::binary, false);
    if (!state.empty() && archive.load_buffer(state))
        serialize(archive);
}

void apply_event(const c_session& session, c_server_to_client_event_load_env_state& event)
{
    const c_scene& scene = session.scene;
    read_state(event.hazards,
               [&](mm_archive& archive)
               {
                   scene.env_data->serialize_env_data(archive);
                   scene.weather->serialize_tornadoes(archive);
                   scene.trees->serialize_trunks(scene, archive);
               });
    read_state(event.ropes, [&](mm_archive& archive) { scene.ropes->read_all(*scene.physics, archive); });
    read_state(event.wildlife, [&](mm_archive& archive) { scene.wildlife->serialize(archive, *scene.physics); });
    read_state(event.volcanoes, [&](mm_archive& archive) { scene.volcano_manager->serialize(archive); });
    read_state(event.minerals, [&](mm_archive& archive) { scene.mineral_manager->serialize(archive); });
    read_state(event.oil_spill, [&](mm_archive& archive) { scene.oil_spill->serialize_settings(archive); });
    if (!event.volcanoes.empty())
        scene.volcano_manager->load_heightmaps(session.platform.file_system, scene.resources);
}

void apply_event(const c_session& session, c_server_to_client_event_sync_mineral_deposit& event)
{
    mm_ring_queue<c_mineral_rock>& rocks = session.scene.mineral_manager->rocks;
    if (!g_is_server && event.deposit_index < rocks.size())
        rocks[event.deposit_index].count = static_cast<uint32_t>(std::max(event.amount, 0));
}
