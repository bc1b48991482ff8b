#include "characters/skeleton_library.h"

#include "characters/character_parts.h"
#include "characters/skeletal_animation.h"
#include "foundation/log.h"

c_skeleton_library::c_skeleton_library() = default;
c_skeleton_library::~c_skeleton_library() = default;

void c_skeleton_library::open(mm_file_system& file_system, c_resource_manager_deferred* manager)
{
    files = &file_system;
    resources = manager;
    skeletons.clear();
    for (const bool is_male : {true, false})
        get(get_character_part_path(is_male, e_character_part::body, 0));
}

const c_skeletal_animation& c_skeleton_library::get(const mm_string& path)
{
    if (const auto known = skeletons.find(path.view()); known != skeletons.end())
        return *known->second;
    c_skeletal_animation& skeleton = *skeletons.emplace(path.view(), new c_skeletal_animation).first->second;
    if (files && !skeleton.load(resources, *files, path))
        log_line("Animated mesh is missing or invalid: %s", path.c_str());
    return skeleton;
}
