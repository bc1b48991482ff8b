// Something that the editors' component chooser offers, with the texts that describe it.
#pragma once

#include "foundation/string.h"

struct c_microprocessor_component_descriptor;
struct c_microprocessor_store_entry;
struct c_vehicle_component_definition;

enum class e_chooser_item_kind : uint32_t
{
    component,
    program_component, // of microcontrollers
    microcontroller    // one that the player has saved
};

enum class e_search_match : uint32_t
{
    none,
    description, // at least one word occurs only in the description
    keywords     // in the name, the category and the tags
};

// Returns whether players who type this, in lower case, may look for a microcontroller.
bool can_mean_microcontroller(std::string_view typed);

// Exactly one of the pointers is set. The library, the catalog and the store never delete what they point to.
struct component_chooser_item
{
    e_chooser_item_kind get_kind() const
    {
        return definition   ? e_chooser_item_kind::component
               : descriptor ? e_chooser_item_kind::program_component
                            : e_chooser_item_kind::microcontroller;
    }
    bool is_available() const; // to the player, by research and the game settings
    uint32_t get_category() const;
    mm_string get_category_name() const;
    mm_string get_name() const;
    mm_string get_short_description() const;
    mm_string get_icon_name() const; // empty if it has a picture instead
    mm_string get_hotbar_key() const;
    // Searches for the whole filter, or else for each of its words. It must be in lower case; an empty one matches
    // everything by its keywords.
    e_search_match match_filter(const mm_string& filter) const;

    const c_vehicle_component_definition* definition = nullptr;
    const c_microprocessor_component_descriptor* descriptor = nullptr;
    c_microprocessor_store_entry* microcontroller = nullptr;
    float mass = 0;       // of a component, in play
    mm_string technology; // the name of the research that unlocks the component, if it needs any

private:
    bool has_keyword(std::string_view text) const;
};
