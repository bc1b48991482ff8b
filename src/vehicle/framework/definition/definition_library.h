// The library of vehicle component definitions, and the research that unlocks them.
//
// The logic thread loads "rom/data/definitions/" when the first session starts. After that, any thread may look
// definitions up.
#pragma once

#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "foundation/containers/ring_queue.h"
#include "foundation/string.h"
#include "vehicle/framework/definition/definition_loader.h"
#include "vehicle/framework/research/research_node.h"

class c_sound_bank;
class mm_file_system;
class mm_network_api;
struct c_game_data;
struct c_research_row;

class c_vehicle_component_definition_library
{
public:
    static constexpr uint32_t category_count = 16;

    c_vehicle_component_definition_library();
    ~c_vehicle_component_definition_library();

    // Call at the start of each session. Later calls keep the definitions and only rebuild the research tree.
    void load_definitions(mm_file_system& files);

    // Returns the unmirrored definition with that name, ignoring case, or null.
    const c_vehicle_component_definition* find_definition(std::string_view name) const;

    // ---- For processes with graphics and sound ----

    std::vector<const c_component_mesh*> get_meshes() const; // every mesh once
    void intern_sound_names(c_sound_bank& sounds) const;

    // ---- Research. `unlocked` and the node states are derived from the game data ----

    // Call after the game data is loaded. Unlocks the components that need no research.
    void finalise_research_tree(c_game_data& game_data);
    // Call whenever the unlock lists in the game data change.
    void update_unlock_states(const c_game_data& game_data);
    // Both return null if there is no such node.
    c_research_node* find_component_node(std::string_view component_name) const;
    c_research_node* find_research_node(e_research_node_type type, uint32_t tech_id,
                                        std::string_view component_name) const;

    // Returns the technology that unlocks the component, or null if it needs none.
    const c_research_node* find_technology_of(std::string_view component_name) const;

    // Deducts the cost. Returns false if the node is unavailable or unaffordable, or other research is running.
    [[nodiscard]] bool begin_research(const c_research_node& node, c_game_data& game_data);
    // Advances research and sends events to all peers on completion. Returns the completed nodes, which the caller
    // unlocks at once: a save made before the events are handled would contain neither the research nor its result.
    std::vector<const c_research_node*> advance_research(mm_network_api& network, uint32_t ticks);
    // Adds a component, or a technology with its components, to the game data.
    void unlock_research(const c_research_node& node, c_game_data& game_data);
    void serialize_research_state(mm_archive& archive);

    // ---- Research progress reported by the server, for display. Only the server's event ends it ----

    void add_local_research(const c_active_research& research);
    void remove_local_research(const c_active_research& research);
    void advance_local_research(uint32_t ticks);

    std::vector<const c_vehicle_component_definition*> definitions; // unmirrored, sorted by name
    std::vector<const c_vehicle_component_definition*> category_definitions[category_count]; // without hidden ones
    // The stocked locker of each item type, or null where there is none.
    std::vector<const c_vehicle_component_definition*> item_definitions;
    c_research_node research_root;
    std::vector<std::unique_ptr<c_research_node>> research_nodes; // all but the root
    mm_ring_queue<c_active_research> active_research;             // server only; at most one entry
    mm_ring_queue<c_active_research> local_active_research;

private:
    void load_definition_file(mm_file_system& files, const mm_string& path);
    void rebuild_category_lists();
    void build_research_tree();
    c_research_node& add_research_node(c_research_node& parent, e_research_node_type type);
    void add_component_node(c_research_node& parent, std::string_view component_name);
    void add_technology_node(const c_research_row& row);
    void add_component_nodes(c_research_node& parent, const char* names);
    void sort_research_children();
    void attach_definitions();
    c_research_node* find_research_node(const c_active_research& research) const;
    void mark_hidden_research_nodes(c_research_node& node);

    std::unique_ptr<c_definition_loader> loader;
    std::vector<c_vehicle_component_definition*> definition_records; // mutable pointers to `definitions`
    std::unordered_map<mm_string, c_vehicle_component_definition*> definitions_by_name; // lower-case keys
    std::unordered_map<mm_string, c_research_node*> component_nodes;
};
