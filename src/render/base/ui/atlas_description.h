// The description of a sprite atlas: its texture and named regions.
#pragma once

#include <vector>

#include "foundation/string.h"

class mm_file_system;

struct mm_atlas_region
{
    mm_string name;
    float left = 0; // Edges are fractions of the texture size, with v upwards.
    float right = 0;
    float bottom = 0;
    float top = 0;
};

struct mm_atlas_description
{
    [[nodiscard]] bool load(mm_file_system& files, const mm_string& path); // `path` is relative to rom/.

    mm_string name;     // The texture's path, relative to rom/.
    uint32_t width = 1; // pixels
    uint32_t height = 1;
    std::vector<mm_atlas_region> regions;
};
