// Finds and clicks the controls of the vehicle editor by their texts.
#pragma once

#include "editor/vehicle/vehicle_editor_state.h"
#include "game_states/game_state_set.h"
#include "support/interface_on_screen.h"
#include "support/player_screen.h"
#include "ui/widgets/controls/ui_element_buttons.h"
#include "ui/widgets/display/ui_element_capsule_tooltip.h"
#include "ui/widgets/display/ui_element_text.h"

// Returns null outside the vehicle editor.
inline mm_ui* get_editor_interface(c_application_state_game& application)
{
    return application.get_game_state() != e_game_state::vehicle_editor
               ? nullptr
               : static_cast<c_game_state_vehicle_editor&>(
                     *application.game_states->states[static_cast<uint32_t>(e_game_state::vehicle_editor)])
                     .ui.get();
}

// Returns the label with the text or, for a button with an icon, the button with that tooltip, or null.
// An example vehicle also has the name of its file.
inline const mm_ui_element* find_in_editor(const std::string& name, mm_ui& ui)
{
    const auto is_name = [&](const c_ui_element_text* label)
    { return label->text == name.c_str() || label->text.to_lower().replace_all(" ", "_") == name.c_str(); };
    const auto has_name = [&](mm_ui_element& element)
    { return std::ranges::any_of(find_visible<c_ui_element_text>(element), is_name); };
    const mm_ui_element* wanted = nullptr;
    for (c_ui_element_text* const label : find_visible<c_ui_element_text>(ui))
        wanted = has_name(*label) ? label : wanted;
    for (const c_ui_element_button* const button : find_visible<c_ui_element_button>(ui))
        for (size_t i = 0; button->get_tooltip() && i < button->get_tooltip()->get_children().size(); ++i)
            wanted = has_name(*button->get_tooltip()->get_children()[i]) ? button : wanted;
    return wanted;
}

// Clicks the control of the vehicle editor with the name. Returns false if there is none.
inline bool click_in_editor(const std::string& name, c_application_state_game& application, player_screen& screen)
{
    mm_ui* const ui = get_editor_interface(application);
    const mm_ui_element* const wanted = ui ? find_in_editor(name, *ui) : nullptr;
    if (wanted)
    {
        const mm_vec2 point = get_pointer_over(*ui, *wanted);
        screen.click({(point.x + 1) * static_cast<float>(screen.width) / 2,
                      (point.y + 1) * static_cast<float>(screen.height) / 2});
    }
    return wanted != nullptr;
}
