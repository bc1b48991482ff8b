// The steam plant and the handling of coal and ore: boilers, pistons, fireboxes, hoppers, furnaces and mineral drills.
#pragma once

#include <memory>
#include <vector>

#include "serialisation/world/component_address.h"
#include "vehicle/components/machinery/machinery_component.h"

class c_scene_vehicle_component_steam;
struct c_vehicle_coal_island;
struct c_vehicle_compartment;
struct c_vehicle_steam_piston_island;
struct c_vehicle_train_group;
struct mm_physics_ghost_object;

// The definition's "steam_component_type".
enum class e_steam_kind : uint32_t
{
    boiler = 0,
    condenser = 1,
    turbine = 2,
    piston = 3,
    firebox = 4,
    duct = 5,
    funnel = 6, // collects loose pieces
    hopper = 7,
    furnace = 8,
    large_furnace = 9,
    drill = 10
};

// What a furnace makes.
enum class e_mineral_converter_type : uint32_t
{
    iron,
    steel,
    aluminium,
    impure_gold,
    gold,
    uranium,
    count
};

// Shared between a mineral drill and the scene. The drill moves it; the server's game logic does the mining.
struct c_drill_head
{
    c_scene_vehicle_component_steam* drill = nullptr; // null once the drill's vehicle is released
    mm_vec3d base_point;
    mm_vec3d head_point;
    bool in_deposit = false;
};

class c_scene_vehicle_component_steam final : public c_machinery_component
{
public:
    uint32_t get_type() const override { return 53; }
    c_scene_vehicle_component_steam* as_steam() override { return this; }

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    void create_physics(mm_physics_scene& physics, mm_physics_scene_object& body_object,
                        const mm_vec3& center_of_mass) override;
    void destroy_physics(mm_physics_scene& physics) override;
    void bind_neighbours(const c_vehicle_hull& hull, uint32_t vehicle_id, uint32_t owner_body_id) override;
    uint32_t get_physics_object_count() const override { return get_kind() == e_steam_kind::drill; }
    void register_update_lists(c_component_update_lists& lists) override;
    void on_vehicle_built(const c_vehicle_build_services& services, bool is_reset) override;
    void on_vehicle_released(const c_vehicle_build_services& services) override;
    void update(const c_component_tick& context) override;
    void refund_contents(c_component_refund& refund) override;
    void collect_contacts(std::vector<c_component_contact>& contacts) const override;
    bool accepts_use_at(const mm_vec3& point) const override
    {
        return is_hopper() || get_kind() == e_steam_kind::firebox;
    }
    int push_lua_data(lua_State* lua) const override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override; // names what is missing
    bool alerts_driver() const override;

    e_steam_kind get_kind() const;
    bool is_hopper() const { return get_kind() == e_steam_kind::duct || get_kind() == e_steam_kind::hopper; }
    bool has_room() const;   // false without a store
    bool holds_coal() const; // or any other material
    // Returns the material with the smallest positive amount, which is the next to be taken out by hand.
    uint32_t get_content_kind() const;
    void set_material(uint32_t material, float amount) const; // in the store

    c_vehicle_coal_island* coal_island = nullptr;
    c_vehicle_steam_piston_island* steam_piston_island = nullptr;
    c_vehicle_train_group* train_group = nullptr;
    bool fill_at_spawn = true;
    float fill_fraction = 1;
    float water = 0;        // a boiler's gauge, which follows water_target
    float water_target = 0; // a tenth of the water volume
    c_vehicle_fluid_contents contents;
    float temperature = 20;
    float ambient_temperature = 20;
    e_mineral_converter_type convert_type = e_mineral_converter_type::iron;
    uint32_t accepted_types = ~0u; // a bit for each material that a funnel collects
    float drill_speed = 0;
    uint32_t work_ticks = 0; // a firebox's remaining burn, or a furnace's progress

private:
    c_vehicle_compartment* compartment = nullptr;             // at a boiler's left
    std::vector<c_vehicle_compartment*> touched_compartments; // at all of a boiler's sides
    float supplied_work = 0;                                  // a furnace's progress towards its next work tick
    mm_mat4d get_moving_part_pose() const override;
    std::vector<mm_string> list_build_faults() const override;
    bool needs_pipe(uint32_t index) const override;
    bool needs_shaft(uint32_t index) const override;
    void update_firebox();
    void update_boiler();
    c_vehicle_compartment* find_heating_compartment() const;
    void update_condenser();
    float take_steam();
    void update_piston();
    void update_turbine();
    void update_furnace();
    mm_string describe_smelting() const;
    void update_drill(const c_component_tick& context);
    mm_vec3d get_drill_head_center() const;
    bool is_in_empty_rock() const; // for a drill

    mm_shared_ptr<c_scene_heat_source> heat;
    mm_shared_ptr<c_scene_steam_entry> collector;
    std::shared_ptr<c_drill_head> drill_head;
    mm_physics_ghost_object* drill_ghost = nullptr;
    float drill_turns = 0; // for drawing
};
