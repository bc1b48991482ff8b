// The control input of one character. It is filled on the player's machine, sent to the server and relayed to the other
// peers.
#pragma once

#include "foundation/math/vector.h"

class mm_byte_stream;

// Bits of c_character_input::buttons. Hotkey n has bit 14 + n, for n from 1 to 48.
enum e_character_button : uint32_t
{
    character_button_left,
    character_button_right,
    character_button_up,
    character_button_down,
    character_button_jump,
    character_button_crouch,
    character_button_trim,
    character_button_sprint,
    character_button_walk,
    character_button_trigger = 10,
    character_button_pedal_left,
    character_button_pedal_right,
    character_button_throttle_up,
    character_button_throttle_down,
    character_button_hotkey_1
};

struct c_character_input
{
    uint64_t buttons = 0;
    uint64_t buttons_extra = 0; // transmitted, but no action sets a bit
    float axes[8] = {};         // -1 to 1
    mm_vec2 move;
    mm_vec2 view; // yaw and pitch, copied from the character before each send
    bool active = false;

    // What changed since the last send. Not serialized.
    uint64_t tapped_buttons = 0; // pressed since then, and perhaps released again
    bool buttons_changed = false;
    uint8_t axes_changed = 0; // one bit per axis
    bool move_changed = false;
    bool all_changed = false;

    void clear() { *this = {}; }
    void reset(); // releases all controls and marks them changed; keeps `active`

    void serialize(mm_byte_stream& stream); // 65 bytes
    bool operator==(const c_character_input&) const = default;
};
