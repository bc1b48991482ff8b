// An instrument panel: four small instruments or switches that share a composite link.
#pragma once

#include "foundation/io/float_text.h"
#include "vehicle/components/crew/crew_component.h"

class c_moving_part_drawer;

class c_scene_vehicle_component_composite final : public c_crew_component
{
public:
    static constexpr uint32_t face_count = 4; // the quarters of the top, each with one instrument

    enum class e_instrument_type : uint32_t
    {
        none = 0,
        dial = 1,
        indicator = 2,
        gauge = 3,
        button = 4,
        seven_segment = 5,
        arrow_button = 6,
        flip_switch = 7,
        radial = 8,
        bar = 9
    };
    enum class e_color_mode : uint32_t
    {
        per_instrument = 0,
        panel = 1 // all instruments use the panel's additive color
    };

    struct c_display_record
    {
        static constexpr uint32_t segment_count = 8; // of a bar or radial display

        void serialize(mm_archive& archive, const c_vehicle_serialize_context& context);
        bool is_switch() const;
        bool has_segments() const;
        bool shows_number() const;
        float get_fraction() const; // of val_float between min and max

        e_instrument_type type = e_instrument_type::dial;
        mm_string name;
        uint8_t channel = 0; // from 0
        // For a switch, 1 makes it toggle. For segments, 1 drives each from its own on/off channel.
        uint8_t mode = 0;
        uint8_t mode2 = 0; // an arrow's direction in quarter turns
        mm_color8 color = {255, 255, 255, 255};
        std::vector<mm_color8> segment_colors = std::vector<mm_color8>(segment_count, color);
        c_float_text min = 0, max = 1;

        float val_float = 0;
        bool val_bool = false;
        uint32_t val_bits = 0; // the lit segments
        bool is_pressed = false;
    };

    // Returns the face under a point in the component's frame.
    static uint32_t get_face(const mm_vec3& point) { return (point.z <= 0 ? 1 : 0) + (point.x <= 0 ? 2 : 0); }
    // Returns the color of the instrument or segment at the point, for the paint tool. Null for an empty face.
    mm_color8* find_instrument_color(const mm_vec3& point, uint32_t face);

    uint32_t get_type() const override { return 38; }
    c_scene_vehicle_component_composite* as_composite() override { return this; }
    void register_slots() override { set_slots({&input, &output}, &electric); }
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void set_color(const mm_color8& color) override;
    void reset() override;
    void update(const c_component_tick& context) override;

    bool accepts_use_at(const mm_vec3& point) const override { return displays[get_face(point)].is_switch(); }
    bool begin_use(const mm_vec3& point) const override { return accepts_use_at(point); }
    void use(bool press, const mm_vec3& point, bool release) override;
    void end_use() override;
    bool is_use_point(const mm_vec3& point) const override { return displays[get_face(point)].is_pressed; }

    mm_string get_tooltip_name(const mm_vec3& point) const override;
    mm_string get_tooltip_text(const mm_vec3& point, uint32_t detail) const override;
    bool can_rename() const override { return true; }
    void build_property_panel(c_property_rows& rows) override;
    bool has_dynamic_render() const override { return true; }
    bool is_deferred_render() const override { return true; }
    void render(mm_ring_queue<c_mesh_render_instance>& list, const mm_mat4d& world_transform,
                const mm_mat4d& previous_transform, const c_component_render_options& options) override;

    c_display_record displays[face_count];
    e_color_mode color_mode = e_color_mode::per_instrument;

    c_vehicle_logic_slot_input_composite input;
    c_vehicle_logic_slot_output_composite output; // the input, with the channels of the switches replaced
    c_vehicle_electric_slot electric;             // lights the displays; switches work without it

private:
    std::vector<required_link> list_required_links() const override { return {{&electric, electric_not_connected}}; }
    void render_display(const c_moving_part_drawer& drawer, uint32_t face, float glow) const;

    float power = 0;
};
