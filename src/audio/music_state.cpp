#include "audio/music_state.h"

c_music_state& init_music_state()
{
    static c_music_state state;
    return state;
}
