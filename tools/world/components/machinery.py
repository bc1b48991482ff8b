"""Fluid, electric and power train parts, radios, tools and other small machinery."""

from world.components.batteries import describe_charge
from world.lib.power_budget import BATTERY_KG, BATTERY_KJ, GENERATOR_KW, MOTOR_KW, SOLAR_KW, per_tick
from world.lib.definition import (AUDIO, BACK, COMPOSITE, DECORATIVE, DOWN, ELECTRIC, ELECTRICS, FLUID, FLUIDS, FRONT,
                                  LEFT, MECHANICS, NUMBER, ON_OFF, ORIGIN, POWER, PROPULSION, RIGHT, SENSORS,
                                  SPECIALIST_EQUIPMENT, TO_READ, TO_WRITE, UP, VIDEO, box, component, electric, node_in,
                                  node_out, span)
from world.lib.mesh import DARK, EMBER, METAL, PAINT, Mesh, block

RENAMEABLE = 0x2000
OWN_PHYSICS = 1
AHEAD = (0, 0, 1)


def housing(cells, axis=2, radius=0.11, ports=(True, True)):
    """Returns a painted cylinder along the cells, with a metal core that ends just behind the ports.

    `ports` tells whether its negative and its positive end have one.
    """
    low, high = min(c[axis] for c in cells), max(c[axis] for c in cells)
    center = [(min(c[i] for c in cells) + max(c[i] for c in cells)) * 0.125 for i in range(3)]
    length = (high - low + 1) * 0.25
    mesh = Mesh().add_cylinder(center, axis, radius, length - 0.06, PAINT)
    hidden = [0 if port else 0.05 for port in ports]
    center[axis] += (hidden[0] - hidden[1]) / 2
    return mesh.add_cylinder(center, axis, 0.06, length - 0.01 - sum(hidden), METAL)


def hand_wheel():
    return Mesh().add_box((-0.1, 0.11, -0.02), (0.1, 0.14, 0.02), METAL)


def inline_fluid(outlet=ORIGIN):
    return [node_in(FLUID, "Inlet", "Takes fluid in.", side=BACK),
            node_out(FLUID, "Outlet", "Lets fluid out.", outlet, FRONT)]


def make_fluid_parts():
    def water(name, title, description, kind, mass, value, **rest):
        component(name, title, description, type=24, category=FLUIDS, mass=mass, value=value,
                  water_component_type=kind, flags=RENAMEABLE, **rest)

    pipe = [node_in(FLUID, "Fluid", "Connects to the pipes.", side=DOWN)]
    level = node_out(NUMBER, "Amount", "The contents, in liters.")
    flow = node_out(NUMBER, "Flow", "The flow, in liters per second.")
    water("fluid_port", "Fluid Port", "Opens the pipes to the air, the sea or the compartment above it. Below the "
          "waterline, the sea comes in: put a valve or a pump between the sea and a compartment. An engine needs one for "
          "its air and one for its exhaust. If it passes only oil, it skims an oil spill.", 0, 1, 5,
          tags="air intake,exhaust,vent,drain,bilge,skimmer",
          nodes=pipe, compartment_sample_pos=UP, mesh=housing([ORIGIN], 1).add_discs([UP], 0.09, DARK))
    water("fluid_spawner", "Compartment Tank Port",
          "Turns the compartment above it into a tank. Below the waterline, sea water comes in through an open valve, or "
          "much faster through a pump, and has to be pumped out. A boat dives only if full tanks make it heavier than the "
          "water that it displaces. Large batteries are good ballast. A new tank is full of fresh water, unless you choose "
          "another fluid or level. Each port of a tank fills it, so choose them for all of its ports.", 7, 1, 10,
          tags="ballast,submarine,fuel tank", nodes=[*pipe, level],
          compartment_sample_pos=UP, mesh=housing([ORIGIN], 1))
    water("solid_filler", "Compartment Filler", "Makes the compartment above it solid, so that it can't fill with "
          "water.", 19, 1, 10, compartment_sample_pos=UP, mesh=block().add_discs([UP], 0.09, METAL))
    tank = Mesh().add_box((-0.11, -0.115, -0.11), (0.86, 0.865, 0.86), PAINT)
    for x in (-0.125, 0.825):
        for z in (-0.125, 0.825):
            tank.add_box((x, -0.125, z), (x + 0.05, 0.875, z + 0.05), METAL)
    bottle = Mesh().add_cylinder((0, 0.1, 0), 1, 0.12, 0.44, PAINT).add_cylinder((0, 0.34, 0), 1, 0.04, 0.06, METAL)
    for name, title, kind, cells, value, mesh in (
            ("fluid_tank_medium", "Medium Fluid Tank", 8, span(ORIGIN, (3, 3, 3)), 120, tank),
            ("fluid_tank_pressure", "Pressure Tank", 8, span(ORIGIN, (0, 1, 0)), 20, bottle)):
        water(name, title, f"Holds {len(cells) * 15.625:,.0f} liters of fresh water, or of another fluid that you choose "
              "in its properties. Diesel and jet fuel that mix turn into crude oil. A new tank is full: to pump "
              "another fluid into it, set its Fluid Level to 0. If fuel is missing in a new vehicle, return "
              "it to its workbench for more.",
              kind, len(cells), value, cells=cells, nodes=[*pipe, level], tags="fuel,diesel,petrol,gasoline,water,gas tank", mesh=mesh)
    radiator = span(ORIGIN, (0, 2, 1))
    grille = block(*radiator)
    for cell in radiator:
        grille.add_discs([LEFT, RIGHT], 0.1, DARK, cell)
    water("radiator", "Radiator", "Cools the fluid that flows through it, such as an engine's coolant, to the "
          "temperature around it.", 9, 6, 60, cells=radiator, mesh=grille, tags="coolant,cooling,cooler",
          nodes=inline_fluid(AHEAD), compartment_sample_pos=LEFT)
    def inline(color, radius):
        """Returns a pipe's thick piece with a knob on top."""
        return {"mesh": housing([ORIGIN]).add_cylinder((0, 0.11, 0), 1, radius, 0.028, color)}

    between_tanks = " Between tanks, fluid only runs downward, unless a pump moves it."
    water("fluid_valve", "Fluid Valve", "Opens while its input is on." + between_tanks, 2, 1, 15,
          nodes=[*inline_fluid(), node_in(ON_OFF, "Open", "Opens the valve."), flow], **inline(METAL, 0.04))
    water("fluid_valve_variable", "Variable Fluid Valve", "Opens as far as its input says." + between_tanks, 2, 1, 25,
          nodes=[*inline_fluid(), node_in(NUMBER, "Opening", "From 0, closed, to 1, open.")], **inline(METAL, 0.08))
    water("fluid_filter", "Fluid Filter", "Passes only the chosen fluids. Above 300 degrees, crude oil turns into diesel "
          "and jet fuel, which have to be filtered apart before they cool.", 2, 1, 30, nodes=[*inline_fluid(), flow],
          tags="refinery", mesh=housing([ORIGIN]).add_cylinder(ORIGIN, 2, 0.12, 0.1, DARK))
    water("fluid_valve_manual", "Hand Valve", "Is opened and closed by hand." + between_tanks, 21, 1, 10,
          nodes=inline_fluid(), meshes={"mesh_0": hand_wheel()}, mesh=housing([ORIGIN]), tags="tap,faucet")
    water("fluid_pump_manual", "Hand Pump", "Pumps while it is held.", 22, 2, 15, nodes=inline_fluid(),
          meshes={"mesh_0": hand_wheel()}, mesh=block())
    water("water_cannon", "Water Cannon", "Throws the water that a pump presses into its inlet out of the other end, "
          "and puts out fires.", 3, 8, 150, tags="fire hose,sprinkler", cells=[ORIGIN, AHEAD],
          mesh=housing([ORIGIN]).add_cylinder((0, 0, 0.25), 2, 0.05, 0.25, METAL),
          nodes=[node_in(FLUID, "Water", "Takes water in.", side=BACK), node_in(ON_OFF, "Open", "Throws water."), flow])
    # The pressure is in meters of water. Hoses need it to reach a fire 10 m away.
    for name, title, pressure, height, mass, value in (("fluid_pump", "Fluid Pump", 60, 50, 4, 60),
                                                       ("fluid_pump_large", "Large Fluid Pump", 90, 80, 10, 180)):
        cells = [ORIGIN, AHEAD]
        component(name, title, f"Moves fluid from its inlet to its outlet, up to {height} m high. "
                  "While it is off, it keeps sea water out of compartments. Arrows show the way while you hold it. To "
                  "empty a boat, turn it until they point out to sea.", type=25,
                  category=FLUIDS, mass=mass, value=value, tags="bilge", cells=cells, pump_pressure=pressure,
                  flags=RENAMEABLE, mesh=housing(cells, radius=0.12 if name.endswith("large") else 0.09),
                  nodes=[*inline_fluid(AHEAD), node_in(ON_OFF, "On", "Runs the pump."), electric(), flow])


def make_electric_parts():
    def part(name, title, description, kind, mass, value, category=ELECTRICS, **rest):
        component(name, title, description, type=31, category=category, mass=mass, value=value, electric_type=kind,
                  flags=RENAMEABLE, **rest)

    shaft = node_out(POWER, "Shaft", "The drive shaft.", side=BACK)
    output = node_out(NUMBER, "Output", "The power, in kW.")
    generated = electric("The power that it makes, for batteries and consumers.")
    cells = [ORIGIN, AHEAD]
    for name, title, inertia, mass, value in (("motor_small", "Small Electric Motor", 1, 6, 150),
                                              ("motor_large", "Large Electric Motor", 10, 40, 900)):
        advice = " Of all wheels, it only drives Simple Wheels well." if inertia == 1 else ""
        advice += (f" With full throttle, a car on {'them' if advice else 'Simple Wheels'} reaches 140 km/h and rolls over in "
                   "turns. A Function block with x*0.3 between the seat and the motors limits it to 40 km/h. Its steering needs "
                   "one with x*0.2.")
        advice += (" A boat 15 blocks long and 7 wide reaches 9 km/h, or 12 km/h if it is flat, for half an hour on a Small "
                   "Battery."
                   if inertia == 1 else
                   " A boat at least 21 blocks long and 9 wide takes full throttle, for 15 minutes on a Large Battery. A "
                   "shorter one flips, unless you limit it with x*0.4 if it is 15 long, or x*0.5 from 17 on.")
        part(name, title, f"A motor of {MOTOR_KW[name]} kW. It turns a shaft at up to 20 revolutions per second." + advice,
             0, mass, value,
             PROPULSION, cells=cells, electric_magnitude=per_tick(MOTOR_KW[name]), engine_max_force=inertia,
             mesh=housing(cells, radius=0.12 if inertia > 1 else 0.08, ports=(True, False)), tags="engine",
             nodes=[shaft, electric(), node_in(NUMBER, "Throttle", "From -1, backward, to 1, forward. At 0.5, the shaft turns half as "
                                                "fast.")])
    for name, title, inertia, mass, value in (("generator_small", "Small Generator", 1, 8, 120),
                                              ("generator_large", "Large Generator", 10, 40, 700)):
        part(name, title, f"Makes {GENERATOR_KW[name]} kW of electricity from a shaft that turns 20 times per second or "
             "faster.", 1, mass, value, cells=cells, electric_magnitude=per_tick(GENERATOR_KW[name]), engine_max_force=inertia,
             mesh=housing(cells, radius=0.12 if inertia > 1 else 0.08, ports=(True, False))
             .add_box((-0.04, 0, -0.05), (0.04, 0.124, 0.05), DARK), tags="power,alternator,dynamo",
             nodes=[node_in(POWER, "Shaft", "The drive shaft.", side=BACK), generated, output])
    part("battery_large", "Large Battery", describe_charge(BATTERY_KJ["battery_large"]), 2,
         BATTERY_KG["battery_large"], 400, cells=span(ORIGIN, (1, 1, 2)), electric_charge_capacity=BATTERY_KJ["battery_large"],
         tags="power", mesh=block(*span(ORIGIN, (1, 1, 2))).add_discs([UP], 0.06, METAL, UP)
         .add_discs([UP], 0.06, METAL, (1, 1, 0)),
         nodes=[electric("Charges and discharges here."), node_out(NUMBER, "Charge", "How full it is, from 0 to 1.")])
    terminals = [node_in(ELECTRIC, "A", "One side of the switch."),
                 node_in(ELECTRIC, "B", "The other side of the switch.", AHEAD)]
    part("circuit_breaker", "Circuit Breaker", "Connects two circuits; switched by hand.", 3, 2, 20, cells=cells,
         tags="switch,fuse", nodes=terminals, meshes={"mesh_0": hand_wheel()})
    part("electric_relay", "Relay", "Connects two circuits while its input is on.", 4, 2, 30, cells=cells,
         tags="switch", mesh=block(*cells).add_discs([UP], 0.06, METAL).add_discs([UP], 0.06, METAL, AHEAD),
         nodes=[*terminals, node_in(ON_OFF, "Close", "Connects the circuits.")])
    panel = box(3, 1, 3)
    part("solar_cell", "Solar Panel", f"Makes up to {SOLAR_KW} kW of electricity in daylight, the most at noon, "
         "whichever way it faces.", 5, 4, 250, cells=panel, tags="power", rows="xz", electric_magnitude=per_tick(SOLAR_KW),
         nodes=[generated, output],
         mesh=Mesh().add_cells(panel, inset=0.005).add_box((-0.35, 0.1, -0.35), (0.35, 0.126, 0.35), (20, 30, 90)))


def make_power_train():
    def part(name, title, description, kind, value, nodes, mesh, **rest):
        component(name, title, description, type=33, category=MECHANICS, mass=3, value=value, nodes=nodes,
                  torque_component_type=kind, flags=RENAMEABLE, mesh=mesh, **rest)

    ends = [node_in(POWER, "Input", "The driving shaft.", side=BACK),
            node_out(POWER, "Output", "The driven shaft.", side=FRONT)]
    part("gearbox", "Gearbox", "Changes a shaft's speed by one of two ratios, which you set, or reverses it. 3:1 makes "
         "it slower and stronger, so that an engine can start a car without stalling. At first, both ratios are 1:1. To go "
         "backward while Shift is on, set Ratio (On) to Reverse 1:1.", 0, 80,
         [*ends, node_in(ON_OFF, "Shift", "Selects Ratio (On) in place of Ratio (Off).")], block(),
         tags="transmission,reverse")
    part("clutch", "Clutch", "Joins two shafts gradually. An engine behind it can run on while the wheels stand still. "
         "On a seat's axis, it takes a second to let go: raise the axis's Sensitivity if braking stalls the engine.", 1, 50,
         [*ends, node_in(NUMBER, "Engagement", "From 0, free, to 1, joined.")],
         housing([ORIGIN]).add_cylinder(ORIGIN, 2, 0.12, 0.05, DARK))
    part("shaft_meter", "Shaft Speed Meter", "Measures how fast a shaft turns.", 2, 20,
         [*ends, node_out(NUMBER, "Speed", "In revolutions per second.")],
         housing([ORIGIN]).add_cylinder((0, 0.11, 0), 1, 0.07, 0.028, METAL), tags="tachometer,rpm,rps")
    part("hand_crank", "Hand Crank", "Turns a shaft while it is held.", 3, 10,
         [node_out(POWER, "Shaft", "The shaft that it turns.", side=BACK)], housing([ORIGIN]), meshes={"mesh_0": hand_wheel()})


def make_radios():
    receives, transmits, video = 0x1000000, 0x2000000, 0x4000000
    common = [electric(), node_in(NUMBER, "Channel", "Only radios on the same channel connect.")]
    strength = node_out(NUMBER, "Signal Strength", "From 0 to 1.", AHEAD)

    def radio(name, title, description, label, reach, value, flags, nodes, **rest):
        mast = Mesh().add_cells([ORIGIN, AHEAD], inset=0.005).add_cylinder((0, 0.6, 0), 1, 0.01, 1, METAL, 6)
        mast.add_label(label, (0, 0.122, 0.25), DARK)
        component(name, title, description, type=45, category=SENSORS, mass=3, value=value, cells=[ORIGIN, AHEAD],
                  rx_range=reach, flags=flags, mesh=mast, nodes=[*common, *nodes], **rest)

    two_way = [node_in(ON_OFF, "Transmit", "Sends while on and receives while off."), strength,
               node_in(COMPOSITE, "Data In", "The data to send." + TO_WRITE),
               node_out(COMPOSITE, "Data Out", "The data received." + TO_READ, AHEAD),
               node_in(AUDIO, "Audio In", "The audio to send."), node_out(AUDIO, "Audio Out", "The audio received.", AHEAD)]
    remote = "Also receives the axes and hotkeys of a Remote Control Unit on its channel."
    radio("radio_small", "Small Radio", "Sends or receives data and audio over 200 m, or over 1 km with a Large Radio. " + remote,
          "S", 10, 100, 0, two_way, tags="transmitter,receiver,antenna")
    radio("radio_large", "Large Radio", "Sends or receives data and audio over 5 km, or over 1 km with a Small Radio. " + remote,
          "L", 50, 600, 0, two_way, tags="transmitter,receiver,antenna")
    radio("radio_video_transmitter", "Video Transmitter", "Sends a video signal over 5 km to Video Receivers.", "TX", 50, 400,
          transmits | video, [node_in(VIDEO, "Video", "The video to send.")])
    radio("radio_video_receiver", "Video Receiver", "Receives the signal of a Video Transmitter over 5 km.", "RX", 50, 400,
          receives | video, [node_out(VIDEO, "Video", "The video received."), strength])


def make():
    make_fluid_parts()
    make_electric_parts()
    make_power_train()
    make_radios()

    face = Mesh().add_box((-0.125, 0.125, -0.125), (0.125, 0.127, 0.125), PAINT).glow()
    component("sign", "Paintable Sign", "A block with a face of 9 by 9 pixels. They also glow in the colors that you "
              "paint in the Additive mode.", type=28,
              tags="letter,text,decal,sticker,flag,number plate,license plate", category=DECORATIVE, mass=1, value=5, flags=RENAMEABLE, rows="xyz", mesh=False,
              meshes={"mesh_0": face})
    uses = ["Repairs a little each time that it turns on or off.", "Presses while on."]
    for name, title, description, kind in (("tool_repair", "Repair Tool", "Repairs the part that its top faces, up to "
                                            "0.75 m away.", 0),
                                           ("tool_presser", "Pressing Tool", "Presses the button or hand door that its "
                                            "top faces, up to 0.75 m away.", 1)):
        component(name, title, description, type=58, category=SPECIALIST_EQUIPMENT, mass=3, value=200, tool_type=kind,
                  mesh=housing([ORIGIN], 1, 0.09).add_discs([UP], 0.08, (EMBER, METAL)[kind]),
                  nodes=[node_in(ON_OFF, "On", uses[kind]), electric()])
    component("ski", "Ski", "Slides over ground without friction.", type=40, tags="sled,skid,snowmobile", category=PROPULSION, mass=4,
              value=30, flags=OWN_PHYSICS, wheel_radius=0.2, dynamic_body_position=UP, passable_cells=[UP],
              meshes={"mesh_0": Mesh().add_box((-0.1, 0.15, -0.7), (0.1, 0.2, 0.7), PAINT)
                      .add_box((-0.03, -0.15, -0.03), (0.03, 0.15, 0.03), METAL)})
    component("flare_launcher", "Flare Launcher", "Fires one flare, or chaff that radars see as a target, out of its "
              "top. It works once.", type=49, tags="chaff,decoy",
              category=SPECIALIST_EQUIPMENT, mass=2, value=40, flags=RENAMEABLE, mesh=housing([ORIGIN], 1, 0.08).add_discs([UP], 0.07, EMBER),
              nodes=[node_in(ON_OFF, "Launch", "Fires the cartridge.")])
    component("fire_basket", "Fire Basket", "A decorative iron basket.", type=26, category=DECORATIVE, mass=3, value=15,
              mesh=False)
    component("no_sleep", "Keep Active Block", "Keeps the vehicle loaded and running when no player is near.", type=46,
              tags="autonomous,drone", category=SPECIALIST_EQUIPMENT, mass=1, value=100,
              mesh=block().add_label("24H", (0, 0.122, 0), DARK))
