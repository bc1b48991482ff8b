// The world of rigid bodies, ropes, ghosts and joints.
//
// The logic thread changes the world only by posting commands. A tick runs as follows:
//
//     physics.apply_commands();             // the Bullet world changes here
//     physics.begin_step(task);             // then push the task, which calls physics.step(...) on its thread
//     ...                                   // commands may be posted and cached fields read meanwhile
//     physics.join_step();
//     physics.sync_from_world();            // copies the results into the objects' cached fields
//
// Everything here belongs to the logic thread, except step().
#pragma once

#include <memory>

#include "foundation/containers/ring_queue.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/math/geometry.h"
#include "physics/collision_groups.h"
#include "physics/commands/command_list.h"

class btConvexShape;
class btDynamicsWorld;
class btManifoldPoint;
class btRigidBody;
class btSoftRigidDynamicsWorld;
struct btCollisionObjectWrapper;
class mm_physics_world;
class mm_thread_task;
struct mm_physics_constraint;
struct mm_physics_constraint_ball_socket;
struct mm_physics_ghost_object;
struct mm_physics_joint;
struct mm_physics_mesh_data;
struct mm_physics_rope;
struct mm_physics_rope_anchor;
struct mm_physics_rope_link;
struct mm_physics_rope_node;
struct mm_physics_scene_object;
struct mm_physics_scene_object_box;
struct mm_physics_scene_object_capsule;
struct mm_physics_scene_object_compound_shape;
struct mm_physics_scene_object_convex_mesh;
struct mm_physics_scene_object_cylinder;
struct mm_physics_scene_object_sphere;
struct mm_physics_scene_object_triangle_mesh;
template <class T> class mm_array;

struct mm_raycast_hit
{
    mm_physics_scene_object* object = nullptr; // null if the Bullet object has no physics object
    mm_vec3d point;
    mm_vec3 normal;
    float distance_squared = 0; // from the ray's start
};

class mm_physics_scene
{
public:
    // Called on the physics thread after each substep. The world's user info is the owner given to init.
    using substep_callback = void (*)(btDynamicsWorld* world, double time_step);

    // Bullet's process-wide hook for new contact points on triangle meshes.
    static bool contact_added_callback(btManifoldPoint& point, const btCollisionObjectWrapper* first, int part_1,
                                       int index_1, const btCollisionObjectWrapper* second, int part_2, int index_2);

    mm_physics_scene();
    ~mm_physics_scene();
    mm_physics_scene(const mm_physics_scene&) = delete;
    mm_physics_scene& operator=(const mm_physics_scene&) = delete;

    // Creates an empty world. An existing world is torn down first, along with its posted commands.
    void init(void* owner, substep_callback on_substep);

    // ---- the tick ----

    // Applies all posted commands in order, including those posted while it runs. Destroyed objects are freed at the
    // end.
    void apply_commands();
    // Simulates an interval in substeps of a fixed length, both in seconds. Called by the step's task.
    void step(float interval, float substep);
    float last_substep = 1 / 180.0f; // seconds
    void sync_from_world();

    // Registers the task that is about to step the world. Ray casts, overlap queries and init wait for it
    // automatically.
    void begin_step(mm_thread_task& task);
    bool is_step_pending() const { return pending_step != nullptr; }
    // Waits for the pending step, if any, and clears it. Returns the nanoseconds that the logic thread spent waiting
    // for it, including waits in queries.
    uint64_t join_step();
    // Waits for the step but leaves it pending. Call it before changing Bullet objects directly, such as a rope's
    // anchors.
    void wait_for_step();

    // ---- objects; for group and mask, see collision_groups.h ----

    mm_physics_scene_object_box* create_box(const mm_vec3d& position, const mm_vec3& half_extents, float mass,
                                            int32_t group, int32_t mask, bool driven, bool keep_awake);
    void destroy_box(mm_physics_scene_object_box* object);
    // The axis is 1 for x, 3 for z and anything else for y.
    mm_physics_scene_object_cylinder* create_cylinder(const mm_vec3d& position, float height, float radius, float mass,
                                                      int32_t group, int32_t mask, bool driven, int32_t axis);
    void destroy_cylinder(mm_physics_scene_object_cylinder* object);
    mm_physics_scene_object_sphere* create_sphere(const mm_vec3d& position, float radius, float mass, int32_t group,
                                                  int32_t mask, bool keep_awake);
    void destroy_sphere(mm_physics_scene_object_sphere* object);
    // The height is the distance between the centers of the two end spheres.
    mm_physics_scene_object_capsule* create_capsule(const mm_vec3d& position, float radius, float height, float mass,
                                                    int32_t group, int32_t mask, bool driven, bool keep_awake,
                                                    int32_t axis);
    void destroy_capsule(mm_physics_scene_object_capsule* object);
    mm_physics_scene_object_capsule* create_capsule_tree(const mm_vec3d& position, float radius, float height,
                                                         float mass, int32_t group, int32_t mask);
    void destroy_capsule_tree(mm_physics_scene_object_capsule* object);
    mm_physics_scene_object_convex_mesh*
    create_convex_mesh(std::unique_ptr<mm_physics_scene_object_convex_mesh> object);
    void destroy_convex_mesh(mm_physics_scene_object_convex_mesh* object);
    // The caller adds the children before the command is applied.
    mm_physics_scene_object_compound_shape* create_compound_shape(const mm_vec3d& position, float mass, int32_t group,
                                                                  int32_t mask, bool driven, bool keep_awake);
    void destroy_compound_shape(mm_physics_scene_object_compound_shape* object);
    mm_physics_mesh_data* add_triangle_mesh_set(std::unique_ptr<mm_physics_mesh_data> set);
    // Frees the set. Returns false if it doesn't belong to this world.
    bool remove_triangle_mesh_set(mm_physics_mesh_data* set);

    // ---- ropes and ghosts ----

    mm_physics_rope* create_rope(const mm_vec3d& from, const mm_vec3& from_velocity, const mm_vec3d& to,
                                 const mm_vec3& to_velocity, int32_t segments, float mass,
                                 mm_ring_queue<mm_physics_rope_anchor> anchors, float length);
    void destroy_rope(mm_physics_rope* rope);
    // Ghosts don't sense each other.
    mm_physics_ghost_object* create_ghost(std::unique_ptr<btConvexShape> shape, const mm_mat4d& transform,
                                          int32_t group, int32_t mask);
    void destroy_ghost(mm_physics_ghost_object* ghost);

    // ---- joints; disable_collisions keeps the two objects from colliding with each other ----

    mm_physics_constraint* create_constraint_fixed(mm_physics_scene_object* object_a, mm_physics_scene_object* object_b,
                                                   const mm_mat4d& frame_a, const mm_mat4d& frame_b,
                                                   bool disable_collisions);
    void destroy_constraint_fixed(mm_physics_constraint* constraint);
    mm_physics_constraint_ball_socket* create_constraint_ball_socket(mm_physics_scene_object* object_a,
                                                                     mm_physics_scene_object* object_b,
                                                                     const mm_vec3d& pivot_a, const mm_vec3d& pivot_b,
                                                                     bool disable_collisions);
    void destroy_constraint_ball_socket(mm_physics_constraint_ball_socket* constraint);
    // The two objects never collide with each other.
    mm_physics_constraint* create_constraint_cone_twist(mm_physics_scene_object* object_a,
                                                        mm_physics_scene_object* object_b, const mm_mat4d& frame_a,
                                                        const mm_mat4d& frame_b);
    void destroy_constraint_cone_twist(mm_physics_constraint* constraint);
    // Moves along the x axis of frame a.
    mm_physics_constraint* create_constraint_slider(mm_physics_scene_object* object_a,
                                                    mm_physics_scene_object* object_b, const mm_mat4d& frame_a,
                                                    const mm_mat4d& frame_b, bool disable_collisions);
    void destroy_constraint_slider(mm_physics_constraint* constraint);
    // Turns about the z axes of the frames.
    mm_physics_constraint* create_constraint_hinge(mm_physics_scene_object* object_a, mm_physics_scene_object* object_b,
                                                   const mm_mat4d& frame_a, const mm_mat4d& frame_b,
                                                   bool disable_collisions);
    void destroy_constraint_hinge(mm_physics_constraint* constraint);

    // ---- settings of bodies; ignored if the object has no body when they are applied ----

    void set_transform(mm_physics_scene_object* object, const mm_mat4d& transform);
    void move_by(mm_physics_scene_object* object, const mm_vec3d& way);
    // Sets the transform that a driven body moves to during the next step.
    void set_transform_kinematic(mm_physics_scene_object* object, const mm_mat4d& transform);
    void set_transform_ghost(mm_physics_ghost_object* ghost, const mm_mat4d& transform);
    void set_friction(mm_physics_scene_object* object, float friction);
    // Replaces all flags, including those set at creation and the driven flag.
    void set_collision_flags(mm_physics_scene_object* object, int32_t flags);
    void set_collision_masks(mm_physics_scene_object* object, int32_t group, int32_t mask);
    // Objects of the same group, unless it is 0, pass through each other at no cost.
    void set_overlap_group(mm_physics_scene_object* object, int32_t overlap_group);
    void set_ccd(mm_physics_scene_object* object, float swept_sphere_radius);
    void set_linear_velocity(mm_physics_scene_object* object, const mm_vec3& velocity);
    void set_angular_velocity(mm_physics_scene_object* object, const mm_vec3& velocity);
    // Despite the name, applies a force during the next step. The position is relative to the body's center, in world
    // axes.
    void set_impulse(mm_physics_scene_object* object, const mm_vec3& impulse, const mm_vec3& relative_position,
                     bool wake);
    // Limits the force's length to maximum * divisor.
    void set_impulse_clamped(mm_physics_scene_object* object, const mm_vec3& impulse, const mm_vec3& relative_position,
                             bool wake, float maximum, float divisor);
    // Wakes a sleeping body only if the impulse differs enough from the one stored in its last awake tick.
    void set_impulse_threshold(mm_physics_scene_object* object, const mm_vec3& impulse,
                               const mm_shared_ptr<mm_vec3>& memory, const mm_vec3& relative_position, float maximum,
                               float divisor);
    void set_torque(mm_physics_scene_object* object, const mm_vec3& torque);
    void set_damping(float linear, float angular, mm_physics_scene_object* object);
    // Sets the downward acceleration.
    void set_gravity(float gravity, mm_physics_scene_object* object);
    void set_mass(float mass, mm_physics_scene_object* object);
    void set_active(mm_physics_scene_object* object);
    void set_activate(mm_physics_scene_object* object);
    // Stops the body and leaves it where it is, even in mid-air, until something wakes it.
    void put_to_sleep(mm_physics_scene_object* object);
    // Wakes a sleeping body only if the value differs from the one stored in its last awake tick.
    void set_activate_threshold(float value, mm_physics_scene_object* object, const mm_shared_ptr<float>& memory);
    void set_deactivation_time(float time, mm_physics_scene_object* object);
    void set_sleeping_thresholds(float linear, float angular, mm_physics_scene_object* object);
    void set_angular_factor(float factor, mm_physics_scene_object* object);
    void set_angular_factor_axes(mm_physics_scene_object* object, const mm_vec3& factors);
    void set_linear_factor(mm_physics_scene_object* object, const mm_vec3& factors);
    // One entry, on object a, is enough for the two to pass through each other.
    void set_ignore_collision_check(mm_physics_scene_object* object_a, mm_physics_scene_object* object_b, bool ignore);
    // Collisions that a joint disables stay disabled.
    void clear_ignore_collision_checks(mm_physics_scene_object* object);
    void set_object_ghost_ignore_collisions(mm_physics_ghost_object* ghost, mm_physics_scene_object* object,
                                            bool ignore);
    void set_object_ghost_ignore_collisions_ghost(mm_physics_ghost_object* ghost, mm_physics_ghost_object* other,
                                                  bool ignore);

    // ---- settings of ropes ----

    void set_object_rope_rest_length(float length, mm_physics_rope* rope);
    void set_object_rope_node_impulse(mm_physics_rope* rope, int32_t node, const mm_vec3& impulse);
    void set_object_rope_node_link_data(mm_physics_rope* rope, mm_array<mm_physics_rope_node> nodes,
                                        mm_array<mm_physics_rope_link> links);

    // ---- settings of joints ----

    void set_constraint_slider_linear_limits(float lower, float upper, mm_physics_constraint* slider);
    void set_constraint_slider_angular_limits(float lower, float upper, mm_physics_constraint* slider);
    void set_constraint_slider_power(mm_physics_constraint* slider, bool enabled, float target_velocity,
                                     float maximum_force);
    void set_constraint_slider_power_angular(mm_physics_constraint* slider, bool enabled, float target_velocity,
                                             float maximum_force);
    void set_constraint_slider_set_frames(mm_physics_constraint* slider, const mm_mat4d& frame_a,
                                          const mm_mat4d& frame_b);
    void set_constraint_cone_twist_limits(mm_physics_constraint* cone_twist, float swing_span_1, float swing_span_2,
                                          float twist_span, float softness, float bias);
    void set_constraint_cone_twist_damping(float damping, mm_physics_constraint* cone_twist);
    void set_constraint_cone_twist_power(mm_physics_constraint* cone_twist, bool enabled, float maximum_impulse,
                                         const mm_quat& target);
    void set_constraint_fixed_set_frames(mm_physics_constraint* fixed, const mm_mat4d& frame_a,
                                         const mm_mat4d& frame_b);
    void set_constraint_ball_socket_pivot_a(mm_physics_constraint_ball_socket* ball_socket, const mm_vec3& pivot);
    void set_constraint_ball_socket_feedback(mm_physics_constraint_ball_socket* ball_socket, bool enabled);
    void set_constraint_hinge_angular_limits(float low, float high, mm_physics_constraint* hinge);
    void set_constraint_hinge_power(mm_physics_constraint* hinge, bool enabled, float target_velocity,
                                    float maximum_impulse);
    void set_constraint_hinge_set_frames(mm_physics_constraint* hinge, const mm_mat4d& frame_a,
                                         const mm_mat4d& frame_b);

    // ---- queries; they see the world as the last step left it ----
    //
    // Rays pass through `unseen` objects, and through triangles from behind. A ray of zero length hits nothing. If
    // nothing is found, a query returns false and leaves its outputs unchanged.

    bool raycast_closest(const mm_ray& ray, mm_vec3d& point, mm_physics_scene_object*& object,
                         int32_t group = collision::ray_group, int32_t mask = collision::ray_mask);
    // Adds every hit to the list, keeping it sorted nearest first.
    bool raycast_all(const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits, int32_t group = collision::ray_group,
                     int32_t mask = collision::ray_mask);
    // Like raycast_all, but skips ghosts and objects without contact response.
    bool raycast_all_solid(const mm_ray& ray, mm_ring_queue<mm_raycast_hit>& hits);
    // Appends the non-static objects whose bounds overlap the sphere's bounds. Returns whether the list is non-empty.
    bool overlap_sphere(const mm_vec3d& position, float radius, mm_ring_queue<mm_physics_scene_object*>& objects);

    // ---- commands ----

    // A posted command. It wraps one of the plain records in the command list, each of which has an apply().
    struct event
    {
        virtual ~event() = default;
        virtual void apply(mm_physics_scene& physics) = 0;
    };
#define DECLARE_COMMAND(name) struct name;
    PHYSICS_COMMANDS(DECLARE_COMMAND)
#undef DECLARE_COMMAND

    // Queues a record that the caller has filled. The records are in commands.h.
    template <class record> void post(record command);

    // Returns the Bullet world. Wait for a pending step before using it.
    btSoftRigidDynamicsWorld* library_world() const;

    mm_ring_queue<std::unique_ptr<event>> commands;

    // The contents of the world. Creation appends; removal moves the last element into the gap.
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object_box>> boxes;
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object_cylinder>> cylinders;
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object_sphere>> spheres;
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object_capsule>> capsules;
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object_capsule>> capsule_trees;
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object_convex_mesh>> convex_meshes;
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object_triangle_mesh>> triangle_meshes;
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object_compound_shape>> compound_shapes;
    mm_ring_queue<std::unique_ptr<mm_physics_rope>> ropes;
    mm_ring_queue<std::unique_ptr<mm_physics_ghost_object>> ghosts;
    mm_ring_queue<std::unique_ptr<mm_physics_mesh_data>> triangle_mesh_sets;
    mm_ring_queue<std::unique_ptr<mm_physics_constraint>> fixed_constraints;
    mm_ring_queue<std::unique_ptr<mm_physics_constraint_ball_socket>> ball_socket_constraints;
    mm_ring_queue<std::unique_ptr<mm_physics_constraint>> cone_twist_constraints;
    mm_ring_queue<std::unique_ptr<mm_physics_constraint>> slider_constraints;
    mm_ring_queue<std::unique_ptr<mm_physics_constraint>> hinge_constraints;
    // A static box at the origin, used as the second object of joints that attach something to the world.
    mm_physics_scene_object_box* anchor_box = nullptr;
    // Nanoseconds of CPU time that the steps have taken since it was last reset. The pending step changes it.
    uint64_t step_time = 0;

private:
    struct library; // physics_scene_library.h

    // Joint forces are reported as the impulse of one step at this rate, regardless of the actual rate.
    static constexpr float feedback_rate = 180;

    void tear_down();
    void free_removed();
    void release_all_torn_joints();
    void sync_ropes();
    template <class object> void sync_objects_from_world(const mm_ring_queue<std::unique_ptr<object>>& objects);
    template <class object>
    void remove_object(mm_ring_queue<std::unique_ptr<object>>& objects, mm_physics_scene_object* target);
    template <class object> void remove_all_objects(mm_ring_queue<std::unique_ptr<object>>& objects);
    template <class record>
    bool store_constraint(mm_ring_queue<std::unique_ptr<record>>& constraints, std::unique_ptr<record>& constraint);
    template <class library_constraint, class... arguments>
    void build_constraint(mm_ring_queue<std::unique_ptr<mm_physics_constraint>>& constraints,
                          std::unique_ptr<mm_physics_constraint>& constraint, arguments... more);
    template <class record> void remove_constraint(mm_ring_queue<std::unique_ptr<record>>& constraints, record* target);
    template <class record> void remove_all_constraints(mm_ring_queue<std::unique_ptr<record>>& constraints);
    void clear_contacts(mm_physics_scene_object* object, mm_physics_scene_object* other);
    void set_ignored(mm_physics_scene_object* object, mm_physics_scene_object* other, bool ignore);
    void note_static_change(btRigidBody& body);

    std::unique_ptr<library> bullet;
    // Destroyed during the current apply_commands(); later commands in the queue may still refer to them.
    mm_ring_queue<std::unique_ptr<mm_physics_scene_object>> removed_objects;
    mm_ring_queue<std::unique_ptr<mm_physics_rope>> removed_ropes;
    mm_ring_queue<std::unique_ptr<mm_physics_joint>> removed_joints;
    mm_thread_task* pending_step = nullptr;
    uint64_t step_wait = 0;            // nanoseconds, for the pending step
    bool may_have_torn_joints = false; // set by a step that ends with one, and by changes of joined objects
};
