// The optional content that the world enables: set once at start, only read afterwards.
#pragma once

#include <cstdint>

struct c_content_pack_flags
{
    bool weapons_content_enabled = false;
    bool arid_content_enabled = false;
};

inline c_content_pack_flags& get_content_pack_flags()
{
    static c_content_pack_flags flags;
    return flags;
}

inline bool is_arid_content_enabled()
{
    return get_content_pack_flags().arid_content_enabled;
}

// The content flags as saved and sent: bit 0 is weapons, bit 1 is arid.
struct c_content_pack_mask
{
    void set_from_flags()
    {
        const c_content_pack_flags& flags = get_content_pack_flags();
        mask = (flags.weapons_content_enabled ? 1 : 0) | (flags.arid_content_enabled ? 2 : 0);
    }

    uint32_t mask = 0;
};
