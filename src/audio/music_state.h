// The mood of the music, which scripts set for each player.
#pragma once

#include <cstdint>

struct c_music_state
{
    static constexpr const char* definition_files[] = {"audio/music/main_theme.xml", "audio/music/mood_low.xml",
                                                       "audio/music/mood_mid.xml", "audio/music/mood_high.xml"};
    static constexpr uint32_t max_mood = 4;

    void set_mood(uint32_t new_mood) // what is above the highest one counts as that
    {
        mood = new_mood < max_mood ? new_mood : max_mood;
        mood_timer = 0;
    }

    float scale = 1; // of its gain, 0 to 1
    uint32_t mood = 0;
    uint32_t mood_timer = 0; // since the last change
};

// The one of the process, made at the first call. All scenes share it.
c_music_state& init_music_state();
