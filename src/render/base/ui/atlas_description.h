// Which pictures lie where in a texture.
#pragma once

#include <vector>

#include "foundation/string.h"

class mm_file_system;

struct mm_atlas_region
{
    mm_string name;
    float left = 0; // parts of the texture's size, as all that follow; upwards is positive
    float right = 0;
    float bottom = 0;
    float top = 0;
};

struct mm_atlas_description
{
    [[nodiscard]] bool load(mm_file_system& files, const mm_string& path); // below the game's data, as the texture is

    mm_string name;     // the texture's path
    uint32_t width = 1; // pixels
    uint32_t height = 1;
    std::vector<mm_atlas_region> regions;
};
