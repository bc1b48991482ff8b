#include "editor/panels/component_item.h"

#include "logic/microprocessor/microprocessor_catalogue.h"
#include "logic/microprocessor/microprocessor_definition_store.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/ui/bitmap_font.h"
#include "serialisation/game_settings.h"
#include "vehicle/framework/definition/component_definition.h"

#include <ranges>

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

bool can_mean_microcontroller(std::string_view typed)
{
    constexpr std::string_view words[] = {"microcontroller", "micro controller", "microprocessor", "chip",
                                          "computer",        "processor",        "controller",     "cpu",
                                          "logic",           "program",          "script",         "lua"};
    return typed.size() > 2 &&
           std::ranges::any_of(words, [&](std::string_view word) { return word.starts_with(typed); });
}

bool component_chooser_item::has_keyword(std::string_view typed) const
{
    const auto contains = [&](std::string_view text)
    { return mm_string(text).to_lower().view().find(typed) != std::string_view::npos; };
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
        return contains(microcontroller->get_file_title()) || can_mean_microcontroller(typed) ||
               contains(get_localized_text(e_text::microcontroller).to_lower().view());
    return descriptor && (contains(get_category_name().view()) ||
                          std::ranges::any_of(descriptor->keywords,
                                              [&](const mm_string& keyword) { return contains(keyword.view()); }));
}

// Returns whether a word of the text begins like this. Elsewhere in a word, most matches of short ones are accidental.
static bool has_word(std::string_view text, std::string_view start)
{
    const auto is_letter = [](char c) { return static_cast<uint8_t>(c) >= 0x80 || std::isalnum(c); };
    for (size_t at = text.find(start); at != std::string_view::npos; at = text.find(start, at + 1))
        if (at == 0 || !is_letter(text[at - 1]))
            return true;
    return false;
}

// Returns the word without the ending of a plural: "port" for "ports", "batter" for "batteries".
static std::string_view get_stem(std::string_view word)
{
    const size_t ending = word.size() < 4 ? 0 : word.ends_with("ies") ? 3 : word.ends_with('s') ? 1 : 0;
    return word.substr(0, word.size() - ending);
}

e_search_match component_chooser_item::match_filter(const mm_string& filter) const
{
    if (has_keyword(filter.view()))
        return e_search_match::keywords;
    const mm_string description = get_short_description().to_lower();
    e_search_match match = e_search_match::keywords;
    for (const auto word : std::views::split(filter.view(), ' '))
    {
        const std::string_view typed(word.begin(), word.end());
        // Descriptions also write of "a NOT block".
        const bool is_block = typed.data() != filter.view().data() && std::string_view("blocks").starts_with(typed);
        if (is_block || has_keyword(get_stem(typed)))
            continue;
        if (!has_word(description.view(), typed))
            return e_search_match::none;
        match = e_search_match::description;
    }
    return match;
}
