// A live land creature: a capsule that rolls on two foot spheres, with a behavior state machine and an animation.
//
// The server simulates it; on a client the body follows the server's snapshots. The game logic does its perception and
// survival (game/ai/creature_ai.h), and wildlife_actions.h has the operations that change its links. Physics objects
// are released only by destroy_physics, because the physics world is destroyed first at the end of a session.
#pragma once

#include "audio/audio_positional_manager.h"
#include "characters/ragdoll.h"
#include "characters/skeletal_animation.h"
#include "physics/physics_user_record.h"
#include "scene/objects/scene_object.h"
#include "wildlife/creatures/creature_animation.h"
#include "wildlife/creatures/creature_definition.h"
#include "wildlife/entry_splash.h"
#include "world_objects/pseudo_objects/object_motion.h"

class c_pseudo_object;
class c_scene;
class c_scene_object_character;
class c_scene_vehicle_component_seat;
class mm_camera;
class mm_immediate_drawing;
class mm_network_api;
struct c_server_to_client_event_sync_creature_state;
struct mm_physics_constraint_ball_socket;
struct mm_physics_ghost_object;
struct mm_physics_scene_object_sphere;

enum class e_creature_mode : int32_t
{
    idle = 0,
    wander = 1,
    go_to_point = 2,
    fetch = 3,
    follow = 4,
    bark = 5,
    flee = 6,
    panic = 7,
    petted = 8,
    alert = 9,
    attack = 10
};

// One point of the path along which a creature follows a character.
struct c_creature_waypoint
{
    bool is_jump = false;
    uint32_t vehicle_id = 0; // 0 if the point is fixed in the world
    uint32_t body_index = 0;
    mm_vec3d local_position; // in the space of that body
    mm_vec3d position;       // in the world
};

class c_scene_object_creature final : public c_scene_object
{
public:
    static constexpr uint32_t no_id = UINT32_MAX;
    static constexpr float swimming_submersion = 0.25f;
    static constexpr float min_scale = 1, max_scale = 5;
    static constexpr int32_t distracting_alert_level = 2; // from which it leaves the way to a point

    c_scene_object_creature(c_pseudo_object& record, const mm_mat4d& placement, const c_creature_definition& type,
                            float spawn_scale);
    ~c_scene_object_creature() override;

    c_scene_object_creature* as_creature() override { return this; }
    bool has_flag(uint32_t mask) const { return definition.flags & mask; }
    float get_radius() const { return definition.capsule_radius * scale; }

    // ---- The rig ----

    void initialise(mm_physics_scene& physics, c_skeleton_library& skeletons);
    // The creature must have been freed from its seat, its carrier and what it holds.
    void destroy_physics(mm_physics_scene& physics);
    // Pass physics_flag_no_contact_response while it is carried, seated or a ragdoll, and 0 otherwise.
    void set_collision_mask(mm_physics_scene& physics, int32_t mask);
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override; // also stops it
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;
    void place_at(mm_physics_scene& physics, const mm_vec3d& position);
    void clear_velocity(mm_physics_scene& physics);
    void end_ragdoll(mm_physics_scene& physics); // does nothing without one

    mm_mat4d get_transform() const;   // of the mesh, without the scale
    mm_mat4d get_mouth_frame() const; // relative to the body; a held object is fixed here

    // ---- The tick ----

    void update(c_scene& scene, mm_network_api& network);
    void read_back_from_physics(mm_physics_scene& physics);

    // ---- Behavior ----

    // Enters a mode and forgets the path; idle also drops the target. Does nothing on a client.
    void set_behaviour_mode(e_creature_mode mode);
    void set_target_id(uint32_t target);
    // Has all players play a random sound of the list, unless an earlier one is still cooling down. Server only.
    void play_alert_sound(mm_network_api& network, e_creature_sound kind = e_creature_sound::alert);
    c_server_to_client_event_sync_creature_state get_state() const;
    void send_state(mm_network_api& network);
    void apply_state(const c_server_to_client_event_sync_creature_state& state);

    // ---- Drawing ----

    void evaluate_pose(c_bone_matrices& local) const; // of the clips or the ragdoll
    // Computes the skinning palette of a pose and updates head_matrix and jaw_matrix. Returns the bone count.
    uint32_t compute_skin_matrices(const c_bone_matrices& local, c_bone_matrices& palette);
    void debug_draw(const mm_camera& camera, mm_immediate_drawing& drawing) const;

    c_pseudo_object& owner;
    const c_creature_definition& definition;
    const float scale; // the spawn scale times the definition's
    const uint32_t id;
    bool alive = true;

    mm_physics_scene_object_capsule* body = nullptr;
    c_ragdoll ragdoll;
    c_animated_mesh_state animated_mesh_state;
    mm_vec3 previous_velocity;
    mm_vec3 velocity;
    bool ground_contact = false;
    bool on_vehicle = false; // inside a compartment
    float water_level = 0;
    float submersion = 0; // 0 dry to 1 under water

    // Links, which wildlife_actions.h keeps consistent on both sides.
    c_scene_vehicle_component_seat* seat = nullptr;
    c_scene_object_character* carrier = nullptr;
    c_scene_object* held_object = nullptr;            // a movable or a character
    mm_physics_constraint* held_constraint = nullptr; // to a movable

    e_creature_mode behaviour_mode = e_creature_mode::idle;
    e_creature_mode previous_mode = e_creature_mode::idle;
    uint32_t random_state = 0;
    uint32_t action_counter = 0; // a timer whose meaning depends on the mode
    uint32_t mode_counter = 0;   // ticks in the mode
    int32_t alert_level = 0;     // 0 calm to 10 attacking
    float speed = 0;             // forwards, as a share of running speed
    mm_vec3d move_target;
    mm_ring_queue<c_creature_waypoint> waypoints; // oldest first
    uint32_t waypoint_age = 0;                    // ticks since one was last reached
    // Pseudo object ids, which are looked up when needed.
    uint32_t target_id = no_id;
    uint32_t fetch_id = no_id;
    uint32_t look_id = no_id;
    bool aims_at_head = false;  // alternates between the sight rays of a hunter
    int32_t sound_cooldown = 0; // ticks
    c_audio_sound_handle sound;

    // Damage inputs, which the next survival step consumes. Harm is negative.
    int32_t impact_cooldown = 0;  // ticks
    int32_t settling_ticks = 120; // after it appears; bodies that overlap then push each other apart unhurt
    float damage_rate = 0;        // health per second
    float burn_rate = 0;
    float direct_damage = 0;

    const c_skeletal_animation* skeleton = nullptr;
    const c_skeletal_animation* animation_source = nullptr;
    c_creature_animation_set animation_set;
    mm_mat4 head_matrix; // in model space, scaled; identity where nothing is drawn
    mm_mat4 jaw_matrix;
    mm_vec3d look_point; // set by the game logic
    bool looking = false;
    float head_yaw = 0;
    float head_pitch = 0;

private:
    friend class c_creature_behavior;

    enum class e_drive
    {
        unset,
        standing,
        rolling,
        swimming
    };

    void create_physics(mm_physics_scene& physics);
    float get_foot_drop() const; // from the body's center to the feet's
    void place_ground_sensor(mm_physics_scene& physics, float drop);
    void topple_ragdoll(mm_physics_scene& physics);
    void update_ragdoll(mm_physics_scene& physics);
    void environment_step(c_scene& scene);
    void read_motion();
    void behaviour_step(c_scene& scene, mm_network_api& network);
    void head_look_step();
    void animation_step();
    void evaluate_clips(c_bone_matrices& local) const;

    mm_physics_scene_object_sphere* feet[2] = {}; // front and back
    mm_physics_constraint_ball_socket* foot_joints[2] = {};
    mm_vec3d foot_pivots[2];
    mm_physics_ghost_object* ground_sensor = nullptr;
    c_physics_user_record physics_user_record;
    e_drive drive = e_drive::unset; // selects the angular factors last posted
    bool is_state_changed = false;  // since it was last sent
    float detour = 0;               // radians from the direction of the target; the server's only, as is is_blocked
    bool is_blocked = false;        // by water or vehicles on all sides
    c_entry_splash splash;

    uint32_t look_timer = 0;
    mm_vec3d last_look_point;
    mm_vec3 look_direction;
    int32_t neck_bone = -1, head_bone = -1, jaw_bone = -1;
};
