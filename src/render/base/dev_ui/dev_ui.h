// The developer interface: a small element tree for debug panels and property rows, unrelated to mm_ui.
//
// It works in whole pixels from the bottom left of the framebuffer, and lays its items out in columns and rows. Build
// the tree with `add`, call mm_dev_ui::refresh, then render it and feed it input each frame. Main thread only.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "render/base/camera.h"
#include "render/base/ui/bitmap_font.h"
#include "render/base/ui/text_geometry.h"
#include "render/base/ui/ui_draw_context.h"

class mm_dev_ui_element;
class mm_platform;
class mm_ui_drawer;

// The state that all elements of one tree share.
struct mm_dev_ui_resources
{
    static constexpr mm_color8 palette[22] = {
        {255, 241, 232, 255}, {29, 43, 83, 255},    {126, 37, 83, 255},  {0, 135, 81, 255},    {171, 82, 54, 255},
        {95, 87, 79, 255},    {194, 195, 199, 255}, {251, 36, 228, 255}, {255, 0, 77, 255},    {255, 163, 0, 255},
        {255, 255, 39, 255},  {0, 231, 86, 255},    {41, 173, 255, 255}, {131, 118, 156, 255}, {255, 119, 168, 255},
        {255, 204, 170, 255}, {0, 0, 0, 255},       {64, 64, 64, 255},   {164, 164, 164, 255}, {96, 96, 96, 255},
        {59, 134, 134, 255},  {64, 64, 64, 255}};
    static constexpr mm_color8 normal = palette[17], hover = palette[18], editing = palette[19], active = palette[20];

    mm_resource_manager& resource_manager;
    mm_bitmap_font font = {};
    mm_resource_texture* font_texture = nullptr;
    mm_resource_texture* icon_texture = nullptr;
    mm_ui_picture icons[4] = {};
    mm_dev_ui_element* hover_element = nullptr;
    mm_dev_ui_element* focus_element = nullptr;
    mm_ring_queue<uint32_t> actions = {}; // Posted by items, drained by the root's owner.
    std::vector<mm_ui_drawing> drawings = {};
};

class mm_dev_ui_element
{
public:
    mm_dev_ui_element() = default;
    mm_dev_ui_element(const mm_dev_ui_element&) = delete;
    mm_dev_ui_element& operator=(const mm_dev_ui_element&) = delete;
    virtual ~mm_dev_ui_element();

    void init_once(); // Runs `init` on the first call, and initializes children that were added since.
    virtual void release() {}
    virtual void layout() {}
    virtual void update() {}
    virtual void render(mm_vec2i origin) {}
    virtual mm_dev_ui_element* find_element_at(mm_vec2i origin, mm_vec2i point) { return this; }

    virtual void on_focus_begin() {}
    virtual void on_focus_end() {}
    virtual void on_hover_begin() {}
    virtual void on_hover_end() {}
    virtual bool handle_char(uint32_t character) { return false; }
    virtual bool handle_key(int32_t key, int32_t action) { return false; }
    virtual void on_press() {}
    virtual void on_release() {}
    virtual void on_drag(mm_vec2i moved) {}

    bool has_focus() const { return root->focus_element == this; }

    mm_dev_ui_resources* root = nullptr; // Set by add_child.
    e_ui_anchor anchor = e_ui_anchor::top_left;
    mm_vec2i position; // Offset from the anchor, with y upwards.
    mm_vec2i size;
    bool is_visible = true;
    bool is_hovered = false;
    bool is_pressed = false;

protected:
    virtual void init() {}
    virtual void init_children() {}
    void draw_box(mm_vec2i origin, mm_color8 color) const;

private:
    bool is_initialised = false;
};

class mm_dev_ui_composite : public mm_dev_ui_element
{
public:
    // This element must already be part of a tree.
    template <class element> element& add_child(std::unique_ptr<element> child)
    {
        element& added = *child;
        mm_assert(root);
        added.root = root;
        children.push_back(std::move(child));
        return added;
    }
    template <class element, class... argument> element& add(const argument&... arguments)
    {
        return add_child(std::make_unique<element>(arguments...));
    }
    void remove_child(const mm_dev_ui_element& child); // Deletes the child; the others keep their order.
    const std::vector<std::unique_ptr<mm_dev_ui_element>>& get_children() const { return children; }
    mm_vec2i get_child_offset(const mm_dev_ui_element& child) const;

    void release() override; // Deletes all children.
    void layout() override;
    void update() override;
    void render(mm_vec2i origin) override;
    mm_dev_ui_element* find_element_at(mm_vec2i origin, mm_vec2i point) override; // The earliest child wins.

private:
    void init_children() override;

    std::vector<std::unique_ptr<mm_dev_ui_element>> children;
};

// Stacks its visible children downwards, sets their widths and takes their total height.
class mm_dev_ui_layout_column final : public mm_dev_ui_composite
{
public:
    mm_dev_ui_layout_column(e_ui_anchor anchor, mm_vec2i position, int32_t width, int32_t spacing, int32_t margin,
                            mm_color8 background);

    void layout() override;
    void render(mm_vec2i origin) override;

private:
    const int32_t spacing, margin;
    const mm_color8 background;
};

// Places columns of equal width side by side.
class mm_dev_ui_layout_row final : public mm_dev_ui_composite
{
public:
    explicit mm_dev_ui_layout_row(int32_t spacing) : spacing(spacing) {}

    mm_dev_ui_layout_column& add_column();
    void layout() override;

private:
    const int32_t spacing;
};

// A label, and the base of the other items that show a text.
class mm_dev_ui_item_text : public mm_dev_ui_element
{
public:
    explicit mm_dev_ui_item_text(const mm_string& text);

    const mm_string& get_text() const { return text; }
    void set_text(const mm_string& new_text);

    void release() override { geometry.release(root->resource_manager); }
    void layout() override;
    void render(mm_vec2i origin) override;

    e_ui_anchor alignment = e_ui_anchor::top_left;

private:
    void init() override;

    mm_string text;
    mm_text_geometry geometry;
};

// Gaining the focus clears the text. The action is posted on Enter and when the focus is lost.
class mm_dev_ui_item_editbox final : public mm_dev_ui_item_text
{
public:
    mm_dev_ui_item_editbox(const mm_string& text, uint32_t action_id);

    void render(mm_vec2i origin) override;
    void on_focus_begin() override { set_text(""); }
    void on_focus_end() override { root->actions.push_back(action_id); }
    bool handle_char(uint32_t character) override;
    bool handle_key(int32_t key, int32_t action) override;

private:
    const uint32_t action_id;
};

class mm_dev_ui_item_button_press : public mm_dev_ui_item_text
{
public:
    mm_dev_ui_item_button_press(const mm_string& text, uint32_t press_action, uint32_t release_action); // 0 is none.

    bool take_press() { return std::exchange(has_new_press, false); } // True once for each press.

    void render(mm_vec2i origin) override;
    void on_press() override;
    void on_release() override;

    std::function<void()> callback; // Called on release.
    bool is_enabled = true;

protected:
    virtual bool is_active() const { return is_enabled && is_pressed; }
    void post_action(uint32_t action);

    const uint32_t press_action_id, release_action_id;
    bool has_new_press = false;
};

// Posts its press action when it turns on and its release action when it turns off.
class mm_dev_ui_item_button_toggle final : public mm_dev_ui_item_button_press
{
public:
    using mm_dev_ui_item_button_press::mm_dev_ui_item_button_press;

    void on_press() override;
    void on_release() override {}

    bool is_toggled = false;

private:
    bool is_active() const override { return is_toggled; }
};

// Steps through a list of options with "-" and "+" buttons, wrapping at both ends.
class mm_dev_ui_item_selector final : public mm_dev_ui_composite
{
public:
    mm_dev_ui_item_selector();

    void add_option(uint32_t value, const mm_string& name);
    uint32_t get_value() const { return options.empty() ? 0 : options[selected_index].value; }
    uint32_t get_selected_index() const { return selected_index; }
    void select(uint32_t index); // Modulo the number of options.

    void layout() override;

private:
    struct option
    {
        mm_string name;
        uint32_t value;
    };

    void init() override;

    std::vector<option> options;
    uint32_t selected_index = 0;
    mm_dev_ui_item_text* label = nullptr;
};

class mm_dev_ui final : public mm_dev_ui_composite
{
public:
    mm_dev_ui(mm_platform& platform, mm_resource_manager& resource_manager);
    ~mm_dev_ui() override;

    void refresh(); // Lays out the tree and initializes new elements. Call after changing it.
    using mm_dev_ui_composite::render;
    void render(); // Draws into the bound target.

    // Input handlers return true if the interface consumed the event. Pointer positions run from -1 to 1, y downwards.
    bool handle_mouse_move(mm_vec2 pointer, mm_vec2 moved);
    bool handle_mouse_button(int32_t button, int32_t action);
    bool handle_char(uint32_t character) override;
    bool handle_key(int32_t key, int32_t action) override;

    mm_dev_ui_resources resources;

private:
    void fit_to_framebuffer();

    mm_platform& platform;
    std::unique_ptr<mm_ui_drawer> drawer;
    mm_camera_orthographic camera;
    bool is_button_held = false;
};
