"""Logic blocks and sensors (type 16), and the microcontroller (type 37).

A block is a row of voxels along +z. The n-th node of each type is at (0, 0, n), and outputs come before inputs.
"""

import collections

from world.lib.definition import (AUDIO, COMPOSITE, LOGIC, NUMBER, ON_OFF, ORIGIN, SENSORS, TO_READ, TO_WRITE,
                                  component, electric, node_in, node_out, solid, span, spread, write_definition)
from world.lib.mesh import DARK, METAL, PAINT, PAINT_2, Mesh, editor_arrow

OWN_PHYSICS, CAN_RENAME, AIMED_LASER, EMITTING_LASER = 0x1, 0x2000, 0x40000, 0x8000000
FRONT_ARROW = {"mesh_editor_only": editor_arrow()}
NODE_TYPES = {"b": ON_OFF, "n": NUMBER, "c": COMPOSITE, "a": AUDIO}


# What the blocks that look alike have written on them, after "gate_" or "sensor_".
LABELS = {
    "and": "AND", "or": "OR", "xor": "XOR", "not": "NOT", "up_down": "U/D", "junction": "JCT", "add": "+",
    "subtract": "-", "negate": "+/-", "push_to_toggle": "PTT", "switchbox": "SWB", "blinker": "BLK", "delay": "DLY",
    "threshold": "THR", "constant_number": "NUM", "multiply": "*", "clamp": "CLP", "constant_on": "ON",
    "stored_number": "STO", "less_than": "<", "modulo": "MOD", "accumulator": "CNT", "triangle_wave": "P-P",
    "pid": "PID", "memory": "MEM", "greater_than": ">", "sr_latch": "SR", "jk_flip_flop": "JK", "capacitor": "CAP",
    "divide": "/", "absolute": "ABS", "trigonometry": "SIN", "exponent": "^", "function": "F1", "function_3": "F3",
    "rail_switch": "RLS", "altimeter": "ALT", "speed": "SPD", "tilt": "TLT", "gps": "GPS", "fog": "FOG", "rain": "RN",
    "player": "PLR", "angular_speed": "SPN", "temperature": "TMP", "impact": "IMP", "radiation": "RAD",
    "physics_active": "PNG", "physics": "PHY", "distance": "DST", "laser": "LSR", "laser_aimed": "AIM",
    "laser_point": "LPS", "radar": "RDR", "sonar": "SNR", "radar_wide": "WDR", "radar_composite": "CMP",
    "radar_detector": "DET", "microphone": "MIC", "speaker": "SPK", "transponder": "TSP", "transponder_locator": "LOC"}


def parse_nodes(make_node, text):
    """Parses "b Label: description|n Label: description"; the letter is the type."""
    return [make_node(NODE_TYPES[item[0]], *item[2:].split(": ", 1)) for item in text.split("|") if item]


def block(gate_type, name, title, description, outputs, inputs="", *, category=LOGIC, value=20, powered=False,
          mesh=None, **settings):
    nodes = parse_nodes(node_out, outputs) + parse_nodes(node_in, inputs) + ([electric()] if powered else [])
    length = max(collections.Counter(node.type for node in nodes).values(), default=1)
    cells = span(ORIGIN, (0, 0, length - 1))
    if mesh is None:
        mesh = Mesh().add_box((-0.125, -0.125, -0.125), (0.125, 0.09, 0.25 * length - 0.125), PAINT)
        for _, _, z in cells:
            mesh.add_box((-0.08, 0.09, 0.25 * z - 0.08), (0.08, 0.115, 0.25 * z + 0.08), DARK)
        label = LABELS.get(name.removeprefix("gate_").removeprefix("sensor_"), "")
        if 1 < len(label) <= length:  # one letter on each screen
            for index, letter in enumerate(label):
                mesh.add_label(letter, (0, 0.118, 0.25 * index), along_z=True)
        elif label:
            mesh.add_label(label, (0, 0.118, 0))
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
    block(4, "gate_up_down", "Up/Down", "Raises and lowers a number between two limits that you set.",
          "n Value: The current value.",
          "b Up: Raises the value.|b Down: Lowers the value.|n Rate: 1 raises the value like Up, and -1 lowers it like "
          "Down.", tags="trim,throttle")
    block(5, "gate_junction", "Numerical Junction", "Sends a number to one of two outputs.",
          "n On Path: The input while the switch is on, otherwise 0.|n Off Path: The input while the switch is off, "
          "otherwise 0.", "b Switch: Selects the output.|" + one_number)
    block(6, "gate_add", "Add", "Outputs A + B.", number, two_numbers, tags="plus,sum,mixer,differential steering")
    block(7, "gate_subtract", "Subtract", "Outputs A - B.", number, two_numbers,
          tags="minus,difference,mixer,differential steering")
    block(8, "gate_negate", "Numerical Inverter", "Changes the sign of a number, so that what it controls moves the "
          "other way.", number, one_number)
    block(9, "gate_push_to_toggle", "Push to Toggle", "Toggles each time its input turns on.",
          "b State: The current state.", "b Toggle: Toggles the state.", tags="switch")
    block(10, "gate_switchbox", "Numerical Switchbox", "Passes on one of two numbers.", number,
          "b Switch: Selects the input.|n On Value: Used while the switch is on.|n Off Value: Used while it is off.")
    block(11, "gate_blinker", "Blinker", "Turns on and off, for times that you set, while its input is on.",
          "b Blink: The blinking signal.", "b Control: Blinks while on.", tags="timer,flash")
    block(12, "gate_delay", "Delay", "Passes a signal on once it has been steady for the time that you set.",
          "b Delayed: The delayed signal.", "b Input: The signal to delay.", tags="timer")
    block(13, "gate_threshold", "Threshold Gate", "On while a number is between two limits that you set. At first, "
          "both are 0.", signal, one_number, tags="range,compare")
    block(14, "gate_constant_number", "Constant Number", "Outputs the number that you set.",
          "n Value: The number that you set.")
    block(15, "gate_multiply", "Multiply", "Outputs A x B.", number, two_numbers, tags="times")
    block(16, "gate_clamp", "Clamp", "Keeps a number between two limits that you set. At first, both are 0.", number,
          one_number, tags="limit,range")
    block(17, "gate_constant_on", "Constant On Signal", "Always on.", "b On: Always on.")
    block(21, "gate_stored_number", "Stored Number", "Outputs a number from the vehicle's file. In new vehicles it is "
          "0: use a Constant Number.", number)
    block(22, "gate_less_than", "Less Than", "On while A is less than B.", signal, two_numbers, tags="compare")
    block(24, "gate_blank", "Blank Logic Block", "An empty housing that matches the logic blocks.", "", value=5,
          rows="xyz")
    block(25, "gate_blank_vented", "Vented Logic Block", "An empty housing with a vent.", "", value=5, rows="xyz",
          mesh=Mesh().add_cells([ORIGIN], inset=0.01).add_cylinder((0, 0.115, 0), 1, 0.08, 0.02, DARK))
    block(26, "gate_modulo", "Modulo", "Outputs the remainder of A / B, or 0 if B is 0.", number, two_numbers)
    block(27, "gate_accumulator", "Counter", "Adds its input to a total 60 times per second. It can't be reset.",
          "n Total: The total.", "n Rate: What it adds each time.", tags="integrator")
    block(28, "gate_triangle_wave", "Ping-Pong Counter", "Counts back and forth between -1 and 1.",
          "n Value: The current value.", "n Rate: The step that it takes 60 times per second.")
    block(29, "gate_pid", "PID Controller", "Computes the correction that brings a measured value to its target. You "
          "set its gains.", "n Control: The correction. Above 0, the measured value has to rise.",
          "b Active: Runs the controller. While off, it outputs 0.|n Process Variable: The measured value.|n Setpoint: "
          "The target value.", value=50, tags="autopilot,cruise control")
    block(32, "gate_memory", "Memory Register", "Stores a number.", "n Stored: The stored number.",
          "b Set: Stores the input while on.|b Reset: Stores the reset value, which you set. It has priority.|" +
          one_number)
    block(33, "gate_greater_than", "Greater Than", "On while A is greater than B.", signal, two_numbers, tags="compare")
    block(34, "gate_sr_latch", "SR Latch", "Stores a signal; reset has priority.", latch,
          "b Set: Turns the state on.|b Reset: Turns the state off.")
    block(35, "gate_jk_flip_flop", "JK Flip-Flop", "Stores a signal; both inputs together toggle it.", latch,
          "b J: Turns the state on.|b K: Turns the state off.")
    block(36, "gate_capacitor", "Capacitor", "Turns on once its input has been on for a set time, and off once it has "
          "been off for another.", "b Charged: On while charged.", "b Charge: Charges the capacitor.", tags="timer")
    block(37, "gate_divide", "Divide", "Outputs A / B, or 0 if B is 0.", number + "|b Divide By Zero: On while B is 0.",
          two_numbers)
    block(38, "gate_absolute", "Abs", "Outputs the absolute value of a number.", number, one_number)
    block(43, "gate_trigonometry", "Trigonometry", "Outputs the sine or another function of a number. Angles are in "
          "turns.", number, one_number, tags="sine,cosine,tangent")
    block(44, "gate_exponent", "Exponent", "Raises a number to the power that you set, at first 2.", number, one_number,
          tags="square,root")
    block(45, "gate_function", "Function (1 input)", "Evaluates a formula of x that you type in.", number,
          "n x: The variable x.", value=30, tags="formula,math")
    block(45, "gate_function_3", "Function (3 inputs)", "Evaluates a formula of x, y and z that you type in.", number,
          "n x: The variable x.|n y: The variable y.|n z: The variable z.", value=50,
          tags="formula,math,maximum,minimum,average")
    block(46, "gate_rail_switch", "Rail Switch", "Switches the nearest railway junction within 30 m.",
          "b Switched: The position of the junction.", "b Toggle: Switches the junction each time that it turns on.",
          value=100, tags="railway,train")


def make_sensors():
    backlight = "b Backlight: Lights the dial. The Additive paint mode sets the light's color."
    physics = ("c Data: Numbers 1 to 3: place east, up and north in meters; 4 to 6: rotation in radians; 7 to 9: speed to "
               "the right, up and ahead in meters per second; 10 to 12: spin in turns per second; 13, 14: total speed and "
               "spin; 15 to 17: pitch, roll and heading in turns." + TO_READ)
    sensor(18, "sensor_altimeter", "Altimeter", "Measures the height above sea level.",
           "n Altitude: In meters, below 0 under it.", tags="height,altitude,depth gauge")
    sensor(19, "sensor_speed", "Linear Speed Sensor", "Measures its whole, horizontal or vertical speed, or that "
           "toward its top.", "n Speed: In meters per second.", tags="speedometer")
    sensor(20, "sensor_tilt", "Tilt Sensor", "Measures how far its top points above the horizon.",
           "n Tilt: In turns: 0.25 is straight up, 0 level, -0.25 straight down.", tags="level,angle,artificial horizon,attitude")
    sensor(30, "sensor_gps", "GPS Sensor", "Measures the position on the map.",
           "n X: Meters east.|n Y: Meters north.", powered=True, tags="position,coordinates,navigation")
    sensor(31, "sensor_compass", "Compass Sensor", "Measures where its right side points. Turn that, which an arrow "
           "marks in the editor, to the vehicle's front.", "n Heading: In turns: 0 is north, 0.25 west, -0.25 east, 0.5 south.",
           backlight, powered=True, meshes={"mesh_0": needle(0.075, 0.008, 0.116, (220, 40, 30)),
                                                  "mesh_editor_only": editor_arrow(0.05, to_right=True)},
           tags="heading,direction,navigation")
    sensor(39, "sensor_fog", "Fog Sensor", "Measures the density of fog.", "n Fog: From 0 to 1.")
    sensor(40, "sensor_rain", "Rain Sensor", "Measures rainfall.", "n Rain: From 0 to 1.")
    cups = Mesh().add_box((-0.1, -0.005, -0.005), (0.1, 0.005, 0.005), METAL)
    for x in (-0.1, 0.1):
        cups.add_cylinder((x, 0, 0), 2, 0.025, 0.03, DARK)
    vane = needle(0.12, 0.006, 0.2, PAINT_2).add_cylinder((0, 0.21, 0), 1, 0.006, 0.2, METAL)
    sensor(41, "sensor_wind", "Wind Sensor", "Measures the wind as it is felt aboard.",
           "n Wind Speed: In meters per second.|n Wind Direction: Where the air moves, in turns: 0 is to the sensor's "
           "front, 0.25 to its right, -0.25 to its left.",
           meshes={"mesh_0": vane, "mesh_1": cups, "mesh_editor_only": editor_arrow()},
           tags="anemometer,wind vane,airspeed")
    sensor(42, "sensor_clock", "Clock", "Shows the time of day.", "n Time: From 0 at midnight over 0.5 at noon to 1.",
           backlight,
           powered=True, meshes={"mesh_0": needle(0.045, 0.006, 0.116, METAL), "mesh_1": needle(0.075, 0.004, 0.12, METAL)})
    sensor(47, "sensor_player", "Player Sensor", "Counts the people within up to 10 m who are in the same compartment, "
           "or outside as it is.", "b Detected: On while anyone is in range.|n Count: The number of people in range.",
           compartment_sample_pos=(0, 1, 0), tags="motion detector")
    sensor(49, "sensor_angular_speed", "Angular Speed Sensor", "Measures how fast it turns about the axis through its "
           "top.", "n Speed: In turns per second, above 0 to the right.", tags="gyroscope,yaw")
    sensor(53, "sensor_temperature", "Temperature Sensor", "Measures the temperature above it.",
           "n Temperature: In degrees Celsius.", compartment_sample_pos=(0, 1, 0), tags="thermometer")
    sensor(57, "sensor_impact", "Impact Sensor", "Detects jolts above the threshold that you set.",
           "b Impact: On during an impact.", tags="crash,collision")
    sensor(58, "sensor_pressure", "Contact Sensor", "Detects a push on its plate.", "b Pressed: On while pushed in.",
           flags=OWN_PHYSICS, meshes={"mesh_0": Mesh().add_cylinder((0, 0.1, 0), 1, 0.11, 0.04, PAINT_2).add_cylinder(
               (0, -0.02, 0), 1, 0.02, 0.22, METAL)}, tags="pressure plate")
    sensor(59, "sensor_radiation", "Radiation Sensor", "Measures radiation.", "n Radiation: The level. People fall ill "
           "above 0.2.", compartment_sample_pos=(0, 1, 0), tags="geiger counter")
    sensor(60, "sensor_physics_active", "Active Physics Sensor", "A Physics Sensor that can emit a ping, which sonars "
           "hear.", physics, "b Ping: Emits the ping.", powered=True, value=250, meshes=FRONT_ARROW)
    sensor(61, "sensor_physics", "Physics Sensor", "Measures position and motion.", physics, powered=True, value=200,
           meshes=FRONT_ARROW)


def make_remote_sensors():
    distance = "n Distance: In meters. The longest if nothing is hit."
    lens = {"constraint_pos_parent": (0, 0.13, 0), "powered": True}
    laser_inputs = "b Active: Switches the laser on.|n Channel: The channel of the laser point."
    sensor(23, "sensor_distance", "Distance Sensor", "Measures the distance to what its top faces, up to 500 m.",
           distance, tags="rangefinder,depth sounder", **lens)
    sensor(23, "sensor_laser", "Laser Distance Sensor", "Measures up to 4 km out of its top, and marks the spot that "
           "it hits.", distance, laser_inputs, flags=EMITTING_LASER, value=300, tags="rangefinder", **lens)
    sensor(23, "sensor_laser_aimed", "Aimed Laser", "A Laser Distance Sensor whose beam pivots by up to 45 degrees.",
           distance, laser_inputs + "|c Pivot: Number 1 aims the beam from -1, left, to 1, right, and number 2 from "
           "-1, front, to 1, back." + TO_WRITE, flags=EMITTING_LASER | AIMED_LASER, value=500, meshes=FRONT_ARROW, **lens)
    sensor(48, "sensor_laser_point", "Laser Point Sensor", "Finds the spot of a laser on its channel, within 60 "
           "degrees of its top and 2 km.",
           "c Target: On/off 1 while it sees a spot. Numbers 1 and 2 are the spot's offset to the right and the front, "
           "0 if straight ahead, 0.2 at 10 degrees and 1 at 60, and below 0 to the left and the back." + TO_READ,
           "n Channel: The channel to look for.", powered=True, value=300, tags="guidance", meshes=FRONT_ARROW)

    target = ("b Found: On while a target is seen.|n Distance: In meters.|n Strength: The target's mass over its "
              "distance. Below 0.25, it isn't seen.|n Elevation: How far it is above the line of sight, in turns.")
    for subtype, name, title, description, outputs, reach, widest, power in [
            (0, "sensor_radar", "Radar Sensor", "Reports the strongest target above water", target, 2000, 0.125, 6),
            (1, "sensor_sonar", "Sonar Sensor", "Under water, reports the strongest target there", target, 1000, 0.125,
             6),
            (2, "sensor_radar_wide", "Wide Radar Sensor", "Reports the strongest target above water and its bearing",
             target + "|n Azimuth: How far it is to the right of the line of sight, in turns.", 1000, 0.25, 6),
            (3, "sensor_radar_composite", "Composite Radar Sensor", "Reports up to eight targets above water",
             "c Targets: On/off 1 is the first target, with numbers 1 to 4: its distance in meters, strength, and "
             "elevation and azimuth in turns, above 0 to the top and the right. The next ones follow." + TO_READ, 4000, 0.125,
             12)]:
        # The distance is that of the default field of view.
        sensor(50, name, title, f"{description}, up to {0.775 * reach:,.0f} m away. It looks along the arrow that "
               f"the editor shows, and draws {power} kW.", outputs,
               f"n Field of View: Its width in turns, from 0.01 to {widest}.|n Yaw: In turns, from -0.5 to 0.5. Above "
               "0, it looks to the right.|n Pitch: In turns, from -0.25 to 0.25. Above 0, it looks down.", powered=True,
               value=1000, logic_gate_subtype=subtype, radar_range=reach, meshes=FRONT_ARROW)
    sensor(56, "sensor_radar_detector", "Radar Detector", "Warns of a radar sensor that sees this vehicle.",
           "b Detected: On while the vehicle is seen.", value=300)

    sensor(51, "microphone", "Microphone", "Picks up voices within 20 m.",
           "a Audio: The voices.|b Transmitting: On while it picks up anyone.", "b Active: Switches it on.",
           powered=True, tags="intercom,voice")
    sensor(52, "speaker", "Speaker", "Plays the voices on an audio link for those within 20 m.",
           "b Playing: On while it carries a voice.",
           "a Audio: The voices to play.", powered=True, radar_range=20, tags="intercom,voice,loudspeaker")
    sensor(54, "transponder", "Transponder", "A beacon that transponder locators receive.", "",
           "b Active: Switches the beacon on.", powered=True, flags=CAN_RENAME, tags="beacon,tracker")
    sensor(55, "transponder_locator", "Transponder Locator", "Pulses faster the nearer a transponder is.",
           "b Pulse: On for one tick per pulse.", "b Active: Switches it on.", powered=True, value=300, tags="beacon")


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
                     {"category": LOGIC, "type": 37, "mass": 1, "value": 100, "tags": "computer,lua"}, [solid(ORIGIN)],
                     [])


def make():
    make_gates()
    make_sensors()
    make_remote_sensors()
    make_microcontroller()
