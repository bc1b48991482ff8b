#include "server/client/session_client.h"

#include "characters/character_actions.h"
#include "game/characters/local_player.h"
#include "game/game_logic.h"
#include "game_states/game_state_set.h"
#include "game_states/simulation/simulation_state.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "scene/scene.h"
#include "server/application/application_state_game.h"
#include "vehicle/assembly/vehicle_local_container.h"
#include "world_objects/pseudo_objects/pseudo_object.h"

// Collects the local player's requests for the next message.
void c_session_client::collect_local_requests(mm_network_api& network, c_request_list& out)
{
    const e_game_state state = application.game_states->current_index;
    c_scene_object_character* const character = session.scene.get_local_character();
    session.logic.local_player->is_in_character_editor = state == e_game_state::character_editor;
    session.logic.local_player->is_in_vehicle_editor = state == e_game_state::vehicle_editor;
    if (character) // it stands still unless collect_input gives it the player's input
        character->input.clear();
    if (state == e_game_state::simulation || is_editor(state)) // in an editor, the player has released all controls
        collect_input(out);
    if (state == e_game_state::simulation && character)
        collect_movement(network, *character, out);
    for (const mm_string& line : chat_lines)
        send_record<c_client_to_server_request_send_chat_message>(out, line);
    chat_lines.clear();
    for (const voice_chunk& chunk : voice_chunks)
        send_record<c_client_to_server_request_send_voice_message>(out, chunk.data, chunk.tag);
    voice_chunks.clear();
    for (std::unique_ptr<c_client_to_server_request> request; network.requests.pop(request);)
        out.push_back(std::move(request));

    if (++voice_state_counter == 15)
    {
        voice_state_counter = 0;
        send_record<c_client_to_server_request_update_voice_state>(out, is_voice_active);
    }
    if (++statistics_counter == 60)
    {
        statistics_counter = 0;
        send_record<c_client_to_server_request_set_net_stats>(out, network.network_tick,
                                                              {local_step_rate, received_update_lists.size(), 0});
    }
}

void c_session_client::collect_input(c_request_list& out)
{
    const std::lock_guard guard(application.simulation->input_lock);
    c_character_input& input = application.simulation->player_input;
    if (session.scene.local_player && session.scene.local_player->char_orientation != input.view)
    {
        input.view = session.scene.local_player->char_orientation;
        input.move_changed = true;
    }

    // At a low frame rate, a short tap's press and release come together. The release then takes effect a tick later.
    const uint64_t held_buttons = input.buttons;
    input.buttons |= std::exchange(input.tapped_buttons, 0);

    c_scene_object_character* const character = session.scene.get_local_character();
    if (character && application.game_states->requested_index == e_game_state::simulation)
        character->input = input;

    if (std::exchange(input.buttons_changed, false))
        send_record<c_client_to_server_request_set_input_buttons>(out, input.buttons, input.buttons_extra);
    for (uint8_t axis = 0; axis < std::size(input.axes); ++axis)
    {
        if (input.axes_changed & 1 << axis)
            send_record<c_client_to_server_request_set_input_axis>(out, axis, input.axes[axis]);
    }
    input.axes_changed = 0;
    if (std::exchange(input.move_changed, false))
        send_record<c_client_to_server_request_set_input_move>(out, input.move, input.view);
    if (std::exchange(input.all_changed, false))
        send_record<c_client_to_server_request_set_input>(out, input, 0);
    input.buttons_changed = input.buttons != held_buttons;
    input.buttons = held_buttons;
}

c_network_position get_network_position(const c_scene& scene, const c_scene_object_character& character)
{
    const c_body_link support = character.get_support();
    mm_mat4d body;
    if (support.vehicle_id == 0 ||
        !scene.local_vehicles->get_body_transform(support.vehicle_id, support.body_index, body))
        return {character.get_position()};
    return {mat4d_inverse_transform_point(body, character.get_position()), support.vehicle_id, support.body_index};
}

void c_session_client::collect_movement(mm_network_api& network, const c_scene_object_character& character,
                                        c_request_list& out)
{
    // In the time that the player has seen pass, so that a walk is reported as even while the line lets it slow down.
    constexpr uint32_t period = 5; // ticks
    const uint32_t now = network.network_tick;
    if (now - last_report_tick < period)
        return;
    last_report_tick = now - last_report_tick < 2 * period ? last_report_tick + period : now;
    const c_network_position reported = get_network_position(session.scene, character);
    send_record<c_client_to_server_request_set_authoritative_transform>(
        out, reported.position, character.get_position(), reported.vehicle_id, reported.body_index);
    if (!network.local_player)
        return;
    const c_character_animation_state& shown = character.animation;
    network.local_player->animation = {shown.primary,  shown.secondary, shown.flags[0],
                                       shown.flags[1], shown.flags[2],  shown.flags[3]};
    if (network.local_player->animation == sent_animation)
        return;
    sent_animation = network.local_player->animation;
    c_client_to_server_request_set_animation_state request;
    static_cast<c_relayed_animation_state&>(request) = sent_animation;
    send_record<c_client_to_server_request_set_animation_state>(out, std::move(request));
}
