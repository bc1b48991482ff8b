// The list of program component types, from which their ids, the factory and the catalog are generated.
//
// row(id in files, class, category, icon, name, input labels, output labels, description)
// Labels are separated by '|' and follow the declaration order of the class's nodes.
#pragma once

#include "foundation/class_row.h"

// clang-format off
#define MICROPROCESSOR_INPUT_LABELS \
    "Input 1|Input 2|Input 3|Input 4|Input 5|Input 6|Input 7|Input 8|Input 9|Input 10|Input 11|" \
    "Input 12|Input 13|Input 14|Input 15|Input 16|Input 17|Input 18|Input 19|Input 20|Input 21|Input 22|" \
    "Input 23|Input 24|Input 25|Input 26|Input 27|Input 28|Input 29|Input 30|Input 31|Input 32"

#define MICROPROCESSOR_COMPONENTS(row) \
    row(0, c_microprocessor_component_not, logical, "mp_not", "NOT", "A", "NOT A", \
        "Outputs the logical NOT of its input signal.") \
    row(1, c_microprocessor_component_and, logical, "mp_and", "AND", "A|B", "A AND B", \
        "Outputs the logical AND of its two input signals.") \
    row(2, c_microprocessor_component_or, logical, "mp_or", "OR", "A|B", "A OR B", \
        "Outputs the logical OR of its two input signals.") \
    row(3, c_microprocessor_component_xor, logical, "mp_xor", "XOR", "A|B", "A XOR B", \
        "Outputs the logical XOR of its two input signals.") \
    row(4, c_microprocessor_component_nand, logical, "mp_nand", "NAND", "A|B", "A NAND B", \
        "Outputs the logical NAND of its two input signals.") \
    row(5, c_microprocessor_component_nor, logical, "mp_nor", "NOR", "A|B", "A NOR B", \
        "Outputs the logical NOR of its two input signals.") \
    row(6, c_microprocessor_component_add, arithmetic, "mp_add", "Add", "A|B", "A + B", \
        "Adds the two input values together and outputs the result.") \
    row(7, c_microprocessor_component_subtract, arithmetic, "mp_subtract", "Subtract", "A|B", "A - B", \
        "Subtracts the second input from the first and outputs the result.") \
    row(8, c_microprocessor_component_multiply, arithmetic, "mp_multiply", "Multiply", "A|B", "A x B", \
        "Multiplies the two input values and outputs the result.") \
    row(9, c_microprocessor_component_divide, arithmetic, "mp_divide", "Divide", "A|B", "A / B|Divide By Zero", \
        "Divides the first input by the second and outputs the result.") \
    row(10, c_microprocessor_component_function, arithmetic, "mp_function", "f(x, y, z)", "x|y|z", "f(x, y, z)", \
        "Evaluates a mathematical expression with up to 3 input variables and outputs the result.") \
    row(11, c_microprocessor_component_clamp, arithmetic, "mp_clamp", "Clamp", "Input Number", "Clamped Input", \
        "Clamps the input value between a set min and max and outputs the result.") \
    row(12, c_microprocessor_component_threshold, control, "mp_threshold", "Threshold", "Input Number", "Within Threshold", \
        "Outputs an on/off signal indicating whether or not the input value is within a set threshold.") \
    row(13, c_microprocessor_component_memory, control, "mp_memory", "Memory Register", "Set|Reset|Number to store", "Stored Number", \
        "Remembers the input value when receiving a signal to the Set node. When the Reset node receives a signal, the stored number is cleared to a value that can be customised in the properties panel.") \
    row(14, c_microprocessor_component_abs, arithmetic, "mp_abs", "Abs", "Input Number", "Absolute Value", \
        "Outputs the absolute value of the input value (negative numbers become positive).") \
    row(15, c_microprocessor_component_constant_number, arithmetic, "mp_constant_number", "Constant Number", "", "Constant Value", \
        "Outputs a constant number that is set on the properties panel.") \
    row(16, c_microprocessor_component_constant_bool, logical, "mp_constant_bool", "Constant On Signal", "", "On Signal", \
        "Outputs a constant on signal.") \
    row(17, c_microprocessor_component_greater_than, control, "mp_greater_than", "Greater Than", "A|B", "A > B", \
        "Outputs an on signal if the first input is greater than the second.") \
    row(18, c_microprocessor_component_less_than, control, "mp_less_than", "Less Than", "A|B", "A << B", \
        "Outputs an on signal if the first value is less than the second.") \
    row(19, c_microprocessor_component_property_slider, property, "mp_property_number_slider", "Property Slider", "", "Slider Value", \
        "Adds a custom slider that will be seen on the microcontroller's property panel when placed on a vehicle.") \
    row(20, c_microprocessor_component_property_selector, property, "mp_property_number_selector", "Property Dropdown", "", "Selected Value", \
        "Adds a custom dropdown list that will be seen on the microcontroller's property panel when placed on a vehicle.") \
    row(21, c_microprocessor_component_numerical_junction, control, "mp_numerical_junction", "Numerical Junction", "Value To Pass Through|Switch Signal", "On Path|Off Path", \
        "Outputs the input number to one of the outputs depending on whether or not the Switch Signal is on. The path that the input doesn't take will output a value of 0.") \
    row(22, c_microprocessor_component_numerical_switchbox, control, "mp_numerical_switchbox", "Numerical Switchbox", "First Value (On)|Second Value (Off)|Switch Signal", "Switched Value", \
        "Outputs the first input value when receiving an on signal, and the second when receiving an off signal.") \
    row(23, c_microprocessor_component_pid_controller, control, "mp_pid_controller", "PID Controller", "Setpoint|Process Variable|Active", "Control Output", \
        "A basic PID controller. The proportional, integral and derivative gains can be set in the property panel.") \
    row(24, c_microprocessor_component_sr_latch, logical, "mp_sr_latch", "SR Latch", "Set|Reset", "Output|NOT Output", \
        "An SR latch that can be set and reset using two on/off inputs.") \
    row(25, c_microprocessor_component_jk_flip_flop, logical, "mp_jk_flipflop", "JK Flip Flop", "Set|Reset", "Output|NOT Output", \
        "An JK flip flop that can be set and reset using two on/off inputs.") \
    row(26, c_microprocessor_component_capacitor, control, "mp_capacitor", "Capacitor", "Charge", "Stored Charge", \
        "Charges up when receiving an on signal, then discharges over a period of time.") \
    row(27, c_microprocessor_component_blinker, control, "mp_blinker", "Blinker", "Control Signal", "Blinking Signal", \
        "Outputs a value that blinks between on and off at a set rate.") \
    row(28, c_microprocessor_component_push_to_toggle, logical, "mp_push_to_toggle", "Push To Toggle", "Toggle Signal", "Internal State", \
        "An on/off switch that is toggled every time a new on signal is sent to its input.") \
    row(29, c_microprocessor_component_composite_read_bool, composite, "mp_composite_read", "Composite Read (on/off)", "Composite Signal|Start Channel", "Read Value", \
        "Reads the on/off value from a selected channel of a composite input.") \
    row(30, c_microprocessor_component_composite_write_bool, composite, "mp_composite_write", "Composite Write (on/off)", "Composite Signal|Set Value", "Modified Composite Signal", \
        "Writes an on/off value to a selected channel of the composite input.") \
    row(31, c_microprocessor_component_composite_read_f32, composite, "mp_composite_read", "Composite Read (number)", "Composite Signal|Start Channel", "Read Value", \
        "Reads the number value from a selected channel of a composite input.") \
    row(32, c_microprocessor_component_composite_write_f32, composite, "mp_composite_write", "Composite Write (number)", "Composite Signal|Set Value", "Modified Composite Signal", \
        "Writes a number value to a selected channel of the composite input.") \
    row(33, c_microprocessor_component_property_toggle, property, "mp_property_toggle", "Property Toggle", "", "Toggle Value", \
        "Adds a custom on/off toggle that will be seen on the microcontroller's property panel when placed on a vehicle.") \
    row(34, c_microprocessor_component_property_number, property, "mp_property_number", "Property Number", "", "Set Number", \
        "Adds a custom number input that will be seen on the microcontroller's property panel when placed on a vehicle.") \
    row(35, c_microprocessor_component_delta, arithmetic, "mp_delta", "Delta", "Input Value", "Delta Of Input Value", \
        "Outputs the difference between the input and the input from the previous tick.") \
    row(36, c_microprocessor_component_function_8_inputs, arithmetic, "mp_function", "f(x, y, z, w, a, b, c, d)", "x|y|z|w|a|b|c|d", "f(x, y, z, w, a, b, c, d)", \
        "Evaluates a mathematical expression with up to 8 input variables and outputs the result.") \
    row(37, c_microprocessor_component_up_down, control, "mp_up_down", "Up/Down Counter", "Up|Down|Reset", "Value", \
        "Has an internal value that will increase and decrease when receiving different signals.") \
    row(38, c_microprocessor_component_modulo, arithmetic, "mp_modulo", "Modulo (fmod)", "A|B", "A % B", \
        "Outputs the modulo of input A by input B.") \
    row(39, c_microprocessor_component_advanced_pid, control, "mp_pid_controller", "PID Controller (Advanced)", "Setpoint|Process Variable|Proportional Gain|Integral Gain|Derivative Gain|Active", "Control Output", \
        "A PID controller with variable proportional, integral and derivative gains.") \
    row(40, c_microprocessor_component_composite_write_f32_large, composite, "mp_composite_write", "Composite Write (number)", "Composite Signal|" MICROPROCESSOR_INPUT_LABELS "|Start Channel", "Modified Composite Signal", \
        "Writes up to 32 numbers to a composite link in a single logic tick. Only connected channels will be modified. The number of inputs and channel to begin writing at can be configured.") \
    row(41, c_microprocessor_component_composite_write_bool_large, composite, "mp_composite_write", "Composite Write (on/off)", "Composite Signal|" MICROPROCESSOR_INPUT_LABELS "|Start Channel", "Modified Composite Signal", \
        "Writes up to 32 on/off signals to a composite link in a single logic tick. Only connected channels will be modified. The number of inputs and channel to begin writing at can be configured.") \
    row(42, c_microprocessor_component_equal, arithmetic, "mp_equal", "Equal", "A|B", "A = B", \
        "Compares whether or not two numbers are equal within a set accuracy.") \
    row(43, c_microprocessor_component_property_output_number, property, "mp_tooltip_number", "Tooltip Number", "Display Number|Is Error", "", \
        "Displays a number on this microcontroller's tooltip when it is looked at by the player on a spawned vehicle.") \
    row(44, c_microprocessor_component_property_output_bool, property, "mp_tooltip_bool", "Tooltip On/Off", "Display Signal", "", \
        "Displays an on/off signal on this microcontroller's tooltip when it is looked at by the player on a spawned vehicle.") \
    row(45, c_microprocessor_component_function_1_input, arithmetic, "mp_function", "f(x)", "x", "f(x)", \
        "Evaluates a mathematical expression with 1 input variable and outputs the result.") \
    row(46, c_microprocessor_component_function_bool_4_inputs, logical, "mp_function", "Boolean f(x,y,z,w)", "x|y|z|w", "f(x,y,z,w)", \
        "Evaluates a logical expression with up to 4 input variables and outputs the result.") \
    row(47, c_microprocessor_component_function_bool_8_inputs, logical, "mp_function", "Boolean f(x,y,z,w,a,b,c,d)", "x|y|z|w|a|b|c|d", "f(x,y,z,w,a,b,c,d)", \
        "Evaluates a logical expression with up to 8 input variables and outputs the result.") \
    row(48, c_microprocessor_component_pulse, logical, "mp_pulse", "Pulse (Toggle to Push)", "Toggle Signal", "Pulse", \
        "A switch that outputs a single tick pulse. It can be configured to pulse when being switched from off to on (default), on to off, or always when the input signal changes.") \
    row(49, c_microprocessor_component_ton, control, "mp_timer_on", "Timer (TON)", "Timer Enable|Duration", "Timing Complete", \
        "Variable input timer. Outputs an on signal when the timer reaches its duration. The timer will reset when off.") \
    row(50, c_microprocessor_component_tof, control, "mp_timer_off", "Timer (TOF)", "Timer Enable|Duration", "Timing", \
        "Variable input timer. Outputs an on signal when the timer is less than its duration. The timer will reset when off.") \
    row(51, c_microprocessor_component_rto, control, "mp_timer_on", "Timer (RTO)", "Timer Enable|Duration|Reset", "Timing Complete", \
        "Variable input timer. Outputs an on signal when the timer reaches its duration. The timer will not reset until it is signalled.") \
    row(52, c_microprocessor_component_rtf, control, "mp_timer_off", "Timer (RTF)", "Timer Enable|Duration|Reset", "Timing", \
        "Variable input timer. Outputs an on signal when the timer is less than its duration. The timer will not reset until it is signalled.") \
    row(53, c_microprocessor_component_composite_switchbox, composite, "mp_numerical_switchbox", "Composite Switchbox", "First Signal (On)|Second Signal (Off)|Switch Signal", "Switched Signal", \
        "Outputs the first input composite when receiving an on signal, and the second when receiving an off signal.") \
    row(54, c_microprocessor_component_number_to_composite_binary, composite, "mp_binary", "Number To Composite Binary", "Number To Convert", "Binary Signal", \
        "Outputs the 32 bits of a number, as a single-precision float stores them, as composite on/off signals.") \
    row(55, c_microprocessor_component_composite_binary_to_number, composite, "mp_binary", "Composite Binary To Number", "Signal To Convert", "Encoded Number", \
        "Reads the on/off signals of a composite link and encodes them in the bits of an output number.") \
    row(56, c_microprocessor_component_lua_script, composite, "mp_lua_script", "Lua Script", "Data Input|Video Input", "Data Output|Video Output", \
        "Runs a custom lua script for advanced logic and drawing to monitors.") \
    row(57, c_microprocessor_component_video_switchbox, composite, "mp_video_switchbox", "Video Switchbox", "Video 1 (On)|Video 2 (Off)|Switch Signal", "Video Output", \
        "Outputs the first input video when receiving an on signal, and the second when receiving an off signal.") \
    row(58, c_microprocessor_component_property_text, property, "mp_property_number", "Property Text", "", "", \
        "Adds a custom text input that will be seen on the microcontroller's property panel when placed on a vehicle, for showing player-defined text within a lua script.") \
    row(59, c_microprocessor_component_audio_switchbox, composite, "mp_audio_switchbox", "Audio Switchbox", "Audio 1 (On)|Audio 2 (Off)|Switch Signal", "Audio Output", \
        "Outputs the first input audio when receiving an on signal, and the second when receiving an off signal.")
// clang-format on

#define MICROPROCESSOR_COMPONENT_ID(id, type, ...) type = id,
enum class e_microprocessor_component_type : uint32_t
{
    MICROPROCESSOR_COMPONENTS(MICROPROCESSOR_COMPONENT_ID)
};
#undef MICROPROCESSOR_COMPONENT_ID
