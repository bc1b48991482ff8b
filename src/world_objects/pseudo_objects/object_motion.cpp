#include "world_objects/pseudo_objects/object_motion.h"

#include <utility>

#include "foundation/math/values.h"
#include "physics/physics_scene.h"
#include "vehicle/assembly/vehicle_local_container.h"

void c_snapshot_buffer::add(uint32_t tick, const mm_mat4d& transform, const c_motion_ground& ground)
{
    if (!snapshots.empty() && snapshots.back().tick >= tick)
        return;
    // Distant objects are sent rarely. When the player has suddenly come near, playing the last long gap to its end
    // would show the object seconds late.
    constexpr uint32_t shortest_skipped_gap = 60, skipped_share = 4; // ticks; the long gap against the new one
    if (snapshots.size() > 1)
    {
        const uint32_t last = snapshots.back().tick, last_gap = last - snapshots[snapshots.size() - 2].tick;
        if (last_gap >= max(shortest_skipped_gap, skipped_share * (tick - last)))
            skip_to(1);
    }
    if (snapshots.size() == max_snapshots)
        skip_to(max_snapshots - 1);
    snapshots.push_back({tick, transform, ground});
}

void c_snapshot_buffer::skip_to(uint32_t count)
{
    while (snapshots.size() > count)
        snapshots.pop_front();
    playback_offset = 0;
    is_skipping = true;
}

// Advances playback: faster while many snapshots are buffered, slower while few are.
void c_snapshot_buffer::advance()
{
    constexpr float wanted_count = 4;
    constexpr float pace_per_snapshot = 0.01f, slowest = 0.75f, fastest = 4;

    if (snapshots.size() < 2)
    {
        playback_offset = 0;
        return;
    }
    const float gap = get_first_gap();
    const float waiting = static_cast<float>(snapshots.size()) + (gap - playback_offset) / gap;
    playback_offset += clamped(1 + pace_per_snapshot * (waiting - wanted_count), slowest, fastest);
    if (playback_offset >= gap)
    {
        playback_offset -= gap;
        snapshots.pop_front();
    }
}

void c_snapshot_buffer::smooth_snapshot_object(mm_physics_scene& physics, mm_physics_scene_object& object,
                                               const c_vehicle_local_container& vehicles)
{
    const auto resolve = [&](const snapshot& taken)
    {
        const c_motion_ground& ground = taken.ground;
        mm_mat4d transform = taken.transform, body;
        if (ground.vehicle_id != 0 && vehicles.get_body_transform(ground.vehicle_id, ground.body_index, body))
            mat4d_get_translation(transform) = body * vec3d_init_from_vec3(ground.local_position);
        return transform;
    };
    advance();
    if (snapshots.empty())
        return;
    mm_mat4d shown = resolve(snapshots[0]);
    if (snapshots.size() > 1)
    {
        const mm_mat4d next = resolve(snapshots[1]);
        const float share = min(playback_offset / get_first_gap(), 1.0f);
        quat_to_mat4d_rotation(quat_slerp(quat_from_mat4d(shown), quat_from_mat4d(next), share), shown);
        mat4d_get_translation(shown) = lerp(mat4d_get_translation(shown), mat4d_get_translation(next), share);
    }
    if (std::exchange(is_skipping, false))
        physics.set_transform(&object, shown);
    else
        physics.set_transform_kinematic(&object, shown);
}
