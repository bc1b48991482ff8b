// The game's handles to rigid bodies, with one class per kind of shape.
//
// An object exists as soon as it is created; its Bullet body exists from when the create command is applied until the
// destroy command is applied. The game reads the cached fields (transform, velocities, mass and so on). They change
// immediately when a setting is posted, and transform and velocities are refreshed after each step.
#pragma once

#include <memory>
#include <span>

#include "foundation/containers/array.h"
#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"

class btBoxShape;
class btBvhTriangleMeshShape;
class btCapsuleShape;
class btCollisionObject;
class btCollisionShape;
class btCompoundShape;
class btConvexShape;
class btCylinderShape;
class btRigidBody;
class btSoftRigidDynamicsWorld;
class btSphereShape;
class btTriangleMesh;
class btVector3;
class mm_physics_scene;
struct c_physics_user_record;
struct mm_physics_joint;
struct mm_physics_mesh_part;
struct mm_physics_rope;

// The collision flags that the game uses. All other bits are Bullet's.
inline constexpr int32_t physics_flag_static = 1;
inline constexpr int32_t physics_flag_kinematic = 2;
inline constexpr int32_t physics_flag_no_contact_response = 4;
inline constexpr int32_t physics_flag_custom_material = 8; // contacts pass through the contact-added hook
inline constexpr int32_t physics_flag_not_drawn = 32;
inline constexpr int32_t physics_flag_driven = 2048;  // moves to its target in each step, regardless of collisions
inline constexpr int32_t physics_flag_passive = 4096; // keeps its velocity, and only queries find it; costs little

// The Bullet user index of tree bodies. It lets the physics thread recognize them without reading game records.
inline constexpr int physics_tree_body_index = 7;

struct mm_physics_scene_object
{
    // Called on the logic thread when the object leaves the world or the reach of what holds it; it may post commands.
    using removal_callback = void (*)(void* user_data, mm_physics_scene& physics, mm_physics_scene_object* object);

    struct removal_listener
    {
        void* user_data;
        removal_callback function;

        bool operator==(const removal_listener&) const = default;
    };

    mm_physics_scene_object(const mm_vec3d& position, float mass, int32_t group, int32_t mask);
    virtual ~mm_physics_scene_object();
    mm_physics_scene_object(const mm_physics_scene_object&) = delete;
    mm_physics_scene_object& operator=(const mm_physics_scene_object&) = delete;

    const mm_mat4d* get_transform() const { return &transform; }
    int32_t get_collision_flags() const { return collision_flags; }
    c_physics_user_record* get_owner() const { return owner; }
    // Returns the velocity of the point at `offset` from the object's origin, in world axes.
    mm_vec3 get_point_velocity(const mm_vec3& offset) const;

    void add_removal_callback(removal_callback function, void* user_data);
    void remove_removal_callback(removal_callback function, void* user_data);
    void notify_of_removal(mm_physics_scene& physics); // calls and forgets the callbacks

    // Used by mm_physics_scene only.
    virtual btCollisionObject* collision_object() const;
    btVector3 compute_inertia(const btCollisionShape& shape) const;
    void add_to_world(btSoftRigidDynamicsWorld& world, btCollisionShape& shape, bool driven, bool keep_awake);
    void remove_from_world(mm_physics_scene& physics, btSoftRigidDynamicsWorld& world);
    void insert_body(btSoftRigidDynamicsWorld& world);

    float mass;
    float inverse_mass;    // 0 for a mass of 0 or less
    float min_inertia = 0; // kg m^2 about each axis, for a mass above 0
    float gravity = 10;
    int32_t collision_flags = 0; // as last posted
    mm_mat4d transform;
    mm_vec3 linear_velocity;
    mm_vec3 angular_velocity;
    mm_vec3 previous_linear_velocity; // before the last step
    mm_vec3 previous_angular_velocity;
    float linear_damping = 0;
    float angular_damping = 0;
    std::unique_ptr<btRigidBody> body;
    c_physics_user_record* owner = nullptr;
    int32_t group; // group and mask both 0: the world's default filter
    int32_t mask;
    mm_ring_queue<removal_listener> removal_callbacks;
    mm_aabb local_bounds;                            // of the shape in local space; valid once the body exists
    mm_ring_queue<mm_physics_joint*> constraints;    // the joints attached to this object
    mm_ring_queue<mm_physics_rope*> ropes;           // the ropes anchored on this object
    mm_ring_queue<mm_physics_scene_object*> ignored; // objects that this one passes through
    mm_ring_queue<mm_physics_scene_object*> ignored_by;
    int32_t overlap_group = 0; // see mm_physics_scene::set_overlap_group
    bool stays_awake = false;  // created with keep_awake
    bool is_asleep = false;    // Bullet doesn't simulate it until something wakes it
    mm_mat4d driven_target;    // where a driven body moves in the next step
    bool is_removed = false;   // destroyed during the current apply_commands()
};

struct mm_physics_scene_object_box final : mm_physics_scene_object
{
    mm_physics_scene_object_box(const mm_vec3d& position, const mm_vec3& half_extents, float mass, int32_t group,
                                int32_t mask, bool driven, bool keep_awake);
    ~mm_physics_scene_object_box() override;

    void add_to_world(btSoftRigidDynamicsWorld& world);

    std::unique_ptr<btBoxShape> shape;
    mm_vec3 half_extents;
    bool driven;
    bool keep_awake;
};

struct mm_physics_scene_object_cylinder final : mm_physics_scene_object
{
    mm_physics_scene_object_cylinder(const mm_vec3d& position, float height, float radius, float mass, int32_t group,
                                     int32_t mask, bool driven, int32_t axis);
    ~mm_physics_scene_object_cylinder() override;

    void add_to_world(btSoftRigidDynamicsWorld& world);

    std::unique_ptr<btCylinderShape> shape;
    float height; // the full length along the axis
    float radius;
    bool driven;
    bool keep_awake = false;
    int32_t axis; // 1 = x, 3 = z, any other value = y
};

struct mm_physics_scene_object_sphere final : mm_physics_scene_object
{
    mm_physics_scene_object_sphere(const mm_vec3d& position, float radius, float mass, int32_t group, int32_t mask,
                                   bool keep_awake);
    ~mm_physics_scene_object_sphere() override;

    void add_to_world(btSoftRigidDynamicsWorld& world);

    std::unique_ptr<btSphereShape> shape;
    float radius;
    bool driven = false;
    bool keep_awake;
};

struct mm_physics_scene_object_capsule final : mm_physics_scene_object
{
    mm_physics_scene_object_capsule(const mm_vec3d& position, float radius, float height, float mass, int32_t group,
                                    int32_t mask, bool driven, bool keep_awake, int32_t axis);
    ~mm_physics_scene_object_capsule() override;

    void add_to_world(btSoftRigidDynamicsWorld& world);

    std::unique_ptr<btCapsuleShape> shape;
    float radius; // 0.01 to 256000, limited when the body is built
    float height; // between the centers of the two end spheres
    bool driven;
    bool keep_awake;
    int32_t axis; // 1 = x, 3 = z, any other value = y
};

// Add the children right after creating the object: inertia and bounds are computed from the shape when the create
// command is applied. Changing the shape later requires a new object.
struct mm_physics_scene_object_compound_shape final : mm_physics_scene_object
{
    mm_physics_scene_object_compound_shape(const mm_vec3d& position, float mass, int32_t group, int32_t mask);
    ~mm_physics_scene_object_compound_shape() override;

    // The caller keeps the shape alive for as long as the object.
    void add_child_shape(btConvexShape& child, const mm_mat4d& local_transform);
    void add_child_shape(std::unique_ptr<btConvexShape> child, const mm_mat4d& local_transform);
    void add_child_box(const mm_mat4d& local_transform, float half_x, float half_y, float half_z);
    void add_child_sphere(const mm_mat4d& local_transform, float radius);

    std::unique_ptr<btCompoundShape> shape;
    mm_ring_queue<std::unique_ptr<btConvexShape>> child_shapes; // the children that this object owns
};

// A compound of one convex hull for each part. The creating code fills `parts`.
struct mm_physics_scene_object_convex_mesh final : mm_physics_scene_object
{
    class convex_hull; // convex_hull.h

    mm_physics_scene_object_convex_mesh(const mm_vec3d& position, float mass, int32_t group, int32_t mask);
    ~mm_physics_scene_object_convex_mesh() override;

    void build_shape();

    std::unique_ptr<btCompoundShape> shape;
    mm_ring_queue<std::unique_ptr<convex_hull>> hulls;
    mm_aabb hull_bounds;
    mm_array<mm_physics_mesh_part> parts;
};

struct mm_physics_scene_object_triangle_mesh final : mm_physics_scene_object
{
    mm_physics_scene_object_triangle_mesh(const mm_vec3d& position, float mass, int32_t group, int32_t mask);
    ~mm_physics_scene_object_triangle_mesh() override;

    // Builds the shape from a copy of the vertices, three per triangle. A triangle is solid on the side from which its
    // vertices appear clockwise. This is the slow part of creating a mesh, and may run on any thread before the object
    // is added to the physics world. Without a complete triangle there is no shape, and the object never gets a body.
    void build_shape(std::span<const mm_vec3> vertices);

    std::unique_ptr<btTriangleMesh> triangles;
    std::unique_ptr<btBvhTriangleMeshShape> shape;
    mm_aabb mesh_bounds;
};
