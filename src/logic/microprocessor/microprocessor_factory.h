// Factories for program components and bridges.
#pragma once

#include <cstdint>
#include <memory>

class c_microprocessor_component_base;
enum class e_logic_node_mode : uint32_t;
enum class e_logic_node_type : uint32_t;

// Return null for an unknown id.
std::unique_ptr<c_microprocessor_component_base> create_microprocessor_component(uint32_t type_id);
std::unique_ptr<c_microprocessor_component_base> create_microprocessor_bridge(uint32_t type_id);
// Creates the bridge for an external node. Returns null for types that carry no logic value.
std::unique_ptr<c_microprocessor_component_base> create_microprocessor_node_bridge(e_logic_node_mode mode,
                                                                                   e_logic_node_type type);
