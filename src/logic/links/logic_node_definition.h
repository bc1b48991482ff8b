// Logic nodes, the points at which links attach to a component, and the link types.
#pragma once

#include "foundation/math/vector.h"
#include "foundation/string.h"

class mm_archive;

enum class e_logic_node_type : uint32_t
{
    on_off = 0,
    number = 1,
    power = 2, // power, fluid and electric nodes form undirected networks
    fluid = 3,
    electric = 4,
    composite = 5,
    video = 6,
    audio = 7,
    rope = 8
};

enum class e_logic_node_mode : uint32_t
{
    output = 0,
    input = 1
};

struct c_logic_node_definition
{
    mm_string label = "logic node";
    mm_string description;
    mm_vec3i position;        // voxel, relative to the component
    uint32_t orientation = 0; // 0 to 5: +x, -x, +y, -y, +z, -z
    e_logic_node_mode mode = e_logic_node_mode::output;
    e_logic_node_type type = e_logic_node_type::on_off;
    uint32_t flags = 0;

    void serialize(mm_archive& archive);

    mm_vec3i get_direction() const;
};

template <> inline constexpr bool mm_is_relocatable<c_logic_node_definition> = true;

// Return the localized label and description of a definition's node.
mm_string get_localised_label(const mm_string& definition_name, uint32_t node_index);
mm_string get_localised_description(const mm_string& definition_name, uint32_t node_index);

// Display properties of a link type. An unknown type has an empty name, opaque black and the default width.
mm_string get_logic_node_type_name(e_logic_node_type type);
mm_color8 get_logic_node_type_color(e_logic_node_type type);
float get_logic_link_width(e_logic_node_type type, bool highlighted);
