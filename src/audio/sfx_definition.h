// The sounds of a component definition. Each has layers with a start, a loop and an end file.
#pragma once

#include <vector>

#include "foundation/string.h"

class mm_archive;

struct c_sfx_loop_definition
{
    void serialize(mm_archive& archive);

    mm_string sfx_filename_start;
    mm_string sfx_filename_loop;
    mm_string sfx_filename_end;
    float sfx_gain = 1;
    float sfx_loop_start_time = 0.75f;  // seconds
    float sfx_loop_blend_duration = 10; // seconds
    float sfx_volume_fade_speed = 1;
    float sfx_pitch_fade_speed = 1;
};

struct c_sfx_definition
{
    void serialize(mm_archive& archive);

    mm_string sfx_name;        // The name that components look up.
    float sfx_range_inner = 1; // meters
    float sfx_range_outer = 10;
    float sfx_priority = 0.5f;
    bool sfx_is_underwater_affected = true;
    std::vector<c_sfx_loop_definition> layers;
};
