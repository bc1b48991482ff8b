// Voice chat: decides for each listener whether the speaker is heard directly or through a radio.
#include "environment/hazards/scene_emitter_registry.h"
#include "game/requests/request_handlers.h"
#include "network/account_budget.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "scene/scene.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

namespace
{

constexpr float voice_range = 15; // meters

float get_loudness(double distance, float range)
{
    return std::clamp(static_cast<float>(1 - distance / range), 0.0f, 1.0f);
}

mm_vec3 to_offset(const mm_vec3d& offset)
{
    return {static_cast<float>(offset.x), static_cast<float>(offset.y), static_cast<float>(offset.z)};
}

mm_vec3d to_place(const mm_vec3& place)
{
    return {place.x, place.y, place.z};
}

bool carries(const c_scene_audio_source& source, uint16_t speaker)
{
    return std::find(source.samples.begin(), source.samples.end(), static_cast<int32_t>(speaker)) !=
           source.samples.end();
}

// Accounts of one address share what exceeds a compressed voice, because new ones cost nothing.
bool take_voice(mm_network_api& network, const mm_network_peer& sender, uint32_t bytes)
{
    const uint32_t tick = network.network_tick;
    c_account_budget& budget = network.get_budget(sender);
    return budget.voice_bytes.take(tick, bytes) && (budget.own_voice_bytes.take(tick, bytes) ||
                                                    network.get_address_budget(sender).voice_bytes.take(tick, bytes));
}

} // namespace

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_send_voice_message& request)
{
    if (!sender.character)
        return;
    constexpr uint32_t event_size = 40; // bytes, without the voice data
    mm_network_api& network = session.network;
    if (!sender.is_loopback && !take_voice(network, sender, event_size + request.voice_data.size))
        return network.warn_about_peer(sender, "exceeds the voice limit; some voice data is dropped");
    for (mm_network_peer* const listener : session.network.joined_peers)
    {
        c_event_list* const events = listener->get_events();
        if (!events)
            continue;
        const mm_vec3d& ear = listener->sync_position;
        const c_scene_audio_source* radio = nullptr;
        float loudest = 0;
        for (const mm_shared_ptr<c_scene_audio_source>& source : session.scene.env_data->audio_sources)
        {
            if (!source || !carries(*source, sender.peer_id))
                continue;
            const float loudness = get_loudness(vec3d_distance(to_place(source->position), ear), source->range);
            if (loudness > loudest)
            {
                loudest = loudness;
                radio = source.get();
            }
        }

        // Whoever is out of earshot isn't sent the data, because a modified client could play it all the same.
        const float direct = get_loudness(vec3d_distance(sender.sync_position, ear), voice_range);
        if (direct <= 0 && !radio)
            continue;
        const bool is_by_radio = radio && (listener == &sender || loudest > direct);
        const mm_vec3 offset = to_offset((is_by_radio ? to_place(radio->position) : sender.sync_position) - ear);
        // Another player's radio is heard like a loudspeaker.
        const bool is_own_radio = is_by_radio && (radio->owner_id == -1 || radio->owner_id == listener->peer_id);
        send_record<c_server_to_client_event_voice_message>(*events, request.voice_data, mm_string(), request.voice_tag,
                                                            sender.peer_id, is_own_radio ? radio->range : voice_range,
                                                            offset, is_own_radio ? 1 - radio->level : 0, is_own_radio);
    }
}

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_update_voice_state& request)
{
    for (const auto& player : session.network.players)
    {
        if (player->character && player->name == sender.name)
            player->character->is_speaking = request.voice_active;
    }
}
