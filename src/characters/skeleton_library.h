// The animated meshes of a session. Each file is read once, by the first user that needs it.
#pragma once

#include <map>
#include <memory>
#include <string>

class c_resource_manager_deferred;
class c_skeletal_animation;
class mm_file_system;
class mm_string;

class c_skeleton_library
{
public:
    c_skeleton_library();
    ~c_skeleton_library();

    // Sets where files come from, and loads the characters' bodies so that no tick has to. `manager` is null in a
    // process that draws nothing. Call it before any object is live: it drops everything loaded so far.
    void open(mm_file_system& file_system, c_resource_manager_deferred* manager);

    // Returns the skeleton for a path in the game data; it is empty if the file is missing or invalid. The reference
    // is valid until the next open().
    const c_skeletal_animation& get(const mm_string& path);

    bool has_graphics() const { return resources != nullptr; }

private:
    mm_file_system* files = nullptr;
    c_resource_manager_deferred* resources = nullptr;
    std::map<std::string, std::unique_ptr<c_skeletal_animation>, std::less<>> skeletons;
};
