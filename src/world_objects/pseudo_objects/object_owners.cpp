#include "world_objects/pseudo_objects/object_owners.h"

#include <algorithm>
#include <functional>
#include <map>
#include <string_view>
#include <tuple>
#include <unordered_map>

#include "world_objects/pseudo_objects/pseudo_object.h"

std::vector<c_object_owner> rank_owners(const std::vector<c_pseudo_object*>& objects)
{
    std::unordered_map<uint64_t, c_object_owner> owners; // by key
    for (c_pseudo_object* const object : objects)
    {
        c_object_owner& owner = owners[object->get_creator_key()];
        if (!owner.oldest || object->id < owner.oldest->id)
            owner.oldest = object;
        ++owner.count;
    }

    std::map<std::string_view, uint32_t> counts; // by address, which is unknown if the owner of a vehicle is away
    std::vector<c_object_owner> ranked;
    for (const auto& [key, owner] : owners)
    {
        counts[owner.oldest->creator_address.view()] += owner.count;
        ranked.push_back({key, owner.count, owner.oldest});
    }
    const auto get_rank = [&](const c_object_owner& owner)
    {
        const std::string_view address = owner.oldest->creator_address.view();
        return std::tuple(address.empty() ? owner.count : counts[address], owner.count, owner.oldest->id);
    };
    std::ranges::sort(ranked, std::greater(), get_rank);
    return ranked;
}
