#include "logic/microprocessor/microprocessor_factory.h"

#include "logic/microprocessor/components/bridge_components.h"
#include "logic/microprocessor/components/composite_components.h"
#include "logic/microprocessor/components/control_components.h"
#include "logic/microprocessor/components/function_components.h"
#include "logic/microprocessor/components/gate_components.h"
#include "logic/microprocessor/components/microprocessor_component_lua_script.h"
#include "logic/microprocessor/components/property_components.h"
#include "logic/microprocessor/microprocessor_component_list.h"

namespace
{
using created_component = std::unique_ptr<c_microprocessor_component_base>;

// Implements get_type with the id from the component list.
template <uint32_t id, class kind> class numbered_component final : public kind
{
    uint32_t get_type() const override { return id; }
};

template <uint32_t id, class kind> created_component create_numbered()
{
    return created_component(new numbered_component<id, kind>());
}

struct component_row
{
    uint32_t id;
    created_component (*create)();
};

#define COMPONENT_ROW(id, kind, ...) {id, create_numbered<id, kind>},
constexpr component_row component_rows[] = {MICROPROCESSOR_COMPONENTS(COMPONENT_ROW)};

struct bridge_row
{
    uint32_t id;
    e_logic_node_mode mode;
    e_logic_node_type type;
    created_component (*create)();
};

template <class bridge>
constexpr bridge_row row_of = {bridge::id, bridge::mode, bridge::type,
                               mm_create<c_microprocessor_component_base, bridge>};
constexpr bridge_row bridge_rows[] = {
    row_of<c_microprocessor_component_bridge_bool_input>,
    row_of<c_microprocessor_component_bridge_bool_output>,
    row_of<c_microprocessor_component_bridge_f32_input>,
    row_of<c_microprocessor_component_bridge_f32_output>,
    row_of<c_microprocessor_component_bridge_composite_input>,
    row_of<c_microprocessor_component_bridge_composite_output>,
    row_of<c_microprocessor_component_bridge_video_input>,
    row_of<c_microprocessor_component_bridge_video_output>,
    row_of<c_microprocessor_component_bridge_audio_input>,
    row_of<c_microprocessor_component_bridge_audio_output>,
};
} // namespace

created_component create_microprocessor_component(uint32_t type_id)
{
    return mm_create_by_id(component_rows, type_id);
}

created_component create_microprocessor_bridge(uint32_t type_id)
{
    return mm_create_by_id(bridge_rows, type_id);
}

created_component create_microprocessor_node_bridge(e_logic_node_mode mode, e_logic_node_type type)
{
    const bool is_input = mode == e_logic_node_mode::input;
    for (const bridge_row& row : bridge_rows)
        if (row.type == type && (row.mode == e_logic_node_mode::input) == is_input)
            return row.create();
    return {};
}
