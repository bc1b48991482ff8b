// Chat messages and administrator commands.
#include "foundation/clock.h"
#include "foundation/log.h"
#include "game/requests/request_handlers.h"
#include "network/account_budget.h"
#include "network/events/session_events.h"
#include "network/network_api.h"
#include "network/player_text.h"
#include "network/requests/player_requests.h"
#include "platform/application_data.h"
#include "platform/platform.h"
#include "scene/scene.h"
#include "scripting/host/script_host.h"
#include "serialisation/game_data.h"

#include <algorithm>
#include <charconv>

namespace
{

// A chat command, split at its spaces.
struct c_command
{
    const c_session& session;
    mm_network_peer& sender;
    mm_ring_queue<mm_string> words;

    bool is(const char* name, uint32_t word_count) const { return words.size() == word_count && words[0] == name; }
    std::string join_words(uint32_t first) const
    {
        std::string text;
        for (uint32_t i = first; i < words.size(); ++i)
            text += (i > first ? " " : "") + std::string(words[i].view());
        return text;
    }
    // Why a player is kicked or banned follows their number.
    bool takes_reason() const { return words[0] == "?kick" || words[0] == "?ban"; }
    mm_string get_reason() const { return clean_chat_line(join_words(2)); }
    void answer(const std::string& text) const
    {
        if (sender.is_loopback)
            log_line("%s", text.c_str()); // a script's command; on a dedicated server nobody reads the chat message
        sender.send<c_server_to_client_event_chat_message>(mm_string(text), mm_string("[Server]"));
    }
    void log_use(const std::string& result = "") const
    {
        if (sender.is_loopback) // a script's command
            return;
        const std::string further_words =
            words.size() > 2 ? (takes_reason() ? " (reason: " : " (further words: ") + join_words(2) + ")" : "";
        log_line("%s%s by administrator %s, account %s%s%s", words[0].c_str(),
                 words.size() > 1 ? (" " + words[1]).c_str() : "", sender.name.c_str(),
                 std::to_string(sender.steam_id).c_str(), result.c_str(), further_words.c_str());
    }
    void refuse(const std::string& reason) const
    {
        log_use(", was refused: " + reason);
        answer(reason);
    }
};

// Finds the player that a command names. Players who are still loading can be kicked and banned, and those who have
// left can be banned.
std::optional<c_player_account> find_named_player(mm_network_api& network, std::string_view command, uint64_t number)
{
    if (number == 0)
        return {};
    if (command == "?ban")
        return network.find_account(number);
    const auto id = static_cast<uint16_t>(number);
    const mm_network_peer* const peer = id != number         ? nullptr
                                        : command == "?kick" ? network.find_peer(id)
                                                             : network.find_joined_peer(id);
    if (!peer || peer->state == mm_network_peer::connected)
        return {};
    return c_player_account{id, peer->steam_id, peer->name};
}

// Returns why the command can't act on the player that it names, or an empty string.
std::string find_mistake(const c_command& command, c_player_account& player)
{
    const std::string_view name = command.words[0].view();
    const std::string_view digits = command.words.size() > 1 ? command.words[1].view() : std::string_view();
    uint64_t number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    if (error != std::errc() || end != digits.data() + digits.size())
        return std::string(name) + " needs a player's number, as in \"" + std::string(name) +
               " 2\". The player list (hold `) shows it.";
    if (command.words.size() > 2 && !command.takes_reason())
        return std::string(name) + " takes only one player's number, as in \"" + std::string(name) + " 2\".";
    mm_network_api& network = command.session.network;
    const std::optional<c_player_account> found = find_named_player(network, name, number);
    if (!found)
        return "No player has the number " + std::to_string(number) + ".";
    player = *found;
    if ((name == "?kick" || name == "?ban") && network.settings.is_admin(player.steam_id))
        return "Administrators can't be removed. Use ?remove_admin first.";
    if (name == "?ban" && std::ranges::count(network.settings.blacklist, player.steam_id) != 0)
        return "That player's account is already banned.";
    return {};
}

bool acts_on_player(const c_command& command)
{
    const auto is_its_name = [&](const char* name) { return command.words[0] == name; };
    return std::ranges::any_of(
        std::initializer_list<const char*>{"?kick", "?ban", "?add_admin", "?remove_admin", "?add_auth", "?remove_auth"},
        is_its_name);
}

// Returns the banned accounts that the text means: an account, a stored name, or the number that a player had.
std::vector<uint64_t> find_banned_accounts(const mm_network_api& network, const mm_string& text)
{
    const mm_ring_queue<c_listed_account>& blacklist = network.settings.blacklist;
    const auto is_banned = [&](uint64_t account) { return std::ranges::count(blacklist, account) != 0; };
    const std::string_view digits = text.view();
    uint64_t number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    const bool is_number = error == std::errc() && end == digits.data() + digits.size();
    if (is_number && is_banned(number))
        return {number};
    std::vector<uint64_t> accounts;
    for (const c_listed_account& banned : blacklist)
        if (banned.name.to_lower() == text.to_lower() && std::ranges::count(accounts, banned.id) == 0)
            accounts.push_back(banned.id);
    const std::optional<c_player_account> player =
        is_number && number != 0 ? network.find_account(number) : std::nullopt;
    if (accounts.empty() && player && is_banned(player->steam_id))
        accounts.push_back(player->steam_id);
    return accounts;
}

bool unban(const c_command& command)
{
    if (command.words[0] != "?unban" || !command.sender.is_admin)
        return false;
    mm_network_api& network = command.session.network;
    const std::string text = command.join_words(1);
    const std::vector<uint64_t> accounts =
        text.empty() ? std::vector<uint64_t>() : find_banned_accounts(network, mm_string(text));
    const std::string list = std::string("<blacklist> in ") + c_server_settings::file_name;
    if (text.empty())
        command.refuse("?unban needs the account or the name of a banned player. " + list + " has both.");
    else if (accounts.empty())
        command.refuse("No banned player has the account or name \"" + text + "\". See " + list + ".");
    else if (accounts.size() > 1)
        command.refuse(std::to_string(accounts.size()) + " banned players have that name. Type ?unban and the " +
                       "account, which for the latest is " + std::to_string(accounts.back()) + ". See " + list + ".");
    else
    {
        command.log_use();
        network.unban_account(command.session.platform.file_system, accounts.front());
        command.answer("Account " + std::to_string(accounts.front()) + " may join again.");
    }
    return true;
}

bool act_on_player(const c_command& command)
{
    mm_network_api& network = command.session.network;
    mm_file_system& files = command.session.platform.file_system;
    if (!command.sender.is_admin || !acts_on_player(command))
        return false;
    c_player_account player;
    if (const std::string mistake = find_mistake(command, player); !mistake.empty())
    {
        command.refuse(mistake);
        return true;
    }
    const uint16_t id = player.peer_id;
    command.log_use();
    // The client shows the latest messages to a player who is removed.
    if (mm_network_peer* const peer =
            command.words.size() > 2 && command.takes_reason() ? network.find_peer(id) : nullptr;
        peer && peer->steam_id == player.steam_id)
        peer->send<c_server_to_client_event_chat_message>("Reason: " + command.get_reason(), mm_string("[Server]"));
    if (command.words[0] == "?kick")
        network.kick_peer(id);
    else if (command.words[0] == "?ban")
    {
        network.ban_account(files, player);
        if (player.name.empty())
            command.answer("Account " + std::to_string(player.steam_id) + " is banned.");
        command.answer("To lift this ban, type: ?unban " + std::to_string(player.steam_id));
    }
    else if (command.words[0] == "?add_admin")
        network.add_admin(files, id);
    else if (command.words[0] == "?remove_admin")
    {
        network.remove_admin(files, id);
        if (network.settings.admins.empty())
            command.answer("This server has no administrator now. To add one, stop it and edit <admins> in " +
                           std::string(c_server_settings::file_name) + ".");
        else if (const mm_network_peer* const peer = network.find_joined_peer(id);
                 command.sender.is_admin && peer && !peer->is_authorized)
            command.answer("To let this player build, type: ?add_auth " + std::to_string(id));
    }
    else
    {
        if (command.words[0] == "?add_auth")
            network.add_auth(files, id);
        else
            network.remove_auth(files, id);
        if (network.settings.is_admin(player.steam_id))
            command.answer("Administrators can always build. To change that, first type: ?remove_admin " +
                           std::to_string(id));
    }
    return true;
}

// An addon may have a command of the same name that takes other words, such as a player's name. Returns true if the
// server can't use the words and a script knows the command.
bool is_left_to_addons(const c_command& command)
{
    const uint32_t word_count = command.words.size();
    const auto is_digit = [](char letter) { return letter >= '0' && letter <= '9'; };
    bool has_other_words = false;
    if (acts_on_player(command))
        has_other_words = word_count < 2 || !std::ranges::all_of(command.words[1].view(), is_digit);
    else if (command.words[0] == "?unban")
        has_other_words =
            word_count < 2 || find_banned_accounts(command.session.network, mm_string(command.join_words(1))).empty();
    else if (command.words[0] == "?save")
        has_other_words = word_count > 2;
    // A script that saves the world on "?save" sends the server's command itself, and must not be called for it again.
    return has_other_words && !command.sender.is_loopback &&
           command.session.scene.scripts->knows_command(command.words[0].c_str());
}

bool save(const c_command& command)
{
    if (command.words[0] != "?save" || (!command.sender.is_admin && !command.sender.is_loopback))
        return false;
    if (command.words.size() > 2)
    {
        command.refuse("Nothing was saved: a save's name can't have spaces.");
        return true;
    }
    c_scene& scene = command.session.scene;
    const bool is_named = command.words.size() == 2;
    const mm_string name =
        is_named ? command.words[1].keep_chars("abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_")
                 : command.session.application_data.save_name;
    if (scene.is_named_save_requested && name != scene.requested_save_name)
    {
        command.refuse("Another save hasn't started yet. Please try again.");
        return true;
    }
    if (is_named && name != command.words[1])
        command.answer("A save's name can have letters, digits, \"-\" and \"_\". This one is called \"" +
                       std::string(name.empty() ? default_save_name : name.c_str()) + "\".");
    command.log_use();
    scene.requested_save_name = name;
    scene.is_named_save_requested = true;
    command.session.host.post_game_to_logic_save_scene();
    return true;
}

bool reload_scripts(const c_command& command)
{
    if (!command.is("?reload_scripts", 1) || !command.sender.is_admin)
        return false;
    command.log_use();
    command.session.scene.is_script_reload_requested = true;
    command.session.host.post_game_to_logic_save_scene();
    return true;
}

// Returns how the player gets the right to use workbenches, or an empty string if they have it.
std::string explain_missing_right(const c_server_settings& settings, const mm_network_peer& peer)
{
    if (peer.is_admin || peer.is_authorized)
        return {};
    if (!settings.admins.empty())
        return "To use workbenches, ask an administrator to type: ?add_auth " + std::to_string(peer.peer_id);
    return "This server has no administrator. If it is yours, stop it and add <id value=\"" +
           std::to_string(peer.steam_id) + "\"/> to <admins> in " + c_server_settings::file_name + ".";
}

// Calls the addons, and returns whether one has answered. They may search large vehicles, so a player who isn't an
// administrator gets at most a fiftieth of the server's time, and all of one address get a tenth: after a slow answer,
// the next command has to wait.
bool ask_addons(const c_command& command, const mm_string& line)
{
    constexpr uint64_t player_share = 50, address_share = 10, nanoseconds_per_tick = 16'000'000;
    constexpr uint32_t max_debt = 60, max_wait = 600; // ticks
    const mm_network_peer& sender = command.sender;
    const auto call = [&]
    {
        return command.session.scene.scripts->call_on_custom_command(line, sender.peer_id, sender.is_admin,
                                                                     sender.is_authorized);
    };
    if (sender.is_loopback || sender.is_admin)
        return call();
    mm_network_api& network = command.session.network;
    const uint32_t tick = network.network_tick, last_tick = tick + max_debt;
    const bool must_wait = network.get_budget(sender).commands_paid_tick > last_tick;
    if (must_wait || network.get_address_budget(sender).commands_paid_tick > last_tick)
    {
        command.answer(std::string(must_wait ? "Your last command" : "Commands from your network address") +
                       " took the server long. Please wait a few seconds.");
        return true;
    }
    const uint64_t start = get_thread_time_nanoseconds();
    const bool is_answered = call();
    const uint64_t used = get_thread_time_nanoseconds() - start;
    const auto pay = [&](uint32_t& paid_tick, uint64_t share)
    {
        const uint64_t debt = std::min<uint64_t>(used * share / nanoseconds_per_tick, max_wait);
        paid_tick = std::max(paid_tick, tick) + static_cast<uint32_t>(debt);
    };
    pay(network.get_budget(sender).commands_paid_tick, player_share);
    pay(network.get_address_budget(sender).commands_paid_tick, address_share);
    return is_answered;
}

// Charges the line to the sender's budget. Returns false if it exceeds the budget.
bool take_chat_line(mm_network_api& network, const mm_network_peer& sender, const mm_string& line)
{
    const uint32_t tick = network.network_tick, cost = c_account_budget::bytes_per_chat_line + line.length();
    c_account_budget& budget = network.get_budget(sender);
    return budget.chat_bytes.take(tick, cost) &&
           (budget.own_chat_bytes.take(tick, cost) || network.get_address_budget(sender).chat_bytes.take(tick, cost));
}

// Lists the server's own commands; addons list theirs.
bool explain_commands(const c_command& command)
{
    if (command.words[0] != "?help")
        return false;
    const std::string answer = command.sender.is_admin
                                   ? "?kick N (see the player list; hold `), ?ban, ?unban, ?add_auth, ?remove_auth, "
                                     "?add_admin, ?remove_admin, ?save NAME, ?reload_scripts"
                                   : explain_missing_right(command.session.network.settings, command.sender);
    if (!answer.empty())
        command.answer(answer + (command.sender.is_admin ? "" : "\nEnter brings this back.")); // The chat fades soon.
    return !answer.empty();
}

} // namespace

void handle_request(const c_session& session, mm_network_peer& sender,
                    c_client_to_server_request_send_chat_message& request)
{
    constexpr size_t max_command_length = 500; // bytes
    mm_network_api& network = session.network;
    if (!sender.is_loopback && !take_chat_line(network, sender, request.message))
        return network.warn_about_peer(sender, "exceeds the chat limit; some lines are dropped");
    c_playlist_script_host& scripts = *session.scene.scripts;
    // Commands too, because addons quote them. They may be longer than what others read.
    request.message = request.message.view().starts_with('?') ? clean_chat_line(request.message, max_command_length)
                                                              : clean_chat_line(request.message);
    if (request.message.empty())
        return;
    if (request.message[0] != '?')
    {
        log_line("Chat from peer %u, %s: %s", sender.peer_id, sender.name.c_str(), request.message.c_str());
        scripts.call_on_chat_message(sender.peer_id, sender.name, request.message);
        session.network.send_to_all<c_server_to_client_event_chat_message>(request.message, sender.name);
        return;
    }
    c_command command = {session, sender, {}};
    request.message.split(" ", command.words);
    while (command.words.remove_value(mm_string())) // from spaces at the end or next to each other
    {
    }
    if (!is_left_to_addons(command) &&
        (act_on_player(command) || unban(command) || save(command) || reload_scripts(command)))
        return;
    // The rest of the line may hold a password that an addon asks for.
    log_line("Command from peer %u, %s: %s", sender.peer_id, sender.name.c_str(), command.words[0].c_str());
    const bool is_used = ask_addons(command, request.message);
    const bool is_reserved = acts_on_player(command) || command.words[0] == "?unban" || command.words[0] == "?save" ||
                             command.is("?reload_scripts", 1);
    if (!sender.is_admin && is_reserved && !scripts.knows_command(command.words[0].c_str()))
        command.answer("You aren't an administrator of this server.");
    else if (!explain_commands(command) && !is_used)
    {
        if (sender.is_admin && command.words[0] == "?reload_scripts")
            return command.answer("?reload_scripts takes no further words.");
        if (command.words[0] == "?help")
            return command.answer("No addon lists commands, and the server's own are for administrators.");
        const mm_string lower_case = command.words[0].to_lower();
        command.answer("No addon has answered \"" + std::string(command.words[0].c_str()) + "\"." +
                       (lower_case == command.words[0] ? "" : " Try \"" + std::string(lower_case.c_str()) + "\"."));
    }
}
