#include "scene/ladder_list.h"

mm_shared_ptr<c_scene_ladder_segment> c_scene_ladder_list::add(mm_physics_scene_object& object, const mm_vec3d& start,
                                                               const mm_vec3d& end, const mm_mat3& orientation)
{
    const float reach = static_cast<float>(vec3d_distance(start, end)) + 2;
    return segments.emplace_back(new c_scene_ladder_segment{start, end, orientation, &object, reach});
}

void c_scene_ladder_list::remove(mm_shared_ptr<c_scene_ladder_segment>& segment)
{
    for (uint32_t i = 0; i < segments.size(); ++i)
    {
        if (segments[i] != segment)
            continue;
        segment->object = nullptr;
        segments.remove_at_swap(i);
        break;
    }
    segment.release();
}
