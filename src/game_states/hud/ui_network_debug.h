// A panel with the state of the session and a row for each peer.
#pragma once

#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_network_debug final : public c_ui_element_composite_ext
{
public:
    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void init(mm_ui_draw_context& ui) override;

private:
    class ui_peer;
};
