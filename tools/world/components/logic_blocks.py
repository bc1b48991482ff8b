"""Logic blocks and sensors (type 16), and the microcontroller (type 37).

A block is a row of voxels along +z. The n-th node of each type is at (0, 0, n), and outputs come before inputs.
"""

import collections

from world.lib.definition import (AUDIO, COMPOSITE, LOGIC, NUMBER, ON_OFF, ORIGIN, SENSORS, component, electric,
                                  node_in, node_out, solid, span, spread, write_definition)
from world.lib.mesh import DARK, METAL, PAINT, PAINT_2, Mesh

OWN_PHYSICS, CAN_RENAME, AIMED_LASER, EMITTING_LASER = 0x1, 0x2000, 0x40000, 0x8000000
NODE_TYPES = {"b": ON_OFF, "n": NUMBER, "c": COMPOSITE, "a": AUDIO}


def parse_nodes(make_node, text):
    """Parses "b Label: description|n Label: description"; the letter is the type."""
    return [make_node(NODE_TYPES[item[0]], *item[2:].split(": ")) for item in text.split("|") if item]


def block(gate_type, name, title, description, outputs, inputs="", *, category=LOGIC, value=20, powered=False,
          mesh=None, **settings):
    nodes = parse_nodes(node_out, outputs) + parse_nodes(node_in, inputs) + ([electric()] if powered else [])
    length = max(collections.Counter(node.type for node in nodes).values(), default=1)
    cells = span(ORIGIN, (0, 0, length - 1))
    if mesh is None:
        mesh = Mesh().add_box((-0.125, -0.125, -0.125), (0.125, 0.09, 0.25 * length - 0.125), PAINT)
        for _, _, z in cells:
            mesh.add_box((-0.08, 0.09, 0.25 * z - 0.08), (0.08, 0.115, 0.25 * z + 0.08), DARK)
    component(name, title, description, type=16, category=category, mass=length, value=value, cells=cells,
              nodes=spread(nodes, cells), mesh=mesh, logic_gate_type=gate_type, **settings)


def sensor(*arguments, value=100, **settings):
    block(*arguments, category=SENSORS, value=value, **settings)


def needle(length, width, height, color):
    return Mesh().add_box((-width, height, -width), (width, height + 0.004, length), color)


def make_gates():
    two_signals, two_numbers = "b A: The first signal.|b B: The second signal.", "n A: The first number.|n B: The second number."
    signal, number = "b Result: The result.", "n Result: The result."
    one_number, latch = "n Input: The input number.", "b Output: The stored state.|b NOT Output: The opposite state."
    block(0, "gate_and", "AND", "On while both inputs are on.", signal, two_signals)
    block(1, "gate_or", "OR", "On while at least one input is on.", signal, two_signals)
    block(2, "gate_xor", "XOR", "On while exactly one input is on.", signal, two_signals)
    block(3, "gate_not", "NOT", "On while its input is off.", signal, "b A: The signal to invert.")
    block(4, "gate_up_down", "Up/Down", "Moves a number between two limits.", "n Value: The current value.",
          "b Up: Raises the value.|b Down: Lowers the value.|n Rate: Moves the value in proportion.")
    block(5, "gate_junction", "Numerical Junction", "Sends a number to one of two outputs.",
          "n On Path: The input while the switch is on.|n Off Path: The input while the switch is off.",
          "b Switch: Selects the output.|" + one_number)
    block(6, "gate_add", "Add", "Outputs A + B.", number, two_numbers)
    block(7, "gate_subtract", "Subtract", "Outputs A - B.", number, two_numbers)
    block(8, "gate_negate", "Numerical Inverter", "Changes the sign of a number.", number, one_number)
    block(9, "gate_push_to_toggle", "Push to Toggle", "Toggles each time its input turns on.",
          "b State: The current state.", "b Toggle: Toggles the state.")
    block(10, "gate_switchbox", "Numerical Switchbox", "Selects one of two numbers.", number,
          "b Switch: Selects the input.|n On Value: Used while the switch is on.|n Off Value: Used while it is off.")
    block(11, "gate_blinker", "Blinker", "Blinks while its input is on.", "b Blink: The blinking signal.",
          "b Control: Starts the blinking.")
    block(12, "gate_delay", "Delay", "Passes a signal on once it has been steady for a set time.",
          "b Delayed: The delayed signal.", "b Input: The signal to delay.")
    block(13, "gate_threshold", "Threshold Gate", "On while a number is within a range.", signal, one_number)
    block(14, "gate_constant_number", "Constant Number", "Outputs a set number.", "n Value: The set number.")
    block(15, "gate_multiply", "Multiply", "Outputs A x B.", number, two_numbers)
    block(16, "gate_clamp", "Clamp", "Limits a number to a range.", number, one_number)
    block(17, "gate_constant_on", "Constant On Signal", "Always on.", "b On: Always on.")
    block(21, "gate_stored_number", "Stored Number", "Outputs the number that was saved with the vehicle.", number)
    block(22, "gate_less_than", "Less Than", "On while A is less than B.", signal, two_numbers)
    block(24, "gate_blank", "Blank Logic Block", "An empty housing that matches the logic blocks.", "", value=5)
    block(25, "gate_blank_vented", "Vented Logic Block", "An empty housing with a vent.", "", value=5,
          mesh=Mesh().add_cells([ORIGIN], inset=0.01).add_cylinder((0, 0.115, 0), 1, 0.08, 0.02, DARK))
    block(26, "gate_modulo", "Modulo", "Outputs the remainder of A / B.", number, two_numbers)
    block(27, "gate_accumulator", "Counter", "Adds its input to a total in every tick.", "n Total: The total.",
          "n Rate: The amount to add per tick.")
    block(28, "gate_triangle_wave", "Ping-Pong Counter", "Counts back and forth between -1 and 1.",
          "n Value: The current value.", "n Rate: The step per tick.")
    block(29, "gate_pid", "PID Controller", "Computes a correction from the difference of two numbers.",
          "n Control: The correction.",
          "b Active: Runs the controller.|n Process Variable: The measured value.|n Setpoint: The target value.",
          value=50)
    block(32, "gate_memory", "Memory Register", "Stores a number.", "n Stored: The stored number.",
          "b Set: Stores the input.|b Reset: Stores the reset value.|" + one_number)
    block(33, "gate_greater_than", "Greater Than", "On while A is greater than B.", signal, two_numbers)
    block(34, "gate_sr_latch", "SR Latch", "Stores a signal; reset has priority.", latch,
          "b Set: Turns the state on.|b Reset: Turns the state off.")
    block(35, "gate_jk_flip_flop", "JK Flip-Flop", "Stores a signal; both inputs together toggle it.", latch,
          "b J: Turns the state on.|b K: Turns the state off.")
    block(36, "gate_capacitor", "Capacitor", "Turns on after charging and off after discharging.",
          "b Charged: On while charged.", "b Charge: Charges the capacitor.")
    block(37, "gate_divide", "Divide", "Outputs A / B.", number + "|b Divide By Zero: On while B is 0.", two_numbers)
    block(38, "gate_absolute", "Abs", "Outputs the absolute value of a number.", number, one_number)
    block(43, "gate_trigonometry", "Trigonometry", "Applies a trigonometric function; angles are in turns.", number,
          one_number)
    block(44, "gate_exponent", "Exponent", "Raises a number to a set power.", number, one_number)
    block(45, "gate_function", "Function (1 input)", "Evaluates a formula of x.", number, "n x: The variable x.",
          value=30)
    block(45, "gate_function_3", "Function (3 inputs)", "Evaluates a formula of x, y and z.", number,
          "n x: The variable x.|n y: The variable y.|n z: The variable z.", value=50)
    block(46, "gate_rail_switch", "Rail Switch", "Switches the nearest railway junction within 30 m.",
          "b Switched: The position of the junction.", "b Toggle: Switches the junction.", value=100)


def make_sensors():
    backlight = "b Backlight: Lights the dial."
    physics = "c Data: Position, rotation, velocities, tilt and heading on channels 1 to 17."
    sensor(18, "sensor_altimeter", "Altimeter", "Measures the height above sea level.", "n Altitude: In meters.")
    sensor(19, "sensor_speed", "Linear Speed Sensor", "Measures speed.", "n Speed: In meters per second.")
    sensor(20, "sensor_tilt", "Tilt Sensor", "Measures the angle between its top and the horizon.", "n Tilt: In turns.")
    sensor(30, "sensor_gps", "GPS Sensor", "Measures the position on the map.",
           "n X: Meters east.|n Y: Meters north.", powered=True)
    sensor(31, "sensor_compass", "Compass Sensor", "Measures the heading of its right side.", "n Heading: In turns.",
           backlight, powered=True, meshes={"mesh_0": needle(0.075, 0.008, 0.116, (220, 40, 30))})
    sensor(39, "sensor_fog", "Fog Sensor", "Measures the density of fog.", "n Fog: From 0 to 1.")
    sensor(40, "sensor_rain", "Rain Sensor", "Measures rainfall.", "n Rain: From 0 to 1.")
    cups = Mesh().add_box((-0.1, -0.005, -0.005), (0.1, 0.005, 0.005), METAL)
    for x in (-0.1, 0.1):
        cups.add_cylinder((x, 0, 0), 2, 0.025, 0.03, DARK)
    vane = needle(0.12, 0.006, 0.2, PAINT_2).add_cylinder((0, 0.21, 0), 1, 0.006, 0.2, METAL)
    sensor(41, "sensor_wind", "Wind Sensor", "Measures the apparent wind.",
           "n Wind Speed: In meters per second.|n Wind Direction: In turns from the sensor's front.",
           meshes={"mesh_0": vane, "mesh_1": cups})
    sensor(42, "sensor_clock", "Clock", "Shows the time of day.", "n Time: The fraction of the day.", backlight,
           powered=True, meshes={"mesh_0": needle(0.045, 0.006, 0.116, METAL), "mesh_1": needle(0.075, 0.004, 0.12, METAL)})
    sensor(47, "sensor_player", "Player Sensor", "Counts the people nearby.",
           "b Detected: On while anyone is in range.|n Count: The number of people in range.",
           compartment_sample_pos=(0, 1, 0))
    sensor(49, "sensor_angular_speed", "Angular Speed Sensor", "Measures rotation about its vertical axis.",
           "n Speed: In turns per second.")
    sensor(53, "sensor_temperature", "Temperature Sensor", "Measures the temperature.",
           "n Temperature: In degrees Celsius.", compartment_sample_pos=(0, 1, 0))
    sensor(57, "sensor_impact", "Impact Sensor", "Detects sudden changes of velocity.", "b Impact: On during an impact.")
    sensor(58, "sensor_pressure", "Contact Sensor", "Detects a push on its plate.", "b Pressed: On while pushed in.",
           flags=OWN_PHYSICS, meshes={"mesh_0": Mesh().add_cylinder((0, 0.1, 0), 1, 0.11, 0.04, PAINT_2).add_cylinder(
               (0, -0.02, 0), 1, 0.02, 0.22, METAL)})
    sensor(59, "sensor_radiation", "Radiation Sensor", "Measures radiation.", "n Radiation: The radiation level.",
           compartment_sample_pos=(0, 1, 0))
    sensor(60, "sensor_physics_active", "Active Physics Sensor", "Measures motion and emits a ping that sonars hear.",
           physics, "b Ping: Emits the ping.", powered=True, value=250)
    sensor(61, "sensor_physics", "Physics Sensor", "Measures position and motion.", physics, powered=True, value=200)


def make_remote_sensors():
    distance, lens = "n Distance: In meters.", {"constraint_pos_parent": (0, 0.13, 0), "powered": True}
    laser_inputs = "b Active: Switches the laser on.|n Channel: The channel of the laser point."
    sensor(23, "sensor_distance", "Distance Sensor", "Measures the distance along its top, up to 500 m.", distance, **lens)
    sensor(23, "sensor_laser", "Laser Distance Sensor", "Measures up to 4000 m and marks the spot it hits.", distance,
           laser_inputs, flags=EMITTING_LASER, value=300, **lens)
    sensor(23, "sensor_laser_aimed", "Aimed Laser", "A laser distance sensor that pivots by up to 45 degrees.", distance,
           laser_inputs + "|c Pivot: Channels 1 and 2 aim the beam, from -1 to 1.", flags=EMITTING_LASER | AIMED_LASER,
           value=500, **lens)
    sensor(48, "sensor_laser_point", "Laser Point Sensor", "Finds a laser point within 60 degrees of its top.",
           "c Target: On/off 1 while a point is seen; numbers 1 and 2 are its offset.",
           "n Channel: The channel to look for.", powered=True, value=300)

    aim = "n Field of View: In turns.|n Yaw: In turns.|n Pitch: In turns."
    target = ("b Found: On while a target is seen.|n Distance: In meters.|n Strength: The target's mass over its distance."
              "|n Elevation: In turns.")
    for subtype, name, title, description, outputs, reach in [
            (0, "sensor_radar", "Radar Sensor", "Reports the strongest target above water.", target, 2000),
            (1, "sensor_sonar", "Sonar Sensor", "Reports the strongest target under water.", target, 1000),
            (2, "sensor_radar_wide", "Wide Radar Sensor", "Reports the strongest target and its bearing.",
             target + "|n Azimuth: In turns.", 1000),
            (3, "sensor_radar_composite", "Composite Radar Sensor", "Reports up to eight targets.",
             "c Targets: Distance, strength, elevation and azimuth of each target.", 4000)]:
        sensor(50, name, title, description, outputs, aim, powered=True, value=1000, logic_gate_subtype=subtype,
               radar_range=reach)
    sensor(56, "sensor_radar_detector", "Radar Detector", "Detects a radar sensor that sees this vehicle.",
           "b Detected: On while the vehicle is seen.", value=300)

    sensor(51, "microphone", "Microphone", "Picks up voices within 20 m.",
           "a Audio: The voices.|b Transmitting: On while it picks up anyone.", "b Active: Switches it on.", powered=True)
    sensor(52, "speaker", "Speaker", "Plays the voices on an audio link.", "b Playing: On while it carries a voice.",
           "a Audio: The voices to play.", powered=True, radar_range=20)
    sensor(54, "transponder", "Transponder", "A beacon that transponder locators receive.", "",
           "b Active: Switches the beacon on.", powered=True, flags=CAN_RENAME)
    sensor(55, "transponder_locator", "Transponder Locator", "Pulses faster the nearer a transponder is.",
           "b Pulse: On for one tick per pulse.", "b Active: Switches it on.", powered=True, value=300)


def make_microcontroller():
    # Each piece is placed by layout_microprocessor_block; edges and corners face -z and -x.
    pieces = {
        "corner": Mesh().add_box((-0.125, -0.125, -0.125), (0, 0.08, 0), PAINT),
        "edge": Mesh().add_box((-0.125, -0.125, -0.125), (0.125, 0.08, 0), PAINT),
        "top_edge": Mesh().add_box((-0.125, 0.08, -0.1), (0.125, 0.12, 0), PAINT_2),
        "top_corner": Mesh().add_box((-0.1, 0.08, -0.1), (0, 0.12, 0), PAINT_2),
        "top": Mesh().add_box((-0.125, 0.08, -0.125), (0.125, 0.12, 0.125), PAINT_2),
    }
    for name, mesh in pieces.items():
        mesh.write(f"meshes/component_microprocessor_{name}.mesh")
    write_definition("microprocessor", "Microcontroller", "Runs a program of logic components and scripts.",
                     {"category": LOGIC, "type": 37, "mass": 1, "value": 100}, [solid(ORIGIN)], [])


def make():
    make_gates()
    make_sensors()
    make_remote_sensors()
    make_microcontroller()
