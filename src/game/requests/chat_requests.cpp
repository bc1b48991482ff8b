// Chat messages and administrator commands.
#include "game/requests/request_handlers.h"
#include "network/account_budget.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "network/requests/player_requests.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"

namespace
{

// A chat command, split at every space. Two consecutive spaces give an empty word.
struct c_command
{
    const c_session& session;
    mm_network_peer& sender;
    mm_ring_queue<mm_string> words;

    bool is(const char* name, uint32_t word_count) const { return words.size() == word_count && words[0] == name; }
    uint16_t get_peer_id() const { return static_cast<uint16_t>(std::strtol(words[1].c_str(), nullptr, 10)); }
};

bool act_on_player(const c_command& command)
{
    mm_network_api& network = command.session.network;
    mm_file_system& files = command.session.platform.file_system;
    if (!command.sender.is_admin || command.words.size() != 2)
        return false;
    const uint16_t id = command.get_peer_id();
    if (command.words[0] == "?kick")
        network.kick_peer(id);
    else if (command.words[0] == "?ban")
        network.ban_peer(files, id);
    else if (command.words[0] == "?add_admin")
        network.add_admin(files, id);
    else if (command.words[0] == "?remove_admin")
        network.remove_admin(files, id);
    else if (command.words[0] == "?add_auth")
        network.add_auth(files, id);
    else if (command.words[0] == "?remove_auth")
        network.remove_auth(files, id);
    else
        return false;
    return true;
}

bool save(const c_command& command)
{
    if ((!command.is("?save", 1) && !command.is("?save", 2)) ||
        (!command.sender.is_admin && !command.sender.is_loopback))
        return false;
    c_scene& scene = command.session.scene;
    const mm_string& wanted = command.words.size() == 2 ? command.words[1] : command.session.application_data.save_name;
    const mm_string name =
        wanted.keep_chars("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_ ").trim_right();
    if (scene.is_named_save_requested && name != scene.requested_save_name)
    {
        command.sender.send<c_server_to_client_event_chat_message>(
            mm_string("Another save hasn't started yet. Please try again."), mm_string("[Server]"));
        return true;
    }
    scene.requested_save_name = name;
    scene.is_named_save_requested = true;
    command.session.host.post_game_to_logic_save_scene();
    return true;
}

bool reload_scripts(const c_command& command)
{
    if (!command.is("?reload_scripts", 1) || !command.sender.is_admin)
        return false;
    command.session.scene.is_script_reload_requested = true;
    command.session.host.post_game_to_logic_save_scene();
    return true;
}

} // namespace

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_send_chat_message& request)
{
    if (request.message.empty())
        return;
    mm_network_api& network = session.network;
    const uint32_t cost = c_account_budget::bytes_per_chat_line + request.message.length();
    if (!sender.is_loopback && !network.get_budget(sender).chat_bytes.take(network.network_tick, cost))
        return network.warn_about_peer(sender, "exceeds the chat limit; some lines are dropped");
    c_playlist_script_host& scripts = *session.scene.scripts;
    if (request.message[0] != '?')
    {
        scripts.call_on_chat_message(sender.peer_id, sender.name, request.message);
        session.network.send_to_all<c_server_to_client_event_chat_message>(request.message, sender.name);
        return;
    }
    c_command command = {session, sender, {}};
    request.message.split(" ", command.words);
    if (!act_on_player(command) && !save(command) && !reload_scripts(command))
        scripts.call_on_custom_command(request.message, sender.peer_id, sender.is_admin, sender.is_authorized);
}
