#include "platform/p2p/server_registration.h"

#include <algorithm>

namespace
{

// Appends "key=text" as one line, without control characters and truncated at a UTF-8 character boundary.
void add_text(std::string& answer, const char* key, std::string text, size_t max_size)
{
    std::erase_if(text, [](char c) { return static_cast<unsigned char>(c) < ' ' || c == '\x7F'; });
    if (text.size() > max_size)
    {
        while (max_size > 0 && (static_cast<unsigned char>(text[max_size]) & 0xC0) == 0x80)
        {
            --max_size;
        }
        text.resize(max_size);
    }
    answer.append(key).append("=").append(text).append("\n");
}

void add_number(std::string& answer, const char* key, uint32_t number)
{
    answer.append(key).append("=").append(std::to_string(number)).append("\n");
}

} // namespace

std::string mm_server_registration::write_answer() const
{
    constexpr size_t max_text_size = 48;

    std::string answer;
    answer.reserve(max_answer_size);
    add_number(answer, "game_port", game_port);
    add_number(answer, "players", bot_player_count);
    add_number(answer, "max_players", max_player_count);
    add_number(answer, "password", is_password_protected);
    add_number(answer, "dedicated", is_dedicated);
    add_text(answer, "map", map_name, max_text_size);
    add_text(answer, "tags", is_stalled ? stalled_game_tags : game_tags, max_text_size);
    add_text(answer, "product", product, max_text_size);
    add_text(answer, "mod_dir", mod_dir, max_text_size);
    add_text(answer, "description", game_description, max_text_size);
    constexpr size_t line_size = sizeof("name=\n") - 1;
    add_text(answer, "name", server_name, max_answer_size - answer.size() - line_size);
    return answer;
}
