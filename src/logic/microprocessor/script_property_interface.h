// The interface through which a script reads its microcontroller's properties.
#pragma once

class mm_string;

class c_lua_script_property_interface
{
public:
    // Return 0, an empty string or false for an unknown name.
    virtual float get_property_number(const mm_string& name) = 0;
    virtual mm_string get_property_text(const mm_string& name) = 0;
    virtual bool get_property_bool(const mm_string& name) = 0;

protected:
    ~c_lua_script_property_interface() = default;
};
