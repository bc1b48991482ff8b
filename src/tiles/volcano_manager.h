// The volcanoes of the world's volcanic tiles.
#pragma once

class mm_archive;

class c_volcano_manager
{
public:
    void serialize(mm_archive& archive);
};
