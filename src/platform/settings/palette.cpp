#include "platform/settings/palette.h"

#include <atomic>

static constexpr const char* preset_names[] = {"Classic", "Unambiguous", "Deuteranopia", "Protanopia", "Tritanopia"};

// One row per slot and one column per preset, as 0xRRGGBB.
static constexpr uint32_t preset_colors[palette_slot_count][std::size(preset_names)] = {
    {0xFF004D, 0xCC79A7, 0xCC2D35, 0xE5323B, 0xFF4242}, // on/off
    {0x00E232, 0xE69F00, 0x848FA2, 0xFFC857, 0xE8F086}, // number
    {0xFFA300, 0xD55E00, 0xFF934F, 0x929084, 0x6FDE6E}, // power
    {0x00C8C8, 0x0072B2, 0x058ED9, 0xA997DF, 0x235FA4}, // fluid
    {0xEBFF16, 0xF0E442, 0xF0E442, 0xF0E442, 0xF0E442}, // electric
    {0x8000FF, 0x5A00B4, 0x8E1CFF, 0x8E1CFF, 0x8000FF}, // composite
    {0x00FFBB, 0x009E73, 0xE1DAAE, 0xBDD9BF, 0xFFF5DC}, // video
    {0x7D9B00, 0x56B4E9, 0x2E4052, 0x2E4052, 0xA691AE}, // audio
    {0x141414, 0x141414, 0x141414, 0x141414, 0x0A0A0A}, // rope
    {0xEBEBEB, 0xEBEBEB, 0xEBEBEB, 0xEBEBEB, 0xF5F5F5}, {0xFF0000, 0xFF0000, 0xFF0000, 0xFF0000, 0xFF0000},
    {0x00FF00, 0x00FF00, 0x00FF00, 0x00FF00, 0x00FF00}, {0x0000FF, 0x0000FF, 0x0000FF, 0x0000FF, 0x0000FF},
    {0x7F7FFF, 0x7F7FFF, 0x7F7FFF, 0x7F7FFF, 0x7F7FFF}, {0xFFFF00, 0xFFFF00, 0xFFFF00, 0xFFFF00, 0xFFFF00},
    {0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0xFFFFFF}, {0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0xFFFFFF},
    {0xFFFF00, 0xFFFF00, 0xFFFF00, 0xFFFF00, 0xFFFF00}, {0x2A2927, 0x141414, 0x141414, 0x141414, 0x141414},
    {0xFFFAFA, 0xFFFAFA, 0xFFFAFA, 0xFFFAFA, 0xFFFAFA},
};

void build_palette_table(c_palette_table& table)
{
    table.presets.resize(std::size(preset_names));
    for (uint32_t i = 0; i < table.presets.size(); ++i)
    {
        table.presets[i].name = preset_names[i];
        for (uint32_t slot = 0; slot < palette_slot_count; ++slot)
        {
            const uint32_t rgb = preset_colors[slot][i];
            table.presets[i].colors[slot] = {static_cast<uint8_t>(rgb >> 16), static_cast<uint8_t>(rgb >> 8),
                                             static_cast<uint8_t>(rgb), 255};
        }
    }
    table.current = &table.presets[0];
}

static std::atomic<uint32_t> selected_preset = 0;

void select_palette(uint32_t preset)
{
    selected_preset = std::min<uint32_t>(preset, std::size(preset_names) - 1);
}

mm_color8 get_palette_color(uint32_t slot)
{
    static const c_palette_table table = []
    {
        c_palette_table built;
        build_palette_table(built);
        return built;
    }();
    return table.presets[selected_preset].colors[std::min<uint32_t>(slot, palette_slot_count - 1)];
}
