// Components that process only on/off signals.
#pragma once

#include "logic/microprocessor/components/component_shapes.h"

class c_microprocessor_component_not : public c_microprocessor_component_unary<bool, bool>
{
public:
    void tick(const c_component_tick&) override { out.value = !a.value; }
};

class c_microprocessor_component_and : public c_microprocessor_component_binary<bool, bool>
{
public:
    void tick(const c_component_tick&) override { out.value = a.value && b.value; }
};

class c_microprocessor_component_or : public c_microprocessor_component_binary<bool, bool>
{
public:
    void tick(const c_component_tick&) override { out.value = a.value || b.value; }
};

class c_microprocessor_component_xor : public c_microprocessor_component_binary<bool, bool>
{
public:
    void tick(const c_component_tick&) override { out.value = a.value != b.value; }
};

class c_microprocessor_component_nand : public c_microprocessor_component_binary<bool, bool>
{
public:
    void tick(const c_component_tick&) override { out.value = !(a.value && b.value); }
};

class c_microprocessor_component_nor : public c_microprocessor_component_binary<bool, bool>
{
public:
    void tick(const c_component_tick&) override { out.value = !(a.value || b.value); }
};

class c_microprocessor_component_constant_bool : public c_microprocessor_component_source<bool>
{
public:
    void tick(const c_component_tick&) override { out.value = true; }
};

// Latch and flip-flop act only in the ticks in which an input changes.
class c_microprocessor_component_flip_flop : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;

    c_microprocessor_logic_node_input_bool set{*this};
    c_microprocessor_logic_node_input_bool reset_input{*this};
    c_microprocessor_logic_node_output_bool out{*this};
    c_microprocessor_logic_node_output_bool not_out{*this};

protected:
    virtual bool get_next_state() const = 0;

private:
    bool previous_set = false;
    bool previous_reset = false;
};

class c_microprocessor_component_sr_latch : public c_microprocessor_component_flip_flop
{
protected:
    bool get_next_state() const override;
};

class c_microprocessor_component_jk_flip_flop : public c_microprocessor_component_flip_flop
{
protected:
    bool get_next_state() const override;
};

class c_microprocessor_component_push_to_toggle : public c_microprocessor_component_unary<bool, bool>
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;

private:
    bool previous_input = false;
};

// On for one tick after a change of its input.
class c_microprocessor_component_pulse : public c_microprocessor_component_unary<bool, bool>
{
public:
    enum e_mode : uint32_t
    {
        on_to_off = 0,
        off_to_on = 1,
        always = 2
    };

    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    void describe_properties(c_microprocessor_property_summary& summary) const override;

private:
    uint32_t mode = off_to_on; // an e_mode; any other number never pulses
    bool previous_input = false;
};
