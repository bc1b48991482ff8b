// Motion snapshots of an object that only the server simulates. A client plays them with a delay of a few snapshots, so
// that there is always a next one to move towards.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"

class mm_physics_scene;
struct mm_physics_scene_object;

struct c_motion_peer_state
{
    uint16_t peer_id = 0;
    uint32_t last_send_tick = 0;
};

class c_snapshot_buffer
{
public:
    static constexpr uint32_t max_snapshots = 256; // beyond this, the oldest are dropped

    void add(uint32_t tick, const mm_mat4d& transform); // ignores a snapshot that isn't newer than the last
    // Moves the driven object. Call it before each physics step.
    void smooth_snapshot_object(mm_physics_scene& physics, mm_physics_scene_object& object);

private:
    struct snapshot
    {
        uint32_t tick;
        mm_mat4d transform;
    };

    float get_first_gap() const { return static_cast<float>(snapshots[1].tick - snapshots[0].tick); }
    void advance();

    mm_ring_queue<snapshot> snapshots; // oldest first
    float playback_offset = 0;         // ticks since the oldest snapshot
};
