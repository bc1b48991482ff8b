// Guns, barrel pieces, ammunition drums and belts, and rocket launchers.
#pragma once

#include <array>

#include "vehicle/components/machinery/machinery_component.h"

class c_search_turns;
class mm_network_api;
struct c_game_data;
struct c_item_data;

// The definition's "weapon_type".
enum class e_weapon_kind : uint32_t
{
    gun = 2,
    belt = 3, // also a loader for single shells
    barrel = 4,
    drum = 5,
    rocket_launcher = 6,
    muzzle = 7
};

// Returns the price of one round of a projectile type. All but kinetic ammunition is premium.
int32_t ammo_unit_price(uint32_t projectile_type, bool is_premium);
// Pays for as many of the wanted rounds as the account can, and returns their number.
uint32_t buy_rounds(c_game_data& account, uint32_t wanted, int32_t price);
// Returns the price of one round in an ammunition box, or 0 for another item.
int32_t get_round_price(const c_item_data& item);

class c_scene_vehicle_component_weapon final : public c_machinery_component
{
public:
    static constexpr uint32_t no_ammunition = 5; // follows the five kinds of e_ammunition

    uint32_t get_type() const override { return 44; }
    c_scene_vehicle_component_weapon* as_weapon() override { return this; }

    void set_definition(const c_vehicle_component_definition* new_definition) override;
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    void update(const c_component_tick& context) override;
    void refund_contents(c_component_refund& refund) override;
    bool accepts_use_at(const mm_vec3& point) const override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    // Adds lines that name why a gun or launcher doesn't fire.
    void append_faults(mm_string& tooltip) const;
    int push_lua_data(lua_State* lua) const override;

    e_weapon_kind get_kind() const;
    uint32_t get_capacity() const;
    uint32_t get_round_count() const;
    // Sets the rounds, up to the capacity; for a drum those of the current belt.
    void set_round_count(uint32_t count);
    mm_string get_ammo_text() const;
    mm_vec3i get_barrel_axis() const;     // in the body
    mm_vec3d get_muzzle_position() const; // in the world; where a gun's or launcher's rounds start

    // Move rounds from or to an item: for a drum as many as fit, else one. Without `commit` they only report whether
    // that is possible.
    bool load_ammo_item(c_item_data& item, bool commit);
    bool unload_ammo_to(c_item_data& item, bool commit);

    // Blows up a drum's rounds, once. On the server this sends the explosion.
    void detonate(mm_network_api& network);

    uint32_t projectile_type = 0;                          // what this class of weapon fires
    uint32_t property_ammo_type = 7;                       // a drum's projectile type, chosen in the editor
    uint32_t property_ammo_damage = 0;                     // the e_ammunition chosen in the editor, or no_ammunition
    uint32_t ammo_type = 7;                                // the loaded projectile type
    uint32_t ammo_damage = 0;                              // the loaded e_ammunition
    uint32_t ammo = 0;                                     // rounds in a gun, belt piece or launcher
    std::array<uint32_t, no_ammunition> drum_ammo = {};    // rounds in a drum, by e_ammunition
    uint32_t* ammo_feed_counts = nullptr;                  // the vehicle's shots in this tick, by weapon class
    float barrel_length = 0;                               // meters
    float barrel_factor = 1;                               // scales the spread
    c_scene_vehicle_component_weapon* owner_gun = nullptr; // of a barrel or muzzle piece
    bool is_reversed = false;
    c_scene_vehicle_component_weapon* belt_partner = nullptr; // a belt connector on another body
    bool is_detonated = false;

private:
    std::vector<mm_string> list_build_faults() const override;
    bool has_chosen_ammunition() const; // a drum or a loader for single shells
    uint32_t& get_current_rounds() { return get_kind() == e_weapon_kind::drum ? drum_ammo[ammo_damage] : ammo; }
    uint32_t get_accepted_type() const; // the projectile type that it can hold
    void take_round_from_feed();
    void fire(const c_component_tick& context);

    uint32_t reload_ticks = 0;
};

// Pairs the belt connectors on different bodies that face each other. Call once per tick.
void pair_belt_feeds(const mm_ring_queue<c_scene_vehicle_component_weapon*>& connectors, c_search_turns& turns);
