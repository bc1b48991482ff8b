// The definitions of the vehicle components, and the research that unlocks them.
//
// The logic thread loads them with the first session, from the files that "rom/data/definitions/" holds, and keeps
// them. Afterwards any thread may look them up.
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

    /// At each start of a session. Later ones keep the definitions and begin a new tree of research.
    void load_definitions(mm_file_system& files);

    /// The unmirrored definition of that name, whatever its case; null when there is none.
    const c_vehicle_component_definition* find_definition(std::string_view name) const;

    // ---- For a machine that draws and plays sounds ----

    std::vector<const c_component_mesh*> get_meshes() const; // of all definitions, each once
    void intern_sound_names(c_sound_bank& sounds) const;

    // ---- Research. `unlocked` and the nodes' states follow from the game data ----

    /// When a game starts, with its game data loaded. Unlocks what needs no research.
    void finalise_research_tree(c_game_data& game_data);
    /// After every change of what the game data hold as unlocked.
    void update_unlock_states(const c_game_data& game_data);
    /// Null when there is none.
    c_research_node* find_component_node(std::string_view component_name) const;
    c_research_node* find_research_node(e_research_node_type type, uint32_t tech_id,
                                        std::string_view component_name) const;

    /// Pays for it. False when it isn't available, costs too much, or other research is going on.
    [[nodiscard]] bool begin_research(const c_research_node& node, c_game_data& game_data);
    /// Tells everybody when research is complete. On the server that also reaches its own player, whose events change
    /// the game data.
    void advance_research(mm_network_api& network, uint32_t ticks);
    /// Adds a component, or a technology with its components, to the game data.
    void unlock_research(const c_research_node& node, c_game_data& game_data);
    void serialize_research_state(mm_archive& archive);

    // ---- Research as the server has told of it, for the interface. It never ends by itself ----

    void add_local_research(const c_active_research& research);
    void remove_local_research(const c_active_research& research);
    void advance_local_research(uint32_t ticks);

    std::vector<const c_vehicle_component_definition*> definitions; // unmirrored, by their names
    std::vector<const c_vehicle_component_definition*> category_definitions[category_count]; // that players can build
    c_research_node research_root;
    std::vector<std::unique_ptr<c_research_node>> research_nodes; // all but the root
    mm_ring_queue<c_active_research> active_research;             // on the server; one at most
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
    std::vector<c_vehicle_component_definition*> definition_records;                    // `definitions`, to be changed
    std::unordered_map<mm_string, c_vehicle_component_definition*> definitions_by_name; // in lower case
    std::unordered_map<mm_string, c_research_node*> component_nodes;
};
