// Predicts whether a design floats, from the hulls and masses that the physics uses.
#pragma once

#include <cstdint>
#include <optional>

class c_scene_vehicle;

struct c_flotation
{
    enum class e_posture : uint8_t
    {
        upright,
        on_stern,
        on_bow,
        capsized
    };

    [[nodiscard]] bool sinks() const { return mass > carried_mass; }

    float mass = 0;         // kg, with what fills the compartment tanks at spawn
    float tank_mass = 0;    // the latter alone
    float carried_mass = 0; // kg that the hulls carry while they are completely under water
    e_posture posture = e_posture::upright;
    bool is_tilted_by_tanks = false;  // It would lie upright if its compartment tanks were empty.
    bool has_propeller = false;       // for water
    bool rolls_over_in_turns = false; // at speed, although it lies upright at rest
    // How far the lowest propeller is above the water, in m, if that leaves the vehicle without any drive; or else 0.
    float propeller_height = 0;
};

// Returns nothing unless the vehicle has a propeller for water or its workbench puts it into the sea. Looks only at the
// heaviest of several parts that no joint connects. The posture is the one in which a vehicle comes to rest that is
// released level above a calm sea, at the height of a workbench. Takes about ten milliseconds, and builds the hulls of
// the bodies, which mustn't be in the world.
[[nodiscard]] std::optional<c_flotation> predict_flotation(c_scene_vehicle& design, bool is_launched = false);
