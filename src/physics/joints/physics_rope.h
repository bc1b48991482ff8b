// Ropes: chains of nodes and links, anchored on physics objects.
#pragma once

#include <memory>

#include "foundation/containers/array.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/matrix.h"

class btSoftBody;
struct btSoftBodyWorldInfo;
struct mm_physics_scene_object;

struct mm_physics_rope_node
{
    mm_vec3d position;
    mm_vec3d previous_position;
    mm_vec3 normal;
    mm_vec3 velocity;
};

struct mm_physics_rope_link
{
    float rest_length = 0;
    float c0 = 0, c1 = 0, c2 = 0; // the solver's coefficients; c1 is the squared rest length
    mm_vec3 gradient;
};

struct mm_physics_rope_anchor
{
    int32_t node = 0;
    mm_physics_scene_object* object = nullptr; // null once the object has been removed from the world
    mm_vec3 local_point;                       // in the object's space
};

struct mm_physics_rope
{
    mm_physics_rope();
    ~mm_physics_rope();

    uint32_t get_anchor_count() const { return anchors.count(); }
    // Returns the world position. An anchor that has lost its object reports its node's position.
    void get_anchor_position(mm_vec3d& position, uint32_t index) const;

    // Used by mm_physics_scene only.
    // Creates a straight rope of segments + 2 nodes and segments + 1 links with the given total rest length.
    void create_soft_body(btSoftBodyWorldInfo& world_info, const mm_vec3d& from, const mm_vec3& from_velocity,
                          const mm_vec3d& to, const mm_vec3& to_velocity, int32_t segments, float mass, float length);
    void set_rest_length(float length);
    void attach_anchors();
    void detach_object(mm_physics_scene_object& object);
    void detach_all();
    void sync_from_soft_body();
    // Sets the soft body's nodes and links. Either array is ignored if its size doesn't match the rope.
    void restore(const mm_array<mm_physics_rope_node>& saved_nodes, const mm_array<mm_physics_rope_link>& saved_links);

    std::unique_ptr<btSoftBody> soft_body;
    mm_array<mm_physics_rope_node> nodes; // after the last step
    mm_array<mm_physics_rope_link> links;
    mm_ring_queue<mm_physics_rope_anchor> anchors;
    float mass = 20;
};
