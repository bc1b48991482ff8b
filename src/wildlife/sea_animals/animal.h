// A live sea animal: a shark, a whale or the kraken.
//
// The game logic decides where it swims (game/ai/sea_animal_ai.h); its own update turns that into forces. On a client
// the body follows the server's snapshots. Physics objects are released only by destroy_body, because the physics world
// is destroyed first at the end of a session.
#pragma once

#include <memory>

#include "characters/skeletal_animation.h"
#include "physics/physics_user_record.h"
#include "scene/objects/scene_object.h"
#include "wildlife/entry_splash.h"
#include "wildlife/sea_animals/animal_ragdoll.h"
#include "wildlife/sea_animals/animal_type.h"
#include "world_objects/pseudo_objects/object_motion.h"

class c_particle_emitter;
class c_pseudo_object;
class c_scene;
class c_scene_object_character;
class c_skeleton_library;
class mm_archive;
class mm_camera;
class mm_immediate_drawing;

enum class e_animal_state : int32_t
{
    roam = 0,
    chase = 1, // circles its prey
    lunge = 2, // a feint
    bite = 3,
    drag = 4,
    retreat = 5
};

enum class e_animal_slot : uint32_t
{
    calm,
    attack,
    aggressive,
    beached,
    turn_right,
    turn_left,
    dead,
    count
};

class c_scene_object_animal final : public c_scene_object
{
public:
    static constexpr float min_scale = 0.01f, max_scale = 100;
    static constexpr float megalodon_scale = 10;

    c_scene_object_animal(c_pseudo_object& record, const mm_mat4d& placement, e_animal_descriptor_type animal_kind,
                          float animal_scale);
    ~c_scene_object_animal() override;

    c_scene_object_animal* as_animal() override { return this; }

    // Loads the skeleton and builds the body. Returns false for a kraken whose skeleton gives no body.
    [[nodiscard]] bool initialise(mm_physics_scene& physics, c_skeleton_library& skeletons);
    // The animal must have released what it holds.
    void destroy_body(mm_physics_scene& physics);
    void set_position(mm_physics_scene& physics, const mm_vec3d& position) override; // also stops it
    void set_rotation(mm_physics_scene& physics, const mm_mat3& rotation) override;
    void launch_from_perch(mm_physics_scene& physics);

    void update(c_scene& scene, uint32_t tick);
    void read_back_from_physics(mm_physics_scene& physics);
    void serialize_state(mm_archive& archive);
    // Updates is_alive and just_died from the record's health.
    void follow_health();
    // Lowers the record's health. A shark that is hurt retreats, and the kraken grows angry.
    void take_damage(float amount);

    bool is_kraken() const { return kind == e_animal_descriptor_type::kraken; }
    bool is_megalodon() const { return kind == e_animal_descriptor_type::shark && scale > megalodon_scale; }
    bool hunts_vehicles() const { return is_kraken() || is_megalodon(); }
    bool is_holding_prey() const { return seized_character || seized_vehicle_id != 0; }
    float get_size() const { return scale * size_factor; }
    float get_body_radius() const { return get_size() * 0.38f * (is_kraken() ? 2 : 1); }
    float get_mass() const { return 500 * scale * get_size(); }
    // Returns the capsule that leads. In its space, y points forwards and x up.
    mm_physics_scene_object_capsule& get_steering_capsule() const;

    // ---- Drawing ----

    void set_animation_slot(e_animal_slot slot);
    mm_mat4d get_render_transform() const; // includes the scale
    void evaluate_pose(c_bone_matrices& local) const;
    void draw_debug(const mm_camera& camera, mm_immediate_drawing& drawing) const;

    c_pseudo_object& owner;
    const e_animal_descriptor_type kind;
    const float scale;
    const float size_factor; // of the kind
    bool is_perched = false; // it can only move vertically until it is launched
    bool is_alive = true;
    bool just_died = false;

    e_animal_state state = e_animal_state::roam;
    uint32_t state_timer = 0;   // ticks
    uint32_t bite_cooldown = 0; // ticks; kraken only
    uint32_t target_id = 0;     // the prey's vehicle id if hunts_vehicles(), else its pseudo object id; 0 for none
    float circle_radius = 100;  // the distance at which it circles its prey
    float agitation = 0;        // kraken only; above 500 it lets go and dives
    mm_vec3 target_forward = {1, 0, 0};
    mm_vec3d target_location;

    mm_physics_scene_object_capsule* body = nullptr;
    c_animal_ragdoll ragdoll; // kraken only
    c_animated_mesh_state mesh_state;
    float submersion = 0;
    // Set and cleared by wildlife_actions.h.
    mm_physics_constraint* grab_constraint = nullptr; // to a vehicle; server only
    c_scene_object_character* seized_character = nullptr;
    uint32_t seized_vehicle_id = 0;

    const c_skeletal_animation* animation = nullptr;
    e_animal_slot current_slot = e_animal_slot::calm;
    e_animal_slot previous_slot = e_animal_slot::calm;
    float slot_blend = 1;                // weight of the current slot
    std::unique_ptr<c_animal_wake> wake; // null on the dedicated server

private:
    struct animation_slot
    {
        int32_t clip = 0;
        uint16_t phase = 0;
    };
    struct probe
    {
        mm_vec2 cell; // x towards the side axis, y up
        bool is_hit = false;
        mm_ray ray;
    };
    struct axes
    {
        mm_vec3 forward, up, side;
    };

    mm_mat4d get_mesh_frame() const; // the render transform without the scale
    void create_body(mm_physics_scene& physics);
    void place_body(mm_physics_scene& physics, const mm_mat4d& placement);
    animation_slot& get_slot(e_animal_slot slot) { return slots[static_cast<size_t>(slot)]; }
    void advance_animation();
    void step(c_scene& scene, uint32_t tick);
    void step_tentacles(mm_physics_scene& physics, uint32_t tick);
    void cast_probe(mm_physics_scene& physics, uint32_t tick, const axes& frame);
    mm_vec3 choose_direction(const axes& frame, float& blocked_share) const;
    void apply_thrust(mm_physics_scene& physics, const axes& frame, float blocked_share);
    float apply_turning(mm_physics_scene& physics, const axes& frame); // returns the yaw input
    void hold_prey(c_scene& scene, const axes& frame);
    void float_in_water(c_scene& scene);

    c_physics_user_record user_record;
    std::array<animation_slot, static_cast<size_t>(e_animal_slot::count)> slots;
    mm_ring_queue<probe> probes; // the latest obstacle rays
    mm_vec3 steer_direction;
    c_entry_splash splash;
    mm_shared_ptr<c_particle_emitter> blood_emitter;
};

// Reads the skeletons of all kinds, so that no tick has to.
void load_animal_skeletons(c_skeleton_library& library);
