// A microcontroller design: its size, external nodes, symbol and program. Each microcontroller on a vehicle has its own
// copy.
#pragma once

#include "logic/microprocessor/microprocessor_component_group.h"

class c_vehicle_logic_slot;
struct c_mesh_build_data;
struct c_vehicle_component_surface;
struct c_vehicle_component_voxel;

struct c_microprocessor_definition_node
{
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);

    c_logic_node_definition node;
    uint32_t id = 0;
    c_microprocessor_component_base* bridge = nullptr; // set by resolve_node_components; may be null
    uint32_t component_id = 0;                         // the bridge's id
    uint32_t built_slot_index = 0;                     // saved but not used
};

// Changes the mode, and the name and description too unless the player has written their own.
void set_node_mode(c_logic_node_definition& node, e_logic_node_mode mode);

// Input `input_index` of component `receiver_id` follows output `output_index` of component `source_id`.
struct c_microprocessor_link
{
    uint32_t receiver_id = 0;
    uint32_t input_index = 0;
    uint32_t source_id = 0;
    uint32_t output_index = 0;
};

class c_microprocessor_definition
{
public:
    static constexpr uint32_t max_size = 64; // voxels, along x and z
    static constexpr uint32_t symbol_size = 16;

    c_microprocessor_definition();
    ~c_microprocessor_definition();

    void reset();
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);
    void copy_from(c_microprocessor_definition& source);

    // ---- To be called after reading and after every change ----

    // Connects each node to its bridge, creating missing bridges, and links the program.
    void resolve_node_components();
    // Rebuilds built_nodes, the surfaces and the cells. Clamps the size to max_size first.
    void build();
    // Returns the nodes that are inside the footprint and do not share their voxel with another node.
    std::vector<c_microprocessor_definition_node*> find_valid_nodes();
    // Sets the mirrored axes: bits 0 to 2 are x, y and z.
    void set_mirror(uint8_t mask);

    // ---- Editing ----

    c_microprocessor_definition_node& add_input_node();
    // Replaces the node's bridge by one for its current mode and type. Returns the new id, or 0 if the type has no
    // bridge.
    uint32_t create_node_bridge(c_microprocessor_definition_node& node);
    // Removes a component and the links from it, which are appended to `removed_links`.
    void remove_component(uint32_t component_id, std::vector<c_microprocessor_link>* removed_links = nullptr);
    c_microprocessor_component_base* find_component(uint32_t component_id);

    // ---- On a vehicle ----

    // Binds each valid node to the next slot of its direction and type.
    void bind_slots(const mm_ring_queue<c_vehicle_logic_slot*>& slots);
    // Reads the input slots, evaluates the program and writes the output slots.
    void tick(const c_component_tick& context);

    mm_string path;          // the source file, if any
    uint32_t edit_state = 0; // used by the editor
    bool loaded = false;     // whether it was read from a file
    mm_string name;
    mm_string description;
    uint32_t width = 0;  // voxels along x
    uint32_t length = 0; // along z
    std::vector<std::unique_ptr<c_microprocessor_definition_node>> nodes;
    uint32_t symbol[symbol_size] = {}; // rows; bit n is column n
    uint32_t id_counter = 0;           // highest component id in use
    uint32_t id_counter_node = 0;      // highest node id in use
    c_microprocessor_component_group group;
    uint8_t transform_index = 0; // mirrored along x, y, z: bits 0 to 2

    // Filled by build().
    std::vector<c_logic_node_definition> built_nodes; // the valid nodes
    std::vector<c_vehicle_component_surface> surfaces;
    std::vector<c_vehicle_component_surface> bottom_surfaces;
    std::vector<c_vehicle_component_voxel> cells;

private:
    void build_surfaces();
    void mirror(uint32_t axis);
    void raise_id_counters();
};

// Builds a mesh of the framed symbol, one unit wide, in the plane z = 0.
void build_symbol_grid(const c_microprocessor_definition& definition, c_mesh_build_data& out);
