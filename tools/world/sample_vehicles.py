"""Five sample vehicles. The fishing boat has a helm, fuel and a battery; the controls of the others are stored input
values, and they need unlimited fuel and batteries."""

from world.lib.definition import ELECTRIC, NUMBER, ON_OFF, VIDEO, span
from world.lib.output import write
from world.lib.xml import DECLARATION, element, vector

# Rotations, as the images of the x, y and z axes.
UPRIGHT = "1,0,0,0,1,0,0,0,1"
UPSIDE_DOWN = "-1,0,0,0,-1,0,0,0,1"
Y_ASTERN = "1,0,0,0,0,-1,0,1,0"
Z_DOWN = "1,0,0,0,0,1,0,-1,0"
TURNED_AROUND = "-1,0,0,0,1,0,0,0,-1"
Y_TO_LEFT = "0,1,0,-1,0,0,0,0,1"
Y_TO_RIGHT = "0,-1,0,1,0,0,0,0,1"
WHEEL = "0,0,-1,-1,0,0,0,1,0"
MIRROR_Y = 2


class Body:
    def __init__(self):
        self.parts = []
        self.taken = set()

    def add(self, definition, voxel, rotation=UPRIGHT, mirror=0, inputs=(), children=(), **settings):
        """Adds a component. `inputs` are the values of its first logic slots."""
        slots = [element("logic_slots", {}, [element("slot", {"value": value}) for value in inputs])] if inputs else []
        state = element("o", {"r": rotation, **settings}, [vector("vp", voxel), *slots, *children])
        self.parts.append(element("c", {"d": definition, "t": mirror}, [state]))
        self.taken.add(voxel)

    def fill(self, cells, definition="01_block", color=None):
        for cell in cells:
            if cell not in self.taken:
                self.add(definition, cell, **({"bc": color} if color else {}))

    def add_engine(self, voxel, rps, rotation=UPRIGHT):
        self.add("engine", voxel, rotation, inputs=(1, True), max_force_scale=1, rps_limit=rps)


def vehicle_file(bodies, links=()):
    return (DECLARATION + element("vehicle", {"data_version": 3, "bodies_id": len(bodies)}, [
        element("bodies", {}, [element("body", {"unique_id": i + 1}, [element("components", {}, body.parts)])
                               for i, body in enumerate(bodies)]),
        element("logic_node_links", {}, [
            element("logic_node_link", {"type": type}, [vector("voxel_pos_0", start), vector("voxel_pos_1", end)])
            for start, end, type in links])]) + "\n")


def write_vehicle(name, bodies, links=()):
    write(f"data/vehicles/{name}.xml", vehicle_file(bodies, links))


def build_boat():
    boat = Body()
    boat.fill(cell for cell in span((-8, 0, -12), (8, 5, 12))
              if abs(cell[0]) == 8 or cell[1] in (0, 5) or abs(cell[2]) == 12)
    boat.add_engine((0, 7, -5), 12)
    boat.fill(span((0, 7, -12), (0, 7, -7)), "trans_straight")
    boat.fill(span((0, -1, -13), (0, 7, -13)), "trans_omni")
    boat.add("propeller", (0, -1, -14), Y_ASTERN)
    boat.fill(span((0, 1, -17), (0, 1, -14)))
    boat.add("rudder", (0, 0, -17), UPSIDE_DOWN)
    return boat


def build_fishing_boat():
    """A boat with a pointed bow and a wheelhouse. The helm's axes 1 and 2 steer it and set its speed, and its
    engine runs while somebody sits there. A monitor beside it shows what is astern. Two ladders lead aboard, and
    there are two seats for passengers. Returns the body and its logic links."""
    red, blue, white, wood, dark = "8C3A30", "2F5F8F", "F0F0EA", "B58C5F", "3A3D42"
    stern, bow, deck = -20, 22, 6

    def half_width(z, y):
        end = bow - 3 + y // 2  # The stem leans forward.
        return 7 if z < 6 else round(7 * max(0, 1 - ((z - 6) / (end - 5)) ** 2) ** 0.6) if z <= end else -1

    boat = Body()
    outline = {(x, y, z) for y in range(deck + 1) for z in range(stern, bow + 1)
               for x in range(-half_width(z, y), half_width(z, y) + 1)}
    sides = [(1, 0, 0), (-1, 0, 0), (0, 1, 0), (0, -1, 0), (0, 0, 1), (0, 0, -1)]
    hull = sorted(cell for cell in outline if any(tuple(map(sum, zip(cell, side))) not in outline for side in sides))
    is_edge = lambda x, z: any((x + i, deck, z + j) not in outline for i, j in ((1, 0), (-1, 0), (0, 1), (0, -1)))
    for x, y, z in hull:
        boat.fill([(x, y, z)], color=red if y < 2 else blue if y < 5 else wood if y == deck and not is_edge(x, z) else white)
    boat.fill([(x, deck + 1, z) for x, y, z in hull if y == deck and is_edge(x, z) and z > -14], color=white)

    # The wheelhouse is open behind the helm, and has windows at eye level.
    helm, roof = (0, deck + 1, 4), deck + 11
    boat.add("seat_helm", helm, control_label_0="Rudder", control_label_1="Engine")
    boat.taken |= set(span((-1, deck + 1, 3), (1, deck + 4, 5)))
    monitor, camera = (-3, deck + 4, 7), (0, roof + 4, -1)
    boat.add("monitor_2x2", monitor, Y_ASTERN, inputs=(True,))
    boat.taken |= set(span(monitor, (-2, deck + 5, 7)))
    boat.add("camera", camera, Y_ASTERN)
    walls = [(x, y, z) for x, y, z in span((-4, deck + 1, -3), (4, roof - 1, 8))
             if (abs(x) == 4 or z == 8) and (not deck + 6 <= y <= deck + 9 or (abs(x) == 4 and z in (-3, 3, 8)))]
    boat.fill(walls, color=white)
    boat.fill(span((-5, roof, -4), (5, roof, 9)), color=red)
    boat.fill(span((0, roof + 1, 0), (0, roof + 8, 0)) + span((-2, roof + 6, 0), (2, roof + 6, 0)), color=dark)
    lamps = [(0, roof + 9, 0), (-3, roof + 6, 0), (3, roof + 6, 0), (0, roof - 1, -3)]
    for lamp in lamps:
        boat.add("light_small", lamp, inputs=(True,))

    # The batteries in the bilge are also the ballast.
    batteries = [(x, 1, z) for x in (-3, 0, 3) for z in (-12, -6, 0, 6)]
    for battery in batteries:
        boat.add("battery_large", battery)

    # The engine has a tank of diesel, air, an exhaust, a radiator, and a generator on its shaft for the battery.
    engine, rudder, generator = (0, deck + 2, -9), (0, 0, stern - 5), (0, deck + 2, stern - 2)
    boat.add("engine", engine, max_force_scale=1, rps_limit=12)
    boat.taken |= set(span((-1, deck + 1, -10), (1, deck + 3, -8)))
    boat.add("fluid_tank_small", (-2, deck + 1, -10), Y_TO_LEFT, fluid_type=1)
    boat.add("fluid_port", (0, deck + 4, -9))
    boat.add("fluid_port", (2, deck + 2, -10), Y_TO_RIGHT)
    boat.add("radiator", (1, deck + 1, -7))
    boat.fill(span((-1, deck + 1, -5), (1, deck + 1, -5)), "trans_omni")
    boat.fill(span((-1, deck + 1, -7), (-1, deck + 1, -6)), "trans_straight")
    boat.fill(span((0, deck + 2, stern), (0, deck + 2, -11)), "trans_straight")
    boat.fill(span((0, -1, stern - 1), (0, deck + 2, stern - 1)), "trans_omni")
    boat.add("generator_small", generator, TURNED_AROUND)
    boat.add("propeller", (0, -1, stern - 2), Y_ASTERN)
    boat.fill(span((0, 1, stern - 5), (0, 1, stern - 2)), color=red)
    boat.add("rudder", rudder, UPSIDE_DOWN)

    for x in (-2, 2):
        boat.add("seat_passenger", (x, deck + 1, 12))
    for x in (-4, 4): # One ladder alone would turn the boat.
        for y in range(-3, deck + 3):
            boat.add("ladder", (x, y, stern - 1), Y_ASTERN)
    axis_2, occupied = (-1, deck + 1, 3), (1, deck + 1, 4)
    users = [engine, generator, rudder, monitor, camera, *lamps]
    return boat, [(helm, rudder, NUMBER), (axis_2, engine, NUMBER), (occupied, engine, ON_OFF), (camera, monitor, VIDEO),
                  *((batteries[0], user, ELECTRIC) for user in users + batteries[1:])]


def make_car():
    car = Body()
    car.add_engine((0, 3, 0), 6)
    car.fill(span((0, 0, -2), (0, 3, -2)) + span((0, 0, -5), (0, 0, 5)), "trans_omni")
    for z in (-5, 5):
        car.fill(span((-3, 0, z), (3, 0, z)), "trans_omni")
        car.add("wheel_advanced_3_sus", (-4, 0, z), WHEEL)
        car.add("wheel_advanced_3_sus", (4, 0, z), WHEEL, MIRROR_Y)
    car.fill(span((-3, 0, -7), (3, 1, 7)))
    write_vehicle("car", [car])


def make_helicopter():
    helicopter = Body()
    helicopter.add("gyro", (0, 1, 0), inputs=(0, 0, 0, 0.1, True), throttle_max=0.9,
                   children=[vector("delta_damping", (0.1, 0.1, 0.1))])
    helicopter.taken |= set(span((-1, 1, -1), (1, 1, 1)))
    helicopter.add_engine((0, 3, 0), 15, Z_DOWN)
    helicopter.add("rotor_coaxial_light", (0, 7, 0))
    helicopter.fill(span((-3, 0, -4), (3, 1, 4)))
    write_vehicle("helicopter", [helicopter], [((1, 1, 0), (0, 7, 0), NUMBER), ((-1, 1, -1), (0, 6, 0), NUMBER),
                                               ((1, 1, -1), (0, 5, 0), NUMBER)])


def make_crane():
    crane = Body()
    crane.fill(span((-6, 0, -6), (6, 1, 6)) + span((0, 2, 0), (0, 14, 0)) + span((0, 14, 0), (0, 14, 10)))
    crane.add("winch_a", (0, 13, 10), Z_DOWN, input_velocity=2)
    hook = Body()
    hook.add("winch_b", (0, 11, 10), Z_DOWN)
    hook.add("magall", (0, 9, 10), UPSIDE_DOWN, inputs=(True,))
    write_vehicle("crane", [crane, hook])


def make():
    write_vehicle("boat", [build_boat()])
    boat, links = build_fishing_boat()
    write_vehicle("fishing_boat", [boat], links)
    make_car()
    make_helicopter()
    make_crane()
