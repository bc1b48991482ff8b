// A page on which a Lua script is edited, with a syntax check and a short reference.
#pragma once

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_editbox_adv;
class c_ui_element_tab_button_group;
class c_ui_element_text;

struct c_script_panel_settings
{
    const char* default_script; // shown in place of an empty one
    const char* help;
    uint32_t max_length; // bytes
    uint32_t done_action;
};

extern const c_script_panel_settings microprocessor_script_settings;

class c_ui_microprocessor_script_panel final : public c_ui_element_composite_ext
{
public:
    explicit c_ui_microprocessor_script_panel(const c_script_panel_settings& settings);

    void open_script(mm_ui_draw_context& ui, const mm_string& script); // Shows the default script for an empty one.
    const mm_string& get_script() const;

    void init(mm_ui_draw_context& ui) override;
    void update(mm_ui_draw_context& ui) override;

    c_ui_element_editbox_adv* code = nullptr;
    c_ui_element_text* error_line = nullptr;

private:
    const c_script_panel_settings settings;
    void show_error(mm_ui_draw_context& ui, const mm_string& error);

    c_ui_element_tab_button_group* tabs = nullptr;
    c_ui_element_editbox_adv* help = nullptr;
    mm_string checked_script;
};
