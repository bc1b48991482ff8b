// How a script reads the properties that the player set on its microcontroller.
#pragma once

class mm_string;

class c_lua_script_property_interface
{
public:
    // 0, an empty text and false for a name that no property has.
    virtual float get_property_number(const mm_string& name) = 0;
    virtual mm_string get_property_text(const mm_string& name) = 0;
    virtual bool get_property_bool(const mm_string& name) = 0;

protected:
    ~c_lua_script_property_interface() = default;
};
