// The stack of notification cards on the right of the screen. Cards slide in, stay, and leave one at a time. Those that
// find no space wait, except problems, which often answer what the player has just done: older cards make space for
// them. If notifications follow each other, as in a countdown, short ones leave as soon as they could be read. A
// problem that is reported again while its card is there is counted on it.
#pragma once

#include <functional>
#include <optional>

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"
#include "ui/widgets/ui_style.h"

class c_ui_element_icon;
class mm_resource_texture;
struct c_research_node;
struct c_vehicle_component_definition;

// How the card of a kind looks. An unknown kind has no icon.
struct c_card_style
{
    mm_color8 color = ui_color::pure_white;
    const char* icon = "";
    e_ui_anchor alignment = e_ui_anchor::top_left;
};
c_card_style get_card_style(int32_t kind);

// A row below a card's text: an icon, and a value above a colored label.
struct c_notification_row
{
    mm_string icon, value, label;
    mm_color8 icon_color, label_color;
    const c_vehicle_component_definition* component = nullptr; // Its picture replaces the icon.
};

// Returns null for a picture that isn't there yet.
using c_component_picture_finder =
    std::function<const mm_resource_texture*(const c_vehicle_component_definition& definition)>;

// `kind` is 0 for a component, 1 for currency and 2 for research points. An unknown component is null.
c_notification_row make_reward_row(int32_t kind, int32_t amount, const c_vehicle_component_definition* component);

class c_ui_element_notification final : public c_ui_element_composite_ext
{
public:
    c_ui_element_notification(const mm_string& title, const mm_string& body, int32_t kind,
                              std::vector<c_notification_row> rows, uint32_t count);

    void init(mm_ui_draw_context& ui) override;
    using c_ui_element_composite_ext::set_visible;
    void set_visible(mm_ui_draw_context& ui, uint8_t opacity) override;
    void add_pictures(mm_ui_draw_context& ui, const c_component_picture_finder& find);

    bool is_repeated_by(const mm_string& new_title, const mm_string& new_body, int32_t new_kind) const;
    uint32_t get_reading_time() const; // The age at which it may leave for the next one.

    const uint32_t count;  // Of equal notifications, which the title shows.
    uint32_t age = 0;      // In updates, without those in which it waits.
    uint32_t arrival = 0;  // The system's update count when it was posted.
    bool is_paced = false; // It came well after the one before it, not in a burst.

private:
    struct missing_picture
    {
        const c_vehicle_component_definition* component;
        c_ui_element_icon* icon;
    };

    float add_row(mm_ui_draw_context& ui, const c_notification_row& row, float y); // Returns its height.

    const mm_string title, body;
    const int32_t kind;
    const std::vector<c_notification_row> rows;
    std::vector<missing_picture> missing_pictures;
};

class c_ui_element_notification_system final : public c_ui_element_composite_ext
{
public:
    // Scripts can post faster than cards leave. The card that has waited longest gives way.
    static constexpr uint32_t max_cards = 12;

    using c_ui_element_composite_ext::c_ui_element_composite_ext;

    void post_notification(mm_ui_draw_context& ui, const mm_string& title, const mm_string& text, int32_t kind,
                           std::vector<c_notification_row> rows = {});
    void post_reward_list(mm_ui_draw_context& ui, std::vector<c_notification_row> rewards);
    void post_research_complete(mm_ui_draw_context& ui, const c_research_node* node);
    void set_callback(std::function<void(int32_t kind)> posted) { on_posted = std::move(posted); }
    const std::vector<c_ui_element_notification*>& get_cards() const { return cards; } // From the bottom up.

    // Returns the box around the visible cards, in interface units from the middle of a screen of that size.
    std::optional<mm_ui_region> get_covered_area(mm_vec2 screen_size) const;

    void update(mm_ui_draw_context& ui) override;

    c_component_picture_finder find_picture; // Without it, components show an icon.

private:
    void remove_card(mm_ui_draw_context& ui, std::vector<c_ui_element_notification*>::iterator card);

    std::function<void(int32_t kind)> on_posted;
    std::vector<c_ui_element_notification*> cards;
    uint32_t update_count = 0;
};
