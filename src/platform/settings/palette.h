// The colors that the interface and the editors share, by slot, in presets for different kinds of color vision.
#pragma once

#include "foundation/containers/array.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"

#include <array>

// Slots 0 to 8 are the logic link types, by number. Unnamed slots are unused.
enum e_palette_slot : uint32_t
{
    palette_slot_gizmo_red = 10,
    palette_slot_gizmo_green,
    palette_slot_gizmo_blue,
    palette_slot_gizmo_box,
    palette_slot_gizmo_yellow = 17,
    palette_slot_dark_text,
    palette_slot_light_text,
    palette_slot_count
};

struct c_palette_preset
{
    mm_string name;
    std::array<mm_color8, palette_slot_count> colors;
};

struct c_palette_table
{
    const c_palette_preset* current = nullptr; // one of the presets: don't copy the table
    mm_array<c_palette_preset> presets;
};

void build_palette_table(c_palette_table& table);

// Selects the preset of get_palette_color, by its place in the table. Thread-safe, like the lookup.
void select_palette(uint32_t preset);

// Returns a color of the selected preset. An out-of-range slot gives the last color.
mm_color8 get_palette_color(uint32_t slot);
