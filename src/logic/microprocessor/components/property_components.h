// Components that are visible outside the program: properties, which appear in the microcontroller's panel and which
// scripts can read by name, and tooltip lines.
#pragma once

#include "logic/microprocessor/components/number_components.h"

class c_microprocessor_component_property_slider : public c_microprocessor_component_source<float>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick&) override { out.value = value.value; }
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
    std::string_view get_property_name() const override { return name; }
    float get_property_number() const override { return value.value; }
    mm_string get_property_text() const override { return value.text; }

    mm_string name = "value";
    c_microprocessor_component_range range = {0, 10};
    c_float_text rounding = 1; // the slider's step
    c_float_text value;
};

struct c_microprocessor_selector_item
{
    void serialize(mm_archive& archive);

    mm_string label;
    c_float_text value;
};

// A dropdown list of named numbers.
class c_microprocessor_component_property_selector : public c_microprocessor_component_source<float>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void prepare() override; // copies the value of the selected item
    void tick(const c_component_tick&) override { out.value = current_value; }
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
    std::string_view get_property_name() const override { return name; }
    float get_property_number() const override { return current_value; }
    mm_string get_property_text() const override;

    mm_ring_queue<c_microprocessor_selector_item> items;
    mm_string name = "value";
    uint32_t selected_index = 0; // out of range means no selection
    float current_value = 0;
};

class c_microprocessor_component_property_toggle : public c_microprocessor_component_source<bool>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick&) override { out.value = value; }
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
    std::string_view get_property_name() const override { return name; }
    mm_string get_property_text() const override { return value ? on_label : off_label; }
    bool get_property_bool() const override { return value; }

    mm_string name = "toggle";
    mm_string on_label = "on";
    mm_string off_label = "off";
    bool value = false;
};

class c_microprocessor_component_property_number : public c_microprocessor_component_source<float>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick&) override { out.value = value.value; }
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
    std::string_view get_property_name() const override { return name; }
    float get_property_number() const override { return value.value; }
    mm_string get_property_text() const override { return value.text; }

    mm_string name = "number";
    c_float_text value;
};

class c_microprocessor_component_property_text : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
    std::string_view get_property_name() const override { return name; }
    mm_string get_property_text() const override { return text; }

    mm_string name = "Label";
    mm_string text;
};

// ---- Tooltip lines. An unknown mode always shows the line ----

class c_microprocessor_component_property_output_number : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
    mm_string get_tooltip_line() const override;

    c_microprocessor_logic_node_input_f32 number{*this};
    c_microprocessor_logic_node_input_bool is_error{*this};

private:
    enum e_mode : uint32_t
    {
        always = 0,
        if_error = 1,
        if_no_error = 2
    };

    mm_string label = "value";
    uint32_t mode = always;
};

class c_microprocessor_component_property_output_bool : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
    mm_string get_tooltip_line() const override;

    c_microprocessor_logic_node_input_bool signal{*this};

private:
    enum e_mode : uint32_t
    {
        always = 0,
        if_on = 1,
        if_off = 2
    };

    mm_string label = "value";
    mm_string on_label = "on";
    mm_string off_label = "off";
    uint32_t mode = always;
};
