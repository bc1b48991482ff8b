// What all elements of the interface share: what they draw with, and which of them the player points at or has chosen.
#pragma once

#include "foundation/ring_queue.h"
#include "foundation/vector.h"

#include <memory>
#include <vector>

class mm_bitmap_font;
class mm_platform_api;
class mm_resource_geometry;
class mm_resource_manager;
class mm_ui_element;

// One thing to be drawn: a plain rectangle, or a text around its centre. Its colour also multiplies that of the text.
struct mm_ui_drawing
{
    mm_vec2 position; // its lower left corner, in interface units
    mm_vec2 size;
    mm_color8 colour;
    const mm_resource_geometry* text = nullptr; // null: a rectangle
};

struct mm_ui_draw_context
{
    // For an element that goes.
    void forget(const mm_ui_element& element)
    {
        for (mm_ui_element** const place : {&focus_element, &hover_element, &navigation_scope, &preferred_hover})
        {
            if (*place == &element)
                *place = nullptr;
        }
    }

    mm_platform_api& platform;
    mm_resource_manager& resource_manager;
    std::shared_ptr<const mm_bitmap_font> primary_font = {}; // without one no text is shown
    std::vector<mm_ui_drawing> drawings = {};                // of one frame, from the bottom up

    mm_ui_element* hover_element = nullptr;    // below the pointer, or chosen with a controller
    mm_ui_element* focus_element = nullptr;    // pressed last; it gets keys and characters first
    mm_ui_element* navigation_scope = nullptr; // a dialog claims it in each update: controllers then stay inside it
    mm_ui_element* preferred_hover = nullptr;  // to be chosen next with a controller
    bool is_navigating = false;                // with a controller
    bool is_text_entry_active = false;         // sticks then choose nothing
    uint32_t gamepad_flags = 0;                // e_ui_gamepad_flag: what the last button stands for
    mm_ring_queue<uint32_t> actions = {};      // asked for by elements, to be carried out by the state shown
};
