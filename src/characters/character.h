// A character while its record is live: its bodies, its movement, and its links to seats, ladders and other objects.
//
// Health, inventory and the saved form of the links are in the record. character_actions.h has the operations that
// change the links. Physics objects are released only by destroy_physics: at the end of a session the physics world is
// destroyed first.
#pragma once

#include <memory>
#include <optional>

#include "audio/audio_loop_emitter.h"
#include "audio/audio_toggle_sound.h"
#include "characters/character_animation.h"
#include "characters/character_parts.h"
#include "characters/network_path.h"
#include "characters/npc_idle.h"
#include "characters/ragdoll.h"
#include "foundation/containers/ring_queue.h"
#include "physics/physics_user_record.h"
#include "physics/solid_ray.h"
#include "scene/ladder_list.h"
#include "scene/objects/scene_object.h"
#include "serialisation/characters/char_type.h"
#include "serialisation/characters/character_attach_state.h"
#include "serialisation/characters/character_input.h"
#include "serialisation/characters/character_visual_data.h"

class c_pseudo_object;
class c_scene;
class c_scene_vehicle_component_handle;
class c_scene_vehicle_component_seat;
class c_skeleton_library;
class mm_archive;
struct c_character_draw_state;
struct c_character_equipment;
struct c_vehicle_compartment;
struct mm_physics_scene_object;
struct mm_physics_scene_object_sphere;

enum class e_character_action : int32_t
{
    free = 0,
    seated = 1,
    carrying_character = 2,
    carrying_object = 3,
    carried = 4, // by a character
    following = 5,
    seized = 6, // by an animal or a creature
    carrying_creature = 7
};

// Indices into `damage_rates`.
enum e_damage_rate : uint32_t
{
    damage_rate_impact,      // blades and blows
    damage_rate_burning,     // also exhaust
    damage_rate_dragged,     // by an animal
    damage_rate_vehicle_fire // computed by the character itself
};

// A vehicle body, or the world if the vehicle id is 0.
struct c_body_link
{
    uint32_t vehicle_id = 0;
    uint32_t body_index = 0;

    bool operator==(const c_body_link&) const = default;
};

// A ladder and the way a record names it. Only one of the two links is attached.
struct c_ladder_link
{
    mm_shared_ptr<c_scene_ladder_segment> segment;
    c_attachment_scene_object on_tile;
    c_attachment_vehicle on_vehicle;
};

// One point of the path that a leader has recorded for its followers.
struct c_follow_waypoint
{
    enum e_type : uint32_t
    {
        stand = 1,
        stand_on_vehicle = 2,
        mount_ladder = 3,
        leave_ladder = 4,
        jump = 5,
        jump_on_vehicle = 6
    };

    e_type type = stand;
    c_body_link body;
    mm_vec3d local_position; // in the frame of the body, or of the world
    c_ladder_link ladder;
    mm_vec3 exit_velocity;
    mm_vec3d position; // in the world; recomputed every tick
};

// Followers form a chain behind a player. Each hands the waypoints that it has reached to the next.
struct c_follow_state
{
    c_scene_object_character* leader = nullptr;
    c_scene_object_character* follower = nullptr;
    mm_ring_queue<c_follow_waypoint> waypoints; // oldest first
    uint32_t stuck_ticks = 0;
    bool approach = false; // it hasn't come near its leader yet, so distance doesn't make it give up
    int32_t detour = 0;    // the side on which it swims around an obstacle: 1 left, -1 right, 0 none
};

// Where a non-player character has been sent to, until it arrives or the time is up.
struct c_walk_state
{
    // The way around an obstacle, along its edge.
    struct c_detour
    {
        int32_t side = 0;      // 1 if the obstacle is on the right, -1 on the left, 0 without a detour
        float heading = 0;     // a yaw
        mm_vec3d start;        // where the obstacle stopped the character
        bool has_left = false; // the start
        bool has_turned_back = false;
    };

    mm_vec3d target;
    uint32_t ticks_left = 0;
    uint32_t stuck_ticks = 0;
    c_detour detour;
};

struct c_character_debug_line
{
    mm_vec3d from;
    mm_vec3d to;
    uint32_t color = 0; // 0xAABBGGRR
};

class c_scene_object_character final : public c_scene_object
{
public:
    static constexpr float half_height = 0.8f; // from the soles to the position, also while crouching
    static constexpr float radius = 0.22f;
    static constexpr float crouch_depth = 0.4f;
    static constexpr float mass = 60;
    static constexpr float normal_speed = 3;    // m/s
    static constexpr float max_own_speed = 10;  // m/s, of a sprint with a jump, and of what the line delays
    static constexpr float ladder_force = 3000; // of the motor that moves it along a ladder

    c_scene_object_character(c_pseudo_object& owner, const mm_vec3d& position, e_char_type type);
    ~c_scene_object_character() override;

    c_scene_object_character* as_character() override { return this; }

    // ---- Bodies ----

    // Replaces the bodies with new ones at rest. The character must not be attached to anything.
    void create_physics_body(mm_physics_scene& physics, bool driven);
    void destroy_physics(mm_physics_scene& physics);
    // Sets up the bodies for the present state. Call it after changing the action state, the ladder or the ragdoll.
    void update_collision_flags(mm_physics_scene& physics);
    void set_crouching(mm_physics_scene& physics, bool crouching);
    // Returns whether nothing is in the way of a standing character's upper half.
    bool has_headroom(mm_physics_scene& physics) const;
    // Stands up, or crouches where there is no room for that. Call it once the character is free and in its place.
    void stand_or_crouch(mm_physics_scene& physics);
    // Keeps the eyes of a crouching character, which are above its capsule, below a low ceiling.
    void update_stoop(mm_physics_scene& physics);
    void start_ragdoll(mm_physics_scene& physics);
    void end_ragdoll(mm_physics_scene& physics); // stands up where it lies

    // A driven character moves there during the next step, unless it is more than 2 m away.
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override;
    // Moves a driven character there during the next step. Until then it stays where the last one has left it, like the
    // vehicle that it may stand on. That vehicle moves by `carrier_step` meanwhile. A jump only skips the other part of
    // the way, since somebody who stands still in the cabin of an aircraft would fling the others out.
    void glide_to(mm_physics_scene& physics, const mm_vec3d& position, const mm_vec3d& carrier_step, bool is_jump);
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;
    void place(mm_physics_scene& physics, const mm_mat4d& placement); // moves all bodies at once
    void transform_by(mm_physics_scene& physics, const mm_mat4d& matrix) override;
    void set_velocity(mm_physics_scene& physics, const mm_vec3& new_velocity); // doesn't count as an impact
    void clear_velocity(mm_physics_scene& physics) { set_velocity(physics, {}); }
    // Adds a position that its client reported `period` ticks after the one before it.
    void receive_network_position(const c_network_position& reported, uint32_t period);
    // Ends the path through the reported positions at the present position in the world.
    void reset_network_positions();

    // Returns the capsule that moves.
    mm_physics_scene_object* get_body() const;
    // Returns whether a contact with that physics object hits the character.
    bool is_hit(const mm_physics_scene_object* object) const { return object == get_body() && !is_ragdoll; }
    // Returns whether the character is shown lying while its capsule stands, so that a ray has to test the pose.
    bool is_lying_in_pose() const;
    // Returns the distance at which the segment enters a limb of the present pose.
    std::optional<double> raycast_pose(const mm_ray& segment) const;

    // ---- The tick ----

    void update(c_scene& scene);
    void read_back_from_physics(mm_physics_scene& physics);
    // Reads or writes the state that the server sends periodically for a non-player character.
    void serialize_state(mm_archive& archive, mm_physics_scene& physics);
    // Moves the bodies after their state has been read, and the ragdoll to them.
    void move_received_state(mm_physics_scene& physics, const mm_vec3d& way);
    void clear_damage_inputs();

    void set_move_target(bool sprint, const mm_vec3d& target); // for the next update only
    void jump() { is_jump_requested = true; }
    void release_handle_1();
    void release_handle_2();

    // ---- Queries ----

    bool is_player() const { return char_type == e_char_type::player; }
    bool is_seated() const { return action_state == e_character_action::seated; }
    // How many ticks take one off the time left for a revival. Friends need time to bring a player to a medical bed or
    // a defibrillator, but can't hold them forever.
    int32_t get_ticks_per_revival_tick() const
    {
        return is_player() && (action_state == e_character_action::carried || is_seated()) ? 10 : 1;
    }
    bool is_following() const { return action_state == e_character_action::following; }
    bool is_held() const
    {
        return action_state == e_character_action::carried || action_state == e_character_action::seized;
    }
    bool is_on_ladder() const { return ladder_constraint != nullptr; }
    bool can_crouch() const { return !is_seated() && !is_held() && !is_on_ladder() && !is_ragdoll; }
    bool is_swimming() const { return submersion > 0.5f && !is_grounded; }
    // Returns whether this process computes the character's health, parachute and ladder exits.
    bool is_simulated_here() const;
    bool has_survival_step() const; // simulated here, and the settings let it take damage

    c_body_link get_support() const; // what it sits, climbs or stands on
    // Returns the velocity nearest to `wanted` that the character can give to a thing at this speed, relative to what
    // it stands on or has jumped off. A driven character's own velocity is only what its client reports.
    mm_vec3 limit_velocity(const mm_vec3& wanted, float speed) const;
    // Returns the velocity of what it carries or lets go.
    mm_vec3 get_carrying_velocity() const { return limit_velocity(velocity, max_own_speed); }
    mm_vec3d get_head_position() const;
    mm_vec3d get_middle() const; // of the capsule that moves; the position is its top while crouching
    // Returns the frame that the character is drawn in: turned by `look_yaw` unless seated, and lower while crouching.
    mm_mat4d get_transform(bool first_person_offset = false) const;
    // Returns the body's frame turned by yaw and pitch, lower while crouching. Its z axis is the look direction.
    mm_mat4d get_look_frame() const;
    mm_mat4d get_heading_frame() const; // like get_look_frame, without the pitch
    mm_mat4d get_carry_frame() const;
    void set_look(const mm_vec2& yaw_and_pitch);
    // Returns the part of the input that moves the character. While a remote control is on, the player can only crouch,
    // because the same keys steer its vehicle.
    c_character_input get_movement_input() const;

    // ---- Appearance ----

    void load_body_model(c_skeleton_library& library, const c_character_visual_data& appearance);
    void load_outfit_models(c_skeleton_library& library); // for the record's outfit
    void load_part(c_skeleton_library& library, e_character_part part);
    const c_skeletal_animation& get_skeleton() const;
    void compute_pose(std::array<mm_mat4, 64>& model) const; // of the present clips, without the look direction
    // Returns null if the character doesn't wear the part, or if this process draws nothing.
    const c_skeletal_animation* get_part(e_character_part part) const { return parts[static_cast<size_t>(part)]; }

    // ---- Identity ----

    c_pseudo_object* const record;
    e_char_type char_type;
    uint16_t peer_id = UINT16_MAX;
    bool is_local = false;  // played in this process
    bool is_driven = false; // played in another process, whose reported positions it follows

    // ---- Movement ----

    mm_physics_scene_object_capsule* capsule = nullptr;
    mm_physics_scene_object_capsule* capsule_crouched = nullptr;
    mm_physics_scene_object_sphere* sphere = nullptr; // the head, for rays
    c_physics_user_record user_record;                // its `owner` is the record
    bool is_ragdoll = false;
    c_ragdoll ragdoll; // empty for a driven character, and without a skeleton

    c_character_input input;
    float look_yaw = 0;        // relative to the body's frame
    float look_pitch = 0;      // positive looks down
    float target_look_yaw = 0; // of a non-player character
    float target_look_pitch = 0;
    float head_yaw = 0; // the part of the look angles that the pose shows
    float head_pitch = 0;
    mm_vec3 tail_offset; // minus the level direction that it faces

    mm_vec3 velocity;
    mm_vec3 previous_velocity;
    float wanted_speed = 0;    // m/s, from the input of this tick
    mm_vec3 leash;             // level, towards what holds them by the hand; at length 1 they can't walk on
    float air_control = 0.1f;  // the share of the velocity error that steering removes per tick in the air
    uint32_t rest_ticks = 0;   // since the player last wanted to move
    bool has_friction = false; // as last posted to the body
    bool is_crouching = false;
    float stoop = 0; // meters by which a low ceiling keeps a crouching character's head down
    bool is_grounded = false;
    bool is_on_somebody = false; // stands on another character
    c_body_link ground;
    mm_vec3 ground_velocity;  // kept while in the air
    c_body_link foothold;     // the vehicle body that it last stood still on
    mm_vec3d foothold_place;  // its position then, in the body's frame
    mm_ray_memory ground_ray; // cast in each tick, like the next one
    mm_ray_memory ceiling_ray;

    // The vehicle compartment that it is in; the vehicle id is 0 outside.
    struct
    {
        uint32_t vehicle_id = 0;
        uint32_t body_id = 0;
        uint32_t index = 0;
        float water_level = 0;
    } compartment;
    float submersion = 0;  // 0 dry, 1 completely under water
    float swim_depth = 0;  // meters of water above the shoulders
    float water_level = 0; // of the sea or of the compartment, in the last tick

    c_walk_state walk;

    mm_vec3d move_target;
    bool has_move_target = false;
    bool is_sprinting = false;

    // A jump that has yet to be recorded for the followers.
    struct
    {
        bool is_set = false;
        c_body_link body;
    } pending_jump;

    c_network_path network_path;
    mm_vec3d network_step; // meters per tick that it moves at, without jumps

    bool snap_pending = false; // it is placed on the ground once the spawning state ends
    uint32_t ground_snap_ticks = 0;
    bool is_hauling_out = false; // a swimmer is on the way up over a low edge

    // See release_from_vehicle_parts.
    struct
    {
        uint32_t ticks = 0;    // for which it has been deep inside solid parts
        bool is_known = false; // whether the rest is set: not if it has just arrived here by another way than walking
        // Where it was before that. The vehicle id is 0 outside all compartments.
        c_body_link ground, compartment_body;
        uint32_t compartment = 0;
    } enclosure;

    // ---- Links ----

    e_character_action action_state = e_character_action::free;
    c_scene_vehicle_component_seat* seat = nullptr;
    c_attachment_vehicle seat_link; // names `seat`; the record may already name the next one
    mm_vec3d seat_position;         // in the frame of the seat's body
    bool is_lying_in_seat = false;  // a bed or a stretcher
    c_ladder_link ladder;
    bool is_leaving_ladder = false;    // it has asked to be pushed off an end
    bool is_climbing_key_held = false; // since it left a ladder; the key would lead it off the deck again
    mm_physics_constraint* ladder_constraint = nullptr;   // a slider that reads 0 in the ladder's middle
    float ladder_speed = 0;                               // as last posted to the slider's motor
    uint32_t ladder_stop_ticks = 0;                       // for which it has climbed against the ground or a ceiling
    c_scene_vehicle_component_handle* handle_1 = nullptr; // right hand
    c_scene_vehicle_component_handle* handle_2 = nullptr; // left hand
    bool grip_flag_1 = false;                             // a firm grip
    bool grip_flag_2 = false;
    c_scene_object* carried_object = nullptr;
    c_scene_object* carrier = nullptr; // a character, an animal or a creature
    mm_vec3 carry_axis_1 = {0, 0, 1};  // where the held object's z and y axes point, in the frame turned by look_yaw
    mm_vec3 carry_axis_2 = {0, 1, 0};
    bool throwing = false;
    uint32_t throw_charge_ticks = 0;
    uint32_t attach_countdown = 0; // while it runs, a held rope (c_scene_ropes::find_held_rope) isn't released
    c_follow_state follow;

    // ---- Survival. The next survival step consumes the damage inputs ----

    float damage_rates[4] = {}; // health per second, by e_damage_rate; harm is negative
    float direct_damage = 0;    // harm is positive
    float pending_oxygen = 0;
    float previous_health; // when report_death last ran
    int32_t impact_cooldown = 0;
    uint32_t emp_ticks = 0;
    bool is_sheltered = false;
    bool is_near_fire = false;
    bool in_bed = false;
    float wetness = 0; // 0 to 1, for drawing
    float cold = 0;
    float ambient_temperature = 20, radiation = 0; // as sampled last

    // ---- Equipment ----

    uint32_t fire_cooldown = 0;
    uint32_t reload_ticks = 0;
    c_math_blend_value<float> reload_blend{10};
    c_math_blend_value<float> raised_item_weight{10};
    mm_vec3 recoil; // x horizontal, y vertical
    uint32_t random_state;
    mm_mat4d held_item_transform;
    std::unique_ptr<c_character_equipment> equipment; // the effects of active items; never null
    c_audio_loop_emitter equipment_sound;
    c_audio_toggle_sound parachute_sound;
    bool is_parachute_deployed = false;

    // ---- The local player's character only ----

    bool third_person_view = false;
    bool is_first_person = false; // it is seen through its own eyes in this tick
    bool is_photo_mode = false;
    bool outfit_override = false; // its seat has put a hat on it
    bool is_death_screen = false;
    bool is_wardrobe = false;

    // ---- Drawing ----

    c_character_visual_data visual_data;
    c_character_animation_state animation;
    c_npc_idle_state idle;
    mm_ring_queue<c_character_debug_line> debug_lines;
    std::unique_ptr<c_character_draw_state> draw_state; // null in a process that draws nothing

private:
    friend class c_character_movement;

    mm_mat4d get_capsule_transform(bool crouched) const;
    mm_mat4d get_lowered_frame() const;
    void place_passive_bodies(mm_physics_scene& physics);
    bool is_kinematic() const;

    std::array<const c_skeletal_animation*, static_cast<size_t>(e_character_part::count)> parts = {};
    bool can_tilt = false; // its angular factor is 1
    bool is_jump_requested = false;
    uint32_t jump_cooldown = 0;
    uint32_t level_ticks = 0; // consecutive ticks without vertical speed
    mm_vec3 body_velocity;    // at the last read-back; `velocity` lags behind it during an impact
    uint32_t impact_ticks = 0;
};
