// Tells whose objects fill the world.
#pragma once

#include <cstdint>
#include <vector>

class c_pseudo_object;

struct c_object_owner
{
    uint64_t key = 0; // as returned by c_pseudo_object::get_creator_key
    uint32_t count = 0;
    c_pseudo_object* oldest = nullptr;
};

// Returns the owners of the objects; whoever has the most comes first. New accounts cost nothing, so those of one
// address count together. Each vehicle without an owner counts alone, and objects that nobody created have one owner.
std::vector<c_object_owner> rank_owners(const std::vector<c_pseudo_object*>& objects);
