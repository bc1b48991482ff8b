#include "audio/music_state.h"

TEST(music_state, limits_the_mood)
{
    c_music_state state;
    for (const auto& [received, mood] : {std::pair{2, 2u}, {7, 4u}, {-1, 4u}, {0, 0u}})
    {
        state.mood_timer = 5;
        state.set_mood(static_cast<uint32_t>(received));
        EXPECT_EQ(state.mood, mood);
        EXPECT_EQ(state.mood_timer, 0u);
    }
}
