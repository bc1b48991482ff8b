"""Machinery that players assemble from coupled parts: steam plants, reactors, modular engines, rockets, trains, oil
rigs and weapons."""

from world.components.machinery import AHEAD, OWN_PHYSICS, RENAMEABLE, housing
from world.lib.definition import (BACK, DOWN, FLUID, FRONT, INDUSTRY, LEFT, MODULAR_ENGINES, NUMBER, ON_OFF, ORIGIN,
                                  POWER, PROPULSION, RIGHT, SIDES, UP, WEAPONS, box, component, electric, node_in,
                                  node_out, span)
from world.lib.mesh import BRASS, DARK, EMBER, METAL, PAINT, Mesh, block
from world.lib.power_budget import CYLINDER_FORCE, CYLINDER_KW, FUEL_ROD_KW, STEAM_KJ
from world.lib.xml import element, vector


def coupling(type, side, voxel=ORIGIN, name="", gender=0, alignment=RIGHT):
    return element("coupling", {"orientation": SIDES.index(side), "alignment": SIDES.index(alignment),
                                "coupling_type": type, "coupling_name": name, "coupling_gender": gender},
                   [vector("position", voxel)])


def couplings(*items):
    return [element("couplings", {}, items)]


def all_around(type, cells, sides=SIDES):
    """Returns a coupling on every outer face of the cells that points to one of the sides."""
    return [coupling(type, side, cell) for cell in cells for side in sides
            if tuple(a + b for a, b in zip(cell, side)) not in cells]


def make_steam_plant():
    def part(name, title, description, kind, mass, value, tags="steam engine", **rest):
        component(name, title, description, type=53, category=INDUSTRY, mass=mass, value=value, tags=tags,
                  steam_component_type=kind, flags=RENAMEABLE | OWN_PHYSICS, **rest)

    temperature = node_out(NUMBER, "Temperature", "In degrees Celsius.")
    on = node_in(ON_OFF, "On", "Runs the part.")
    drum = span((-1, 0, -1), (1, 2, 1))
    part("steam_boiler", "Boiler", "Boils water over a firebox, or in a compartment of hot reactor water.", 0, 60, 400,
         cells=drum, mesh=housing(drum, 1, 0.37), compartment_sample_pos=(-2, 0, 0),
         extra=couplings(*(coupling("heat", DOWN, cell) for cell in span((-1, 0, -1), (1, 0, 1)))),
         nodes=[node_in(FLUID, "Water", "Takes water in.", (0, 0, -1), BACK),
                node_out(FLUID, "Steam", "Lets steam out.", (0, 2, 1), FRONT),
                node_out(NUMBER, "Temperature", "Degrees Celsius. Above 350 the boiler can take damage."),
                node_out(NUMBER, "Water", "In liters.", (0, 1, 0)), node_out(NUMBER, "Steam", "In liters.", (0, 2, 0))])
    part("steam_condenser", "Condenser", "Turns steam back into water, for the boiler.", 1, 12, 150,
         cells=span(ORIGIN, (0, 1, 1)), nodes=[node_in(FLUID, "Steam", "Takes steam in.", side=BACK),
                node_out(FLUID, "Water", "Lets water out.", AHEAD, FRONT), temperature])
    part("steam_piston", "Steam Piston", "Turns a shaft at up to 10 revolutions per second with steam, or drives the "
         "Train Wheel Set that it is coupled to. Behind a clutch, the shaft can turn slower. A boat with the boiler on "
         "deck has to be 25 blocks long and 11 wide.", 3, 15, 200, cells=[ORIGIN, UP], piston_cam=0.06,
         engine_max_force=STEAM_KJ,
         mesh=housing([ORIGIN], 1), meshes={"mesh_0": Mesh().add_cylinder((0, 0.18, 0), 1, 0.04, 0.25, METAL)},
         extra=couplings(coupling("steam_piston", LEFT), coupling("steam_piston", RIGHT),
                         coupling("train", DOWN, name="drive")),
         nodes=[node_in(FLUID, "Steam", "Takes steam in.", side=BACK),
                node_out(FLUID, "Exhaust", "Lets the used steam out.", side=FRONT),
                node_out(POWER, "Shaft", "The drive shaft.", UP, FRONT),
                node_out(NUMBER, "Speed", "In revolutions per second.")])
    part("steam_turbine", "Steam Turbine", "Turns a shaft at up to 30 revolutions per second with steam. At that speed "
         "it takes no more, and the boiler gets hotter. Behind a clutch, the shaft can turn slower. With a propeller, it "
         "flips boats shorter than 35 blocks or narrower than 11.", 2, 25, 600,
         cells=[ORIGIN, AHEAD], mesh=housing([ORIGIN, AHEAD], ports=(False, True)), engine_max_force=STEAM_KJ,
         nodes=[node_in(FLUID, "Steam", "Takes steam in.", side=UP),
                node_out(FLUID, "Exhaust", "Lets the used steam out.", side=DOWN),
                node_out(POWER, "Shaft", "The drive shaft.", AHEAD, FRONT),
                node_out(NUMBER, "Speed", "In revolutions per second.")])
    part("steam_firebox", "Firebox", "Burns coal to heat the boiler above it, one per minute. A hopper or duct at its "
         "side feeds it, or players with Coal from a locker.", 4, 20, 150,
         mesh=block().add_discs([LEFT, RIGHT, FRONT, BACK], 0.08, EMBER).add_discs([UP], 0.1, DARK),
         extra=couplings(coupling("heat", UP), *all_around("coal", [ORIGIN], [LEFT, RIGHT, FRONT, BACK])),
         nodes=[node_in(ON_OFF, "Light", "Burns coal while on."), temperature])
    amount = node_out(NUMBER, "Amount", "The units in the store.")
    hopper, oven = span(ORIGIN, (1, 2, 1)), span(ORIGIN, (1, 1, 1))
    for name, title, description, kind, cells, value, nodes, mesh in (
            ("coal_duct", "Duct", "Carries coal and ore between the stores that it touches. For ore, set its "
             "Coal Level to 0.", 5, [ORIGIN], 10,
             [amount], block().add_discs(SIDES, 0.08, DARK)),
            ("coal_funnel", "Funnel", "Collects the coal and ore that falls onto its top, for the store that it "
             "touches.", 6, [ORIGIN], 30, [], block().add_discs([UP], 0.11, DARK)),
            ("coal_hopper", "Hopper", "Stores 12 pieces of coal and ore, for the parts that it touches. Players "
             "can add Coal from a locker. A new one is full of coal: to store ore, set its Coal Level to 0.", 7,
             hopper, 80, [amount], block(*hopper).add_box((-0.08, 0.6, -0.08), (0.33, 0.624, 0.33), DARK)),
            ("furnace", "Furnace", "Smelts ore from the store that it touches into the ingots that you choose, one in "
             "10 seconds.", 8, oven, 600, [on, electric()],
             block(*oven).add_box((0, -0.02, 0.36), (0.25, 0.17, 0.374), EMBER))):
        part(name, title, description, kind, 2 * len(cells), value, cells=cells, nodes=nodes, mesh=mesh, tags="coal,ore,smelter" if name == "furnace" else "coal,ore",
             rows="xyz" if name == "coal_duct" else "",
             extra=couplings(*all_around("coal", cells)))
    part("mineral_drill", "Mineral Drill", "Mines a deposit with its bit, which is 1 m long, into the hopper that it "
         "touches. A new hopper is full of coal: to make room for ore, set its Coal Level to 0.", 10, 30, 800, tags="mining,ore",
         passable_cells=span(UP, (0, 3, 0)), extra=couplings(*all_around("coal", [ORIGIN], SIDES[:2] + SIDES[3:])),
         meshes={"mesh_0": Mesh().add_cylinder((0, 0.56, 0), 1, 0.11, 0.88, METAL, 6, top_radius=0.01)},
         nodes=[on, electric(), node_out(ON_OFF, "In Deposit", "On while the tip is in a deposit.", UP)])


def make_reactor():
    column = span((0, -2, 0), ORIGIN)
    outputs = [node_out(NUMBER, "Temperature", "Degrees Celsius. Above 1000 the rod can take damage and "
                        "start fires, until there is water above it."),
               node_out(NUMBER, "Fuel", "The fuel level, from 0 to 1.", (0, -1, 0))]
    release = node_in(ON_OFF, "Release", "Lets go of the part that it is locked to.")
    control = node_in(NUMBER, "Control", "From 0, full power, to 1, shut down.", (0, -2, 0))
    for name, title, description, kind, value, nodes, tip, rating in (
            ("reactor_assembly", "Fuel Assembly", "Locks, top to top, to a rod on another body, such as a piston's "
             "head.", 0, 500, [release], METAL, {}),
            ("reactor_fuel_rod", "Fuel Rod", "Heats the water in the compartment above it, for boilers. The less "
             "water, the sooner it boils. It is radioactive. It takes 3 uranium ingots from the island's stock, which "
             "last two hours. To stock them, return a vehicle with ingots in its hopper to the workbench.", 1, 2000, [release, control, *outputs], (120, 190, 60),
             {"engine_max_force": FUEL_ROD_KW}),
            ("reactor_control_rod", "Control Rod", "Locked to a Fuel Assembly, it takes half of the power of each Fuel "
             "Rod beside that.", 2, 400, [release], DARK, {})):
        component(name, title, description, type=54, category=INDUSTRY, mass=20, value=value, cells=column,
                  nuclear_component_type=kind, tags="nuclear reactor,uranium", magnet_force=1,
                  magnet_offset=(0, 0.5, 0), nodes=nodes, flags=RENAMEABLE, mesh=housing(column, 1).add_discs([UP], 0.09, tip), **rating)


def make_modular_engine():
    def part(name, title, description, module, value, links, nodes=(), mass=4, **rest):
        component("engine_" + name, title, description, type=52, category=MODULAR_ENGINES, mass=mass, value=value,
                  engine_module_type=module, extra=couplings(*links), nodes=nodes, **rest)

    shaft = [coupling("crankshaft", FRONT), coupling("crankshaft", BACK)]
    manifold = all_around("manifold", [ORIGIN], [LEFT, RIGHT, UP, FRONT, BACK])
    any_side = all_around("manifold", [ORIGIN])
    throttle = node_in(NUMBER, "Throttle", "From 0 to 1.")
    part("crankshaft", "Crankshaft", "The core of an engine. A cylinder goes on its top, and more crankshafts, a "
         "Starter and an Engine Drive at its ends.", 0, 40,
         [*shaft, coupling("cylinder", UP)], [node_out(NUMBER, "Speed", "In revolutions per second.")],
         engine_max_force=20, mesh=housing([ORIGIN]), rows="z")
    part("cylinder", "Cylinder", f"Burns fuel and air for up to {CYLINDER_KW} kW. Intakes, an exhaust and a Coolant "
         "Port go on its sides and its top.", 1, 80, [coupling("cylinder", DOWN), *manifold],
         [node_out(NUMBER, "Temperature", "Degrees Celsius. Above 115 the cylinder can take damage.")], mass=8,
         engine_max_force=CYLINDER_FORCE,
         engine_frictionless_force=20, mesh=housing([ORIGIN], 1))
    part("manifold", "Manifold", "Joins cylinders, intakes, exhausts and Coolant Ports, so that they share what they "
         "have.", 3, 10, any_side, mass=1, rows="xyz", mesh=block().add_discs(SIDES, 0.06, METAL))
    part("drive", "Engine Drive", "Connects the crankshaft behind it to a shaft in front of it. With a propeller, "
         "one cylinder flips boats shorter than 25 blocks, two those shorter than 30, and four those shorter than 35. They "
         "also flip boats narrower than 11.", 4, 40, shaft[1:],
         [node_out(POWER, "Shaft", "The drive shaft. If the wheels on it stop, so does the engine, unless a Clutch parts them.",
                   side=FRONT)], mesh=housing([ORIGIN]))
    part("starter", "Starter", "Spins the engine up until it fires.", 5, 60, shaft,
         [node_in(ON_OFF, "Start", "Runs the starter. Open the throttle first, or the engine stops again. "
                 "Without throttle, the starter drains the battery."), electric()],
         mesh=housing([ORIGIN], 2, 0.07).add_cylinder(ORIGIN, 2, 0.11, 0.08, DARK))
    part("coolant", "Coolant Port", "Circulates coolant through a radiator, which cools up to three cylinders. It needs "
         "no pump.", 8, 20, any_side,
         [node_in(FLUID, "In", "From the radiator's outlet.", side=LEFT),
          node_out(FLUID, "Out", "To the radiator's inlet.", side=RIGHT)])
    part("air_intake", "Air Intake", "Feeds air to the cylinders that it is joined to.", 9, 20, any_side,
         [node_in(FLUID, "Air", "From a Fluid Port in the open air.", side=UP), throttle],
         mesh=block().add_discs([LEFT, RIGHT, FRONT, BACK], 0.08, METAL))
    part("exhaust", "Exhaust Outlet", "Lets the exhaust of up to four cylinders out.", 10, 10, any_side,
         mesh=housing([ORIGIN], 1, 0.08), tags="muffler,chimney")
    part("fuel_intake", "Fuel Intake", "Feeds diesel to the cylinders that it is joined to.", 28, 20, any_side,
         [node_in(FLUID, "Fuel", "Diesel, from a tank.", side=UP), throttle],
         mesh=block().add_discs([LEFT, RIGHT, FRONT, BACK], 0.05, EMBER))


def make_rockets_and_trains():
    stack = couplings(coupling("rocket", UP), coupling("rocket", DOWN))
    component("rocket_booster", "Solid Rocket Booster", "Pushes toward its bottom for 10 seconds, and carries "
              "300 kg. A shorter Burn Time pushes harder: 50% carries 600 kg for half as long, 25% 1,200 kg for a "
              "quarter.",
              type=47, category=PROPULSION, mass=10, value=300, rocket_type=0, engine_max_force=3000,
              flags=RENAMEABLE | OWN_PHYSICS, extra=stack, nodes=[node_in(ON_OFF, "Ignite", "Ignites the booster.")],
              mesh=Mesh().add_cylinder(ORIGIN, 1, 0.08, 0.25, METAL, top_radius=0.12))
    component("rocket_fuel", "Solid Rocket Fuel", "Adds 20 seconds to the burn of the booster that it is stacked with, "
              "or less if that has a shorter Burn Time.",
              type=47, category=PROPULSION, mass=15, value=150, rocket_type=1, extra=stack, rows="y", mesh=housing([ORIGIN], 1).add_cylinder(ORIGIN, 1, 0.115, 0.08, EMBER))

    wheels = Mesh().add_cylinder(ORIGIN, 2, 0.05, 1.5, METAL)
    for z in (-0.72, 0.72):
        wheels.add_cylinder((0, 0, z), 2, 0.3, 0.08, METAL, 16)
    mount = block() # which joins the axle to the car above it
    for z in (-0.5, 0.5):
        mount.add_box((-0.12, -0.125, z - 0.05), (0.12, 0.5, z + 0.05), DARK)
    component("train_wheels", "Train Wheel Set", "Rides on rails. The map shows the nearest railway. Mount it upside down below the body, "
              "whose middle must be above the track.", type=36, tags="railway,locomotive,bogie",
              category=PROPULSION, mass=60, value=400, wheel_radius=0.3, wheel_suspension_height=0.75,
              force_emitter_max_force=20000, mesh=mount, meshes={"mesh_0": wheels},
              extra=couplings(*(coupling("train", side, name="drive") for side in (LEFT, RIGHT, DOWN))),
              nodes=[node_in(POWER, "Drive", "Drives the wheels.", side=BACK)])


def make_oil_rig():
    def part(name, title, description, kind, value, nodes, **rest):
        component(name, title, description, type=59, category=INDUSTRY, mass=40, value=value, oil_component_type=kind,
                  tags="oil rig", flags=RENAMEABLE, nodes=nodes, **rest)

    cells = [ORIGIN, RIGHT, LEFT]
    grip = node_in(ON_OFF, "Grip", "Holds a rod that passes in front of it.")
    holds = node_out(ON_OFF, "Holds Rod", "On while it holds a rod.", LEFT)
    outputs = [holds, node_out(NUMBER, "Position", "How many meters it is above the rod's center.", LEFT)]

    def drive(effect):
        return [node_in(ON_OFF, "Run", "Runs the motor.", RIGHT),
                node_in(NUMBER, "Speed", f"From -1 to 1. Above 0, the rod {effect}."), electric()]

    in_front = {"cells": cells, "magnet_offset": (0, 0, 2)}

    def frame(half_width, height, color=METAL, is_open=False):
        """Returns the part's body with a frame around a rod in front of it, which may be open at its front."""
        mesh, low, high = block(*cells), 0.5 - half_width, 0.5 + half_width
        for x in (-half_width - 0.03, half_width + 0.03):
            mesh.add_box((x - 0.03, -height / 2, 0.12), (x + 0.03, height / 2, high), color)
        for z in (low,) if is_open else (low, high):
            mesh.add_box((-half_width - 0.06, -height / 2, z - 0.03), (half_width + 0.06, height / 2, z + 0.03), color)
        return mesh

    part("oil_rig_clamp", "Rod Clamp", "Holds a drill rod in front of it, and feeds it up or down.", 0, 500,
         [grip, *drive("goes up"), *outputs], max_motor_force=50000, max_motor_speed=1,
         mesh=frame(0.16, 0.22, DARK), **in_front)
    part("oil_rig_guide", "Rod Guide", "Holds a drill rod in front of it, and lets it slide.", 3, 200, [grip, *outputs],
         mesh=frame(0.16, 0.06, METAL, True), **in_front)
    part("oil_rig_rotary_table", "Rotary Table", "Turns a drill rod in front of it.", 4, 900, [grip, *drive("turns to the left"), *outputs],
         max_motor_force=5000, max_motor_speed=6,
         mesh=frame(0.24, 0.1), **in_front)
    part("oil_rig_storage", "Rod Storage", "Holds a drill rod that lies on it. It comes with one if you choose \"Spawn With "
         "Rod\" in its properties. Rods are 10 m long. A Welding Torch joins them end to end.", 2, 300,
         [node_in(ON_OFF, "Release", "Lets go of the rod."), holds,
          node_out(NUMBER, "Position", "Meters from the rod's center.", LEFT)], cells=cells, magnet_offset=(0, 2, 0),
         mesh=block(*cells).add_box((-0.2, 0.12, -0.04), (0.2, 0.37, 0.04), METAL)
         .add_box((-0.2, 0.37, -0.04), (-0.14, 0.55, 0.04), METAL).add_box((0.14, 0.37, -0.04), (0.2, 0.55, 0.04), METAL))
    part("oil_rig_well_head", "Well Head", "Feeds the Pumpjack on top of it. The drill rod in its grip must end in an "
         "oil deposit, or stand on the ground above one. In their middle, deposits are 25 to 50 m deep. The map shows it.", 5, 1500,
         [grip, *outputs], extra=couplings(coupling("oil_rig", UP, name="pumpjack", gender=2)),
         mesh=frame(0.16, 0.24).add_discs([UP], 0.1, DARK), **in_front)


def make_weapons():
    def part(name, title, description, kind, weapon_class, mass, value, **rest):
        component(name, title, description, type=44, category=WEAPONS, mass=mass, value=value, weapon_type=kind,
                  weapon_class=weapon_class, flags=RENAMEABLE, **rest)

    def tube(length, radius, start=0):
        return Mesh().add_cylinder((0, (start + (length - 1) / 2) * 0.25, 0), 1, radius, length * 0.25, METAL)

    rounds = node_out(NUMBER, "Rounds", "The rounds that it holds.")
    trigger = node_in(ON_OFF, "Fire", "Fires while on.")
    feed = all_around("ammo", [ORIGIN], [LEFT, RIGHT, DOWN, FRONT, BACK])
    for name, title, weapon_class, rate, feed_name, radius, mass, value in (
            ("machine_gun", "Machine Gun", 0, 600, "", 0.02, 10, 300),
            ("autocannon_light", "Light Autocannon", 1, 360, "", 0.035, 40, 900),
            ("autocannon_rotary", "Rotary Autocannon", 2, 1200, "", 0.06, 80, 2000),
            ("autocannon_heavy", "Heavy Autocannon", 3, 180, "", 0.05, 120, 2500),
            ("cannon_battle", "Battle Cannon", 4, 30, "Shell Loaders", 0.08, 300, 5000),
            ("cannon_artillery", "Artillery Cannon", 5, 10, "Artillery Shell Loaders", 0.1, 600, 9000),
            ("cannon_siege", "Siege Cannon", 6, 6, "Siege Shell Loaders", 0.12, 1500, 20000)):
        source = (f"{feed_name} feed it at its lower end." if feed_name else
                  "An Ammunition Drum of its caliber feeds it at its lower end, or over belts.")
        part("weapon_" + name, title, f"Fires up to {rate:,} rounds a minute out of its top. {source}", 2,
             weapon_class, mass, value, tags="gun",
             cells=span(ORIGIN, (0, 4, 0)), weapon_barrel_length_voxels=4, weapon_ammo_capacity=1,
             extra=couplings(*feed), mesh=tube(4, radius, 1).add_cells([ORIGIN], PAINT),
             nodes=[trigger, node_out(ON_OFF, "Loaded", "On while a round is in the breech.", UP)])
    part("weapon_barrel", "Light Barrel Extension", "Makes a Light Autocannon more accurate, in line with its barrel.",
         4, 1, 8, 100, cells=span(ORIGIN, (0, 3, 0)), weapon_barrel_length_voxels=4, mesh=tube(4, 0.035))
    part("weapon_muzzle", "Light Muzzle Brake", "A decorative end for a Light Autocannon's barrel.", 7, 1, 3, 50,
         weapon_barrel_length_voxels=1, mesh=tube(1, 0.055))
    cells = box(2, 1, 2)
    part("weapon_drum", "Ammunition Drum", "Stores 100 rounds of the caliber and kind that you choose, or 50 for a "
         "Rotary and 20 for a Heavy Autocannon. Filling it costs $100 with Kinetic rounds, $200 with others. "
         "Players refill it with an Ammo Box, which is a locker. It explodes if it is badly damaged.", 5, 1, 20, 200, cells=cells,
         weapon_ammo_capacity=100, tags="ammo", extra=couplings(*all_around("ammo", cells)), nodes=[rounds])
    part("weapon_belt", "Ammunition Belt", "Leads rounds from a drum to a gun.", 3, 1, 2, 20, tags="ammo", rows="xyz",
         mesh=block().add_discs(SIDES, 0.04, BRASS), weapon_ammo_capacity=1, extra=couplings(*all_around("ammo", [ORIGIN])))
    # Aligned with its own axis, a connector feeds a turret at every angle.
    part("weapon_belt_connector", "Belt Connector", "Passes rounds to a connector that it faces on another body, at any "
         "angle.", 3, 1, 3, 60, tags="ammo,turret",
         mesh=block().add_discs([UP], 0.1, METAL).add_discs([LEFT, RIGHT, DOWN, FRONT, BACK], 0.04, BRASS), weapon_ammo_capacity=1, weapon_belt_type=2,
         magnet_offset=(0, 0.5, 0), extra=couplings(coupling("ammo", UP, name="connector", alignment=UP), *feed))
    for name, title, gun, shell, radius, shell_price, weapon_class, mass, value in (
            ("", "Shell Loader", "a battle cannon", "a Battle Shell", 0.07, 50, 4, 20, 300),
            ("_artillery", "Artillery Shell Loader", "an artillery cannon", "an Artillery Shell", 0.09, 100, 5, 40, 600),
            ("_siege", "Siege Shell Loader", "a siege cannon", None, 0.11, 500, 6, 80, 1500)):
        reload = f" Players reload it with {shell} from a locker." if shell else " Only a workbench reloads it."
        part("weapon_shell_loader" + name, title, f"Holds one shell for {gun}. Loaders in a row feed one gun. A Kinetic "
             f"shell costs ${shell_price}, any other ${2 * shell_price}." + reload, 3, weapon_class, mass, value,
             weapon_ammo_capacity=1, tags="ammo", extra=couplings(*all_around("ammo", [ORIGIN])), nodes=[rounds],
             mesh=block().add_discs(SIDES, radius, BRASS))
    part("weapon_rocket_launcher", "Rocket Launcher", "Fires its 100 rockets out of its top. They harm only what they "
         "hit. Only a workbench refills it, for $5000.", 6, 1, 30, 1000,
         tags="missile", cells=span(ORIGIN, (0, 3, 0)), weapon_barrel_length_voxels=3, weapon_ammo_capacity=100,
         mesh=tube(4, 0.12), nodes=[trigger, rounds])


def make():
    make_steam_plant()
    make_reactor()
    make_modular_engine()
    make_rockets_and_trains()
    make_oil_rig()
    make_weapons()
