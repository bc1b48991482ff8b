// The information that a server returns on its query port.
#pragma once

#include <cstdint>
#include <string>

struct mm_server_registration
{
    // A request must be as long as the longest answer, which prevents amplification attacks.
    static constexpr size_t request_size = 512;
    static constexpr size_t max_answer_size = request_size;

    std::string mod_dir;
    std::string product;
    std::string game_description;
    std::string server_name;
    std::string game_tags;
    std::string stalled_game_tags; // returned instead if is_stalled
    std::string map_name;
    uint32_t max_player_count = 0;
    uint32_t bot_player_count = 0; // the number of players: the server reports its peers as bots
    uint16_t game_port = 0;
    bool is_dedicated = false;
    bool is_password_protected = false;
    bool is_active = false;
    bool is_stalled = false; // the game loop hangs

    // Lines of "key=value".
    std::string write_answer() const;
};
