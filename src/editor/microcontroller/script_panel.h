// The page on which a Lua script component is edited, with a syntax check and a short reference.
#pragma once

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_editbox_adv;
class c_ui_element_tab_button_group;
class c_ui_element_text;

class c_ui_microprocessor_script_panel final : public c_ui_element_composite_ext
{
public:
    c_ui_microprocessor_script_panel();

    void open_script(mm_ui_draw_context& ui, const mm_string& script); // Shows the default script for an empty one.
    const mm_string& get_script() const;

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    c_ui_element_editbox_adv* code = nullptr;
    c_ui_element_text* error_line = nullptr;

private:
    void show_error(mm_ui_draw_context& ui, const mm_string& error);

    c_ui_element_tab_button_group* tabs = nullptr;
    c_ui_element_editbox_adv* help = nullptr;
    mm_string checked_script;
};
