// The three base classes of all vehicle components.
//
// base: shape only. dynamic: has behavior. extended: has slots.
// A body owns its components. Only the thread that loads or ticks the vehicle uses them.
#pragma once

#include <span>
#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/math/geometry.h"
#include "foundation/math/matrix.h"
#include "foundation/math/vector.h"
#include "foundation/string.h"
#include "vehicle/framework/property_rows.h"

class c_scene_vehicle_component_block;
class c_scene_vehicle_component_buoyancy;
class c_scene_vehicle_component_button;
class c_scene_vehicle_component_camera;
class c_scene_vehicle_component_composite;
class c_scene_vehicle_component_connector;
class c_scene_vehicle_component_door;
class c_scene_vehicle_component_door_custom;
class c_scene_vehicle_component_door_dock;
class c_scene_vehicle_component_door_manual;
class c_scene_vehicle_component_door_manual_sliding;
class c_scene_vehicle_component_electric;
class c_scene_vehicle_component_engine;
class c_scene_vehicle_component_fire;
class c_scene_vehicle_component_flare_launcher;
class c_scene_vehicle_component_force_emitter;
class c_scene_vehicle_component_handle;
class c_scene_vehicle_component_indicator;
class c_scene_vehicle_component_inventory;
class c_scene_vehicle_component_jet_engine;
class c_scene_vehicle_component_ladder;
class c_scene_vehicle_component_light;
class c_scene_vehicle_component_logic_gate;
class c_scene_vehicle_component_magall;
class c_scene_vehicle_component_microprocessor;
class c_scene_vehicle_component_modular_engine;
class c_scene_vehicle_component_monitor;
class c_scene_vehicle_component_multibody;
class c_scene_vehicle_component_no_sleep;
class c_scene_vehicle_component_nuclear;
class c_scene_vehicle_component_oil_rig;
class c_scene_vehicle_component_parachute;
class c_scene_vehicle_component_pump;
class c_scene_vehicle_component_radar;
class c_scene_vehicle_component_rope_hook;
class c_scene_vehicle_component_rx;
class c_scene_vehicle_component_seat;
class c_scene_vehicle_component_sign;
class c_scene_vehicle_component_solid_rocket;
class c_scene_vehicle_component_sonar;
class c_scene_vehicle_component_steam;
class c_scene_vehicle_component_tool;
class c_scene_vehicle_component_torque;
class c_scene_vehicle_component_train;
class c_scene_vehicle_component_water;
class c_scene_vehicle_component_weapon;
class c_scene_vehicle_component_wheel_advanced;
class c_scene_vehicle_component_winch;
class c_resource_manager_deferred;
class c_scene_emitter_registry;
class c_scene_vehicle_body;
class c_scene_vehicle_component_dynamic_base;
class c_sound_bank;
class c_vehicle_hull;
class c_vehicle_electric_slot;
class c_vehicle_fluid_slot;
class c_vehicle_logic_slot;
class c_vehicle_slot_base;
class c_vehicle_rope_slot;
class c_vehicle_sail_slot;
class c_vehicle_torque_slot;
class mm_archive;
class mm_camera;
class mm_immediate_drawing;
class mm_physics_scene;
enum class e_logic_node_mode : uint32_t;
enum class e_logic_node_type : uint32_t;
struct c_component_address;
struct c_component_colors;
struct c_component_tick;
struct c_draw_item_collector;
struct c_logic_node_definition;
struct c_mesh_render_instance;
struct c_vehicle_body_motion;
struct c_vehicle_build_services;
struct c_vehicle_component_definition;
struct c_vehicle_component_surface;
struct c_vehicle_component_voxel;
struct c_vehicle_coupling_slot;
struct c_vehicle_fluid_contents;
struct c_vehicle_mesh_part;
struct c_vehicle_serialize_context;
struct lua_State;
struct mm_mat4;
struct mm_mat4d;
struct mm_physics_scene_object;

class c_scene_vehicle_component_base
{
public:
    static constexpr uint32_t max_damage = 50;
    static constexpr uint32_t written_data_version = 3;

    c_scene_vehicle_component_base() = default;
    c_scene_vehicle_component_base(const c_scene_vehicle_component_base&) = delete;
    c_scene_vehicle_component_base& operator=(const c_scene_vehicle_component_base&) = delete;
    virtual ~c_scene_vehicle_component_base() = default;

    // ---- Type queries ----

    virtual uint32_t get_type() const = 0; // e_component_type
    virtual c_scene_vehicle_component_dynamic_base* as_dynamic() { return nullptr; }

    // Downcasts. The named class and its subclasses return `this`.
    virtual c_scene_vehicle_component_block* as_block() { return nullptr; }
    virtual c_scene_vehicle_component_buoyancy* as_buoyancy() { return nullptr; }
    virtual c_scene_vehicle_component_seat* as_seat() { return nullptr; }
    virtual c_scene_vehicle_component_force_emitter* as_force_emitter() { return nullptr; }
    virtual c_scene_vehicle_component_multibody* as_multibody() { return nullptr; }
    virtual c_scene_vehicle_component_winch* as_winch() { return nullptr; }
    virtual c_scene_vehicle_component_button* as_button() { return nullptr; }
    virtual c_scene_vehicle_component_inventory* as_inventory() { return nullptr; }
    virtual c_scene_vehicle_component_light* as_light() { return nullptr; }
    virtual c_scene_vehicle_component_connector* as_connector() { return nullptr; }
    virtual c_scene_vehicle_component_magall* as_magall() { return nullptr; }
    virtual c_scene_vehicle_component_ladder* as_ladder() { return nullptr; }
    virtual c_scene_vehicle_component_handle* as_handle() { return nullptr; }
    virtual c_scene_vehicle_component_engine* as_engine() { return nullptr; }
    virtual c_scene_vehicle_component_jet_engine* as_jet_engine() { return nullptr; }
    virtual c_scene_vehicle_component_door* as_door() { return nullptr; }
    virtual c_scene_vehicle_component_water* as_water() { return nullptr; }
    virtual c_scene_vehicle_component_torque* as_torque() { return nullptr; }
    virtual c_scene_vehicle_component_pump* as_pump() { return nullptr; }
    virtual c_scene_vehicle_component_fire* as_fire() { return nullptr; }
    virtual c_scene_vehicle_component_sign* as_sign() { return nullptr; }
    virtual c_scene_vehicle_component_radar* as_radar() { return nullptr; }
    virtual c_scene_vehicle_component_sonar* as_sonar() { return nullptr; }
    virtual c_scene_vehicle_component_door_dock* as_door_dock() { return nullptr; }
    virtual c_scene_vehicle_component_door_custom* as_door_custom() { return nullptr; }
    virtual c_scene_vehicle_component_electric* as_electric() { return nullptr; }
    virtual c_scene_vehicle_component_parachute* as_parachute() { return nullptr; }
    virtual c_scene_vehicle_component_logic_gate* as_logic_gate() { return nullptr; }
    virtual c_scene_vehicle_component_microprocessor* as_microprocessor() { return nullptr; }
    virtual c_scene_vehicle_component_train* as_train() { return nullptr; }
    virtual c_scene_vehicle_component_weapon* as_weapon() { return nullptr; }
    virtual c_scene_vehicle_component_composite* as_composite() { return nullptr; }
    virtual c_scene_vehicle_component_wheel_advanced* as_wheel_advanced() { return nullptr; }
    virtual c_scene_vehicle_component_camera* as_camera() { return nullptr; }
    virtual c_scene_vehicle_component_monitor* as_monitor() { return nullptr; }
    virtual c_scene_vehicle_component_rx* as_rx() { return nullptr; }
    virtual c_scene_vehicle_component_no_sleep* as_no_sleep() { return nullptr; }
    virtual c_scene_vehicle_component_solid_rocket* as_solid_rocket() { return nullptr; }
    virtual c_scene_vehicle_component_rope_hook* as_rope_hook() { return nullptr; }
    virtual c_scene_vehicle_component_flare_launcher* as_flare_launcher() { return nullptr; }
    virtual c_scene_vehicle_component_door_manual* as_door_manual() { return nullptr; }
    virtual c_scene_vehicle_component_door_manual_sliding* as_door_manual_sliding() { return nullptr; }
    virtual c_scene_vehicle_component_modular_engine* as_modular_engine() { return nullptr; }
    virtual c_scene_vehicle_component_indicator* as_indicator() { return nullptr; }
    virtual c_scene_vehicle_component_steam* as_steam() { return nullptr; }
    virtual c_scene_vehicle_component_nuclear* as_nuclear() { return nullptr; }
    virtual c_scene_vehicle_component_tool* as_tool() { return nullptr; }
    virtual c_scene_vehicle_component_oil_rig* as_oil_rig() { return nullptr; }

    // ---- Creation. Order: set_definition, serialize, bind_definition_nodes, resize_surface_colors ----

    virtual void set_definition(const c_vehicle_component_definition* new_definition) { definition = new_definition; }
    // Binds the component's slots to the logic nodes of its definition.
    virtual void bind_definition_nodes() {}
    // Reads or writes the data selected by the context's flags. Overrides call their base class first.
    virtual void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);
    void resize_surface_colors();
    // Copies everything except the voxel position.
    void copy_state_from(c_scene_vehicle_component_base& source, const c_vehicle_serialize_context& context);
    virtual void set_color(const mm_color8& color);
    virtual void set_damage(uint32_t value);
    // Returns 1 while intact, 0.5 while damaged and 0 once broken.
    float get_condition() const { return damage == 0 ? 1 : damage == 1 ? 0.5f : 0; }

    // ---- Placement and shape. Voxels and directions are in definition space unless stated otherwise ----

    // Returns whether the rotation is a signed permutation matrix. A file can contain any nine numbers.
    bool has_valid_rotation() const;
    mm_vec3i to_body_voxel(const mm_vec3i& definition_voxel) const;
    mm_vec3i to_definition_voxel(const mm_vec3i& body_voxel) const;

    // Positions and axes, with offsets in meters in definition space. The world forms need the body's physics object.
    bool is_in_world() const;            // false in an editor, where the body has no physics object
    mm_mat4 get_local_transform() const; // in the body's voxel grid, meters
    mm_vec3 get_body_position(const mm_vec3& offset = {}) const; // relative to the body's center of mass
    mm_mat4d get_world_transform() const;                        // includes the component's rotation
    mm_vec3d get_world_position(const mm_vec3& offset = {}) const;
    mm_vec3 get_world_direction(const mm_vec3& direction) const;
    c_component_address get_address() const; // for a component of a loaded vehicle

    // These return the definition's lists; a microcontroller generates its own from its program.
    virtual std::span<const c_vehicle_component_voxel> get_voxels() const;
    virtual std::span<const c_vehicle_component_surface> get_surfaces() const;
    virtual std::span<const c_vehicle_component_surface> get_buoyancy_surfaces() const;
    virtual std::span<const c_logic_node_definition> get_logic_nodes() const;

    const c_logic_node_definition* find_logic_node_at(const mm_vec3i& voxel) const;
    virtual const c_logic_node_definition* find_logic_node(uint32_t skip, e_logic_node_mode mode,
                                                           e_logic_node_type type) const;
    // `direction` is in body space (voxel_direction_to_vector).
    const c_vehicle_component_surface* find_surface_at(const mm_vec3i& voxel, uint32_t direction) const;
    bool find_surface_index_at(const mm_vec3i& voxel, uint32_t direction, uint32_t& out_index) const;
    uint32_t get_surface_count() const;
    virtual mm_vec3i get_voxel_min() const;
    virtual mm_vec3i get_voxel_max() const;
    virtual float get_mass() const; // of what is fixed to the body
    // The mass of the physics objects that hang on the body, such as a wheel, rotor, door leaf or winch cable.
    virtual float get_moving_mass() const { return 0; }
    float get_total_mass() const { return get_mass() + get_moving_mass(); }

    // ---- Names, properties and warnings ----

    virtual mm_string get_name() const;
    virtual mm_string get_tooltip_name(const mm_vec3& point) const { return get_name(); }
    virtual bool uses_custom_name() const { return false; }
    virtual bool can_rename() const { return false; }
    virtual void build_property_panel(c_property_rows& rows) {}
    // Called when the editor adds or removes a link to the node at this voxel.
    virtual void on_connections_changed(const mm_vec3i& voxel, e_logic_node_type type, bool connected) {}
    // Calls on_connections_changed for a voxel in body space.
    void notify_link_changed(const mm_vec3i& body_voxel, e_logic_node_type type, bool connected);
    virtual bool has_missing_input() const { return false; }
    // Appends the error messages for the warning icon's tooltip.
    virtual void update_error_tooltip(mm_string& text) const {}
    virtual bool is_pick_mesh_tested() const { return true; }

    // ---- Static meshes ----

    // The component's share of the body's merged mesh. `variant` selects the mesh that omits blocks.
    virtual uint32_t get_static_mesh_vertex_count(bool variant) const;
    virtual void add_to_static_mesh(c_vehicle_mesh_part& mesh, const mm_mat4& transform, bool variant) const;
    // A sign returns its 9 x 9 pixel colors, which replace its +y face.
    virtual const mm_color8* get_sign_pixels() const { return nullptr; }
    // Draws debugging lines.
    virtual void draw_debug_overlay(mm_immediate_drawing& drawing, const mm_camera& camera,
                                    const mm_mat4d& world_transform) const
    {
    }
    // Adds the whole component in its rest pose, in the given colors.
    virtual void build_static_geometry(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                                       bool use_outlined, const c_component_colors& colors) const;

    uint32_t damage = 0; // 0 is intact; most components stop working at 2; a repair resets it to 0
    uint32_t data_version = written_data_version; // format version that serialize reads
    mm_vec3i voxel_position;                      // body voxel of the definition's origin
    c_scene_vehicle_body* body = nullptr;
    mm_mat3i rotation; // definition space to body space
    const c_vehicle_component_definition* definition = nullptr;
    mm_color8 color_base = {255, 255, 255, 255};
    mm_color8 color_base_2 = {255, 255, 255, 255};
    mm_color8 color_base_3 = {255, 255, 255, 255};
    mm_color8 color_additive = {255, 255, 255, 255}; // emissive color
    std::vector<mm_color8> surface_colors;           // one per surface of the definition
    uint32_t body_id = 0;
};

// The components of a body that are registered for each per-tick pass.
struct c_component_update_lists
{
    using list = mm_ring_queue<c_scene_vehicle_component_dynamic_base*>;

    list logic;           // update, on "vehicle_logic": for components that use only their own slots and fields
    list emitters;        // register_emitters
    list update;          // update
    list post_update;     // post_update
    list after_body_tick; // after_body_tick
    list body_forces;     // apply_body_forces
    list contacts[4];     // components that injure on contact: rotors, jet exhausts and two machinery kinds
};

// An object that a component of c_component_update_lists::contacts touches.
struct c_component_contact
{
    mm_physics_scene_object* object = nullptr;
    float value = 0; // a rotor's speed, or the strength of the effect
};

// A physics object of a component whose transform is sent to clients along with the body's.
struct c_component_motion_part
{
    mm_physics_scene_object* object = nullptr;
    c_vehicle_body_motion* motion = nullptr; // receives the targets on a client
};

// What a vehicle gives back when it is taken into a workbench.
struct c_component_refund
{
    void take_fuel(c_vehicle_fluid_contents& contents); // and empties them

    int64_t money = 0;
    float diesel = 0;
    float jet_fuel = 0;
    uint32_t coal = 0;
    uint32_t uranium = 0; // ingots
};

struct c_component_render_options
{
    bool is_static = false; // of the body
    uint32_t pass = 0;
    bool is_forced = false;                     // the pass that also draws the components with is_deferred_render
    c_draw_item_collector* collector = nullptr; // receives lights, screens and laser beams; null leaves them out
};

class c_scene_vehicle_component_dynamic_base : public c_scene_vehicle_component_base
{
public:
    c_scene_vehicle_component_dynamic_base* as_dynamic() final { return this; }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    mm_string get_name() const override;
    bool uses_custom_name() const override;
    bool can_rename() const override;
    void build_property_panel(c_property_rows& rows) override;

    // ---- Vehicle build and release ----

    virtual void bind_sounds(c_sound_bank& sounds) {}
    virtual void create_resources(c_resource_manager_deferred& resources) {}
    virtual void release_resources(c_resource_manager_deferred& resources) {}
    // Creates the component's own physics objects.
    virtual void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                const mm_vec3& center_of_mass)
    {
    }
    virtual void destroy_physics(mm_physics_scene& physics) {}
    // How many rigid bodies and sensor volumes create_physics makes on a server.
    virtual uint32_t get_physics_object_count() const { return 0; }
    // Creates the joint to the body of the secondary component.
    virtual void create_constraint(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                   mm_physics_scene_object& secondary_object, const mm_vec3& center_of_mass,
                                   const mm_vec3& secondary_center_of_mass)
    {
    }
    virtual void destroy_constraint(mm_physics_scene& physics) {}
    // Adds what the hull needs besides voxels and surfaces (add_room_seed, add_solid_room), before it is built.
    virtual void add_to_hull(c_vehicle_hull& hull) const {}
    // Looks up the component's compartment (see find_neighbour_at_offset).
    virtual void bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id, uint32_t owner_body_id) {}
    // Binds sounds and starts microcontroller programs, so a dedicated server must call it too.
    virtual void bind_sfx_definitions(uint32_t vehicle_id) {}
    virtual void release_sfx_definitions() {}
    virtual void register_update_lists(c_component_update_lists& lists) {}
    // Called once the vehicle (body->vehicle) has its physics objects, joints, links and registries, and before
    // apply_initial_state or a saved state. Registers the component with the scene's lists.
    virtual void on_vehicle_built(const c_vehicle_build_services& services, bool is_reset) {}
    // Undoes on_vehicle_built, while the physics objects still exist.
    virtual void on_vehicle_released(const c_vehicle_build_services& services) {}
    virtual void apply_initial_state() {} // called when the vehicle first spawns
    // Moves the fuel, coal, uranium and the price of the ammunition that it holds into the refund.
    virtual void refund_contents(c_component_refund& refund) {}
    virtual void reset() {}
    // called when the vehicle is teleported
    virtual void move_physics_parts(mm_physics_scene& physics, const mm_mat4d& delta) {}

    // ---- Joints: a primary and a secondary half in two bodies of one vehicle, paired by the vehicle ----

    bool is_joint_half() const; // a multibody component or a winch
    void pair_with_secondary(c_scene_vehicle_component_dynamic_base& secondary);
    c_scene_vehicle_component_dynamic_base* get_secondary_component() const; // null except on a paired primary
    // Called on the primary after pairing, before the networks are built.
    virtual void link_secondary_torque() {}

    // ---- Couplings between vehicles: connectors, docking doors, reactor parts and rope hooks ----

    // Returns the component that this one is joined to by join_partner.
    virtual c_scene_vehicle_component_dynamic_base* get_partner() const { return nullptr; }
    // Joins two free components of the same type; called on one of them.
    virtual void join_partner(mm_physics_scene& physics, c_scene_vehicle_component_dynamic_base& other) {}
    // Clears both ends of any link to another component. Also called, linked or not, when the vehicle is released.
    virtual void part_from_partner(mm_physics_scene& physics) {}

    // ---- Own physics objects ----

    // Returns the rigid body of a door leaf, wheel or rotor, or null.
    virtual mm_physics_scene_object* get_own_physics_object() const { return nullptr; }
    // Components with a rigid body of their own (wheels, rotors) take part in the vehicle's mass balancing.
    virtual bool has_vehicle_link() const { return false; }
    virtual float* get_vehicle_link_value() { return nullptr; } // its mass
    virtual float* get_vehicle_link_state() { return nullptr; } // its gravity

    // Collects physics objects whose transforms are sent to clients along with the body's.
    virtual bool collect_physics_objects(std::vector<c_component_motion_part>& parts) { return false; }
    // Moves those objects toward their targets, on a client before the physics step of each network tick.
    virtual void update_physics_object(mm_physics_scene& physics, uint32_t tick) {}
    // Appends what the component touched in the last physics step. A rotor leaves out its missing blades.
    virtual void collect_contacts(std::vector<c_component_contact>& contacts) const {}

    // Breaks the rotor blade at a point in the rotor's frame, and reports the rotor's transform from before. Returns
    // false if there is no blade.
    virtual bool break_blade_at(mm_physics_scene& physics, const mm_vec3& local_hit, mm_mat4d& out_rotor_transform)
    {
        return false;
    }
    virtual bool lacks_blade() const { return false; }
    // Called by each repair of an undamaged component. Returns true if that restored a blade.
    virtual bool repair_blade_step() { return false; }

    // ---- Per-tick passes, in call order. See register_update_lists ----

    virtual void register_emitters(const c_component_tick& context) {} // adds noise sources
    virtual void update(const c_component_tick& context) {}
    virtual void post_update(const c_component_tick& context) {}
    virtual void after_body_tick() {} // updates render data
    // Reads results back after the physics step.
    virtual void apply_body_forces(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                                   const mm_vec3& center_of_mass)
    {
    }

    // ---- Slots, in registration order ----

    virtual uint32_t get_logic_slot_count() const { return 0; }
    virtual c_vehicle_logic_slot* get_logic_slot(uint32_t i) { return nullptr; }
    virtual uint32_t get_fluid_slot_count() const { return 0; }
    virtual c_vehicle_fluid_slot* get_fluid_slot(uint32_t i) { return nullptr; }
    // Returns a bit for each fluid that the component may bring into the pipes at one of its slots. Engines and the
    // like, which only use the pipes, return 0.
    virtual uint32_t get_fluid_sources(const c_vehicle_fluid_slot& slot) const { return ~0u; }
    // Returns what takes fluid out of the pipes at this slot, as e_fluid_users.
    virtual uint32_t get_fluid_users(const c_vehicle_fluid_slot& slot) const { return ~0u; }
    // Returns whether a component that joins pipes only lets fluid out at this slot, as a pump does.
    virtual bool is_fluid_outlet(const c_vehicle_fluid_slot& slot) const { return false; }
    // Returns the slot whose pipes the component joins to those at this one, as a valve does, or null.
    virtual const c_vehicle_fluid_slot* get_passage(const c_vehicle_fluid_slot& slot) const { return nullptr; }
    virtual uint32_t get_torque_slot_count() const { return 0; }
    virtual c_vehicle_torque_slot* get_torque_slot(uint32_t i) { return nullptr; }
    virtual uint32_t get_electric_slot_count() const { return 0; }
    virtual c_vehicle_electric_slot* get_electric_slot(uint32_t i) { return nullptr; }
    virtual uint32_t get_rope_slot_count() const { return 0; }
    virtual c_vehicle_rope_slot* get_rope_slot(uint32_t i) { return nullptr; }
    virtual uint32_t get_sail_slot_count() const { return 0; }
    virtual c_vehicle_sail_slot* get_sail_slot(uint32_t i) { return nullptr; }
    virtual uint32_t get_coupling_slot_count() const { return 0; }
    virtual c_vehicle_coupling_slot* get_coupling_slot(uint32_t i) { return nullptr; } // null if out of range

    // Finds the logic, electric or rope slot whose node is at this voxel of the body.
    c_vehicle_slot_base* find_slot_at(const mm_vec3i& body_voxel, e_logic_node_type type);

    virtual void register_slots() {}          // overrides start with clear_slot_lists
    virtual void register_coupling_slots() {} // overrides start by emptying the list
    virtual void reset_slots() {}             // resets values, links and networks
    virtual void detach_slot_networks() {}    // called before the vehicle rebuilds its networks
    virtual void decay_emp() {}               // called once per tick
    virtual void add_emp(uint32_t ticks) {}

    // ---- Character interaction. Points are in component space ----

    virtual bool accepts_use_at(const mm_vec3& point) const { return false; }
    virtual bool is_usable() const { return false; }
    virtual bool begin_use(const mm_vec3& point) const { return false; } // whether it can be pressed there
    virtual void use(bool press, const mm_vec3& point, bool release) {}
    virtual void end_use() {}
    virtual bool is_use_point(const mm_vec3& point) const { return false; } // whether it is being pressed there
    virtual bool is_blocking_at(const mm_ray& ray) const { return false; }
    virtual bool has_occupant() const { return false; } // a character in a seat or on a ladder
    virtual mm_string get_slot_values_text() const { return {}; }
    virtual mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const;
    // Returns whether the driver's seat shows the faults that the tooltip names, because they keep the vehicle from
    // moving or soon will.
    virtual bool alerts_driver() const { return false; }

    // ---- Dynamic rendering ----

    virtual bool has_dynamic_render() const { return false; }
    virtual bool is_deferred_render() const { return false; }
    virtual void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                        const mm_mat4d& previous_transform, const c_component_render_options& options)
    {
    }
    // Adds the definition's editor-only mesh.
    virtual void render_extra(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform) const;
    virtual bool has_bounds() const { return false; } // whether it draws outside its voxels, as lasers do
    virtual mm_aabb get_bounds() const { return {}; } // world space

    // Pushes a table with the name and position, which overrides extend. Returns the table's stack index.
    virtual int push_lua_data(lua_State* lua) const;

    c_scene_vehicle_component_dynamic_base* other_half = nullptr; // of a joint; set on both halves
    mm_string custom_name;                                        // only used if the definition allows renaming
};

class c_scene_vehicle_component_extended_base : public c_scene_vehicle_component_dynamic_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;

    uint32_t get_logic_slot_count() const final { return logic_slots.size(); }
    c_vehicle_logic_slot* get_logic_slot(uint32_t i) final { return logic_slots[i]; }
    uint32_t get_fluid_slot_count() const final { return fluid_slots.size(); }
    c_vehicle_fluid_slot* get_fluid_slot(uint32_t i) final { return fluid_slots[i]; }
    uint32_t get_torque_slot_count() const final { return torque_slots.size(); }
    c_vehicle_torque_slot* get_torque_slot(uint32_t i) final { return torque_slots[i]; }
    uint32_t get_electric_slot_count() const final { return electric_slots.size(); }
    c_vehicle_electric_slot* get_electric_slot(uint32_t i) final { return electric_slots[i]; }
    uint32_t get_rope_slot_count() const final { return rope_slots.size(); }
    c_vehicle_rope_slot* get_rope_slot(uint32_t i) final { return rope_slots[i]; }
    uint32_t get_sail_slot_count() const final { return sail_slots.size(); }
    c_vehicle_sail_slot* get_sail_slot(uint32_t i) final { return sail_slots[i]; }
    uint32_t get_coupling_slot_count() const final { return coupling_slots.size(); }
    c_vehicle_coupling_slot* get_coupling_slot(uint32_t i) final
    {
        return i < coupling_slots.size() ? coupling_slots[i] : nullptr;
    }

    // Adds "No power" and the faults of list_build_faults.
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    // Keeps editor_connected of every slot: a flag for logic inputs, the number of links for the others.
    void on_connections_changed(const mm_vec3i& voxel, e_logic_node_type type, bool connected) override;
    // Both report the slots that list_required_links names, and the faults of list_build_faults.
    bool has_missing_input() const override;
    void update_error_tooltip(mm_string& text) const override;

    void reset_slots() override;
    void detach_slot_networks() override;
    void decay_emp() override;
    void add_emp(uint32_t ticks) override;
    mm_string get_slot_values_text() const override;

protected:
    struct required_link
    {
        const c_vehicle_slot_base* slot;
        const char* message; // shown while the slot is bound to a node but has no link
    };
    static constexpr const char* electric_not_connected = "Electric not connected";
    virtual std::vector<required_link> list_required_links() const { return {}; }
    // Names what keeps the part from working because of how it is built in, besides missing links.
    virtual std::vector<mm_string> list_build_faults() const { return {}; }
    mm_string get_input_suffix(const required_link& link) const;
    // Returns whether one of the required electric slots has no power.
    virtual bool lacks_power() const;

    // Empties all slot lists except the couplings.
    void clear_slot_lists();
    void register_logic_slot(c_vehicle_logic_slot& slot) { logic_slots.push_back(&slot); }
    void register_fluid_slot(c_vehicle_fluid_slot& slot);
    void register_torque_slot(c_vehicle_torque_slot& slot);
    void register_electric_slot(c_vehicle_electric_slot& slot, bool stores_charge);
    void register_rope_slot(c_vehicle_rope_slot& slot) { rope_slots.push_back(&slot); }

    // Returns the index of the compartment at an offset in unmirrored definition voxels, or
    // c_vehicle_hull::no_compartment.
    uint32_t find_neighbour_at_offset(const c_vehicle_hull& hull, const mm_vec3i& offset) const;

    // These point to members of the derived class.
    mm_ring_queue<c_vehicle_logic_slot*> logic_slots;
    mm_ring_queue<c_vehicle_fluid_slot*> fluid_slots;
    mm_ring_queue<c_vehicle_torque_slot*> torque_slots;
    mm_ring_queue<c_vehicle_electric_slot*> electric_slots;
    mm_ring_queue<c_vehicle_rope_slot*> rope_slots;
    mm_ring_queue<c_vehicle_sail_slot*> sail_slots;
    mm_ring_queue<c_vehicle_coupling_slot*> coupling_slots;
};
