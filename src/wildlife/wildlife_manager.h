// The birds and fish of the world.
#pragma once

#include <cstdint>

class mm_archive;

class c_wildlife_manager
{
public:
    void serialize(mm_archive& archive);

    uint32_t next_fish_id = 0;
};
