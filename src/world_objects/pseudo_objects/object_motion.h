// Motion snapshots of an object that only the server simulates. A client plays them with a delay of a few snapshots, so
// that there is always a next one to move towards.
#pragma once

#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"

class c_vehicle_local_container;
class mm_physics_scene;
struct mm_physics_scene_object;

struct c_motion_peer_state
{
    uint16_t peer_id = 0;
    uint32_t last_send_tick = 0;
};

// The vehicle body that an object stands on. A client places the object relative to it, so that the two stay together.
struct c_motion_ground
{
    uint32_t vehicle_id = 0; // 0 for none
    uint32_t body_index = 0;
    mm_vec3 local_position;
};

class c_snapshot_buffer
{
public:
    static constexpr uint32_t max_snapshots = 256; // beyond this, the oldest are dropped

    // Ignores a snapshot that isn't newer than the last.
    void add(uint32_t tick, const mm_mat4d& transform, const c_motion_ground& ground = {});
    // Moves the driven object. Call it before each physics step.
    void smooth_snapshot_object(mm_physics_scene& physics, mm_physics_scene_object& object,
                                const c_vehicle_local_container& vehicles);

private:
    struct snapshot
    {
        uint32_t tick;
        mm_mat4d transform;
        c_motion_ground ground;
    };

    float get_first_gap() const { return static_cast<float>(snapshots[1].tick - snapshots[0].tick); }
    void advance();
    void skip_to(uint32_t count); // keeps the newest ones

    mm_ring_queue<snapshot> snapshots; // oldest first
    float playback_offset = 0;         // ticks since the oldest snapshot
    bool is_skipping = true;           // the object is put at its next place; moving there would fling what is between
};

// The motion record of an object that only the server simulates.
struct c_animated_mesh_state
{
    void reset() { *this = {}; } // when the object is placed

    c_motion_ground ground;                         // on the server
    mm_ring_queue<c_motion_peer_state> peer_states; // on the server
    c_snapshot_buffer snapshots;                    // on a client
};
