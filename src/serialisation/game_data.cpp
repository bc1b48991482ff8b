#include "serialisation/game_data.h"

#include <algorithm>

#include "foundation/io/archive.h"
#include "foundation/io/file_name.h"
#include "platform/settings/server_playlist_entry.h"
#include "serialisation/game_settings.h"

void c_game_data::reset(const mm_ring_queue<c_server_playlist_entry>& playlists)
{
    *this = {};
    for (const c_server_playlist_entry& playlist : playlists)
        active_playlists.push_back(playlist.path);
    for (const char* name :
         {"01_block", "01_block_weight", "02_wedge", "03_pyramid", "04_invpyramid", "window_large_angle",
          "window_corner", "seat", "button_toggle", "rudder_surface", "ladder_small", "engine", "propeller"})
        unlocked_components.push_back(name);
    currency = static_cast<int32_t>(get_difficulty_settings().starting_currency);
}

void c_game_data::add_unlocked_component(const mm_string& name)
{
    if (!is_component_unlocked(name))
        unlocked_components.push_back(name.to_lower());
}

bool c_game_data::is_component_unlocked(const mm_string& name) const
{
    for (const mm_string& unlocked : unlocked_components)
        if (unlocked.length() == name.length() && strncasecmp(unlocked.c_str(), name.c_str(), name.length()) == 0)
            return true;
    return false;
}

void c_account_debt::serialize(mm_archive& archive)
{
    archive.serialize("account", account);
    archive.serialize("amount", amount);
}

static int64_t get_missing_money(int32_t currency, int64_t price)
{
    return std::max<int64_t>(price - std::max(currency, 0), 0);
}

static void add_debt(std::vector<c_account_debt>& debts, uint64_t account, int64_t amount)
{
    const auto known = std::ranges::find(debts, account, &c_account_debt::account);
    if (known == debts.end())
        debts.push_back({account, amount});
    else
        known->amount += amount;
    std::erase_if(debts, [](const c_account_debt& debt) { return debt.amount == 0; });
}

void c_game_data::charge(uint64_t account, int32_t price)
{
    if (currency >= 0) // the players have earned what was missing
        std::erase_if(debts, [](const c_account_debt& debt) { return debt.amount > 0; });
    add_debt(debts, account, get_missing_money(currency, price));
    currency -= price;
}

void c_game_data::refund(uint64_t account, int64_t amount)
{
    add_debt(debts, account, -std::clamp<int64_t>(-int64_t{currency}, 0, amount));
    currency = static_cast<int32_t>(std::min<int64_t>(currency + amount, INT32_MAX));
}

int64_t c_game_data::get_debt_after(uint64_t account, int64_t price) const
{
    const int64_t missing = get_missing_money(currency, price);
    const auto known = std::ranges::find(debts, account, &c_account_debt::account);
    const int64_t debt = known == debts.end() ? 0 : currency >= 0 ? std::min<int64_t>(known->amount, 0) : known->amount;
    return missing == 0 ? 0 : debt + missing;
}

void c_game_data::serialize(mm_archive& archive, c_game_settings& settings)
{
    if (!archive.is_writing() && !archive.is_binary())
    {
        // A record that is at its stored defaults has no element, and must not keep the config's values.
        mm_archive empty(e_archive_format::xml, false);
        settings.difficulty.serialize(empty);
        settings.mode.serialize(empty);
    }
    archive.serialize("difficulty_settings", settings.difficulty);
    archive.serialize("game_mode_settings", settings.mode);

    archive.serialize("player_pos", player_pos);
    archive.serialize("mission_difficulty", mission_difficulty);
    archive.serialize("minute", minute);
    archive.serialize("hour", hour);
    archive.serialize("day", day);
    archive.serialize("month", month);
    archive.serialize("year", year);
    archive.serialize("weather", weather);
    archive.serialize("rogue_mode_save", rogue_mode_save);
    archive.serialize("total_playtime", total_playtime);
    archive.serialize("total_missions_completed", total_missions_completed);
    archive.serialize("total_missions_failed", total_missions_failed);
    archive.serialize("total_loot_found", total_loot_found);

    if (!archive.is_writing())
    {
        if (!rogue_mode_save.empty())
            rogue_mode_save = get_save_name(rogue_mode_save);
        active_playlists.clear();
        unlocked_components.clear();
        unlocked_research.clear();
        missions.clear();
        debts.clear();
    }
    archive.serialize_list("active_playlists", "playlist_name", active_playlists);
    archive.serialize_list("unlocked_components", "component_name", unlocked_components);
    archive.serialize_list("unlocked_research", "r", unlocked_research);
    archive.serialize("currency", currency);
    archive.serialize_list("debts", "debt", debts);
    archive.serialize("research_points", research_points, 5);
    archive.serialize_list("missions", "mission", missions);
    archive.serialize("is_create_character", is_create_character);
    archive.serialize("character_visual_data", character_visual_data);
}

mm_string get_save_name(const mm_string& name)
{
    return is_plain_file_name(name) ? name : default_save_name;
}
