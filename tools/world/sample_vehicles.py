"""The example vehicles that every workbench offers. The keys of the driver's seat, whose labels name them, do everything;
an engine runs while somebody sits there."""

from world.lib.definition import span
from world.lib.economy import IRON_INGOT, IRON_ORE, ORE_PRICES
from world.lib.vehicle import (MIRROR_Y, TURNED_AROUND, TURNED_LEFT, TURNED_RIGHT, UPRIGHT, UPSIDE_DOWN, WHEEL, Y_AHEAD, Y_ASTERN, Y_TO_LEFT,
                               Y_TO_RIGHT, Vehicle, typed_number)
from world.lib.xml import vector

RED, BLUE, WHITE, WOOD, DARK, ORANGE, GREEN = "8C3A30", "2F5F8F", "F0F0EA", "B58C5F", "3A3D42", "C8722C", "4F7046"
BRIGHT_GREEN = "1FA83A"
DIESEL = 1
# Placements on a workbench's area, which may be less deep for a vehicle that is as high as the area.
# Boats appear as close to the start island's dock, at their +x side, as the area allows.
LAND, WATER, RAILS = (0, -3, 0), (3, -1.5, 0), (0, -2.25, 0)
RAIL_WHEEL = "0,0,1,0,-1,0,1,0,0" # upside down, and along the vehicle
UP_LEFT, UP_RIGHT = WHEEL, "0,0,1,1,0,0,0,1,0" # a ladder at the left or right of a wall
TOGGLE = 1
DIM_LIGHT = "66543C"
ON_LAND, AT_SEA = " It needs a workbench on land.", " It needs a workbench at the sea."
CHARGING = " To charge it, let the map take it to its workbench."
TOWING = " To tow it, first press the button on its right side, which releases the brakes."
DIRECTIONAL, HORIZONTAL, VERTICAL = 1, 2, 3 # modes of a speed sensor
NON_PLAYERS, SPHERE = 2, 0 # what a player sensor counts, and where


def label_keys(axes=(), keys=(), held_keys=()):
    """Returns the settings of a seat whose axes and hotkeys have these labels. The hotkeys switch on and off, except for
    the held ones, which come last."""
    return ({f"control_label_{i}": label for i, label in enumerate(axes) if label} |
            {f"control_label_{8 + i}": label for i, label in enumerate([*keys, *held_keys])} |
            {f"hotkey_{i}": TOGGLE for i in range(len(keys))})


def add_lever(vehicle, seat, axis, voxel, unmanned, reset, least, most, speed, name, never):
    """Adds a number that the axis raises and lowers. Unlike an incremental axis, it stops where the part that it controls has
    no further effect, so that the opposite key acts at once. Without a crew it returns to 0. `never` is a gate_and that stays
    off. It fills the spare input, which the editor would mark. If `axis` is None, the caller links the lever's rate."""
    lever = vehicle.add("gate_up_down", voxel, sensitivity=speed, custom_name=name,
                        children=[typed_number("min_lever_value", least), typed_number("max_lever_value", most)])
    if axis:
        vehicle.link(seat, axis, lever, "Rate")
    vehicle.link(unmanned, "Result", lever, reset)
    vehicle.link(seat, "Occupied", never, "A")
    vehicle.link(unmanned, "Result", never, "B")
    vehicle.link(never, "Result", lever, "Down" if reset == "Up" else "Up")
    return lever, "Value"


def add_dim_lamp(vehicle, seat, voxel):
    """Adds a lamp that shows the dials at night without blinding the crew."""
    vehicle.link(seat, "Hotkey 1", vehicle.add("light_small", voxel, ac=DIM_LIGHT), "Light Switch")


def add_hull(boat, stern, bow, beam, deck, colors):
    """Adds a closed hull with a pointed bow and a bulwark, open at the stern."""
    bottom, side, planks, rim = colors

    def half_width(z, y):
        end = bow - 3 + y // 2 # The stem leans forward.
        straight = (stern + bow) // 2 + 5
        if z < straight:
            return beam
        width = round(beam * max(0, 1 - ((z - straight) / (end - straight + 1)) ** 2) ** 0.6) if z <= end else -1
        # Below the deck the stem is narrow, so that crates that drift in its way slide off to the sides.
        return min(width, end - z) if y < deck - 1 else width

    outline = {(x, y, z) for y in range(deck + 1) for z in range(stern, bow + 1)
               for x in range(-half_width(z, y), half_width(z, y) + 1)}
    sides = [(1, 0, 0), (-1, 0, 0), (0, 1, 0), (0, -1, 0), (0, 0, 1), (0, 0, -1)]
    hull = sorted(cell for cell in outline if any(tuple(map(sum, zip(cell, side))) not in outline for side in sides))
    is_edge = lambda x, z: any((x + i, deck, z + j) not in outline for i, j in ((1, 0), (-1, 0), (0, 1), (0, -1)))
    for x, y, z in hull:
        boat.fill([(x, y, z)], color=bottom if y < 2 else side if y < deck - 1 else planks
                  if y == deck and not is_edge(x, z) else rim)
    boat.fill([(x, deck + 1, z) for x, y, z in hull if y == deck and is_edge(x, z) and z > stern + 6], color=rim)


def add_boat_drive(boat, helm, z, stern, deck, rps, gates, rudder_share=None, throttle=None):
    """Adds an engine with its tank and a hose to fill it, radiator, generator, clutch and gearbox, the propeller and the
    rudder. `throttle`, a part and its input's label, gets the throttle instead of the engine. Returns the engine and the tank
    in the bilge."""
    engine = boat.add("engine", (0, deck + 2, z), max_force_scale=1, rps_limit=rps, custom_name="Engine")
    # A pump lifts the diesel from the tank in the bilge to a small one in the deck, from which the engine draws it. Players
    # only see the small one, which stays full until the other is empty.
    boat.add("fluid_tank_small", (-2, deck, z), TURNED_AROUND, fluid_type=DIESEL, custom_name="Engine Tank (filled from the main tank)")
    pump = boat.add("fluid_pump", (-3, deck - 2, z - 1), Y_ASTERN, custom_name="Fuel Pump")
    boat.link(helm, "Occupied", pump, "On")
    boat.fill(span((-3, 1, z - 1), (-3, deck - 3, z - 1)), "trans_omni")
    tank = boat.add("fluid_tank_medium", (-2, 1, z - 1), "0,1,0,1,0,0,0,0,-1", fluid_type=DIESEL, custom_name="Diesel")
    # A hose from a fuel station fills the tank in the bilge.
    boat.fill(span((-4, deck - 3, z - 1), (-4, deck, z - 1)), "trans_omni")
    boat.add("rope_hook_fluid", (-4, deck + 1, z - 1), custom_name="Diesel for this boat")
    boat.add("inventory_equipment_hose", (-4, deck + 1, z + 2))
    boat.fill([(-2, deck + 2, z)], "trans_omni")
    # The pump also fills another boat's tank through a hose. Between the main tanks, next to nothing would flow.
    boat.add("rope_hook_fluid", (-2, deck + 3, z), custom_name="Diesel for another boat (while somebody is at this helm)")
    boat.add("fluid_port", (0, deck + 4, z)) # air
    boat.add("fluid_port", (2, deck + 2, z - 1), Y_TO_RIGHT) # exhaust
    boat.add("radiator", (1, deck + 1, z + 2))
    boat.fill(span((-1, deck + 1, z + 4), (1, deck + 1, z + 4)), "trans_omni")
    boat.fill(span((-1, deck + 1, z + 2), (-1, deck + 1, z + 3)), "trans_straight")

    boat.fill([(0, deck + 2, z - 2)], "trans_omni")
    boat.add("generator_small", (1, deck + 2, z - 2), TURNED_LEFT)
    clutch = boat.add("clutch", (0, deck + 2, z - 3), TURNED_AROUND)
    gearbox = boat.add("gearbox", (0, deck + 2, z - 4), TURNED_AROUND, gear_ratio_2=10, custom_name="Reverse Gear")
    boat.fill(span((0, deck + 2, stern), (0, deck + 2, z - 5)), "trans_straight")
    boat.fill(span((0, -1, stern - 1), (0, deck + 2, stern - 1)), "trans_omni")
    boat.add("propeller", (0, -1, stern - 2), Y_ASTERN)
    rudder = boat.add("rudder", (0, 0, stern - 5), UPSIDE_DOWN)
    boat.fill(span((0, 1, stern - 5), (0, 1, stern - 2)), color=RED)

    if rudder_share:
        boat.compute(f"x*{rudder_share}", gates[3], helm, "Axis 1", (rudder, "Rotation"), rotation=TURNED_LEFT,
                     custom_name="Rudder")
    else:
        boat.link(helm, "Axis 1", rudder, "Rotation")
    boat.link(helm, "Occupied", engine, "Starter")
    boat.compute("abs(x)", gates[0], helm, "Axis 2", throttle or (engine, "Throttle"), rotation=TURNED_LEFT,
                 custom_name="Throttle")
    boat.compute("min(abs(x)*20,1)", gates[1], helm, "Axis 2", (clutch, "Engagement"), rotation=TURNED_LEFT,
                 custom_name="Clutch")
    astern = boat.add("gate_threshold", gates[2], custom_name="Astern",
                      children=[typed_number("min_threshold", -1), typed_number("max_threshold", -0.01)])
    boat.link(helm, "Axis 2", astern, "Input")
    boat.link(astern, "Result", gearbox, "Shift")
    return engine, tank


# What a dial shows, as drawn on the sign below it. Whoever looks at the dial reads its name and the number.
SYMBOLS = {
    "speed": "......... .#..#.... .##.##... ..##.##.. ...##.##. ..##.##.. .##.##... .#..#.... .........",
    "altitude": "......... ......... .#..#.### #.#.#..#. ###.#..#. #.#.#..#. #.#.##.#. ......... .........",
    "depth": "##..##..# ..##..##. ......... ....#.... ....#.... .#..#..#. ..#.#.#.. ...###... ....#....",
    "battery": "......... .######.. .#....#.. .#.##.##. .#.##.##. .#.##.##. .#....#.. .######.. .........",
    "fuel": "......... .####.#.. .#..#..#. .#..#..#. .####.##. .####.#.. .######.. .####.... .........",
    "turning": "......... ...###.#. ..#...##. .#...###. .#....... .#.....#. ..#...#.. ...###... .........",
    "heat": "...###... ...#.#... ...#.#... ...#.#... ...###... ...###... ..#####.. ..#####.. ...###...",
    "throttle": "......... ......##. ......##. .....#... ....#.... ...#..... .#######. .#######. .........",
    "load": "......... ......... ....#.... ...###... ..#####.. .#######. ......... .#######. .........",
}


def add_symbol(vehicle, voxel, symbol):
    """Adds a sign for somebody who looks ahead."""
    ink, paper = "1E2023FF", "D8D8D2FF"
    vehicle.add("sign", voxel, Y_ASTERN, # from the bottom row to the top one
                pixel_colors="".join(ink if pixel == "#" else paper for row in reversed(SYMBOLS[symbol].split()) for pixel in row))


def add_dial(vehicle, voxel, symbol, source, output_label, name, most, least=0):
    """Adds a dial, and below it a sign with the symbol."""
    x, y, z = voxel
    add_symbol(vehicle, (x, y - 1, z), symbol)
    dial = vehicle.add("dial", voxel, Y_ASTERN, custom_name=name,
                       children=[typed_number("scale_min", least), typed_number("scale_max", most)])
    vehicle.link(source, output_label, dial, "Value")


def add_battery_dial(vehicle, voxel, battery):
    add_dial(vehicle, voxel, "battery", battery, "Charge", "Battery (1 is full)", 1)


def add_flight_battery_dial(aircraft, voxel, battery, gate, least):
    """Shows the pilot when to land. With less charge than `least`, the motors are too weak to fly."""
    usable = aircraft.compute(f"max((x-{least})/{round(1 - least, 2)},0)", gate, battery, "Charge", custom_name="Charge for Flight")
    add_dial(aircraft, voxel, "battery", usable, "Result", "Battery (1: full, 0: land; the map can charge it)", 1)


def run_while_on(vehicle, source, output_label, motors, voxel, idle=0):
    """Gives motors full throttle while the source's signal is on, and `idle` while it is off. A motor lets its shaft turn
    freely at 0 and brakes it at a tiny throttle. The blocks take 2 x 3 voxels from `voxel` on."""
    x, y, z = voxel
    switch = vehicle.add("gate_switchbox", voxel, custom_name="Motor")
    vehicle.link(source, output_label, switch, "Switch")
    for i, (value, label) in enumerate([(1, "On Value"), (idle, "Off Value")]):
        number = vehicle.add("gate_constant_number", (x - 1, y, z + i),
                             children=[typed_number("property_output_float_val", value)])
        vehicle.link(number, "Value", switch, label)
    for motor in motors:
        vehicle.link(switch, "Result", motor, "Throttle")


def build_fishing_boat():
    """A boat with a wheelhouse. A monitor beside the helm shows what is astern. Two ladders lead aboard, and there are two
    seats for passengers."""
    stern, deck = -20, 6
    boat = Vehicle("Workboat",
                   "A sturdy diesel boat with a wheelhouse and room for three. It reaches 5 m/s and goes 60 km on a tank." +
                   AT_SEA,
                   WATER)
    helm = boat.add("seat_helm", (0, deck + 1, 4), custom_name="Helm", **label_keys(["Rudder", "Engine (ahead/astern)"], ["Lights"]))
    roof = deck + 11
    engine, tank = add_boat_drive(boat, helm, -9, stern, deck, 13, [(2, deck + 1, 6), (2, deck + 1, 7), (1, deck + 1, 7)])
    monitor = boat.add("monitor_2x2", (-3, deck + 4, 7), Y_ASTERN)
    camera = boat.add("camera", (0, roof + 2, -1), Y_ASTERN)
    on = boat.add("gate_constant_on", (-3, deck + 1, 7))
    boat.link(camera, "Video", monitor, "Video")
    boat.link(on, "On", monitor, "Power Switch")
    add_dial(boat, (1, deck + 5, 7), "turning", engine, "RPS", "Engine speed (rps)", 20)
    add_dial(boat, (2, deck + 5, 7), "heat", engine, "Temperature", "Engine temperature", 120)
    add_dial(boat, (3, deck + 5, 7), "fuel", tank, "Amount", "Diesel in the main tank (L)", 1000)
    boat.link(helm, "Hotkey 1", boat.add("sensor_compass", (0, deck + 5, 7)), "Backlight")
    boat.link(helm, "Hotkey 1", boat.add("light_spot", (0, roof + 4, 0), Y_AHEAD), "Light Switch")
    for lamp in ((-3, roof + 2, 0), (3, roof + 2, 0), (0, roof - 1, -3)):
        add_dim_lamp(boat, helm, lamp) # They shine through the roof.
    boat.add("battery_small", (0, 1, 4)) # In worlds with research, the helm is available before large batteries.
    for x in (-3, 2): # also the ballast
        for z in (-6, 0, 6):
            boat.add("battery_large", (x, 1, z))

    for x in (-2, 2):
        boat.add("seat_passenger", (x, deck + 1, 12))
    for x in (-4, 4): # One ladder alone would turn the boat. Below the keel they would catch what floats.
        for y in range(0, deck + 3):
            boat.add("ladder", (x, y, stern - 1), Y_ASTERN)

    for x in (-7, 7):
        for z in (-10, 4):
            boat.add("rope_hook", (x, deck + 2, z))
    boat.add("rope_hook", (2, deck + 2, 22)) # beside the way over the bow
    # The anchor for towing is amidships and near the middle. From the side, a tow would turn the boat in circles.
    boat.fill([(x, y, -15) for x in (-1, 0, 1) for y in range(deck + 1, deck + 4) if x != 0 or y == deck + 3], color=DARK)
    boat.add("rope_hook", (0, deck + 4, -15))
    for x in (-6, -5): # A gap beside the hose would stop players who walk over the lockers.
        boat.add("inventory_equipment_rope", (x, deck + 1, -7))
    boat.add("inventory_equipment_fire_extinguisher", (-3, deck + 1, 0)) # within reach when the engine burns
    boat.add("inventory_equipment_underwater_welding_torch", (3, deck + 1, 0))
    boat.add("inventory_equipment_first_aid", (3, deck + 1, 2))
    boat.add("inventory_equipment_defibrillator", (3, deck + 1, 4))

    add_hull(boat, stern, 22, 7, deck, (RED, BLUE, WOOD, WHITE))
    boat.fill(span((-5, 1, -18), (5, 1, 12)), color=RED) # A double bottom keeps it upright in a fresh breeze.
    # The wheelhouse is open behind the helm, and has windows at eye level.
    boat.fill([(x, y, z) for x, y, z in span((-4, deck + 1, -3), (4, roof - 1, 8))
               if (abs(x) == 4 or z == 8) and (not deck + 6 <= y <= deck + 9 or (abs(x) == 4 and z in (-3, 3, 8)))],
              color=WHITE)
    boat.fill(span((-5, roof, -4), (5, roof, 9)), color=RED)
    boat.fill(span((0, roof + 1, 0), (0, roof + 3, 0)) + span((-2, roof + 2, 0), (2, roof + 2, 0)), color=DARK)
    boat.connect_electrics()
    return boat


def build_speedboat():
    """An open boat for two that is faster than it is thrifty."""
    stern, deck, beam = -12, 5, 6
    boat = Vehicle("Speedboat",
                   "An open diesel boat for two. It reaches 11 m/s and goes 30 km on a tank. Cargo stays aboard behind the "
                   "seats." + AT_SEA,
                   WATER)
    helm = boat.add("seat", (2, deck + 1, 4), **label_keys(["Rudder", "Engine (ahead/astern)"], ["Lights"]))
    boat.add("seat_passenger", (-2, deck + 1, 4))
    # Ahead, the engine eases while a wave lifts the bow. At full throttle the boat would leap off the crest and fall over.
    throttle = boat.add("gate_multiply", (4, 2, 3), custom_name="Eased Throttle")
    bow = boat.add("sensor_tilt", (3, 2, 3), Y_AHEAD, custom_name="Bow")
    ease = boat.add("gate_function_3", (3, 2, 4), property_text="clamp(1.5-15*x-min(20*y,0),0,1)", custom_name="Throttle Range")
    for source, label, variable in ((bow, "Tilt", "x"), (helm, "Axis 2", "y"), (helm, "Axis 2", "z")):
        boat.link(source, label, ease, variable)
    boat.link(ease, "Result", throttle, "B")
    engine, tank = add_boat_drive(boat, helm, stern + 7, stern, deck, 20,
                                  [(-1, deck + 1, 10), (-1, deck + 1, 9), (-2, deck + 1, 8), (4, deck + 1, 8)], 0.5, (throttle, "A"))
    boat.link(throttle, "Result", engine, "Throttle")
    add_dial(boat, (1, deck + 2, 8), "turning", engine, "RPS", "Engine speed (rps)", 30)
    add_dial(boat, (2, deck + 2, 8), "heat", engine, "Temperature", "Engine temperature", 120)
    add_dial(boat, (0, deck + 2, 8), "fuel", tank, "Amount", "Diesel in the main tank (L)", 1000)
    boat.fill(span((1, deck + 1, 8), (3, deck + 1, 8)) + span((-3, deck + 2, 9), (3, deck + 2, 9)), color=WHITE)
    boat.link(helm, "Hotkey 1", boat.add("sensor_compass", (3, deck + 2, 8)), "Backlight")
    boat.link(helm, "Hotkey 1", boat.add("light_spot", (0, deck + 2, 15), Y_AHEAD), "Light Switch") # nothing is before it
    add_dim_lamp(boat, helm, (0, deck + 1, 6))
    # Within reach when the engine burns, and before the passenger, where nobody walks.
    boat.add("inventory_equipment_fire_extinguisher", (-3, deck + 1, 7))
    boat.add("inventory_equipment_underwater_welding_torch", (-4, deck + 1, 7))
    boat.add("inventory_equipment_rope", (-5, deck + 1, -3)) # fills the gap beside the hose, which would stop players
    # In worlds with research, a new player has neither the large batteries nor the gyro. The boat runs without them.
    boat.add("battery_small", (0, 1, 4))
    for x in (-2, 1): # also the ballast
        boat.add("battery_large", (x, 1, 4))
    for x in (-3, 3): # One ladder alone would turn the boat. Below the keel they would catch what floats.
        for y in range(0, deck + 3):
            boat.add("ladder", (x, y, stern - 1), Y_ASTERN)
    # Its gyro and fins keep it upright in waves while the engine drives it ahead.
    gyro = boat.add("gyro", (0, 2, -1))
    boat.link(boat.add("gate_constant_on", (0, 3, -1)), "On", gyro, "Auto Hover")
    fins = boat.add("gate_multiply", (3, 2, -1), custom_name="Fins")
    boat.link(gyro, "Stabilized Roll", fins, "A")
    boat.compute("max(x,0)", (-3, 2, -1), helm, "Axis 2", (fins, "B"), custom_name="Ahead")
    for side, rotation in ((-1, Y_TO_LEFT), (1, Y_TO_RIGHT)):
        for z in (-6, -1, 4):
            boat.link(fins, "Result", boat.add("rudder", (side * (beam + 1), 1, z), rotation), "Rotation")
    # The fins keep the hull off the dock. Steps above them reach close enough to walk aboard, and ladders lead out of the water.
    for side, rotation in ((-1, UP_LEFT), (1, UP_RIGHT)):
        boat.fill([(side * x, deck, z) for x in range(beam + 1, beam + 5) for z in range(-6, 9)], "float_block", color=WOOD)
        for y in range(0, deck + 3):
            boat.add("ladder", (side * (beam + 1), y, -9), rotation)
    boat.fill(span((1 - beam, 1, stern + 1), (beam - 1, 1, 10)), color=WHITE)
    add_hull(boat, stern, 16, beam, deck, (WHITE, ORANGE, WOOD, WHITE))
    boat.add("rope_hook", (2, deck + 2, 15))
    boat.connect_electrics()
    return boat


def add_chassis(car, seat, length, color, speed, battery_dial, gates=None):
    """Adds a frame with an axle at each end, an electric motor with batteries, their dial, and brakes that hold while nobody
    is at the wheel. `gates` is where the logic is along the car, by default in front. Returns the speed sensor."""
    axle = length - 2
    gates = length - 1 if gates is None else gates
    motor = car.add("motor_large", (0, 1, -1))
    car.add("gearbox", (0, 1, -2), TURNED_AROUND, gear_ratio_1=7, custom_name="Gearbox")
    car.fill(span((0, 0, -3), (0, 1, -3)) + span((0, 0, -axle), (0, 0, axle)), "trans_omni")
    for x in (-2, 1):
        for z in (-3, 1):
            battery = car.add("battery_large", (x, 0, z))
    add_battery_dial(car, battery_dial, battery)
    wheels = []
    for z in (-axle, axle):
        car.fill(span((-3, 0, z), (3, 0, z)), "trans_omni")
        wheels.append(car.add("wheel_advanced_3_sus", (-4, 0, z), WHEEL))
        wheels.append(car.add("wheel_advanced_3_sus", (4, 0, z), WHEEL, MIRROR_Y))
    car.compute(f"x*{speed}", (-1, 2, gates + 1), seat, "Axis 2", (motor, "Throttle"), rotation=TURNED_LEFT,
                custom_name="Throttle")
    meter = car.add("sensor_speed", (3, 1, 3))
    # It turns sharply at a walking pace, and gently at speed.
    steering = car.add("gate_multiply", (3, 1, -1), custom_name="Steering")
    car.link(seat, "Axis 1", steering, "A")
    car.compute("clamp(3/max(x,1),0.2,1)", (3, 1, -3), meter, "Speed", (steering, "B"), custom_name="Steering Range")
    for wheel in wheels[2:]:
        car.link(steering, "Result", wheel, "Steering")
    parked = car.add("gate_not", (-1, 2, gates), TURNED_LEFT, custom_name="Parking Brake")
    car.link(seat, "Occupied", parked, "A")
    # While neither key is down, the brake slows the car gently, and then holds it, also on a slope. It follows the speed of
    # the wheels, so that it also holds on a ferry under way.
    brake = car.add("gate_multiply", (-3, 1, -1), custom_name="Brake")
    car.compute("max(1-20*abs(x),0)", (-3, 1, 3), seat, "Axis 2", (brake, "A"), custom_name="Keys Released")
    shaft = car.add("shaft_meter", (0, 0, -axle - 1), TURNED_AROUND, custom_name="Wheel Speed")
    car.compute("clamp(2-3.1*abs(x),0.005,1)", (-3, 1, -3), shaft, "Speed", (brake, "B"), custom_name="Brake Force")
    # Who tows it releases both brakes with a button on its side. They hold again once somebody has sat at the wheel.
    button = car.add("button_push", (4, 1, 0), Y_TO_RIGHT, custom_name="Release Brakes to Tow (until somebody drives)")
    released = car.add("gate_sr_latch", (1, 1, -7), custom_name="Brakes Released")
    car.link(button, "State", released, "Set")
    car.link(seat, "Occupied", released, "Reset")
    locked = car.add("gate_and", (2, 1, -6), custom_name="Locked")
    car.link(parked, "Result", locked, "A")
    car.link(released, "NOT Output", locked, "B")
    held = car.add("gate_switchbox", (-1, 1, -6), custom_name="Brake or Released")
    car.link(released, "Output", held, "Switch")
    car.link(seat, "Axis 2", held, "On Value") # 0 without a driver
    car.link(brake, "Result", held, "Off Value")
    for wheel in wheels:
        car.link(locked, "Result", wheel, "Brake")
        car.link(held, "Result", wheel, "Variable Brake")
    car.fill(span((-3, 0, -length), (3, 1, length)), color=color)
    for x in (-3, 3):
        car.link(seat, "Hotkey 1", car.add("light_spot", (x, 2, length), Y_AHEAD), "Light Switch")
    return meter


def build_car():
    """An electric buggy for two."""
    car = Vehicle("Car",
                  "An electric buggy for two." + ON_LAND + CHARGING + TOWING,
                  LAND)
    seat = car.add("seat", (-2, 2, 1), **label_keys(["Steering", "Drive (forward/back)"], ["Lights"]))
    car.add("seat_passenger", (2, 2, 1))
    meter = add_chassis(car, seat, 7, GREEN, 1, (-1, 4, 5))
    add_dial(car, (-2, 4, 5), "speed", meter, "Speed", "Speed (m/s)", 30)
    car.fill(span((-2, 2, 5), (-1, 3, 5)), color=DARK) # lifts the dials into the driver's view
    add_dim_lamp(car, seat, (0, 2, 3))
    car.fill(span((-3, 2, -1), (3, 4, -1)) + span((-3, 5, -1), (-3, 8, -1)) + span((3, 5, -1), (3, 8, -1)), color=DARK)
    car.fill(span((-3, 9, -1), (3, 9, 4)), color=GREEN)
    car.connect_electrics()
    return car


def build_crane_truck():
    """An electric truck whose crane lifts with a magnet."""
    truck = Vehicle("Crane Truck",
                    "An electric truck for two, of whom the driver works the crane. It lifts crates with a magnet. Switch that on above a crate: it holds on to the "
                    "ground, too." + ON_LAND + CHARGING + TOWING,
                    LAND)
    seat = truck.add("seat", (-2, 2, 6), **label_keys(["Steering", "Drive (forward/back)"], ["Lights", "Magnet"],
                                                      ["Lower hook", "Raise hook"]))
    truck.add("seat_passenger", (2, 2, 6))
    add_chassis(truck, seat, 10, ORANGE, 0.6, (0, 4, 9))
    truck.fill(span((0, 2, 9), (0, 3, 9)), color=DARK) # lifts the dial into the driver's view
    truck.fill(span((-3, 2, 4), (3, 5, 4)) + span((-3, 6, 4), (-3, 8, 4)) + span((3, 6, 4), (3, 8, 4)), color=ORANGE)
    truck.fill(span((-3, 9, 4), (3, 9, 9)), color=ORANGE)
    truck.fill(span((0, 2, -5), (0, 13, -5)) + span((0, 13, -14), (0, 13, -5)) + span((0, 10, -8), (0, 12, -8)),
               color=DARK)
    winch = truck.add("winch_a", (0, 12, -14), Y_AHEAD, input_velocity=2)
    truck.link(seat, "Hotkey 3", winch, "Extend")
    truck.link(seat, "Hotkey 4", winch, "Retract")
    truck.next_body()
    truck.add("winch_b", (0, 10, -14), Y_AHEAD)
    truck.link(seat, "Hotkey 2", truck.add("magall", (0, 8, -14), UPSIDE_DOWN), "Magnet")
    truck.connect_electrics()
    return truck


def build_mining_truck():
    """An electric truck with a drill in front, whose hoppers hold what one rock gives."""
    truck = Vehicle("Mining Truck",
                    "An electric truck for two that drills ore. A load of iron ore empties a rock and brings "
                    f"${100 * ORE_PRICES[IRON_ORE]} at the boat yard, or ${100 * ORE_PRICES[IRON_INGOT]} after 17 minutes in "
                    'the furnace. To sell it there, press Enter and type "?sell".' + ON_LAND + CHARGING + TOWING,
                    LAND)
    seat = truck.add("seat", (-2, 2, 1), **label_keys(["Steering", "Drive (forward/back)"], ["Lights", "Drill", "Furnace"]))
    truck.add("seat_passenger", (2, 2, 1))
    truck.link(seat, "Hotkey 2", truck.add("mineral_drill", (0, 1, 9), Y_AHEAD), "On")
    # The ore passes below the logic and between the seats to the hoppers, so that the driver sees the drill.
    for voxel in span((0, 1, 1), (0, 1, 8)) + span((0, 2, 0), (0, 2, 1)):
        truck.add("coal_duct", voxel, fill_fraction="0")
    add_chassis(truck, seat, 9, BLUE, 0.6, (-3, 4, 5), gates=5)
    for x in (-2, 0):
        for z in (-8, -6, -4, -2):
            hopper = truck.add("coal_hopper", (x, 2, z), fill_fraction="0")
    truck.link(seat, "Hotkey 3", truck.add("furnace", (2, 2, -4)), "On")
    add_dial(truck, (-4, 4, 5), "load", hopper, "Amount", "Load", 100)
    truck.fill(span((-3, 2, 5), (-3, 3, 5)), color=DARK) # lifts the dials into the driver's view, beside the drill
    truck.fill(span((-3, 2, -9), (3, 4, -9)), color=BLUE)
    truck.connect_electrics()
    return truck


def build_helicopter():
    """A small electric helicopter that hovers by itself when the pilot lets go of the keys, and comes down when they get up."""
    helicopter = Vehicle("Helicopter",
                         "A helicopter for four. It hovers while you let go of the keys. Full batteries last for 6 km or 7 minutes: "
                         "land before the battery dial shows 0. Without a pilot, it comes down. It floats, in a storm until the "
                         "batteries are empty. To rescue a swimmer, land beside them and lift them onto a seat. The rotor only hits "
                         "people higher than the floats, as on a dock. After a landing it stops within 3 seconds, except in strong "
                         "wind." + CHARGING,
                         LAND)
    seat = helicopter.add("seat", (-2, 1, 4), ai_type=2, # so that an addon's pilot can fly it
                          axis_sensitivity_2=0.3, axis_sensitivity_3=0.2,
                          **label_keys(["Fly left/right", "Fly forward/back", "Turn (left/right)", "Climb/descend"], ["Lights"]))
    for voxel in ((2, 1, 4), (-5, 1, 0), (5, 1, 0)): # two on the floats, within a swimmer's reach
        helicopter.add("seat_passenger", voxel)
    gyro = helicopter.add("gyro", (0, 1, 0), throttle_max=0.9, children=[vector("delta_damping", (0.1, 0.1, 1))])
    # Emptying batteries weaken the motors. One alone would soon be too weak.
    motors = [helicopter.add("motor_large", (0, 4, 0), Y_AHEAD), helicopter.add("motor_large", (0, 5, 1))]
    helicopter.fill([(0, 5, 0), (0, 6, 0)], "trans_omni")
    hub = 13 # high enough that nobody who jumps on the floats or the seats reaches the blades
    for y in range(7, hub - 2):
        helicopter.add("trans_straight", (0, y, 0), Y_AHEAD)
    rotor = helicopter.add("rotor_coaxial_light", (0, hub, 0))
    on = helicopter.add("gate_constant_on", (0, 1, 2))
    helicopter.link(on, "On", gyro, "Auto Hover")
    # It leans gently, so that it keeps its height.
    helicopter.compute("x*0.6", (-2, 1, -4), seat, "Axis 1", (gyro, "Roll"), custom_name="Roll")
    helicopter.compute("x*0.6", (-3, 1, -4), seat, "Axis 2", (gyro, "Pitch"), custom_name="Pitch")
    helicopter.compute("x*0.24", (-1, 1, -4), seat, "Axis 3", (gyro, "Yaw"), custom_name="Yaw")
    # Near the ground it sinks slowly, and it stays there until the pilot climbs.
    clearance = helicopter.add("sensor_distance", (0, 2, -6), UPSIDE_DOWN, custom_name="Clearance")
    altitude = helicopter.add("sensor_altimeter", (1, 2, -4))
    wind = helicopter.add("sensor_wind", (3, 2, 0), custom_name="Wind")
    wanted_climb = helicopter.add("gate_function_3", (2, 2, -4), custom_name="Wanted Climb",
                                  property_text="10*max(x-clamp(0.32-0.2*min(y,z),0,0.1),0-0.06-0.04*min(y,z))")
    # The gyro measures the climb along the helicopter's own axis, which leans in flight. Without a command, it gives a
    # little more lift than the weight.
    speed_up, climb = (helicopter.add("sensor_speed", (x, 2, -3), lss_mode=mode, custom_name=name)
                       for x, mode, name in ((1, DIRECTIONAL, "Speed along the Mast"), (0, VERTICAL, "Climb")))
    lift = helicopter.add("gate_function_3", (2, 1, -4), property_text="0.1*(x+y-z)+0.0045", custom_name="Lift")
    # In a storm, waves lift it higher than that. So after a descent between them, it comes down until the pilot climbs or
    # flies away. The wind that it feels aboard only counts at less than 10 m/s, since its own speed adds to it.
    unmanned = helicopter.add("gate_not", (-1, 3, -4))
    helicopter.link(seat, "Occupied", unmanned, "A")
    fast = helicopter.add("gate_threshold", (1, 3, -4), custom_name="Fast",
                          children=[typed_number("min_threshold", 10), typed_number("max_threshold", 1000)])
    ground_speed = helicopter.add("sensor_speed", (0, 3, -4), lss_mode=HORIZONTAL, custom_name="Ground Speed")
    helicopter.link(ground_speed, "Speed", fast, "Input")
    flying = helicopter.add("gate_up_down", (2, 3, -4), sensitivity=1, custom_name="Climbed Last",
                            children=[typed_number("min_lever_value", 0), typed_number("max_lever_value", 1)])
    for source, label in (((seat, "Axis 4"), "Rate"), ((fast, "Result"), "Up"), ((unmanned, "Result"), "Down")):
        helicopter.link(*source, flying, label)
    sink = helicopter.add("gate_function_3", (-2, 3, -4), custom_name="Sink between Waves",
                          property_text="(1-z)*clamp(1.1*y-9-x,0,0.2)")
    for source, variable in (((altitude, "Altitude"), "x"), ((wind, "Wind Speed"), "y"), ((flying, "Value"), "z")):
        helicopter.link(*source, sink, variable)
    pilots_climb = helicopter.add("gate_subtract", (3, 3, -4))
    helicopter.link(seat, "Axis 4", pilots_climb, "A")
    helicopter.link(sink, "Result", pilots_climb, "B")
    # Without a pilot it comes down. A pilot who has left it at sea, to pick somebody up, finds it on the water.
    climb_key = helicopter.add("gate_switchbox", (-3, 2, -4), custom_name="Pilot or Sink")
    # The rotor first gets up to speed: the blades' load at full lift would keep it too slow to take off.
    ready = helicopter.add("gate_capacitor", (0, 3, -3), timer_scalar_1=1.5, timer_scalar_2=0, custom_name="Rotor at Speed")
    helicopter.link(ready, "Charged", climb_key, "Switch")
    helicopter.link(pilots_climb, "Result", climb_key, "On Value")
    helicopter.link(helicopter.add("gate_constant_number", (-1, 2, -4), children=[typed_number("property_output_float_val", -0.2)]),
                    "Value", climb_key, "Off Value")
    for part, *sources in ((wanted_climb, (climb_key, "Result"), (clearance, "Distance"), (altitude, "Altitude")),
                           (lift, (wanted_climb, "Result"), (speed_up, "Speed"), (climb, "Speed"))):
        for source, variable in zip(sources, "xyz"):
            helicopter.link(*source, part, variable)
    helicopter.link(lift, "Result", gyro, "Lift")
    for name in ("Roll", "Pitch"):
        helicopter.link(gyro, f"Stabilized {name}", rotor, name)
    # Without thrust, the rotor couldn't keep it level against the tail rotor, which pushes above the center of mass. On
    # the ground, the full weight holds it in place.
    collective = helicopter.add("gate_function_3", (-2, 2, -4), property_text="max(x+z,clamp(0.2*y-0.2,0,0.25))",
                                custom_name="Collective")
    # Wind adds to the rotor's thrust, and empty batteries take from it. The trim keeps the height in spite of both.
    # Without a pilot it is off: on the sea, it would take the thrust that keeps the helicopter upright in waves.
    trim = helicopter.add("gate_pid", (-3, 3, -4), custom_name="Trim",
                          children=[typed_number(f"pid_controller_{name}", value)
                                    for name, value in (("kp", 0), ("ki", 0.002), ("kd", 0), ("max_error", 0.25))])
    for source, label, target in ((climb, "Speed", "Process Variable"), (wanted_climb, "Result", "Setpoint")):
        helicopter.link(source, label, trim, target)
    for source, variable in (((gyro, "Stabilized Collective"), "x"), ((clearance, "Distance"), "y"), ((trim, "Control"), "z")):
        helicopter.link(*source, collective, variable)
    helicopter.link(collective, "Result", rotor, "Collective")
    # The rotor stands still on the ground and on calm water until the pilot climbs, so that it hits nobody who gets in or
    # out. In strong wind, it keeps the helicopter upright in the waves.
    height = helicopter.add("gate_function_3", (3, 2, -4), property_text="min(x,max(y,z*0.13))", custom_name="Height")
    for source, variable in (((clearance, "Distance"), "x"), ((altitude, "Altitude"), "y"), ((wind, "Wind Speed"), "z")):
        helicopter.link(*source, height, variable)
    aloft = helicopter.add("gate_threshold", (0, 1, -2), custom_name="In the Air",
                           children=[typed_number("min_threshold", 1.6), typed_number("max_threshold", 1000)])
    helicopter.link(height, "Result", aloft, "Input")
    # On the ground, the trim would wind down and delay the next takeoff.
    piloted = helicopter.add("gate_and", (1, 3, -3), custom_name="Piloted in the Air")
    helicopter.link(seat, "Occupied", piloted, "A")
    helicopter.link(aloft, "Result", piloted, "B")
    helicopter.link(piloted, "Result", trim, "Active")
    climbed = helicopter.add("gate_threshold", (-1, 3, -2), children=[typed_number("min_threshold", 0.001), typed_number("max_threshold", 1)])
    helicopter.link(flying, "Value", climbed, "Input")
    starting = helicopter.add("gate_and", (2, 3, -1), custom_name="Pilot Climbs")
    helicopter.link(seat, "Occupied", starting, "A")
    helicopter.link(climbed, "Result", starting, "B")
    needed = helicopter.add("gate_or", (3, 1, -4))
    helicopter.link(starting, "Result", needed, "A")
    helicopter.link(aloft, "Result", needed, "B")
    # It carries the helicopter until it has touched down.
    running = helicopter.add("gate_capacitor", (-1, 2, -3), timer_scalar_1=0, timer_scalar_2=1, custom_name="Motor Switch")
    helicopter.link(needed, "Result", running, "Charge")
    run_while_on(helicopter, running, "Charged", motors, (1, 1, -4), idle=0.0001)
    piloted_rotor = helicopter.add("gate_and", (3, 3, -1))
    helicopter.link(seat, "Occupied", piloted_rotor, "A")
    helicopter.link(running, "Charged", piloted_rotor, "B")
    helicopter.link(piloted_rotor, "Result", ready, "Charge")
    for x in (-3, 2): # low, so that it doesn't tip over on the water
        battery = helicopter.add("battery_large", (x, -1, 0))
    helicopter.fill(span((-3, 0, -5), (3, 0, 6)) + span((-6, 0, -1), (6, 0, 1)), "float_block", color=BLUE)
    for x in (-6, 4): # Whoever leaves a seat at the side steps on these, and not into the machinery.
        helicopter.fill(span((x, 0, 2), (x + 2, 0, 5)), "float_block", color=BLUE)
    for x in (-8, 7): # the floats
        helicopter.fill(span((x, -1, -10), (x + 1, -1, 9)) + span((x, 0, -13), (x + 1, 0, 12)), "float_block", color=DARK)
    helicopter.fill(span((0, 6, -13), (0, 6, -1)), "trans_straight")
    helicopter.fill([(0, 6, -14)], "trans_omni")
    tail = helicopter.add("tail_rotor", (1, 6, -14), Y_TO_RIGHT)
    helicopter.link(gyro, "Stabilized Yaw", tail, "Pitch")
    helicopter.fill(span((0, 1, -5), (0, 5, -5)) + span((0, 5, -13), (0, 5, -5)), "float_block", color=BLUE)
    add_flight_battery_dial(helicopter, (-2, 3, 7), battery, (1, -1, -4), 0.56)
    add_dial(helicopter, (-1, 3, 7), "altitude", altitude, "Altitude", "Altitude (m)", 300)
    add_dim_lamp(helicopter, seat, (-1, 1, 6))
    helicopter.fill(span((-2, 0, 7), (0, 0, 8)) + span((-2, 1, 8), (-2, 3, 8)), "float_block", color=DARK)
    helicopter.fill([(0, 2, 0)], color=DARK)
    for voxel, rotation in (((0, 1, 8), Y_AHEAD), ((0, -1, 5), UPSIDE_DOWN)):
        helicopter.link(seat, "Hotkey 1", helicopter.add("light_spot", voxel, rotation), "Light Switch")
    helicopter.connect_electrics()
    return helicopter


def build_plane():
    """An electric plane for two. It keeps its height, its attitude and a safe speed while the pilot lets go of the keys, and
    sinks gently, flares and brakes when they close the throttle."""
    half_span, tail = 24, -22
    plane = Vehicle("Plane",
                    "A plane for two that flies 40 km, or half as far if you steer all the time. To take off, turn into "
                    "the wind and hold the throttle key for 100 m. It flies level while you touch no key. To land, hold "
                    "the other throttle key and aim at the runway's start. "
                    "On water it only taxis." + CHARGING + " To tow it, press the button behind the wing.",
                    (0, -2, 0.75))
    seat = plane.add("seat", (0, 1, 4), ai_type=3, axis_sensitivity_0=0.2, axis_sensitivity_3=1,
                     **label_keys(["Bank (left/right)", "Nose (down/up; to land, aim at the runway)", "Rudder",
                                   "Throttle (stays; hold down to land, brake, back up)"], ["Lights"]))
    plane.add("seat_passenger", (0, 2, 0)) # sees over the back of the pilot's seat
    gyro = plane.add("gyro", (0, 1, -4))
    beside_crew = [(-2, 1, -5), (2, 1, -5)]
    under_floor = [(x, 0, z) for z in (-18, -14, -10, -6) for x in (-1, 0, 1)]
    free = {x: -6 for x in (-1, 0, 1)} # the first free place behind the gyro, in each column

    def place(length):
        column = max(free, key=free.get)
        free[column] -= length
        return column, 1, free[column] + 1

    def combine(name, formula, *sources, voxel=None):
        """Returns the output of a function block for up to three sources, each a part and its output's label. The last one
        also fills the spare inputs, which the editor would mark."""
        gate = plane.add("gate_function_3", voxel or (beside_crew.pop() if beside_crew else place(4)), property_text=formula,
                         custom_name=name)
        for i, variable in enumerate("xyz"):
            plane.link(*sources[min(i, len(sources) - 1)], gate, variable)
        return gate, "Result"

    airspeed = plane.add("sensor_wind", (2, 1, 3), custom_name="Airspeed"), "Wind Speed"
    ground_speed = plane.add("sensor_speed", place(1), custom_name="Ground Speed"), "Speed"
    climb = plane.add("sensor_speed", place(1), lss_mode=VERTICAL, custom_name="Climb"), "Speed"
    nose = plane.add("sensor_tilt", place(1), Y_AHEAD, custom_name="Nose"), "Tilt"
    bank = plane.add("sensor_tilt", place(1), Y_TO_LEFT, custom_name="Bank"), "Tilt"
    turn_rate = plane.add("sensor_angular_speed", (0, 2, -8), custom_name="Turn Rate"), "Speed"
    clearance = plane.add("sensor_distance", (0, -1, 3), UPSIDE_DOWN, custom_name="Clearance"), "Distance"
    altitude = plane.add("sensor_altimeter", (0, 0, 9)), "Altitude"
    height = combine("Height", "min(x,y)", clearance, altitude, voxel=under_floor.pop())
    # With the throttle closed, or without a pilot, it lands.
    unmanned = plane.add("gate_not", place(2))
    plane.link(seat, "Occupied", unmanned, "A")
    throttle = add_lever(plane, seat, None, place(2), unmanned, "Down", 0, 1, 0.3, "Throttle",
                         plane.add("gate_and", (0, 2, -12)))

    # An addon's pilot moves the nose, and dives at a target, while the keys only set the climb. So its axis reaches the
    # blocks below as a number around 20. The sensor's range ends behind the pilot's seat.
    ai_pilot = plane.add("sensor_player", (0, 0, 8), sensor_type=NON_PLAYERS, sensor_mode=SPHERE, sensor_radius=1.5,
                         custom_name="AI Pilot"), "Count"
    # In the air, a throttle that the pilot has closed by more than half closes by itself. Only their other key stops that.
    landing = combine("Landing", "clamp(9.4-20*x,0,1)*clamp(y-1,0,1)*(1-min(z,1))", throttle, height, ai_pilot,
                      voxel=under_floor.pop())
    plane.link(*combine("Throttle Key", "x-y*(1-clamp(9*x,0,1))", (seat, "Axis 4"), landing, voxel=under_floor.pop()),
               throttle[0], "Rate")
    elevator = combine("Elevator", "lerp(x+0.27*z,19.35+5*x,min(abs(x)*10000,1)*min(y,1))", (seat, "Axis 2"), ai_pilot, landing,
                       voxel=(-1, 0, -2))

    # Its climb in m/s: up to 6 by the keys, 4.6 down with a closed throttle, less near the ground, and a little up after the
    # start.
    wanted_climb = combine("Wanted Climb", "max(0-6*clamp(x-20*clamp(x-5,0,1),0-clamp(0.1+0.04*z+9*y,0,1),1)-clamp(2.8-6*y,0,2.8),"
                           "max(0-0.5-z/2.5,0-2.4-z/6))+clamp(y*10-6,0,1)*clamp(3-z*0.1,0,3)", elevator, throttle, height)
    # The lift depends on the speed alone, so that the speed holds the climb. A bank needs more.
    wanted_speed = combine("Wanted Speed", "45.3+clamp(0.9*(x-y),0-4,8)+620*z*z", wanted_climb, climb, bank)
    # Below 0, the propellers brake. Without that, the plane would glide across a whole island just above the ground.
    flying = combine("Power in the Air", "clamp(0.28+(x-y)*0.15,0-0.5*z,1)", wanted_speed, airspeed, landing)
    # On the ground, the throttle sets the speed. A closed one brakes, and the key that closed it then drives backward.
    backward = combine("Backward", "clamp(0-2*x,0,1)*clamp(1-50*y,0,1)*clamp(2.5-z,0,1)", (seat, "Axis 4"), throttle,
                       ground_speed, voxel=under_floor.pop())
    rolling = combine("Power on the Ground", "lerp(clamp((x*(20+40*max(x,0))-y)*0.5-max(0.03-x,0)*200,0-5,1),"
                      "0-0.5*z,clamp(50*z,0,1))", throttle, ground_speed, backward)
    power = combine("Power", "lerp(y*clamp(3+2*y,0,1),x,clamp(z*0.9-0.45,0,1))", flying, rolling, height)
    blades = combine("Blades", "clamp(0-1-80*x,0-1,1)", power, voxel=under_floor.pop())
    # On water, the motors on one side turn it.
    water_rudder = combine("Water Rudder", "0.7*clamp(x+y,0-1,1)*clamp(3-2*z,0,1)", (seat, "Axis 1"), (seat, "Axis 3"),
                           altitude, voxel=under_floor.pop())
    thrust = {side: combine(f"{name} Motors", f"abs(x)*clamp(1{sign}y,0,1)", power, water_rudder, voxel=under_floor.pop())
              for side, name, sign in ((-1, "Left", "+"), (1, "Right", "-"))}
    for x in (-17, -8, 8, 17):
        motor = plane.add("motor_large", (x, 1, 5), TURNED_AROUND)
        plane.link(*thrust[1 if x > 0 else -1], motor, "Throttle")
        # The propellers push toward their mounts, so these pull with reversed blades, and brake with the others.
        screw = plane.add("aircraft_propeller", (x, 1, 6), Y_AHEAD)
        plane.link(*blades, screw, "Pitch")

    # The gyro dampens what these correct. Angles are in turns.
    pitch = combine("Pitch", "2*(6.28*y-clamp((x-z)*0.05+x/60,0-0.15,0.12)-clamp(0.08+0.06*x,0-0.03,0.05))", wanted_climb, nose, climb)
    # Only a strong push starts an AI pilot's dive. Once the nose is down, it follows their aim.
    plane.link(*combine("Pitch or Dive", "max(x,y-18.8-2*clamp(1+30*z,0,1))", pitch, elevator, nose, voxel=(1, 0, -2)), gyro,
               "Pitch")
    plane.link(*combine("Roll", "0.9*x-8*y", (seat, "Axis 1"), bank, voxel=under_floor.pop()), gyro, "Roll")
    # It turns as its bank asks for, so that a side wind hardly changes the course.
    plane.link(*combine("Yaw", "20*x+2*y-100*z", bank, (seat, "Axis 3"), turn_rate), gyro, "Yaw")
    elevators = []
    for side, rotation in ((-1, Y_TO_LEFT), (1, Y_TO_RIGHT)):
        for x in (half_span - 9, half_span - 4):
            plane.link(gyro, "Stabilized Roll", plane.add("control_surface_medium", (side * x, 0, -5), rotation), "Rotation")
        elevators.append([(plane.add("control_surface_medium", (side, 1, z), rotation), "Rotation") for z in (tail, tail + 3)])
    plane.compute("x", place(2), gyro, "Stabilized Pitch", *elevators[0], custom_name="Left Elevators")
    plane.compute("0-x", place(2), gyro, "Stabilized Pitch", *elevators[1], custom_name="Right Elevators")
    rudders = [(plane.add("control_surface_medium", (0, 2, z)), "Rotation") for z in (tail, tail + 3)]
    plane.compute("0-x", place(2), gyro, "Stabilized Yaw", *rudders, custom_name="Rudders")

    # They hold the nose up, so that it takes off early. A lower grip lets them roll more easily.
    main_wheels, nose_wheels = ([plane.add("wheel_medium", (side * x, y, z), WHEEL, MIRROR_Y if side > 0 else 0, grip_factor=grip)
                                 for side in (-1, 1)] for x, y, z, grip in ((4, -2, -6, 0.8), (1, -3, 9, 0.2)))
    plane.fill(span((-3, -2, -6), (3, -2, -6)) + [(0, -1, -6), (0, -3, 9), (0, -2, 9), (0, -1, 9)], color=DARK)
    steering = combine("Nose Wheels", "clamp(x+y,-1,1)*min(0.6,15/max(z*z,1))", (seat, "Axis 1"), (seat, "Axis 3"), ground_speed)
    for wheel in nose_wheels:
        plane.link(*steering, wheel, "Steering")
    brake = plane.add("gate_threshold", place(1), custom_name="Brakes",
                      children=[typed_number("min_threshold", -10), typed_number("max_threshold", -1.5)])
    plane.link(*rolling, brake, "Input")
    # Who tows it releases the brakes, until somebody sits down at the controls.
    button = plane.add("button_push", (2, 1, -8), Y_TO_RIGHT, custom_name="Release Brakes to Tow (until somebody flies)")
    released = plane.add("gate_sr_latch", (-1, 2, -13), custom_name="Brakes Released")
    plane.link(button, "State", released, "Set")
    plane.link(seat, "Occupied", released, "Reset")
    locked = plane.add("gate_and", (1, 2, -13), custom_name="Locked")
    plane.link(brake, "Result", locked, "A")
    plane.link(released, "NOT Output", locked, "B")
    for wheel in main_wheels + nose_wheels:
        plane.link(locked, "Result", wheel, "Brake")

    add_flight_battery_dial(plane, (0, 2, 9), plane.add("battery_small", (3, 1, 2)), under_floor.pop(), 0.45)
    plane.fill([(x, 1, z) for x in (-3, -2, 2, 3) for z in range(-1, 3)], "battery_small")
    add_dial(plane, (-1, 2, 9), "speed", *airspeed, "Airspeed (m/s)", 60)
    add_dial(plane, (1, 2, 9), "altitude", *altitude, "Altitude (m)", 300)
    add_dial(plane, (-2, 2, 9), "throttle", *throttle, "Throttle (0: it lands and brakes)", 1)
    plane.link(seat, "Hotkey 1", plane.add("light_spot", (0, 1, 10), Y_AHEAD), "Light Switch")
    add_dim_lamp(plane, seat, (0, 1, 7))
    # Wings and fuselage are of foam, since blocks would be too heavy.
    foam = "float_block"
    plane.fill(span((-1, 0, 10), (1, 1, 12)) + span((-1, 2, -15), (1, 2, -6)) + span((0, 1, tail - 1), (0, 5, tail - 1)) +
               span((-half_span, 0, -4), (3 - half_span, 0, 5)) + span((half_span - 3, 0, -4), (half_span, 0, 5)), foam,
               color=WHITE)
    plane.fill(span((-1, 0, tail - 1), (1, 0, 10)) + span((-2, 0, 5), (2, 0, 9)) + span((0, 1, tail - 1), (0, 1, tail + 4)) +
               [(x, y, z) for x in (-2, 2) for y in (1, 2) for z in range(3, 7)] + span((-1, 1, -1), (1, 1, 1)) +
               span((-half_span, 0, -4), (half_span, 0, 5)), foam, color=RED)
    plane.connect_electrics()
    return plane


def build_submarine():
    """An electric submarine for two. It keeps the depth that its lever sets, by the water in the tank below the cabin."""
    stern, bow, floor, roof = -5, 3, 6, 12
    submarine = Vehicle("Submarine",
                        "An electric submarine for two. It keeps the depth that you set, down to 20 m, and surfaces when nobody steers. The green button on the tower opens the hatch while nobody steers. The one above the monitor lets you out at any depth: the boat rises first, if it can." + AT_SEA + CHARGING,
                        (3, -2.5, 0.5))
    seat = submarine.add("seat", (0, floor + 1, 0), axis_sensitivity_3=1,
                         **label_keys(["Rudder", "Engine (ahead/astern)", "", "Depth (stays)"], ["Lights"]))
    submarine.add("seat_passenger", (0, floor + 1, -3))
    for x, y, z in span((-2, floor + 3, -3), (2, floor + 5, -1)): # beside the passenger, who can't see past the pilot
        if abs(x) == 2:
            submarine.add("window", (x, y, z), TURNED_RIGHT)

    # Two pumps below the hull join the tank to the sea.
    tank = submarine.add("fluid_spawner", (0, 0, 0), fill_fraction="0", custom_name="Ballast Tank")
    submarine.fill([(0, -1, 0)], "trans_omni")
    inward = submarine.add("fluid_pump", (0, -1, -2), custom_name="Ballast In")
    outward = submarine.add("fluid_pump", (0, -1, 1), custom_name="Ballast Out")
    submarine.add("fluid_port", (0, -1, -3), Y_ASTERN)
    submarine.add("fluid_port", (0, -1, 3), Y_AHEAD)
    # Two more at each side fill and empty the tank faster.
    fillers, drains = [inward], [outward]
    for side, to_tank, to_sea, inside, outside in ((-1, TURNED_LEFT, TURNED_RIGHT, Y_TO_RIGHT, Y_TO_LEFT),
                                                   (1, TURNED_RIGHT, TURNED_LEFT, Y_TO_LEFT, Y_TO_RIGHT)):
        for z in (-1, 1):
            submarine.add("fluid_port", (2 * side, 2, z), inside)
            submarine.add("fluid_port", (5 * side, 2, z), outside)
        fillers.append(submarine.add("fluid_pump", (4 * side, 2, -1), to_tank, custom_name="Ballast In"))
        drains.append(submarine.add("fluid_pump", (3 * side, 2, 1), to_sea, custom_name="Ballast Out"))
    # One more empties the cabin after a wave came in through the hatch.
    submarine.add("fluid_port", (2, floor + 2, 0), Y_TO_LEFT)
    bilge_pump = submarine.add("fluid_pump", (3, floor + 2, 0), TURNED_LEFT, custom_name="Cabin Pump")
    submarine.add("fluid_port", (5, floor + 2, 0), Y_TO_RIGHT)
    # The emergency exit has one of its own. With water in the cabin, waves would keep the hatch closed.
    submarine.add("fluid_port", (-2, floor + 2, 0), Y_TO_RIGHT)
    exit_pump = submarine.add("fluid_pump", (-3, floor + 2, 0), TURNED_RIGHT, custom_name="Emergency Cabin Pump")
    submarine.add("fluid_port", (-5, floor + 2, 0), Y_TO_LEFT)
    bilge_switch = submarine.add("button_toggle", (-1, roof, 2), Y_ASTERN, custom_name="Cabin Pump")
    submarine.link(bilge_switch, "State", bilge_pump, "On")

    # The electronics lie on the deck behind the tower. With the lever at the top, the tank empties.
    deck = roof + 1
    altimeter = submarine.add("sensor_altimeter", (2, deck + 1, -5))
    unmanned = submarine.add("gate_not", (-1, floor - 1, -2), TURNED_LEFT)
    submarine.link(seat, "Occupied", unmanned, "A")
    depth = add_lever(submarine, seat, None, (2, deck, -5), unmanned, "Up", -1, 0, 0.6, "Wanted Depth",
                      submarine.add("gate_and", (-1, floor - 1, -4), TURNED_LEFT))
    missing = submarine.add("gate_function_3", (-2, deck, -5), TURNED_LEFT,
                            property_text="clamp(900+100*(y-11-31*x),0,1600)-z", custom_name="Missing Ballast (l)")
    # While the submarine moves, its planes help. Half throttle already gives full speed, so they only need its direction.
    planes = submarine.add("gate_function_3", (-2, deck, -4), TURNED_LEFT, custom_name="Planes",
                           property_text="clamp((y-min(11+31*x,0.5))*0.1,-0.5,0.5)*clamp(20*z,-1,1)")
    for part, last, last_label in ((missing, tank, "Amount"), (planes, seat, "Axis 2")):
        for source, label, variable in ((*depth, "x"), (altimeter, "Altitude", "y"), (last, last_label, "z")):
            submarine.link(source, label, part, variable)
    for pumps, z, least, most in ((fillers, -5, 10, 1000000), (drains, -4, -1000000, -10)):
        needed = submarine.add("gate_threshold", (1, deck + 1, z), custom_name="Pump Switch",
                               children=[typed_number("min_threshold", least), typed_number("max_threshold", most)])
        submarine.link(missing, "Result", needed, "Input")
        for pump in pumps:
            submarine.link(needed, "Result", pump, "On")
    for side, rotation, formula in ((-1, Y_TO_LEFT, "0-x"), (1, Y_TO_RIGHT, "x")):
        surfaces = [(submarine.add("rudder", (side * 3, 4, z), rotation), "Rotation") for z in (stern, bow)]
        submarine.compute(formula, (min(side, 0) - 1, deck + 1, -5), planes, "Result", *surfaces)

    motor = submarine.add("motor_large", (0, 5, stern - 2))
    submarine.link(seat, "Axis 2", motor, "Throttle")
    submarine.add("large_propeller", (0, 5, stern - 3), Y_ASTERN)
    submarine.link(seat, "Axis 1", submarine.add("rudder", (0, 7, stern - 5), UPSIDE_DOWN), "Rotation")
    submarine.fill(span((0, 8, stern - 5), (0, 8, stern - 1)), color=DARK)

    monitor = submarine.add("monitor_2x2", (-1, floor + 4, 2), Y_ASTERN)
    submarine.link(submarine.add("camera", (0, deck + 1, 3), Y_AHEAD), "Video", monitor, "Video")
    submarine.link(seat, "Occupied", monitor, "Power Switch")
    depth_meter = submarine.compute("0-x", (0, deck + 1, -5), altimeter, "Altitude", custom_name="Depth")
    add_dial(submarine, (1, floor + 4, 2), "depth", depth_meter, "Result", "Depth (m)", 30)
    for lamp, place, rotation in (("light_spot", (-1, 6, bow + 1), Y_AHEAD), ("light_spot", (1, 6, bow + 1), Y_AHEAD),
                                  ("light_small", (0, roof - 1, -4), UPSIDE_DOWN)):
        submarine.link(seat, "Hotkey 1", submarine.add(lamp, place, rotation), "Light Switch")

    submarine.add("rope_hook", (1, deck, bow))

    # The tower keeps the hatch above the waves. A button ahead of the ladder opens it while nobody steers and it isn't under
    # water.
    top = roof + 5
    hatch = submarine.add("hatch", (0, top, 0))
    button = submarine.add("button_toggle", (0, top + 2, 2), Y_ASTERN, custom_name="Hatch (opens while nobody steers)", bc=BRIGHT_GREEN, bc2=WHITE)
    afloat = submarine.add("gate_threshold", (2, deck + 1, -4), custom_name="Afloat",
                           children=[typed_number("min_threshold", -0.4), typed_number("max_threshold", 1000000)])
    submarine.link(altimeter, "Altitude", afloat, "Input")
    safe, open_hatch = (submarine.add("gate_and", voxel, TURNED_LEFT) for voxel in ((-1, floor + 1, 2), (-1, floor - 1, -3)))
    for gate, first, first_label, second, second_label in ((safe, afloat, "Result", unmanned, "Result"),
                                                           (open_hatch, safe, "Result", button, "State")):
        submarine.link(first, first_label, gate, "A")
        submarine.link(second, second_label, gate, "B")
    # Whoever is inside can always get out: the button above the monitor makes the boat rise, whatever the depth lever's keys
    # say, and opens the hatch for 10 s once it is above the water. If the boat neither rises nor floats for 8 s, the hatch
    # opens under water and stays open. A press while it may open closes it. It has a battery of its own.
    exit_button = submarine.add("button_push", (0, deck, 2), Y_ASTERN,
                                custom_name="Emergency Exit (rises if it can, then opens the hatch)")
    lamp = submarine.add("indicator_lamp", (-1, deck, 2), Y_ASTERN, custom_name="Lit: the hatch is above the water")
    submarine.link(afloat, "Result", lamp, "On")
    leaving = submarine.add("gate_jk_flip_flop", (-2, deck + 5, 3), TURNED_LEFT, custom_name="Emergency Exit")
    climb = submarine.add("sensor_speed", (1, deck + 4, 3), lss_mode=VERTICAL, custom_name="Climb")
    up = submarine.add("gate_constant_number", (2, deck + 4, 3), children=[typed_number("property_output_float_val", 1)])
    lever_rate = submarine.add("gate_switchbox", (-2, deck + 3, 4), TURNED_LEFT, custom_name="Depth Lever")
    # Above 0, the seconds without rising; from 8 on, it stays there. Below 0, those since the hatch opened above the water,
    # unless the boat has sunk since. It returns to 0 after the exit.
    wait = submarine.add("gate_function_3", (-2, deck + 6, 3), TURNED_LEFT, custom_name="Stuck (s)",
                         property_text="max(lerp((max(x,0)+1/30)*max(sgn(0.1-z),0),min(x,0)-1/30,"
                                       "max(0,max(sgn(y+0.4),min(sgn(-0.01-x),sgn(y+2))))),10*sgn(x-8))")
    waited = submarine.add("gate_junction", (-2, deck + 4, 4), TURNED_LEFT)
    stuck, was_open = (submarine.add("gate_threshold", (x, deck + 1, 3), custom_name=name,
                                       children=[typed_number("min_threshold", least), typed_number("max_threshold", most)])
                         for x, name, least, most in ((-2, "Stuck", 8, 1000000), (-1, "Was Open", -1000000, -10)))
    # The loop of `wait` and `waited` takes two ticks, so that two counts alternate. This waits for both.
    time_is_up = submarine.add("gate_capacitor", (1, deck + 2, 3), TURNED_LEFT, timer_scalar_1=0.1, timer_scalar_2=0,
                               custom_name="Hatch Closes")
    may_open, idle_or_open, pressed, change, way_out, either = (
        submarine.add(gate, voxel, TURNED_LEFT) for gate, voxel in (
            ("gate_or", (-2, deck + 3, 3)), ("gate_or", (-2, deck + 6, 4)), ("gate_and", (-2, deck + 5, 4)),
            ("gate_or", (-2, deck + 4, 3)), ("gate_and", (-2, deck + 2, 3)), ("gate_or", (-2, deck, 3))))
    for source, label, target, input_label in ((leaving, "Output", lever_rate, "Switch"), (up, "Value", lever_rate, "On Value"),
                                               (seat, "Axis 4", lever_rate, "Off Value"), (lever_rate, "Result", depth[0], "Rate"),
                                               (waited, "On Path", wait, "x"), (altimeter, "Altitude", wait, "y"),
                                               (climb, "Speed", wait, "z"), (wait, "Result", waited, "Input"),
                                               (leaving, "Output", waited, "Switch"), (wait, "Result", stuck, "Input"),
                                               (wait, "Result", was_open, "Input"), (was_open, "Result", time_is_up, "Charge"), (change, "Result", leaving, "J"),
                                               (change, "Result", leaving, "K")):
        submarine.link(source, label, target, input_label)
    for gate, first, first_label, second, second_label in ((may_open, afloat, "Result", stuck, "Result"),
                                                           (idle_or_open, may_open, "Result", leaving, "NOT Output"),
                                                           (pressed, exit_button, "State", idle_or_open, "Result"),
                                                           (change, pressed, "Result", time_is_up, "Charged"),
                                                           (way_out, leaving, "Output", may_open, "Result"),
                                                           (either, open_hatch, "Result", way_out, "Result")):
        submarine.link(first, first_label, gate, "A")
        submarine.link(second, second_label, gate, "B")
    submarine.link(either, "Result", hatch, "Open")
    submarine.link(leaving, "Output", exit_pump, "On")
    exit_battery = submarine.add("battery_small", (1, roof - 1, 2))
    for part in (hatch, exit_pump):
        submarine.supply(exit_battery, part)
    for y in range(roof, top): # at the side, so that both seats can be seen from the hatch
        submarine.add("ladder", (1, y, 0), UP_LEFT)
    # Swimmers climb aboard astern. A wall keeps them from walking off the tower.
    for y in range(deck + 2, top + 1):
        submarine.add("ladder", (0, y, -4), Y_ASTERN)
    submarine.fill([(x, y, z) for x, y, z in span((-2, top + 1, -3), (2, top + 3, 2))
                    if abs(x) == 2 or z == 2], color=ORANGE)
    # Rails guide climbers who look aside into the tower.
    submarine.fill([(x, top + 2, z) for x in (-2, 2) for z in (-5, -4)], color=ORANGE)
    opening = span((-1, roof, -2), (1, roof, 1))
    submarine.fill([(x, y, z) for x, y, z in span((-2, roof + 1, -3), (2, top - 1, 2)) if abs(x) == 2 or z in (-3, 2)],
                   color=ORANGE)
    submarine.fill([(x, y, z) for x, y, z in span((-2, 0, stern), (2, roof, bow)) if (x, y, z) not in opening and
                    (abs(x) == 2 or y in (0, floor, roof) or z in (stern, bow))], color=ORANGE)
    for x in (-2, 1): # They hold it upright and make it heavy enough.
        for y, z in ((-2, -5), (-2, -2), (-2, 1), (-4, -2), (-4, 1)):
            battery = submarine.add("battery_large", (x, y, z))
    submarine.fill(span((0, -4, -2), (0, -2, bow)), color=ORANGE) # The blocks between them lift the hatch a little.
    add_battery_dial(submarine, (0, floor + 3, 2), battery)
    submarine.connect_electrics()
    return submarine


def add_rail_car(train, start, length, side, color):
    """Adds the frame of a car that begins at z = `start` and extends astern, with a wheel set at each end. Its sides are at
    x = `side` and -`side`."""
    for z in (start - 4, start - length + 5):
        train.add("train_wheels", (0, 0, z), RAIL_WHEEL)
    train.fill(span((-side, 1, start - length + 1), (side, 1, start)), color=color)


def build_train():
    """An electric locomotive with a wagon. Both have a coupling at each end, and the driver works those of the
    locomotive."""
    train = Vehicle("Train",
                    "An electric locomotive with a wagon for two passengers. It is strong enough for three wagons, and "
                    "needs a workbench at a railway, which the map shows. It goes 30 km on full batteries, "
                    "and the railway's stops charge it. Two locomotives couple nose to nose only if both drivers switch on "
                    "Couple ahead.", RAILS)
    seat = train.add("seat", (-2, 2, 8), **label_keys(["", "Drive (needs rails)"],
                                                      ["Lights", "Uncouple the wagon (on/off)", "Couple ahead"]))
    train.add("seat_passenger", (2, 2, 8))
    for voxel, rotation in (((-1, 2, 3), UPRIGHT), ((0, 2, 2), TURNED_LEFT), ((-1, 3, 2), Y_ASTERN)):
        train.link(seat, "Axis 2", train.add("motor_large", voxel, rotation), "Throttle")
    train.add("gearbox", (-1, 2, 1), TURNED_AROUND, gear_ratio_1=6, custom_name="Gearbox")
    train.fill(span((-1, 1, 0), (-1, 2, 0)) + [(-1, 2, 2)] + [(-1, 0, z) for z in (-8, 0, 8)], "trans_omni")
    train.fill(span((-1, 0, -7), (-1, 0, 7)), "trans_straight")
    for x in (-4, 3):
        for z in (-8, -4, 0):
            battery = train.add("battery_large", (x, 2, z))
    coupled = train.add("gate_not", (0, 2, 4), custom_name="Coupling")
    train.link(seat, "Hotkey 2", coupled, "A")
    for x in (-3, 3):
        train.link(seat, "Hotkey 1", train.add("light_spot", (x, 2, 12), Y_AHEAD), "Light Switch")
    meter = train.add("sensor_speed", (1, 2, 11))
    add_dial(train, (-2, 4, 11), "speed", meter, "Speed", "Speed (m/s)", 30)
    add_battery_dial(train, (-1, 4, 11), battery)
    add_dim_lamp(train, seat, (0, 2, 9))
    train.link(coupled, "Result", train.add("connector_small", (0, 1, -13), Y_ASTERN), "Magnet")
    train.link(seat, "Hotkey 3", train.add("connector_small", (0, 1, 13), Y_AHEAD), "Magnet")
    add_rail_car(train, 12, 25, 4, RED)
    train.fill(span((-4, 2, 5), (4, 5, 5)) + span((-4, 6, 5), (-4, 8, 5)) + span((4, 6, 5), (4, 8, 5)) +
               span((-4, 2, 12), (4, 4, 12)) + span((-4, 5, 12), (-4, 8, 12)) + span((4, 5, 12), (4, 8, 12)), color=RED)
    train.fill(span((-4, 9, 5), (4, 9, 12)), color=DARK)
    train.fill(span((-4, 4, -12), (4, 4, 4)), color=RED)
    train.fill(span((-4, 2, -12), (4, 3, -12)), color=RED)

    train.next_body(is_joined=False)
    train.add("battery_small", (1, 2, -16))
    on = train.add("gate_constant_on", (0, 2, -16))
    for z, rotation in ((-14, Y_AHEAD), (-40, Y_ASTERN)):
        train.link(on, "On", train.add("connector_small", (0, 1, z), rotation), "Magnet")
    side = 6 # wide enough for crates that people let go of on a stop's platform
    add_rail_car(train, -15, 25, side, WOOD)
    for x in (-2, 2):
        train.add("seat_passenger", (x, 2, -20))
    # Passengers and crates get in over the low sides, which still keep crates from sliding out.
    train.fill([(x, y, z) for x, y, z in span((-side, 2, -39), (side, 4, -15))
                if abs(x) == side and y == 2 or z in (-39, -15)], color=WOOD)
    train.connect_electrics()
    return train


def make():
    build_plane().save("plane")
    build_submarine().save("submarine")
    build_train().save("train")
    build_fishing_boat().save("fishing_boat")
    build_speedboat().save("speedboat")
    build_car().save("car")
    build_crane_truck().save("crane_truck")
    build_mining_truck().save("mining_truck")
    build_helicopter().save("helicopter")
