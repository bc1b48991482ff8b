// The actions that an interface's buttons can post.
#pragma once

#include <set>

#include "ui/widgets/controls/ui_element_buttons.h"

// Adds those of all buttons below the element, also of hidden ones.
inline void collect_actions(const mm_ui_element_composite& parent, std::set<uint32_t>& actions)
{
    for (const auto& child : parent.get_children())
    {
        if (const auto* const button = dynamic_cast<const c_ui_element_button*>(child.get()))
            actions.insert({button->click_action, button->press_action, button->double_action});
        if (const auto* const composite = dynamic_cast<const mm_ui_element_composite*>(child.get()))
            collect_actions(*composite, actions);
    }
}
