"""Seats, ladders, buttons, indicators, instrument panels, monitors, lights, cameras, heaters, radars and sonars.

Controls and displays face +y. The n-th node of each type is in the n-th cell, and the first cell is the origin.
"""

import math

from world.lib.definition import (AUDIO, COMPOSITE, DECORATIVE, DISPLAYS, MECHANICS, NUMBER, ON_OFF, ORIGIN, SENSORS,
                                  SPECIALIST_EQUIPMENT, TO_READ, TO_WRITE, VEHICLE_CONTROL, VIDEO, component, electric,
                                  node_in, node_out, span, spread)
from world.lib.mesh import ARROW, DARK, METAL, PAINT, PAINT_2, Mesh, editor_arrow

OWN_PHYSICS, CAN_RENAME = 0x1, 0x2000
WHITE, RED = (235, 235, 235), (220, 40, 30)
BLACK = (10, 10, 10)
LIGHT_COLOR = "The Additive paint mode sets the light's color."


def part(name, title, description, type, category, value, nodes=(), cells=(ORIGIN,), mass=None, **settings):
    cells = sorted(cells, key=lambda cell: cell != ORIGIN)
    component(name, title, description, type=type, category=category, mass=mass or len(cells), value=value, cells=cells,
              nodes=spread(nodes, cells), **settings)


def housing(cells, top=0.08):
    """Returns a box around the cells that leaves room for a control on top."""
    (x0, y0, z0), (x1, y1, z1) = ([0.25 * pick(axis) for axis in zip(*cells)] for pick in (min, max))
    return Mesh().add_box((x0 - 0.125, y0 - 0.125, z0 - 0.125), (x1 + 0.125, y1 + top, z1 + 0.125), PAINT)


def disc(radius, color, height=0.09, thickness=0.02):
    return Mesh().add_cylinder((0, height, 0), 1, radius, thickness, color)


def add_scale(mesh, radius, height):
    """Adds marks at every tenth of a needle's sweep, which is three quarters of a turn. The first, the middle and the last
    one are longer."""
    for tenth in range(11):
        angle = (tenth / 10 - 0.5) * 1.5 * math.pi
        half_width, inner = (0.03, 0.72) if tenth % 5 == 0 else (0.02, 0.82)
        mesh.add_polygon([(radius * (x * math.cos(angle) + z * math.sin(angle)), height,
                           radius * (z * math.cos(angle) - x * math.sin(angle)))
                          for x, z in ((-half_width, inner), (half_width, inner), (half_width, 0.95), (-half_width, 0.95))],
                         DARK)
    return mesh


def make_seats():
    # The on/off outputs are the hotkeys, then the trigger, then "occupied".
    occupied = [node_out(ON_OFF, "Occupied", "On while someone is in the seat.")]
    # The game replaces "$[ACTION]" by the key that the player has bound to it.
    axis_keys = [("left", "right"), ("down", "up"), ("pedal_left", "pedal_right"), ("throttle_down", "throttle_up")]
    stays = (" For a throttle that stays, hold [$[action_trim]], too, until you hold the opposite key for a second. Or set the Axis "
             "Mode to Incremental. Below 0 a motor reverses, so a plane needs a Clamp from 0 to 1 in between.")
    axes = ([f"From -1 ([$[action_{low}]]) to 1 ([$[action_{high}]])." + stays * high.endswith("up")
             for low, high in axis_keys] +
            ["From -1 to 1, with a gamepad or joystick only."] * 4)
    controls = ([node_out(NUMBER, f"Axis {i}", description) for i, description in enumerate(axes, 1)] +
                [node_out(ON_OFF, f"Hotkey {i}", f"On while [$[action_hotkey_{i}]] is held. To switch with it, set its "
                          "Hotkey Mode to Toggle. The seat's list of keys shows the name that you give the linked part.")
                 for i in range(1, 7)] +
                [node_out(ON_OFF, "Trigger", "On while [$[action_trigger]] is held. To switch with it, set the Trigger Mode to "
                          "Toggle.")] + occupied +
                [node_out(COMPOSITE, "Seat Data", "Numbers 1 to 8 are the axes, on/off 1 to 31 the hotkeys, and on/off "
                          "32 the trigger." + TO_READ + " A key that is used this way is in the seat's list of keys only if "
                          "you give it a Label."),
                 node_out(AUDIO, "Headset Microphone", "The occupant's voice."),
                 node_in(AUDIO, "Headset Speaker", "The voices that the occupant hears.")])
    control_names = "axis,hotkey,trigger,headset"
    base, back = span((-1, 0, -1), (1, 0, 1)), span((-1, 1, -1), (1, 3, -1))
    above = span((-1, 1, 0), (1, 3, 1))

    # The occupant is drawn `lowered` meters below their capsule's place, and so sits on the cushion.
    def seat(name, title, description, pose, value, nodes, cells, mesh, offset, eye, flags=0, lowered=0, **settings):
        part(name, title, description, 1, VEHICLE_CONTROL, value, nodes, cells, mass=7, mesh=mesh,
             flags=CAN_RENAME | flags, watertight=False, seat_pose=pose, seat_offset=offset,
             seat_render=(0, -lowered, 0), seat_camera=eye, radar_range=10, **settings)

    def chair():
        return Mesh().add_cells(base, PAINT, 0.01).add_cells(back, PAINT_2, 0.03)

    stick = chair().add_cylinder((0, 0.3, 0.3), 1, 0.02, 0.4, DARK)
    seat("seat", "Pilot Seat",
         "A seat whose controls drive logic outputs. A plane needs a Sensitivity of 30% at Axis 1 and 2. In the air, its "
         "throttle sets the climb. An AI gunner aims the weapon that has the seat's name.",
         0, 100, controls, base + back, stick, (0, 0.55, 0.1), (0, 0.74, 0.05), lowered=0.3, free_cells=above,
         tags="chair,cockpit,joystick,yoke,pedals,driver," + control_names)
    seat("seat_passenger", "Passenger Seat", "A seat without controls.", 1, 50, occupied, base + back, chair(),
         (0, 0.55, 0.1), (0, 0.74, 0.05), lowered=0.3, free_cells=above, tags="chair,bench,sofa")
    column = span((0, 1, 1), (0, 3, 1))
    helm = Mesh().add_cells(base, PAINT, 0.01).add_cells(column, PAINT_2, 0.05).add_cylinder((0, 0.8, 0.15), 2, 0.3, 0.03, METAL)
    seat("seat_helm", "Helm",
         "The controls of a Pilot Seat, worked standing up. Leave at least eight blocks between the deck and a roof.", 2, 100,
         controls, base + column, helm, (0, 0.925, -0.1), (0, 1.625, -0.1), tags="steering wheel,driver," + control_names)
    bed = span((-1, 0, -3), (1, 0, 4))

    def mattress():
        return Mesh().add_cells(bed, PAINT, 0.01).add_box((-0.25, 0.115, -0.8), (0.25, 0.17, -0.5), WHITE)

    blanket = mattress().add_box((-0.36, 0.115, -0.4), (0.36, 0.14, 1.1), PAINT_2)
    seat("seat_bed", "Bed", "Time passes faster while all players sleep. To pull it into a house, add a Handle.", 3,
         100, occupied, bed, blanket, (0, 0.3, 0.1), (0, 0.4, -0.6), tags="bunk")
    seat("seat_medical_bed", "Medical Bed", "Heals whoever lies in it, by 2 % per second.", 3, 300, occupied, bed,
         mattress(), (0, 0.3, 0.1), (0, 0.4, -0.6), seat_health_per_sec=2, tags="hospital,stretcher")
    straps = Mesh().add_box((-0.15, -0.15, -0.15), (0.15, 0.15, 0.15), PAINT_2)
    seat("seat_harness", "Harness", "Holds a rescuer and leaves their hands free.", 4, 80, occupied, [ORIGIN], None,
         (0, 0.375, 0.3), (0, 0.9, 0.3), OWN_PHYSICS, 0.175, meshes={"mesh_0": straps, "mesh_1": straps})
    seat("seat_saddle", "Saddle Seat", "A compact seat with the controls of a Pilot Seat.", 5, 80, controls, base,
         Mesh().add_cells(base, PAINT, 0.01).add_box((-0.12, 0.115, -0.3), (0.12, 0.2, 0.2), DARK), (0, 0.65, 0),
         (0, 1.05, 0.1), lowered=0.3, tags="motorcycle,jet ski," + control_names)


def make_ladder():
    # A run goes along z, and the climber is on the +y side.
    mesh = Mesh().add_cylinder((0, 0.05, 0), 0, 0.018, 0.6, METAL)
    for x in (-0.3, 0.3):
        mesh.add_box((x - 0.025, -0.125, -0.125), (x + 0.025, 0.09, 0.125), PAINT)
    part("ladder", "Ladder", "Two or more in a line form a ladder, with gaps of up to one block. "
         "Swimmers need one where the side is higher than 0.75 m, and those who follow you need one anywhere.", 19, MECHANICS, 10,
         cells=span((-1, 0, 0), (1, 0, 0)), mesh=mesh, watertight=False, rows="z", tags="stairs,steps")


def make_buttons():
    def button(name, title, description, kind, nodes, moving, cells=(ORIGIN,), mesh=None, arrow=None, **settings):
        part(name, title, description, 8, MECHANICS, 10, nodes, cells, mesh=mesh or housing(cells),
             meshes=({"mesh_0": moving} if moving else {}) | ({"mesh_editor_only": arrow} if arrow else {}),
             flags=CAN_RENAME, button_type=kind, **settings)

    def keys(cells):
        mesh = housing(cells)
        for _, _, z in cells:
            for i in range(9):
                x, row = 0.07 * (i % 3 - 1), 0.25 * z + 0.07 * (i // 3 - 1)
                mesh.add_box((x - 0.025, 0.08, row - 0.025), (x + 0.025, 0.1, row + 0.025), DARK)
        return mesh

    state = [node_out(ON_OFF, "State", "On while the button is on.")]
    value = lambda label: node_out(NUMBER, label, "The number that was entered.")
    button("button_push", "Push Button", "On while it is held.", 1, state, disc(0.07, PAINT_2, 0.1, 0.04),
           tags="ignition,start button")
    button("button_toggle", "Toggle Button", "Switches a light, the power of a screen or anything else on or off with each press.", 3, state,
           Mesh().add_box((-0.06, 0.08, -0.06), (0.06, 0.12, 0.06), PAINT_2))
    column = span((0, -1, 0), (0, 1, 0))
    button("button_lever", "Lever", "A handle that slides up and down. Hold its key and look where it should go.", 2,
           [node_out(NUMBER, "Position", "From 0 at the bottom to 1 at the top. It stays where it was put.")],
           Mesh().add_cylinder((0, 0, 0.1), 0, 0.025, 0.18, PAINT_2), column,
           Mesh().add_box((-0.125, -0.375, -0.125), (0.125, 0.375, 0.07), PAINT),
           Mesh().add_polygon([(0.04, 0.2, 0.08), (-0.04, 0.2, 0.08), (0, 0.34, 0.08)], ARROW), tags="throttle,accelerator,pitch,collective,slider")
    button("button_rocker", "Rocker Switch", "Each half is on while it is held.", 4,
           [node_out(ON_OFF, "Up", "On while the upper half is held."),
            node_out(ON_OFF, "Down", "On while the lower half is held.")],
           Mesh().add_box((-0.2, 0.165, -0.07), (0.2, 0.2, 0.07), PAINT_2), span(ORIGIN, (1, 0, 0)),
           arrow=editor_arrow(0.25, to_right=True))
    button("button_keypad_small", "Small Keypad", "Outputs a number that is typed in.", 5, [value("Value")], None,
           mesh=keys([ORIGIN]))
    pair = span(ORIGIN, (0, 0, 1))
    button("button_keypad_large", "Large Keypad", "Outputs two numbers that are typed in.", 6,
           [value("Value A"), value("Value B")], None, pair, keys(pair))


def make_indicators():
    def indicator(name, title, description, kind, nodes, face, meshes, cells=(ORIGIN,), **settings):
        mesh = housing(cells).add_cylinder((0, 0.085, 0), 1, 0.11, 0.01, face)
        if face == WHITE:
            add_scale(mesh, 0.11, 0.0915)
        part(name, title, description, 21, DISPLAYS, 20, nodes, cells, mesh=mesh,
             meshes=meshes, flags=CAN_RENAME, indicator_type=kind, **settings)

    needle = lambda color, y: Mesh().add_box((-0.005, y, -0.01), (0.005, y + 0.005, 0.095), color)
    arrow = {"mesh_editor_only": editor_arrow()}
    switch = [node_in(ON_OFF, "On", "Switches it on."), electric()]
    shown = lambda label: node_in(NUMBER, label, "The number to show.")
    indicator("dial", "Dial", "Shows a number with a needle. You set both ends of its scale.", 0, [shown("Value")],
              WHITE, {"mesh_0": needle(RED, 0.092)} | arrow, tags="gauge,speedometer,fuel gauge")
    indicator("dial_double", "Double Dial", "Shows two numbers on one scale, whose ends you set.", 1,
              [shown("Value"), shown("Value 2")],
              WHITE, {"mesh_0": needle(RED, 0.092), "mesh_1": needle(DARK, 0.098)} | arrow, span(ORIGIN, (0, 0, 1)),
              tags="gauge")
    indicator("indicator_lamp", "Indicator Light", f"Lights up while its input is on. {LIGHT_COLOR}", 2, switch, DARK,
              {"mesh_0": disc(0.07, PAINT, 0.1)}, light_range=1.5,
              tags="turn signal,tail light,brake light,navigation light")
    indicator("buzzer", "Buzzer", "Sounds while its input is on. You choose the sound, such as a siren.", 3, switch,
              DARK, {}, tags="siren,alarm,horn,foghorn,bell")
    indicator("indicator_warning", "Warning Light", "Lights up red while its input is on.", 10, switch, DARK,
              {"mesh_0": disc(0.09, PAINT, 0.105, 0.03)}, light_range=3)


def make_instrument_panel():
    # Each instrument is centered on a quarter of the panel's top, 0.125 m square, with y = 0 on its surface.
    plate = lambda half, color: Mesh().add_box((-half, 0, -half), (half, 0.004, half), color)
    bar = lambda x0, z0, x1, z1, y=0.008, color=PAINT: Mesh().add_box((x0, 0.004, z0), (x1, y, z1), color)
    round_face = lambda radius, color, y=0.002: Mesh().add_cylinder((0, y, 0), 1, radius, 0.004, color)
    arrow = Mesh().add_polygon([(-0.035, 0.01, -0.03), (0.035, 0.01, -0.03), (0, 0.01, 0.035)], PAINT)
    meshes = {
        "panel": plate(0.06, DARK), "dial": add_scale(round_face(0.055, WHITE, 0.004), 0.055, 0.007),
        "dial_dynamic": bar(-0.003, 0, 0.003, 0.05, 0.012, RED),
        "dial_backlight": round_face(0.058, PAINT, 0.003), "indicator": round_face(0.045, METAL, 0.004),
        "indicator_dynamic": round_face(0.036, PAINT, 0.008), "gauge": bar(-0.02, -0.052, 0.02, 0.052, 0.006),
        "gauge_dynamic": bar(-0.03, -0.003, 0.03, 0.003, 0.012, RED),
        "gauge_backlight": bar(-0.024, -0.056, 0.024, 0.056, 0.005),
        "button": round_face(0.045, METAL, 0.004), "button_dynamic": bar(-0.028, -0.028, 0.028, 0.028, 0.02),
        "seven_segment": plate(0.055, BLACK), "arrow_up": plate(0.05, METAL), "arrow_up_dynamic": arrow,
        "flip_button": round_face(0.025, METAL, 0.004), "flip_button_dynamic": bar(-0.006, -0.006, 0.006, 0.006, 0.035),
        "radial": round_face(0.058, BLACK, 0.003), "radial_dynamic": bar(-0.012, 0.035, 0.012, 0.052),
        "bar": plate(0.055, BLACK), "bar_dynamic": bar(-0.03, -0.005, 0.03, 0.005),
    }
    # Segments a to g: top, upper right, lower right, bottom, lower left, upper left, middle.
    for i, (x, z) in enumerate([(0, 2), (1, 1), (1, -1), (0, -2), (-1, -1), (-1, 1), (0, 0)], 1):
        width, height = (0.004, 0.017) if x else (0.018, 0.004)
        meshes[f"seven_segment_seg_{i}"] = bar(0.023 * x - width, 0.022 * z - height, 0.023 * x + width, 0.022 * z + height)
    for name, mesh in meshes.items():
        mesh.write(f"meshes/component_instrument_display_{name}.mesh")
    part("instrument_panel", "Instrument Panel", "Four small instruments or switches, each for one channel of a "
         "composite link. The Additive paint mode sets their colors.", 38, DISPLAYS,
         50, [node_out(COMPOSITE, "Output", "The input, with the switches' channels set." + TO_READ),
              node_in(COMPOSITE, "Input", "The values to show." + TO_WRITE), electric()], [ORIGIN, (0, -1, 0)],
         mesh=housing([ORIGIN, (0, -1, 0)], 0.09), flags=CAN_RENAME, composite_type=2, tags="gauge,switch,dashboard",
         meshes={"mesh_editor_only": editor_arrow()})


def make_monitors():
    for width, height in (1, 1), (2, 2), (3, 2), (5, 3):
        cells = span(ORIGIN, (width - 1, 0, height - 1))
        part(f"monitor_{width}x{height}", f"Monitor {width}x{height}",
             f"A touch screen for a camera, or for a script that draws {32 * width} by {32 * height} pixels.", 43,
             DISPLAYS, 50 * len(cells),
             [node_in(ON_OFF, "Power Switch", "Switches the screen on. Without this, it stays dark."),
              node_in(VIDEO, "Video", "The image to show."),
              node_out(COMPOSITE, "Touch", "On/off 1 is a touch, and numbers 1 and 2 its place from the left and the "
                       "top, from 0 to 1. On/off 2 and numbers 3 and 4 are a second touch." + TO_READ),
              electric()], cells, flags=CAN_RENAME, tags="screen,display,tv,map,chart,navigation", monitor_border=0.015, monitor_inset=0.02,
             mesh=housing(cells, 0.1).add_box((-0.11, 0.09, -0.11), (0.25 * width - 0.14, 0.102, 0.25 * height - 0.14),
                                              BLACK),
             meshes={"mesh_editor_only": editor_arrow(0.125 * (width - 1), 0.25 * (height - 1) + 0.04)})


def make_lights():
    switch = [node_in(ON_OFF, "Light Switch", "Switches the light on."), electric()]
    lens = {"mesh_0": disc(0.09, PAINT, 0.1, 0.04)}
    part("light_small", "Small Light", f"Lights its surroundings, up to 8 m away. {LIGHT_COLOR}", 10,
         SPECIALIST_EQUIPMENT, 20, switch, tags="lamp,bulb,lantern",
         mesh=housing([ORIGIN]), meshes=lens, light_type=0, light_intensity=1, light_range=8, light_position=(0, 1, 0))
    spot = {"light_type": 1, "light_intensity": 4, "light_range": 80, "light_fov": 0.8}
    part("light_spot", "Spotlight", f"Casts a cone of light out of its top, 80 m far. {LIGHT_COLOR}", 10,
         SPECIALIST_EQUIPMENT, 50, switch, tags="lamp,headlight,fog light",
         mesh=housing([ORIGIN]).add_cylinder((0, 0.1, 0), 1, 0.12, 0.03, DARK), meshes=lens, light_position=(0, 1, 0), **spot)
    part("light_search", "Searchlight", f"A spotlight that tilts by up to 45 degrees each way. {LIGHT_COLOR}", 11,
         SPECIALIST_EQUIPMENT, 150,
         switch + [node_in(NUMBER, "Rotation", "From -1, which tilts it up, to 1, down.")], span(ORIGIN, (0, 1, 0)),
         mesh=Mesh().add_cells([ORIGIN]).add_cylinder((0, 0.25, 0), 0, 0.11, 0.22, PAINT), # hides the lens from behind
         meshes={"mesh_0": Mesh().add_cylinder((0, 0, 0.1), 2, 0.07, 0.04, PAINT)},
         tags="lamp,floodlight", light_position=(0, 1, 0), light_forward=(0, 0, 1), dynamic_body_position=(0, 1, 0),
         dynamic_rotation_axes=(1, 0, 0), dynamic_min_rotation=round(-math.pi / 4, 4),
         dynamic_max_rotation=round(math.pi / 4, 4), **spot)


def make_equipment():
    contacts = node_out(COMPOSITE, "Contacts", "On/off 1 is the first contact, with numbers 1 to 4: its distance "
                        "in meters, azimuth and elevation in turns, above 0 to the right and the top, and strength. The "
                        "next ones follow, up to eight." + TO_READ)
    part("camera", "Camera", "Films along its top, for a monitor.", 42, SENSORS, 500,
         [node_out(VIDEO, "Video", "The image."), node_in(NUMBER, "Zoom", "From 0, wide, to 1, which enlarges 14 "
                                                          "times."), electric()],
         mesh=housing([ORIGIN]).add_cylinder((0, 0.1, 0), 1, 0.06, 0.05, DARK), flags=CAN_RENAME, camera_fov_min=1.22,
         camera_fov_max=0.1)
    part("heater", "Heater", "Warms everyone within 10 m.", 39, SPECIALIST_EQUIPMENT, 50, tags="heating",
         nodes=[node_in(ON_OFF, "On", "Switches the heater on."), electric()], mesh=housing([ORIGIN]),
         meshes={"mesh_0": Mesh().add_box((-0.09, 0.08, -0.09), (0.09, 0.1, 0.09), PAINT)})
    on_monitor = "To see them on a monitor, copy the script from the Help of a microcontroller's Lua Script."
    part("radar", "Radar", "Finds targets above water, up to 8 km away. It sweeps around, or looks to its front if you "
         f"set it. {on_monitor}", 56, SENSORS, 1500, [contacts, electric()],
         span(ORIGIN, (0, 1, 0)), mass=6, mesh=Mesh().add_cells([ORIGIN]).add_cylinder((0, 0.17, 0), 1, 0.03, 0.1, METAL),
         meshes={"mesh_0": Mesh().add_box((-0.12, 0.21, -0.02), (0.12, 0.35, 0.02), PAINT_2),
                 "mesh_editor_only": editor_arrow(z=0.06)}, radar_range=8000,
         radar_speed=0.005)
    part("sonar", "Sonar", f"Hears engines and pings up to 3 km away, while it is under water. {on_monitor}", 57,
         SENSORS, 1000, [contacts, node_in(ON_OFF, "Ping", "Emits a ping that other sonars hear."), electric()], mass=4,
         mesh=Mesh().add_cylinder(ORIGIN, 1, 0.12, 0.25, PAINT, top_radius=0.08),
         meshes={"mesh_editor_only": editor_arrow()}, radar_range=3000)
    part("display_stand", "Display Stand", "A decorative stand with a spare number socket.", 12, DECORATIVE, 5,
         [node_in(NUMBER, "Input", "Has no effect.")],
         mesh=housing([ORIGIN], 0).add_cylinder((0, 0.06, 0), 1, 0.1, 0.12, PAINT_2))


def make():
    make_seats()
    make_ladder()
    make_buttons()
    make_indicators()
    make_instrument_panel()
    make_monitors()
    make_lights()
    make_equipment()
