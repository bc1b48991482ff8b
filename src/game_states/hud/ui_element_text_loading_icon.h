// A caption followed by a loading spinner.
#pragma once

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_text_loading_icon final : public c_ui_element_composite_ext
{
public:
    explicit c_ui_element_text_loading_icon(const mm_string& caption); // Placed in the top left corner.

    void init(mm_ui_draw_context& ui) override;

private:
    const mm_string caption;
};
