// The component that runs a player's Lua script. It passes its video input through and adds the script to the signal's
// draw sources.
#pragma once

#include "logic/microprocessor/microprocessor_component.h"
#include "logic/microprocessor/microprocessor_lua_script.h"
#include "logic/microprocessor/remote_script_output.h"

class c_microprocessor_component_lua_script : public c_microprocessor_component_base
{
public:
    void serialize(mm_archive& archive, const c_vehicle_serialize_context& context) override;
    void attach(const c_microprocessor_runtime& runtime) override;
    void detach() override;
    void tick(const c_component_tick& context) override;
    void build_property_panel(c_property_rows& rows) override;
    mm_string get_tooltip_line() const override { return script.error_text; }
    mm_string get_editor_warning() const override
    {
        return find_lua_syntax_error(script_text).empty() ? "" : "Syntax error";
    }

    c_microprocessor_logic_node_input_composite data_input{*this};
    c_microprocessor_logic_node_input_video video_input{*this};
    c_microprocessor_logic_node_output_composite data_output{*this};
    c_microprocessor_logic_node_output_video video_output{*this};
    mm_string script_text;
    c_microprocessor_lua_script script;
    uint32_t context_value = 0; // see c_microprocessor_runtime

private:
    c_vehicle_logic_data_composite local_output; // on a client; what the script puts out there
    c_remote_script_output remote_output;
    bool is_start_due = false; // the script starts on the first tick, which provides the vehicle's script account
};
