#include "logic/links/logic_node_definition.h"

#include "foundation/io/archive.h"
#include "platform/input/input_action.h"
#include "platform/settings/palette.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "vehicle/body/voxels/voxel_grid.h"

namespace
{
// By e_logic_node_type.
constexpr e_text type_name_texts[] = {e_text::node_on_off, e_text::node_number, e_text::power,
                                      e_text::fluid,       e_text::electric,    e_text::composite,
                                      e_text::video,       e_text::node_audio,  e_text::rope};

mm_string get_localised_text(const mm_string& definition_name, uint32_t node_index, const char* what)
{
    const mm_string index = mm_string::from_int(static_cast<int32_t>(node_index), "%u");
    return expand_action_placeholders(translate_text("def_" + definition_name + "_node" + index + what));
}
} // namespace

void c_logic_node_definition::serialize(mm_archive& archive)
{
    archive.serialize("position", position);
    archive.serialize("orientation", orientation);
    archive.serialize("label", label);
    archive.serialize("mode", mode);
    archive.serialize("type", type);
    archive.serialize("description", description);
    archive.serialize("flags", flags);
}

mm_vec3i c_logic_node_definition::get_direction() const
{
    return voxel_direction_to_vector(orientation);
}

mm_string get_localised_label(const mm_string& definition_name, uint32_t node_index)
{
    return get_localised_text(definition_name, node_index, "_label");
}

mm_string get_localised_description(const mm_string& definition_name, uint32_t node_index)
{
    return get_localised_text(definition_name, node_index, "_desc");
}

mm_string get_logic_node_type_name(e_logic_node_type type)
{
    const uint32_t index = static_cast<uint32_t>(type);
    return index < std::size(type_name_texts) ? get_localized_text(type_name_texts[index]) : mm_string();
}

mm_color8 get_logic_node_type_color(e_logic_node_type type)
{
    const uint32_t index = static_cast<uint32_t>(type);
    return index < std::size(type_name_texts) ? get_palette_color(index) : mm_color8{0, 0, 0, 255};
}

float get_logic_link_width(e_logic_node_type type, bool highlighted)
{
    if (type == e_logic_node_type::rope)
        return highlighted ? 4.0f : 3.0f;
    return highlighted ? 1.0f : 0.4f;
}
