"""Four sample vehicles. Their controls are stored input values, and they need unlimited fuel and batteries."""

from world.lib.definition import NUMBER, span
from world.lib.output import write
from world.lib.xml import DECLARATION, element, vector

# Rotations, as the images of the x, y and z axes.
UPRIGHT = "1,0,0,0,1,0,0,0,1"
UPSIDE_DOWN = "-1,0,0,0,-1,0,0,0,1"
Y_ASTERN = "1,0,0,0,0,-1,0,1,0"
Z_DOWN = "1,0,0,0,0,1,0,-1,0"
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

    def fill(self, cells, definition="01_block"):
        for cell in cells:
            if cell not in self.taken:
                self.add(definition, cell)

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
    make_car()
    make_helicopter()
    make_crane()
