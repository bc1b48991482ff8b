#include <algorithm>
#include <unordered_set>

#include "foundation/io/archive.h"
#include "network/events/interface_events.h"
#include "network/network_api.h"
#include "platform/text/localization.h"
#include "serialisation/game_data.h"
#include "vehicle/framework/definition/component_definition.h"
#include "vehicle/framework/definition/definition_library.h"
#include "vehicle/framework/research/research_list.h"

// ---- The tree ----

c_research_node& c_vehicle_component_definition_library::add_research_node(c_research_node& parent,
                                                                           e_research_node_type type)
{
    c_research_node& node = *research_nodes.emplace_back(std::make_unique<c_research_node>());
    node.type = type;
    node.parent = &parent;
    node.depth = parent.depth + 1;
    parent.children.push_back(&node);
    return node;
}

void c_vehicle_component_definition_library::add_component_node(c_research_node& parent,
                                                                std::string_view component_name)
{
    c_research_node& node = add_research_node(parent, e_research_node_type::component);
    node.component_name = component_name;
    component_nodes.emplace(node.component_name, &node);
}

// The names are separated by spaces.
void c_vehicle_component_definition_library::add_component_nodes(c_research_node& parent, const char* names)
{
    mm_ring_queue<mm_string> list;
    mm_string(names).split(" ", list);
    for (const mm_string& name : list)
        add_component_node(parent, name);
}

void c_vehicle_component_definition_library::add_technology_node(const c_research_row& row)
{
    c_research_node* const parent =
        row.parent < 0 ? &research_root
                       : find_research_node(e_research_node_type::technology, static_cast<uint32_t>(row.parent), "");
    c_research_node& node = add_research_node(*parent, e_research_node_type::technology);
    node.tech_id = row.tech_id;
    node.name = get_localized_text(row.name);
    node.icon = row.icon;
    node.cost = row.cost;
    add_component_nodes(node, row.components);
}

void c_vehicle_component_definition_library::sort_research_children()
{
    for (const auto& node : research_nodes)
        std::stable_sort(node->children.begin(), node->children.end(), compare_research_nodes);
}

void c_vehicle_component_definition_library::build_research_tree()
{
    active_research.clear();
    local_active_research.clear();
    component_nodes.clear();
    research_nodes.clear();
    research_root = {};
    research_root.state = e_research_node_state::researched;

    add_component_nodes(research_root, unresearched_components);
    for (size_t i = 0; i < research_list_size; ++i)
        add_technology_node(research_list[i]);
    sort_research_children();
    attach_definitions();
}

// Sets each definition's tier. Definitions missing from the research list are added under the root.
void c_vehicle_component_definition_library::attach_definitions()
{
    for (c_vehicle_component_definition* const record : definition_records)
    {
        c_vehicle_component_definition& definition = *record;
        if (definition.flags & (component_flag_is_second_half | component_flag_not_researched))
            continue;
        if (!find_component_node(definition.name))
            add_component_node(research_root, definition.name);
        definition.reward_tier = static_cast<uint32_t>(find_component_node(definition.name)->depth);
    }
}

c_research_node* c_vehicle_component_definition_library::find_component_node(std::string_view component_name) const
{
    const auto found = component_nodes.find(component_name);
    return found != component_nodes.end() ? found->second : nullptr;
}

const c_research_node* c_vehicle_component_definition_library::find_technology_of(std::string_view component_name) const
{
    const c_research_node* const node = find_component_node(component_name);
    return node && node->parent->type == e_research_node_type::technology ? node->parent : nullptr;
}

c_research_node* c_vehicle_component_definition_library::find_research_node(e_research_node_type type, uint32_t tech_id,
                                                                            std::string_view component_name) const
{
    if (type == e_research_node_type::component)
        return find_component_node(component_name);
    for (const auto& node : research_nodes)
        if (node->type == type && node->tech_id == tech_id)
            return node.get();
    return nullptr;
}

c_research_node* c_vehicle_component_definition_library::find_research_node(const c_active_research& research) const
{
    return find_research_node(research.type, static_cast<uint32_t>(research.tech_id), research.component_name);
}

void c_vehicle_component_definition_library::mark_hidden_research_nodes(c_research_node& node)
{
    bool has_visible_child = false;
    for (c_research_node* child : node.children)
    {
        mark_hidden_research_nodes(*child);
        has_visible_child |= !child->hidden;
    }
    if (node.type == e_research_node_type::technology)
        node.hidden = !has_visible_child;
    else
        node.hidden = !node.definition || node.definition->is_microprocessor() ||
                      (node.definition->flags & (component_flag_not_researched | component_flag_is_hidden));
}

void c_vehicle_component_definition_library::finalise_research_tree(c_game_data& game_data)
{
    for (const auto& node : research_nodes)
        if (node->type == e_research_node_type::component && (node->definition = find_definition(node->component_name)))
            node->name = node->definition->get_display_name();
    mark_hidden_research_nodes(research_root);

    for (const auto& node : research_nodes)
    {
        int32_t visible_children = 0;
        uint64_t value = 0;
        for (const c_research_node* child : node->children)
            if (!child->hidden)
            {
                ++visible_children;
                value += child->definition ? child->definition->value : 0;
            }
        const int32_t tier = node->depth + 1;
        constexpr uint32_t five_minutes = 5 * 60 * 60; // ticks
        node->ticks = static_cast<uint32_t>(std::max(visible_children, 1) * tier + 2) * five_minutes;
        if (node->cost == -1)
            node->cost = std::max(static_cast<int32_t>(std::min<uint64_t>(value, 1000) / 100), 1) * tier;
    }

    update_unlock_states(game_data);
    for (const auto& node : research_nodes)
        if (node->type == e_research_node_type::component && node->state == e_research_node_state::available &&
            !node->hidden)
            game_data.add_unlocked_component(node->component_name);
    update_unlock_states(game_data);
}

namespace
{
// Fast lookup of the unlock lists in the game data.
class unlock_index
{
public:
    explicit unlock_index(const c_game_data& game_data) : technologies(game_data.unlocked_research)
    {
        for (const mm_string& name : game_data.unlocked_components)
            components.insert(name.to_lower());
    }

    bool has_component(const mm_string& name) const { return components.contains(name.to_lower()); }
    bool has(const c_research_node& node) const
    {
        return node.type == e_research_node_type::component
                   ? has_component(node.component_name)
                   : std::find(technologies.begin(), technologies.end(), node.tech_id) != technologies.end();
    }

private:
    std::unordered_set<mm_string> components; // in lower case
    const mm_ring_queue<uint32_t>& technologies;
};

void update_definition_unlocked(const unlock_index& unlocked, c_vehicle_component_definition& definition)
{
    const bool is_unlocked = unlocked.has_component(definition.name);
    for (c_vehicle_component_definition* const variant : definition.variants)
        variant->unlocked = is_unlocked;
}

void update_research_state(const unlock_index& unlocked, c_research_node& node)
{
    using enum e_research_node_state;
    if (node.state == researched || unlocked.has(node))
        node.state = researched;
    else
        node.state = node.parent->state == researched ? available : locked;
}
} // namespace

void c_vehicle_component_definition_library::update_unlock_states(const c_game_data& game_data)
{
    const unlock_index unlocked(game_data);
    for (c_vehicle_component_definition* const definition : definition_records)
        update_definition_unlocked(unlocked, *definition);
    for (const auto& node : research_nodes) // parents come before their children
        update_research_state(unlocked, *node);
}

// ---- Research ----

bool c_vehicle_component_definition_library::begin_research(const c_research_node& node, c_game_data& game_data)
{
    if (node.state != e_research_node_state::available || !active_research.empty() ||
        game_data.research_points < node.cost)
        return false;
    active_research.push_back({node.type, static_cast<int32_t>(node.tech_id), node.component_name});
    game_data.research_points -= node.cost;
    return true;
}

std::vector<const c_research_node*> c_vehicle_component_definition_library::advance_research(mm_network_api& network,
                                                                                             uint32_t ticks)
{
    std::vector<const c_research_node*> completed;
    for (uint32_t i = 0; i < active_research.size();)
    {
        c_active_research& research = active_research[i];
        const uint32_t tech_id = static_cast<uint32_t>(research.tech_id);
        const c_research_node* const node = find_research_node(research);
        if (node && uint64_t(research.ticks) + ticks <= node->ticks)
        {
            research.ticks += ticks;
            ++i;
            continue;
        }
        if (node)
        {
            const uint32_t kind = static_cast<uint32_t>(research.type);
            network.send_to_all<c_server_to_client_event_remove_local_research>(kind, tech_id, research.component_name);
            network.send_to_all<c_server_to_client_event_unlock_research>(kind, tech_id, research.component_name);
            completed.push_back(node);
        }
        active_research.remove_at(i);
    }
    return completed;
}

void c_vehicle_component_definition_library::unlock_research(const c_research_node& node, c_game_data& game_data)
{
    if (node.type == e_research_node_type::component)
        game_data.add_unlocked_component(node.component_name);
    else
    {
        mm_ring_queue<uint32_t>& technologies = game_data.unlocked_research;
        if (std::find(technologies.begin(), technologies.end(), node.tech_id) == technologies.end())
            technologies.push_back(node.tech_id);
        for (const c_research_node* child : node.children)
            if (child->type == e_research_node_type::component && !child->hidden)
                game_data.add_unlocked_component(child->component_name);
    }
    update_unlock_states(game_data);
}

void c_vehicle_component_definition_library::serialize_research_state(mm_archive& archive)
{
    archive.serialize_list("active_research", "r", active_research);
}

// ---- Progress reported by the server ----

void c_vehicle_component_definition_library::add_local_research(const c_active_research& research)
{
    remove_local_research(research);
    if (find_research_node(research))
        local_active_research.push_back(research);
}

void c_vehicle_component_definition_library::remove_local_research(const c_active_research& research)
{
    const c_research_node* const node = find_research_node(research);
    for (uint32_t i = 0; i < local_active_research.size(); ++i)
        if (find_research_node(local_active_research[i]) == node)
            return local_active_research.remove_at(i);
}

void c_vehicle_component_definition_library::advance_local_research(uint32_t ticks)
{
    for (c_active_research& research : local_active_research)
    {
        const uint64_t ticks_needed = find_research_node(research)->ticks;
        research.ticks = static_cast<uint32_t>(std::min(uint64_t{research.ticks} + ticks, ticks_needed));
    }
}
