"""Engines, jet engines, propellers, rotors, control surfaces, the gyro and the parachute."""

from world.lib.definition import (BACK, DOWN, FLUID, FRONT, JET_ENGINES, LEFT, NUMBER, ON_OFF, ORIGIN, POWER,
                                  PROPULSION, RIGHT, SPECIALIST_EQUIPMENT, UP, VEHICLE_CONTROL, box, electric, node_in,
                                  node_out, span)
from world.lib.mechanics import CAN_RENAME, HAS_PHYSICS, part, sounds
from world.lib.mesh import ARROW, DARK, EMBER, METAL, PAINT, Mesh, block
from world.lib.power_budget import ENGINE_FORCE, ENGINE_KW, STARTER_KJ
from world.lib.xml import element, vector

WATER, SINGLE_INPUT, REACTION_TORQUE = 2, 4, 0x40000000
AIR_LIFT = 0x8000
NO_ROTOR_BODY = 0x80000  # two opposed rotors put no torque on the vehicle
VECTORING = 1 << 21


def make_engine(name, title, mass, value, least_length, least_width, advice=""):
    """`least_length` and `least_width` are those of a boat, in blocks, which full power doesn't flip."""
    mesh = block(*box(3, 3, 3))
    for x in (-0.26, 0.26) if name == "engine_diesel" else (0.26,):  # a bank of cylinders on each side, or on one
        mesh.add_box((x - 0.08, 0.36, -0.33), (x + 0.08, 0.374, 0.33), METAL)
    part(name, title, f"A diesel engine of {ENGINE_KW[name]:,} kW. It needs a battery to start it, and fuel and Fluid "
         "Ports for air and exhaust, unless the world's settings make charge and fuel infinite. If heat does damage "
         "there, it also needs a radiator. To go backward, add a Gearbox whose Ratio (On) is Reverse 1:1. It flips boats "
         f"shorter than {least_length} blocks or narrower than {least_width} unless you lower its Max Power.{advice}", type=5, category=PROPULSION,
         tags="motor,diesel,inboard,outboard", mass=mass, value=value,
         flags=CAN_RENAME, cells=box(3, 3, 3),
         engine_max_force=ENGINE_FORCE[name],
         electric_magnitude=STARTER_KJ, dynamic_rotation_axes=(0, 0, 1), dynamic_body_position=(0, 0, 1),
         mesh=mesh, meshes={"mesh_0": Mesh().add_box((-0.3, -0.03, 0.125), (0.3, 0.03, 0.14), METAL)},
         nodes=[node_in(NUMBER, "Throttle", "From 0 to 1. The engine needs more than 0.1 to keep running."),
                node_in(ON_OFF, "Starter", "Cranks the engine. Open the throttle first, or the engine stops again. The starter "
                        "may stay on, but without throttle it drains the battery."),
                node_out(NUMBER, "RPS", "Revolutions per second."),
                node_out(NUMBER, "Temperature", "Degrees Celsius. Above 115 the engine can take damage."),
                electric("Power for the starter."),
                node_out(POWER, "Power", "The drive shaft. If the wheels on it stop, so does the engine, unless a Clutch parts them.",
                         (0, 0, -1), BACK),
                node_in(FLUID, "Fuel", "Diesel, from a tank.", (-1, 0, 0), LEFT),
                node_in(FLUID, "Air", "From a Fluid Port in the open air.", (0, 1, 0), UP),
                node_in(FLUID, "Coolant In", "From the radiator's outlet.", (-1, -1, 1), FRONT),
                node_out(FLUID, "Coolant Out", "To the radiator's inlet. It needs no pump.", (1, -1, 1), FRONT),
                node_out(FLUID, "Exhaust A", "To a Fluid Port. One of the two exhausts is enough.", (1, 0, -1), RIGHT),
                node_out(FLUID, "Exhaust B", "To a Fluid Port. One of the two exhausts is enough.", (1, 0, 1), RIGHT)],
         extra=[sounds(engine=150, starter=40)])


def thrust_arrow(is_upward):
    """Returns the arrow that the editor shows above a propeller."""
    shaft = Mesh().add_cylinder((0, 0.75, 0), 1, 0.02, 0.3, ARROW)
    if is_upward:
        return shaft.add_cylinder((0, 0.97, 0), 1, 0.07, 0.14, ARROW, top_radius=0.002)
    return shaft.add_cylinder((0, 0.53, 0), 1, 0.002, 0.14, ARROW, top_radius=0.07)


def make_screw(name, title, description, radius, force, efficiency, flags, mass, value, **settings):
    """Writes a propeller whose blades are part of its hub mesh. It pushes toward its mount, along -y."""
    hub = Mesh().add_cylinder((0, 0.25, 0), 1, 0.06, 0.25, METAL)
    hub.add_box((-radius, 0.24, -radius / 5), (radius, 0.26, radius / 5), METAL)
    hub.add_box((-radius / 5, 0.24, -radius), (radius / 5, 0.26, radius), METAL)
    has_pitch = not flags & WATER
    part(name, title, description, type=2, category=PROPULSION, mass=mass, value=value, flags=flags,
         passable_cells=[UP], meshes={"mesh_0": hub, "mesh_editor_only": thrust_arrow(False)}, force_dir=(0, -1, 0),
         force_emitter_max_force=force, force_emitter_default_pitch=int(not has_pitch),
         force_emitter_blade_physics_length=radius, force_emitter_blade_efficiency=efficiency,
         compartment_sample_pos=UP,
         nodes=[node_in(POWER, "Power", "The drive shaft.", side=DOWN)] +
               [node_in(NUMBER, "Pitch", "Blade pitch, from -1 to 1. Above 0, it pushes toward its mount, as its yellow arrow shows. "
                        "Below 0, it pulls away.")] * has_pitch,
         extra=[sounds(force_emitter=150) if has_pitch else sounds(low=30, mid=40, high=60)], **settings)


def make_rotor(name, title, description, length, force, flags, mass, value):
    blade = Mesh().add_box((-length, -0.015, -0.12), (0, 0.015, 0.12), METAL)
    hub = Mesh().add_cylinder((0, 0.3, 0), 1, 0.25, 0.12, METAL)
    if flags == NO_ROTOR_BODY:  # the lower of two hubs
        hub.add_cylinder((0, 0.17, 0), 1, 0.2, 0.06, DARK)
    part(name, title, f"{description} In flight, keep its motor at full throttle, such as with a Lever: the gyro sets the "
         "lift.", type=2, category=PROPULSION, mass=mass, value=value, tags="helicopter,blades",
         flags=HAS_PHYSICS | CAN_RENAME | flags, cells=span((0, -2, 0), ORIGIN), passable_cells=[UP],
         meshes={"mesh_0": hub, "mesh_1": blade,
                 "mesh_editor_only": thrust_arrow(True)},
         force_dir=UP, force_emitter_max_force=force, force_emitter_blade_height=0.3,
         force_emitter_blade_physics_length=length, compartment_sample_pos=(0, 2, 0),
         nodes=[node_in(NUMBER, label, f"From -1 to 1, usually from a gyro's Stabilized {label}. Above 0, it {does}.")
                for label, does in {
                   "Roll": "leans to the right. One mirrored from left to right needs a Numerical Inverter here",
                   "Pitch": "lowers the nose. One mirrored from front to back needs a Numerical Inverter here",
                   "Collective": "lifts"}.items()] +
               [node_in(POWER, "Power", "The drive shaft.", (0, -2, 0), DOWN),
                node_out(POWER, "Power Out", "Passes the shaft on, for a tail rotor. An engine here doesn't turn this rotor.",
                         (0, -2, 0), BACK)],
         extra=[sounds(force_emitter=400)])


def jet_connections(key, sides):
    return element(f"jet_engine_connections_{key}", {},
                   [element("j", {}, [vector("pos", ORIGIN), vector("normal", side)]) for side in sides])


def disc(mouth=0, top_radius=0.375, bands=(), color=METAL):
    """Returns the body of a jet engine's module, with an opening of radius `mouth` at its top and bands at heights."""
    mesh = Mesh().add_cylinder(ORIGIN, 1, 0.375, 0.25, PAINT, top_radius=top_radius)
    for height in bands:
        mesh.add_cylinder((0, height, 0), 1, 0.38, 0.03, color)
    return mesh.add_cylinder((0, 0.122, 0), 1, mouth, 0.01, DARK) if mouth else mesh


def make_jet_module(name, title, description, kind, nodes=(), inlets=(DOWN,), outlets=(UP,), cells=box(3, 1, 3),
                    mesh=None, **arguments):
    gauges = [node_out(NUMBER, "Pressure", "Gas at the outlet."), node_out(NUMBER, "Temperature", "Heat at the outlet, not in degrees."),
              node_out(NUMBER, "RPS", "Spool speed, in revolutions per second. Above 200 the engine can take damage.")]
    outputs = [] if kind == 5 else gauges[::2] if kind == 0 else gauges
    audible_ranges = {1: 100, 2: 500, 3: 300, 4: 800}  # of the modules that make a sound
    part(name, title, description, type=34, category=JET_ENGINES, mass=2 * len(cells), value=60 * len(cells),
         cells=cells, tags="jet engine", jet_engine_component_type=kind, engine_max_force=500, nodes=[*nodes, *outputs],
         mesh=mesh or disc(),
         extra=[jet_connections("prev", inlets), jet_connections("next", outlets)] +
               ([sounds(jet_engine=audible_ranges[kind])] if kind in audible_ranges else []), **arguments)


def make_jet_engine():
    fan = {"mesh_0": Mesh().add_box((-0.35, 0.125, -0.05), (0.35, 0.14, 0.05), METAL)}
    flame = Mesh().add_cylinder((0, 0.4, 0), 1, 0.25, 0.5, PAINT, top_radius=0.05)
    fuel = node_in(FLUID, "Fuel", "Jet fuel.", (1, 0, 0), RIGHT)
    spoiler = node_in(NUMBER, "Thrust Spoiler", "From 0, full thrust, to 1, none.")
    intake = "Takes in air at its top. Its bottom joins the bottom of a Jet Compressor."
    for name, title, description, length, mouth in (
            ("small", "Jet Intake", intake, 0.5, 0.25),
            ("large", "Jet Fan Intake", intake + " Its fan adds thrust.", 1, 0.36)):
        make_jet_module(f"jet_engine_intake_{name}", title, description, 0, inlets=(), outlets=(DOWN,), mesh=disc(mouth), meshes=fan,
                        force_emitter_blade_physics_length=length, compartment_sample_pos=UP)
    make_jet_module("jet_engine_compressor", "Jet Compressor", "Starts the engine and compresses its air. Its top "
                    "joins the bottom of a Jet Combustion Chamber.", 1,
                    [node_in(ON_OFF, "Starter", "Spins the engine up with 6 kW of electric power. Keep it on for 15 s, "
                             "with a throttle of at least 0.4. Otherwise, the engine stops again."), electric()],
                    mesh=disc(top_radius=0.31))
    make_jet_module("jet_engine_combustion_chamber", "Jet Combustion Chamber", "Burns jet fuel in compressed air. Its "
                    "top joins the bottom of a Jet Turbine.", 2, [node_in(NUMBER, "Throttle", "From 0 to 1."), fuel],
                    mesh=disc(bands=(-0.1, 0.1), color=EMBER))
    make_jet_module("jet_engine_turbine_small", "Jet Turbine", "Drives the compressor, a shaft and a generator. Its "
                    "top joins the bottom of an exhaust.", 3,
                    [electric("The power that it makes."),
                     node_out(POWER, "Power", "The output shaft.", (-1, 0, 0), LEFT)], electric_magnitude=0.05,
                    mesh=disc(bands=(-0.1, 0.1)))
    make_jet_module("jet_engine_exhaust_basic", "Jet Exhaust", "Blows hot gas out of its top, which pushes the other "
                    "way. On a plane, place it level with the wings: if it is higher, it presses the nose down. On deck, it "
                    "flips boats shorter than 30 blocks or narrower than 11. One 20 long and 9 wide takes half of the "
                    "throttle.", 4, [spoiler], outlets=(), mesh=disc(0.25, 0.31), meshes={"mesh_0": flame})
    make_jet_module("jet_engine_exhaust_afterburner", "Jet Afterburner",
                    "A Jet Exhaust that can burn more fuel for more thrust.", 4,
                    [spoiler, node_in(ON_OFF, "Afterburner", "Adds half of the thrust."), fuel], outlets=(),
                    mesh=disc(0.3, bands=(0.1,), color=EMBER), meshes={"mesh_0": flame})
    make_jet_module("jet_engine_exhaust_rotating", "Rotating Jet Exhaust",
                    "A Jet Exhaust that blows to one side, which can be turned.", 4,
                    [spoiler, node_in(NUMBER, "Rotation", "Half a turn each way, from -1 to 1. At 0, it blows to its "
                                      "front, and above 0 to the right of that, or to the left if it is mirrored."),
                     electric()], outlets=(), flags=VECTORING, passable_cells=span((0, 1, 0), (0, 3, 0)),
                    meshes={"mesh_0": Mesh().add_cylinder((0, 0.625, 0.1), 2, 0.3, 0.7, METAL),
                            "mesh_1": Mesh().add_cylinder((0, 0.625, 0.7), 2, 0.25, 0.5, PAINT, top_radius=0.05)})
    for name, title, way, sides in (("straight", "Straight", "straight on", (UP, DOWN)),
                                    ("angle", "Angled", "around a corner", (FRONT, DOWN)),
                                    ("t", "T-Shaped", "to or from two parts", (LEFT, RIGHT, DOWN))):
        make_jet_module(f"jet_engine_duct_{name}", f"{title} Jet Duct",
                        f"Carries gas between jet engine parts, {way}.", 5,
                        inlets=(), outlets=sides, cells=[ORIGIN], mesh=block().add_discs(sides, 0.09, METAL),
                        rows="y" if name == "straight" else "")


def make_surface(name, title, description, sense, height, area, flags, mass, value, **settings):
    """Writes a surface that stands along y and turns about it, with x as its normal. `sense` says what it does above 0."""
    part(name, title, description, type=18, category=VEHICLE_CONTROL, mass=mass, value=value, flags=flags,
         passable_cells=span((0, 1, 0), (0, height, 0)), dynamic_rotation_axes=UP, dynamic_side_axis=RIGHT,
         dynamic_min_rotation=-0.785, dynamic_max_rotation=0.785, rudder_surface_area=area,
         compartment_sample_pos=(0, 2, 0),
         meshes={"mesh_0": Mesh().add_box((-0.02, 0.125, -0.3), (0.02, 0.125 + 0.25 * height, 0.12), PAINT)},
         nodes=[node_in(NUMBER, "Rotation", f"From -1 to 1. {sense}"), electric()], **settings)


def make():
    make_engine("engine", "Small Engine", 30, 300, 30, 11, " A boat 9 blocks wide takes 10% if it is 15 long, and "
                "20% from 19 on. With full power, a light car spins round: 15% is enough.")
    make_engine("engine_diesel", "Large Engine", 80, 900, 30, 11, " With a Large Propeller, it needs a boat 60 long and 15 "
                "wide.")
    make_jet_engine()

    spray = {"particle_direction": UP, "particle_offset": (0, 0.3, 0), "tags": "boat,ship,screw,bow thruster,outboard motor"}
    make_screw("propeller", "Propeller", "Pushes a boat while it is under water. Place it in the middle of the stern, below the water line: a single one off "
               "the middle turns the boat. It reverses with its shaft. "
               "A strong motor flips a short or narrow boat over. The sizes that motors and engines name are for hulls "
               "no higher than half their width, with the propeller at most 2 blocks below.", 0.3, 1000, 0.007, WATER, 3, 50, **spray)
    make_screw("large_propeller", "Large Propeller",
               "Pushes a ship, with five times the thrust of a Propeller at the same speed. Place it like one. On an electric motor, it makes "
               "a boat no faster, but needs half the charge. It flips short boats over more easily: on such a motor, halve "
               "their throttle.", 0.7, 5000, 0.015, WATER, 12, 200, **spray)
    make_screw("aircraft_propeller", "Aircraft Propeller", "An air screw. It gives no thrust until its "
               "pitch is set. In front of its motor, link a Constant Number of -1 there, or the plane goes backward. The yellow arrow shows the thrust at a "
               "pitch above 0. At speed it pulls much better than it pushes. "
               "Between the seat's throttle and the motors, put a Clamp from 0 to 1: in reverse, a plane falls. To take off, a light "
               "plane needs a gyro, Simple Wheels and two propellers, each on a Large Electric Motor. Place them level with the center "
               "of mass, which Display Options can show. If they are higher, they press the nose down.", 1,
               2000, 0.008, SINGLE_INPUT, 6, 200, tags="airplane")
    make_screw("tail_rotor", "Tail Rotor", "Keeps a Rotor from turning the helicopter. Put it on the right side of "
               "the tail, 12 to 15 blocks behind the Rotor. Link a Function (3 inputs) to its pitch: x+0.6*y, where x is a "
               "gyro's Stabilized Yaw and y its Stabilized Collective. It also pushes the helicopter to the left: between "
               "the seat and the gyro's Roll, put a Function of x+0.3.", 0.6, 500, 0.009, SINGLE_INPUT, 3, 120,
               tags="helicopter")
    make_rotor("large_rotor", "Rotor", "Lifts a helicopter. It also turns it, which a Tail Rotor has to counter. Place it "
               "above the center of mass, which Display Options can show, with its Power Out toward the tail.", 3, 8000, REACTION_TORQUE, 20, 600)
    make_rotor("rotor_coaxial_light", "Coaxial Rotor", "Lifts a helicopter without turning it. A Tail Rotor is only "
               "needed to steer. Place it above the center of mass, which Display Options can show, with its Power Out "
               "toward the tail.", 3, 8000, NO_ROTOR_BODY, 30, 900)

    make_surface("rudder", "Rudder", "Steers a boat. Place it in the middle of the stern, below the water line, in "
                 "front of the propeller or behind it.",
                 "At the stern, values above 0 steer to the right if it hangs down, and to the left if it stands up.",
                 3, 0.02, 0, 4, 30, tags="boat,ship")
    make_surface("control_surface_medium", "Control Surface",
                 "Steers an aircraft. On a side it lies flat like a wing, and elsewhere it is a fin. Build the wings of "
                 "Floats, whose flat tops lift at speed: 33 x 10 carry 370 kg at 42 m/s. A slower plane drops: keep its "
                 "throttle open until it is just above the runway. The center of mass belongs under the wings' middle or a "
                 "block behind it, and two pairs of elevators at the tail. Logic blocks on only one wing make the plane turn. "
                 "With symmetry, place the left one of a pair. On water, a plane is too slow to take off.",
                 "Above 0, a surface on the pilot's left side pushes up, and so does its mirror image. So two elevators share a "
                 "signal, which lowers the nose, but the right aileron needs a Numerical Inverter. Without symmetry, one on the "
                 "right side pushes down, so only the right elevator needs one. A fin that stands up at the tail steers to the "
                 "left, and needs one, too.", 4, 1, AIR_LIFT, 4, 60,
                 tags="wings,ailerons,elevators,flaps,tailplane,spoiler,airplane,aircraft")

    axes = {"Roll": "leans to the right", "Pitch": "lowers the nose", "Yaw": "turns to the right"}
    part("gyro", "Gyro", "Stabilizes a helicopter or a plane. With Auto Hover on, a balanced plane levels its wings by itself. "
         "A helicopter needs Auto Hover on, and below 500 kg the gyro's roll and pitch at 10%. If it swings, lower them. If "
         "it climbs by itself, lower the max throttle. If it leans while it sinks and turns, raise the min throttle to "
         "20%. Before you get out, lower its motor's lever, or it tips over or flies off.", type=14,
         tags="helicopter,airplane,aircraft,stabilizer,autopilot,collective",
         category=VEHICLE_CONTROL, mass=5, value=250,
         flags=CAN_RENAME, cells=box(3, 1, 3),
         mesh=block(*box(3, 1, 3)).add_discs([UP], 0.3, DARK).add_cylinder((0, 0.125, 0), 1, 0.2, 0.006, METAL),
         nodes=[node_in(NUMBER, axis, f"The pilot's command, from -1 to 1. Above 0, it {does}.")
                for axis, does in {**axes, "Lift": "climbs"}.items()] +
               [node_out(NUMBER, f"Stabilized {axis}", "For a rotor. A control surface that answers the wrong way needs a "
                                                       "Numerical Inverter here, not at the command.")
                for axis in ("Roll", "Pitch")] +
               [node_out(NUMBER, "Stabilized Yaw", "For a Tail Rotor. A fin that stands up at the tail needs a Numerical "
                                                   "Inverter here, or the nose swings from side to side.")] +
               [node_out(NUMBER, "Stabilized Collective", "For a rotor.")] +
               [node_in(ON_OFF, "Auto Hover", "Also counters tilt and drift. A helicopter tips over without it."),
                electric()])
    part("parachute", "Parachute", "Slows a falling vehicle. It works once. Heavy vehicles need several.", type=35,
         category=SPECIALIST_EQUIPMENT, mass=4, value=100, flags=CAN_RENAME,
         nodes=[node_in(ON_OFF, "Arm", "Opens the parachute above 20 m/s. It has to stay on.")],
         meshes={"mesh_0": Mesh().add_box((-0.1, 0.12, -0.1), (0.1, 0.16, 0.1), DARK),
                 "mesh_1": Mesh().add_cylinder((0, 1.2, 0), 1, 1, 0.4, PAINT, top_radius=0.3),
                 "mesh_editor_only": Mesh().add_box((-0.1, 0.12, -0.1), (0.1, 0.125, 0.1), DARK)})
