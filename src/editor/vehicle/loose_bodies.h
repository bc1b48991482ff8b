// Finds bodies of the vehicle under edit that will come apart, although the player has built them against each other or
// linked their parts.
#pragma once

#include "editor/vehicle/editor_voxels.h"

#include <span>

// Two parts whose faces touch.
struct c_loose_contact
{
    c_editor_component *part, *neighbor;
};

// Parts that are held together, but not to the rest of the vehicle.
struct c_loose_piece
{
    c_editor_component* part; // one of them, and if possible more than a block
    uint32_t part_count;
    bool is_uniform; // All its parts are of the same kind.
};

// Returns whether the body has a joint's second half, such as a door's or a turret's.
bool is_moved_by_joint(const c_scene_vehicle_body& body);
// Returns one contact for each other body that these parts touch and that neither joints nor couplings hold. Uses the
// vehicle's body groups.
std::vector<c_loose_contact> list_loose_contacts(const c_scene_vehicle& vehicle,
                                                 std::span<c_editor_component* const> parts);
// Returns a contact that the whole vehicle has, if there is one.
std::optional<c_loose_contact> find_loose_contact(const c_scene_vehicle& vehicle);
// Returns a part that is linked to another body, although neither joints nor couplings hold its own body. Such a link
// does nothing. It remains when the player cuts a piece and pastes it with a gap to the rest.
c_editor_component* find_loose_linked_part(const c_scene_vehicle& vehicle);
// Returns a piece that nothing joins to the largest one. Leaves out those that are separate on purpose, because they
// can couple with others or are vehicles of their own.
std::optional<c_loose_piece> find_loose_piece(const c_scene_vehicle& vehicle);
