// Components that compute with numbers or compare them.
#pragma once

#include <cmath>

#include "foundation/io/float_text.h"
#include "logic/microprocessor/components/component_shapes.h"
#include "serialisation/vehicle_serialize_context.h"

class c_microprocessor_component_add : public c_microprocessor_component_binary<float, float>
{
public:
    void tick(const c_component_tick&) override { out.value = a.value + b.value; }
};

class c_microprocessor_component_subtract : public c_microprocessor_component_binary<float, float>
{
public:
    void tick(const c_component_tick&) override { out.value = a.value - b.value; }
};

class c_microprocessor_component_multiply : public c_microprocessor_component_binary<float, float>
{
public:
    void tick(const c_component_tick&) override { out.value = a.value * b.value; }
};

class c_microprocessor_component_divide : public c_microprocessor_component_binary<float, float>
{
public:
    void tick(const c_component_tick& context) override;

    c_microprocessor_logic_node_output_bool divides_by_zero{*this};
};

class c_microprocessor_component_modulo : public c_microprocessor_component_binary<float, float>
{
public:
    void tick(const c_component_tick& context) override;
};

class c_microprocessor_component_abs : public c_microprocessor_component_unary<float, float>
{
public:
    void tick(const c_component_tick&) override { out.value = std::abs(a.value); }
};

class c_microprocessor_component_greater_than : public c_microprocessor_component_binary<float, bool>
{
public:
    void tick(const c_component_tick&) override { out.value = a.value > b.value; }
};

class c_microprocessor_component_less_than : public c_microprocessor_component_binary<float, bool>
{
public:
    void tick(const c_component_tick&) override { out.value = a.value < b.value; }
};

class c_microprocessor_component_equal : public c_microprocessor_component_binary<float, bool>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

private:
    c_float_text epsilon = 0.0001f;
};

class c_microprocessor_component_constant_number : public c_microprocessor_component_source<float>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick&) override { out.value = value.value; }
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

    c_float_text value;
};

// A range whose bounds the player may enter in either order.
struct c_microprocessor_component_range
{
    void serialize(mm_archive& archive); // "min" and "max" in the current element
    float get_low() const { return min.value < max.value ? min.value : max.value; }
    float get_high() const { return min.value > max.value ? min.value : max.value; }
    mm_string to_text() const;

    c_float_text min;
    c_float_text max;
};

// Compares its input with a range.
template <class output_type>
class c_microprocessor_component_ranged : public c_microprocessor_component_unary<float, output_type>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override
    {
        c_microprocessor_component_base::serialize(archive, context);
        if (context.has_flag(context.design))
            range.serialize(archive);
    }

protected:
    c_microprocessor_component_range range = {0, 1};
};

class c_microprocessor_component_clamp : public c_microprocessor_component_ranged<float>
{
public:
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
};

class c_microprocessor_component_threshold : public c_microprocessor_component_ranged<bool>
{
public:
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;
};

// Outputs the change of its input since the previous tick.
class c_microprocessor_component_delta : public c_microprocessor_component_unary<float, float>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;

private:
    float previous_value = 0;
    bool has_previous = false;
};
