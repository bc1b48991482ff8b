// The ropes, cables and hoses between vehicles, and between a vehicle and a hand.
#pragma once

class mm_archive;

class c_scene_ropes
{
public:
    void update(); // once a tick
    void serialize(mm_archive& archive);
};
