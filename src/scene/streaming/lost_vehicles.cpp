#include "scene/streaming/lost_vehicles.h"

#include <algorithm>
#include <utility>

#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "scene/events/notification_kind.h"
#include "scene/events/player_warning.h"
#include "vehicle/assembly/vehicle_record_list.h"

namespace
{
using vehicle_group = std::vector<const c_vehicle_record*>;

// Returns text such as `vehicles "Tug" (2), "Cart" and 3 more`.
std::string list_names(const vehicle_group& vehicles)
{
    constexpr size_t max_names = 6;
    std::vector<std::pair<mm_string, uint32_t>> names; // with the number of vehicles
    size_t unlisted = vehicles.size();
    for (const c_vehicle_record* const vehicle : vehicles)
    {
        const mm_string name = vehicle->get_quoted_name();
        auto found = std::ranges::find(names, name, &std::pair<mm_string, uint32_t>::first);
        if (name.empty() || (found == names.end() && names.size() == max_names))
            continue;
        if (found == names.end())
            found = names.insert(found, {name, 0});
        ++found->second;
        --unlisted;
    }
    std::string text = vehicles.size() == 1 ? "vehicle" : "vehicles";
    for (const auto& [name, count] : names)
    {
        text += (&name == &names[0].first ? " " : ", ") + std::string(name.view());
        if (count > 1)
            text += " (" + std::to_string(count) + ")";
    }
    if (names.empty())
        return vehicles.size() == 1 ? text : std::to_string(vehicles.size()) + " " + text;
    return unlisted == 0 ? text : text + " and " + std::to_string(unlisted) + " more";
}
} // namespace

mm_string get_design_hint(size_t vehicle_count)
{
    return mm_string(vehicle_count == 1 ? " Look for its design under " : " Look for their designs under ") +
           get_localized_text(e_text::load_title) + ", also in the tab " + get_localized_text(e_text::autosaves) + ".";
}

void c_lost_vehicle_names::add(const c_vehicle_record& vehicle)
{
    owners[vehicle.spawner_account].push_back({vehicle.id, std::string(vehicle.get_quoted_name().view())});
}

std::vector<std::string> c_lost_vehicle_names::take_texts(const mm_network_api& network)
{
    constexpr size_t max_vehicles = 20; // in one text, which must fit into a line of the log
    std::vector<std::string> texts;
    for (const auto& [account, group] : std::exchange(owners, {}))
    {
        const std::string owner = account == 0 ? "" : " of " + network.describe_account(account);
        if (const auto& [id, name] = group[0]; group.size() == 1)
            texts.push_back("vehicle " + std::to_string(id) + owner + (name.empty() ? "" : " (" + name + ")"));
        for (size_t i = 0; group.size() > 1 && i < group.size(); ++i)
        {
            if (i % max_vehicles == 0)
                texts.push_back("vehicles" + owner + ": ");
            const auto& [id, name] = group[i];
            texts.back() += (i % max_vehicles == 0 ? "" : ", ") + std::to_string(id) + (name.empty() ? "" : " " + name);
        }
    }
    return texts;
}

void notify_owners(c_vehicle_record_list& vehicles, mm_network_api& network, const c_vehicle_loss& loss,
                   const vehicle_group& lost)
{
    std::map<uint64_t, vehicle_group> owners;
    for (const c_vehicle_record* const vehicle : lost)
        if (vehicle->spawner_account != 0 && vehicle->spawner_account != loss.account)
            owners[vehicle->spawner_account].push_back(vehicle);
    for (const auto& [account, group] : owners)
    {
        const mm_string note = loss.cause + " your " + list_names(group).c_str() + "." + get_design_hint(group.size());
        mm_network_peer* const owner = network.find_joined_account(account);
        if (!owner)
            vehicles.add_removal_note(account, note, group);
        else if (!loss.is_for_absent_only)
            warn(*owner, escape_style_tags(note));
    }
}

std::vector<std::string> report_lost_vehicles(c_vehicle_record_list& vehicles, mm_network_api& network,
                                              const c_vehicle_loss& loss, const vehicle_group& lost)
{
    notify_owners(vehicles, network, loss, lost);
    c_lost_vehicle_names names;
    for (const c_vehicle_record* const vehicle : lost)
        names.add(*vehicle);
    return names.take_texts(network);
}
