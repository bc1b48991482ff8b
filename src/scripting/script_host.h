// Runs the scripts of the world's addons and tells them what happens.
#pragma once

class mm_archive;

class c_playlist_script_host
{
public:
    void tick();
    void serialize(mm_archive& archive);
};
