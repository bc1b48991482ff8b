// The persistent record of a world object that is neither a vehicle nor part of a tile: a character, an animal, a prop
// or a dropped item. While players are near, the record is live and owns the scene objects that represent it.
#pragma once

#include "environment/hazards/emitter_records.h"
#include "foundation/containers/loose_tree.h"
#include "foundation/containers/shared_ptr.h"
#include "foundation/string.h"
#include "serialisation/characters/char_type.h"
#include "serialisation/characters/character_ai.h"
#include "serialisation/characters/character_attach_state.h"
#include "serialisation/characters/character_inventory.h"
#include "serialisation/characters/character_visual_data.h"
#include "serialisation/world/environment_records.h"

class c_scene;
class c_scene_object_character;
class mm_camera;
class mm_immediate_drawing;
class mm_network_api;
struct c_pseudo_object_live;
struct lua_State;

// The kind of a record. It decides which fields are saved and which live objects are built. The unnamed values in
// between are props.
enum class e_dynamic_object_type : int32_t
{
    none = 0,
    character = 1,
    loot = 24,
    flare = 57,
    fire = 58,
    animal = 59,    // a sea animal
    transient = 61, // never saved
    small_flare = 62,
    big_flare = 63,
    cartridge = 64, // a weapon cartridge
    item = 65,
    bomb = 66,
    grenade = 67,
    chaff = 68,
    coal = 69, // also ores and ingots
    volcanic_rock = 70,
    glow_stick = 71,
    creature = 72, // a land animal
    drill_rod = 73,
    last = drill_rod
};

mm_string get_dynamic_object_type_name(e_dynamic_object_type type);

enum class e_pseudo_object_state : int32_t
{
    dormant = 0,
    activating = 1, // removed from the octree; waits for the rest of its batch
    deactivating = 3,
    live = 4
};

class c_pseudo_object
{
public:
    static constexpr uint32_t no_id = UINT32_MAX;
    static constexpr uint16_t no_peer = UINT16_MAX;
    // pseudo_incapacitated_ticks when healthy; less is incapacitated, 0 is dead
    static constexpr int32_t unharmed_ticks = 36000;
    static constexpr int32_t shown_normally = 1; // as char_render_mode; 0 is hidden, the others are silhouettes
    static constexpr uint32_t max_drill_segments = 10000;

    c_pseudo_object() : c_pseudo_object(0, {}, e_dynamic_object_type::none) {}
    c_pseudo_object(uint32_t object_id, const mm_mat4d& world_transform, e_dynamic_object_type object_type);
    c_pseudo_object(const c_pseudo_object&) = delete;
    c_pseudo_object& operator=(const c_pseudo_object&) = delete;
    ~c_pseudo_object();

    void serialize(mm_archive& archive);
    int push_object_data(lua_State* lua) const; // pushes one table and returns 1

    bool is_marked_for_removal() const { return marked_for_removal || type == e_dynamic_object_type::transient; }
    void mark_for_removal() { marked_for_removal = true; }
    bool is_incapacitated() const
    {
        return pseudo_incapacitated_ticks > 0 && pseudo_incapacitated_ticks < unharmed_ticks;
    }
    void mark_discarded() { is_discard = true; }
    // Identifies whose it is: an account, or a vehicle without an owner. It is 0 if nobody made it.
    uint64_t get_creator_key() const { return creator_account != 0 ? creator_account : creator_vehicle_id; }

    bool is_living_thing() const; // a character, an animal or a creature
    bool is_flare() const;
    bool is_material() const; // coal, ore or an ingot
    bool is_bomb_on_vehicle() const { return bomb_vehicle_id != no_id && bomb_body_id != no_id; }

    // Does nothing unless this is a character. An outfit also changes the appearance.
    void set_inventory_item(uint32_t slot, const c_item_data& new_item);
    void set_drill_segments(c_scene& scene, uint32_t count);

    const mm_vec3d& get_position() const { return transform.columns[3].xyz; }
    mm_aabb get_world_bounds() const { return aabb_transform(transform, bounds); }

    // ---- Live objects: pseudo_object_life.cpp ----

    uint32_t get_leader_to_save() const;             // the player whom the character follows or awaits, or 0
    uint32_t get_left_vehicle_to_save() const;       // what carried the player when they left, or carries them now
    c_scene_object_character* get_character() const; // null unless it is a character with a body
    void spawn_scene_objects(c_scene& scene);
    // Detaches all holders first, permanently if the record is marked for removal. A dormant record is only detached.
    void destroy_scene_objects(c_scene& scene);
    void tick(c_scene& scene, mm_network_api& network);
    // Draws the bounds (flag 0x1000) and the debug views of the living things (flag 0x200).
    void debug_draw(mm_immediate_drawing& drawing, const mm_camera& camera, uint32_t flags) const;

    // ---- Common fields ----

    e_pseudo_object_state state = e_pseudo_object_state::dormant;
    bool marked_for_removal = false; // deleted by the next world synchronization
    bool is_discard = false;         // removed instead of going dormant when the players leave
    bool is_restored = false;        // it was read from a save, hasn't been live since, and belongs above the ground
    e_dynamic_object_type type;
    mm_mat4d transform;
    std::unique_ptr<c_pseudo_object_live> live; // null unless live
    uint32_t id;
    float claim_distance = 0; // squared distance to the player that it was loaded for
    bool on_map = false;
    mm_loose_octree<c_pseudo_object*>::item* octree_leaf = nullptr; // set while registered in the octree
    uint32_t last_sync_tick = 0;                                    // network tick at which its state was last sent
    mm_vec3d sent_position;                                         // in that state
    bool is_rest_sent = false;                                      // nothing moved it then
    mm_aabb bounds;                                                 // in local space
    uint32_t time_alive = 0;                                        // ticks
    uint32_t lifespan = 0;                                          // ticks; 0 is unlimited
    uint64_t tick_time = 0; // nanoseconds of CPU time, since the overload guard cleared it
    // Server only: the player who dropped, threw or placed it, or who owns the vehicle that made it, or 0.
    uint64_t creator_account = 0;
    uint32_t creator_vehicle_id = 0; // server only: the vehicle that made it in this session, or 0
    mm_string creator_address;       // the creating player's, as in mm_network_peer::address
    bool is_mission = false;         // spawned by the addon location that the next two fields name
    mm_string parent_mission_path;   // the addon that spawned it or the vehicle that made it
    uint32_t parent_mission_component_id = no_id;
    float movable_scale = 1;
    mm_vec3 movable_velocity;
    uint32_t last_distant_sync_tick = 0; // when its state was last sent to players who can't see it

    // ---- Flares and lights ----

    mm_color8 flare_color = {255, 0, 0, 255};
    bool flare_smoke = true;
    bool flare_parachute = false;
    bool flare_infrared = false;
    int32_t flare_state = 2;

    // ---- Loot, items, cartridges, bombs, drill rods ----

    int32_t loot_type = 0; // e_loot_type
    c_item_data item;
    mm_shared_ptr<c_scene_transponder> item_beacon;     // set for an active transponder
    mm_shared_ptr<c_scene_object_point> material_piece; // server only: lets hoppers find a live piece
    int32_t weapon_cartridge_type = 7;
    bool weapon_cartridge_spent = false;
    uint32_t bomb_vehicle_id = no_id; // this and the next two ids name what the bomb is stuck to
    uint32_t bomb_body_id = no_id;
    uint32_t bomb_unique_id = no_id;
    mm_vec3 bomb_body_offset;
    bool bomb_component = false;
    mm_vec3i bomb_component_voxel;
    bool fuse_fired = false;
    uint32_t drill_segments = 1;
    mm_shared_ptr<c_env_drill_rod> drill_rod;

    // ---- Characters ----

    int32_t char_outfit = 0; // the outfit category from which the appearance is generated
    uint32_t char_color_seed = 0;
    e_char_type char_type = e_char_type::npc;
    mm_vec2 char_orientation;
    mm_vec3 char_tail_offset;
    c_character_visual_data visual_data;
    c_character_visual_data seasonal_visual_data;
    c_character_inventory inventory;
    bool survivor_discovered = false;
    bool is_ai = false;
    c_character_ai ai;
    bool is_parachute_open = false;
    bool is_parachute_active = false;
    float parachute_factor = 0;
    uint16_t char_network_peer_id = no_peer;
    uint32_t awaited_leader_id = 0;        // server only: the player whom it followed until they left the session
    uint32_t leave_seat_tick = UINT32_MAX; // from then on, a player who has left gets up once the vehicle is parked
    uint32_t left_vehicle_id = 0;          // server only: what carried the player when they left the session
    mm_vec3d left_place;                   // server only: where the player left the session; zero if they were swimming
    uint32_t stored_vehicle_id = 0;        // server only: the vehicle that a stored character is on, or 0
    mm_vec3d stored_place;                 // server only: its place in that vehicle's frame
    uint64_t char_steam_id = UINT64_MAX;   // the account of its player, or of whoever placed the bomb
    mm_vec3d arrival_place;                // server only: where the player was last sent
    int32_t arrival_deadline = 0;          // the place is reserved until this time of the world clock (total_ticks)
    mm_string network_name;
    bool is_local_character = false; // played on this machine
    bool is_flashlight = false;
    int32_t char_render_mode = shown_normally;
    bool is_speaking = false; // its player is using the microphone; not saved

    // ---- Characters, animals and creatures ----

    float pseudo_health = 100;
    float pseudo_max_health = 100;
    float base_health = 100; // the health at spawn
    float pseudo_health_factor = 0;
    float pseudo_oxygen = 100;
    float pseudo_temp = 15;
    float pseudo_dryness = 100;
    float pseudo_radiation = 0;
    int32_t pseudo_incapacitated_ticks = unharmed_ticks;
    bool pseudo_damaged = false;
    bool has_dropped_inventory = false; // while incapacitated; known on the server only
    uint32_t pseudo_debuffs = 0;        // a bit set
    c_character_attach_state attach_state;
    int32_t animal_type = 0;
    float animal_scale = 1;
    bool is_animal_perch = false;
    int32_t creature_type = 28; // e_creature_type: a Labrador
    float creature_scale = 1;

    // ---- Fires ----

    float fire_size = 1;
    float fire_magnitude = 0;
    bool is_fire_lit = true;
    bool is_explosion = false;
    bool is_explosion_detonated = false;
    uint32_t fire_vehicle_parent_id = 0; // the vehicle that the fire is attached to, or 0
    mm_mat4 parent_relative_transform;
    float explosion_ignition_point = 1;
    float explosion_magnitude = 1;

private:
    void update_fuse(mm_network_api& network);
    void copy_state_from_live();
};

// Serializes the record in the binary form that is sent to peers.
mm_buffer pseudo_object_to_buffer(c_pseudo_object& object);
