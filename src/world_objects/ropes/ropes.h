// The ropes, hoses and cables that join two rope hooks, or a hook and a character's hand. Logic thread only.
//
// A rope is active (it has a physics rope and pointers to its hooks) while its vehicles are loaded. Otherwise it is
// inactive and described only by its anchors. The server and the clients each run the same operations on their own
// copy.
#pragma once

#include <memory>
#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "vehicle/assembly/scene_ropes_base.h"

class c_resource_manager_deferred;
class c_rope_mesh;
class c_scene_ocean;
class c_scene_vehicle_component_rope_hook;
class c_vehicle_hull;
class c_vehicle_local_container;
class mm_archive;
struct mm_physics_rope;
struct mm_physics_scene_object;

// A hook's kind uses the same numbers; a hook of kind `winch` accepts every type.
enum class e_rope_type : uint32_t
{
    rope = 0,
    hose = 1,
    cable = 2,
    winch = 3
};

struct c_rope_anchor
{
    void serialize(mm_archive& archive);

    uint32_t vehicle_id = 0; // 0 for a free end
    uint32_t body_id = 0;
    mm_vec3i voxel_pos;
    c_scene_vehicle_component_rope_hook* hook = nullptr; // set only while the rope is active
};

// The character who holds a rope's second end.
struct c_rope_holder
{
    uint32_t character_id = 0; // pseudo object id
    uint16_t peer_id = 0xFFFF;
    mm_physics_scene_object* body = nullptr;
};

class c_rope
{
public:
    static constexpr uint16_t no_peer = 0xFFFF;
    static constexpr float default_max_length = 40; // meters; applies where a length limit is 0
    static constexpr float min_mass = 20;           // of a rope between two hooks

    c_rope();
    ~c_rope();

    void serialize(mm_archive& archive);
    // Builds a straight physics rope between two points, each given in its body's space. A held one only shows where
    // the rope runs: the pull is up to its holder (game/characters/held_line.h).
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_a, const mm_vec3& local_a,
                        mm_physics_scene_object& body_b, const mm_vec3& local_b, float length);
    // Moves the held end to a point in the space of the holder's body.
    void set_held_end_point(mm_physics_scene& physics, const mm_vec3& point, const mm_physics_scene_object& body);

    bool is_held() const { return anchor_b.vehicle_id == 0; }
    bool has_end_on(uint32_t vehicle_id) const
    {
        return anchor_a.vehicle_id == vehicle_id || anchor_b.vehicle_id == vehicle_id;
    }
    // A hose or cable between two hooks isn't for towing: it follows its ends, and comes off beyond the default
    // maximum.
    bool pays_out() const
    {
        return !is_held() && !is_winch && (rope_type == e_rope_type::hose || rope_type == e_rope_type::cable);
    }
    bool is_within_one_vehicle() const { return anchor_a.vehicle_id == anchor_b.vehicle_id; }
    void update_bounds();
    float get_distance() const { return static_cast<float>(vec3d_distance(bounds.min, bounds.max)); } // of the ends
    // Clients wind ropes themselves, and may have missed some of it. A hook's length differs from the rope's only if
    // the server's state of its vehicle has just arrived. Does nothing on the server.
    void adopt_server_length(const c_scene_vehicle_component_rope_hook& hook_a,
                             const c_scene_vehicle_component_rope_hook& hook_b);

    mm_physics_rope* physics_rope = nullptr;
    std::unique_ptr<c_rope_mesh> mesh; // only in a process that renders
    uint32_t holding_character = 0;    // pseudo object id; 0 for none
    e_rope_type rope_type = e_rope_type::rope;
    bool auto_spool = false;   // the length follows the distance between the ends
    bool is_winch = false;     // the length follows the winch inputs
    float spool_slack = 0.35f; // meters added to the distance when auto-spooling
    float rope_length = 10;    // rest length in meters
    mm_aabb bounds;            // spanned by the two ends
    mm_color8 color = {255, 255, 255, 255};
    bool deferred_destroy_flag = false; // the next update destroys it
    uint16_t character_peer_id = no_peer;
    c_rope_anchor anchor_a;      // always a hook
    c_rope_anchor anchor_b;      // empty for a held rope
    bool script_pending = false; // added before its vehicles were loaded, whose first spawn keeps it
    uint64_t tied_by = 0;        // the account of the player who joined two hooks with it in this session, or 0
};

// A rope whose ends were too far apart.
struct c_released_rope
{
    e_rope_type type;
    mm_vec3d ends[2];
};

class c_scene_ropes final : public c_scene_ropes_base
{
public:
    using hook_type = c_scene_vehicle_component_rope_hook;

    explicit c_scene_ropes(const c_vehicle_local_container& container);
    ~c_scene_ropes();

    // ---- Vehicles ----

    void create_vehicle_link_ropes(mm_physics_scene& physics, uint32_t vehicle_id, c_scene_vehicle& vehicle) override;
    void activate_vehicle_ropes(uint32_t vehicle_id) override;
    void deactivate_vehicle_ropes(mm_physics_scene& physics, uint32_t vehicle_id) override;
    void destroy_vehicle_ropes(mm_physics_scene& physics, uint32_t vehicle_id) override;
    bool get_vehicle_rope_bounds(mm_aabb& bounds, uint32_t vehicle_id) const override;
    void release_vehicle_ropes_for_move(mm_physics_scene& physics, uint32_t vehicle_id) override;
    // Destroys the ropes with exactly one end on the vehicle. Used when it is taken into a workbench.
    void remove_external_ropes_of_vehicle(mm_physics_scene& physics, uint32_t vehicle_id);

    // ---- Creating ropes. `length` is also the distance limit; 0 means a limit of 40 m and a rope that just fits.
    // These return null if a hook has no physics object or the ends are too far apart ----

    c_rope* create_rope(mm_physics_scene& physics, hook_type& hook_a, hook_type& hook_b, e_rope_type type, float length,
                        bool activate);
    // Replaces any rope that the character already holds.
    c_rope* create_held_rope(mm_physics_scene& physics, hook_type& hook, const c_rope_holder& holder, e_rope_type type,
                             float length);
    // Adds an inactive rope for a script. It is activated once both vehicles are loaded.
    c_rope& add_pending_rope(uint32_t vehicle_a, const mm_vec3i& voxel_a, uint32_t vehicle_b, const mm_vec3i& voxel_b,
                             e_rope_type type, float length);
    // Activates the inactive held rope of this holder's peer, which a joining client receives with the world. Returns
    // null if there is none or its hook is not loaded yet.
    c_rope* attach_held_rope(mm_physics_scene& physics, const c_rope_holder& holder);

    // Test whether a rope may be attached. `too_far` is set if the distance exceeds `max_length` (40 m if 0).
    bool can_connect_hooks(e_rope_type type, const hook_type* hook_a, const hook_type* hook_b, float max_length,
                           bool& too_far) const;
    bool can_connect_hook_to_character(e_rope_type type, const mm_physics_scene_object& character_body,
                                       const hook_type* hook, float max_length, bool& too_far) const;

    // ---- Finding and removing. Only active ropes are found ----

    bool are_joined(const hook_type& hook_a, const hook_type& hook_b) const; // by a rope
    c_rope* find_rope_attached_to(const hook_type& hook) const;
    // Returns the rope to another hook that is untied first, which is the same one in all processes.
    c_rope* find_rope_to_untie(const hook_type& hook) const;
    c_rope* find_held_rope(uint32_t character_id) const;
    void destroy_rope(mm_physics_scene& physics, const c_rope& rope);
    void drop_held_rope(mm_physics_scene& physics, uint32_t character_id); // does nothing if there is none
    // Does the same where the rope's vehicle is still loading.
    void drop_waiting_held_rope(uint16_t peer_id);
    // Removes the inactive held ropes. Call after loading a save, whose peer ids belong to an earlier session.
    void drop_saved_held_ropes();

    // ---- The tick and the state ----

    void update(mm_physics_scene& physics, const c_scene_ocean& ocean,
                const mm_ring_queue<const c_vehicle_hull*>& hulls);
    // Reading requires that no rope is active, and makes all ropes inactive until their vehicles are loaded.
    void serialize(mm_archive& archive);
    // Replaces the ropes of a running session by those in the archive.
    void read_all(mm_physics_scene& physics, mm_archive& archive);

    mm_ring_queue<std::unique_ptr<c_rope>> active;
    mm_ring_queue<std::unique_ptr<c_rope>> inactive;
    c_resource_manager_deferred* resources = nullptr; // for the tube meshes; null on the dedicated server
    // On the server, until the next update:
    bool has_unsent_ropes = false;                   // the clients' ropes differ, and are replaced
    std::vector<uint32_t> vehicles_of_snapped_ropes; // ids; clients that are still loading one don't know
    std::vector<c_released_rope> released_ropes;

private:
    template <class predicate> void destroy_ropes_if(mm_physics_scene& physics, predicate matches);
    bool has_inactive_rope_between(const hook_type& hook_a, const hook_type& hook_b) const;
    void activate_waiting_ropes(mm_physics_scene& physics);
    bool activate_rope(mm_physics_scene& physics, c_rope& rope, hook_type& hook_a, hook_type& hook_b);
    void deactivate_rope(mm_physics_scene& physics, uint32_t active_index);
    void release_rope(mm_physics_scene& physics, c_rope& rope);
    // Releases an active rope between two hooks that have been moved apart, on the server. Returns whether it did.
    bool release_if_out_of_reach(mm_physics_scene& physics, c_rope& rope);

    void report_released_rope(const c_rope& rope, const mm_vec3d& from, const mm_vec3d& to);

    const c_vehicle_local_container& vehicles;
    bool is_activation_due = false;
};

// Convert between a rope type and the inventory item (a c_item_data::e_item) that lays it.
e_rope_type get_rope_type_of_item(int32_t item);
int32_t get_item_of_rope_type(e_rope_type type);
