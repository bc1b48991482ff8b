// The paint tool and the color picker. A stroke is one undo step.
#pragma once

#include "editor/vehicle/editor_camera.h"

#include <set>

enum class e_paint_mode : uint32_t
{
    brush,
    replace,
    fill,
    additive
};

class c_editor_paint
{
public:
    struct sample
    {
        c_editor_component* component = nullptr;
        mm_color8 color;
    };

    explicit c_editor_paint(c_editor_document& document) : document(document) {}

    e_paint_mode get_mode() const { return static_cast<e_paint_mode>(document.options.paint_mode); }
    // Returns the color under the pointer. With `takes_hidden_faces`, invisible surfaces count too.
    std::optional<sample> pick_color(const c_editor_pick& pick, bool is_additive, bool takes_hidden_faces) const;

    // Paints once at the pointer, without the meshes. The replace and fill modes then clear `painting`.
    void apply(const c_editor_pick& pick);
    void replace_color(mm_color8 old_color);
    void fill_from_surface(c_editor_component& component, uint32_t surface_index);
    void end_stroke();

    mm_color8 color = {255, 255, 255, 255};
    bool painting = false;
    std::optional<e_paint_mode> useless_mode; // that the last stroke had, if it can't paint what it ended on
    bool is_light_kept = false; // the last stroke ended on a lamp or instrument that still shines in another color

private:
    struct spot;

    std::optional<spot> find_spot(const c_editor_pick& pick, bool takes_hidden_faces) const;
    std::optional<spot> mirror_spot(const spot& original) const;
    mm_color8* find_color(const spot& target, bool is_additive) const;
    void paint_spot(const spot& target);
    void set(c_editor_component& component, mm_color8& field);

    c_editor_document& document;
    std::vector<c_component_snapshot> pending_before;
    std::set<c_editor_cell> touched;
};
