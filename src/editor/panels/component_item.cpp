#include "editor/panels/component_item.h"

#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "serialisation/game_settings.h"
#include "vehicle/framework/definition/component_definition.h"

bool component_chooser_item::is_available() const
{
    return definition   ? definition->unlocked || get_game_mode_settings().unlock_all_components
           : descriptor ? !descriptor->hidden
                        : !microcontroller->missing;
}

uint32_t component_chooser_item::get_category() const
{
    return definition   ? definition->category
           : descriptor ? static_cast<uint32_t>(descriptor->category)
                        : microcontroller->definition.edit_state;
}

mm_string component_chooser_item::get_category_name() const
{
    return definition   ? component_category_name(get_category())
           : descriptor ? get_microprocessor_component_category_name(get_category())
                        : get_microprocessor_category_name(get_category());
}

mm_string component_chooser_item::get_name() const
{
    return definition   ? definition->get_display_name()
           : descriptor ? descriptor->name
                        : escape_style_tags(microcontroller->definition.name);
}

mm_string component_chooser_item::get_short_description() const
{
    return definition   ? definition->get_short_description()
           : descriptor ? descriptor->description
                        : escape_style_tags(microcontroller->definition.description);
}

mm_string component_chooser_item::get_icon_name() const
{
    return descriptor ? get_microprocessor_component_icon_name(descriptor->type) : mm_string();
}

mm_string component_chooser_item::get_hotbar_key() const
{
    return definition   ? mm_string(definition->name)
           : descriptor ? mm_string::from_int(static_cast<int32_t>(descriptor->type + 1), "%u")
                        : microcontroller->definition.path;
}

bool component_chooser_item::matches_filter(const mm_string& filter) const
{
    const auto contains = [&](std::string_view text)
    { return mm_string(text).to_lower().view().find(filter.view()) != std::string_view::npos; };
    const auto contains_word = [&](std::string_view text) // as it is written, or without its punctuation
    {
        std::string words(mm_string(text).to_lower().view());
        std::erase_if(words, [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9') && c != ' '; });
        return contains(text) || contains(words);
    };
    if (contains_word(get_name().view()))
        return true;
    if (definition)
        return contains_word(definition->settings->name_attribute) || contains(get_category_name().view()) ||
               std::ranges::any_of(definition->tags, contains);
    if (microcontroller)
        return contains(microcontroller->get_file_title()) ||
               contains(get_localized_text(e_text::microcontroller).to_lower().view());
    return descriptor && (contains(get_category_name().view()) ||
                          std::ranges::any_of(descriptor->keywords,
                                              [&](const mm_string& keyword) { return contains(keyword.view()); }));
}
