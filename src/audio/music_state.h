// The mood of the music, which scripts set for each player.
#pragma once

#include <cstdint>

struct c_music_state
{
    static constexpr const char* definition_files[] = {"audio/music/main_theme.xml", "audio/music/mood_low.xml",
                                                       "audio/music/mood_mid.xml", "audio/music/mood_high.xml"};
    static constexpr uint32_t max_mood = 4;

    void set_mood(uint32_t new_mood) // Clamps to max_mood.
    {
        mood = new_mood < max_mood ? new_mood : max_mood;
        mood_timer = 0;
    }

    float scale = 1; // Gain, 0 to 1.
    uint32_t mood = 0;
    uint32_t mood_timer = 0; // Reset by each mood change.
};

// Returns the process-wide music state, creating it on the first call.
c_music_state& init_music_state();
