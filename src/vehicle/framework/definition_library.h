// The definitions of the vehicle components, and the research that unlocks them.
//
// The logic thread loads them with the first session, from the files that "rom/data/definitions/" holds, and keeps
// them. Afterwards any thread may look them up.
#pragma once

#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "foundation/ring_queue.h"
#include "vehicle/framework/component_definition.h"
#include "vehicle/framework/research_node.h"

class mm_file_system;
class mm_network_api;
struct c_game_data;

class c_vehicle_component_definition_library
{
public:
    static constexpr uint32_t category_count = 16;

    c_vehicle_component_definition_library();
    ~c_vehicle_component_definition_library();

    /// At each start of a session. Later ones keep the definitions and begin with a new research tree's states.
    void load_definitions(mm_file_system& files, const c_game_data& game_data);

    /// The unmirrored definition of that name, whatever its case; null when there is none.
    const c_vehicle_component_definition* find_definition(std::string_view name) const;

    /// After every change of what the game data say is unlocked.
    void update_unlock_states(const c_game_data& game_data);

    // ---- Research ----

    /// When a game starts, once the game data are loaded: names, costs and times of the nodes. Unlocks what needs no
    /// research.
    void finalise_research_tree(c_game_data& game_data);
    c_research_node* find_component_node(std::string_view component_name) const;
    c_research_node* find_technology_node(uint32_t tech_id) const;
    c_research_node* find_node(e_research_node_type type, uint32_t tech_id, std::string_view component_name) const;
    /// False when it isn't available, costs too much or other research goes on.
    [[nodiscard]] bool begin_research(c_research_node& node, c_game_data& game_data);
    /// Tells every peer when research is complete; their event unlocks it.
    void advance_research(mm_network_api& network, uint32_t ticks);
    void unlock_research(const c_research_node& node, c_game_data& game_data);
    void serialize_research_state(mm_archive& archive);

    std::vector<const c_vehicle_component_definition*> definitions; // unmirrored, in the order of their names
    std::vector<const c_vehicle_component_definition*> category_definitions[category_count];
    c_research_node research_root;
    std::vector<std::unique_ptr<c_research_node>> research_nodes; // all but the root
    mm_ring_queue<c_active_research> active_research;             // one at most

private:
    struct assets; // what the variants share

    std::vector<std::unique_ptr<c_vehicle_component_definition[]>> definition_records; // eight variants each
    std::unique_ptr<assets> shared_assets;
    std::unordered_map<std::string_view, const c_vehicle_component_definition*> definitions_by_name; // in lower case
};
