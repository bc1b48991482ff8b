// Loads any text as the server's config or, if the first byte is odd, as a player's settings, and stores it again.
#include "network/server_settings.h"
#include "platform/application_data.h"
#include "require.h"
#include "serialisation/player_settings.h"
#include "world_folder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static const world_folder folder("settings_files");
    static mm_file_system files;
    if (size == 0)
        return 0;
    folder.clear(); // of copies that loading may have made
    const bool is_player = data[0] & 1;
    const mm_string text(std::string_view(reinterpret_cast<const char*>(data) + 1, size - 1));
    require(files.write_user_text_file(is_player ? player_settings_file : c_server_settings::file_name, text));
    if (is_player)
    {
        uint64_t connect_target = 0;
        c_application_data application_data{nullptr, connect_target, nullptr};
        load_player_settings(files, application_data);
        require(save_player_settings(files, application_data));
        return 0;
    }
    c_server_settings settings, again;
    if (!load_server_config(settings, files, c_server_settings::file_name))
        return 0;
    require(settings.max_players >= 1 && settings.max_players <= 32 && settings.day_night_length >= 1);
    require(load_server_config(again, files, c_server_settings::file_name));
    require(again.name == settings.name && again.max_players == settings.max_players);
    return 0;
}
