"""Builds vehicle files as the editor does: parts that don't overlap, joined by the labels of their nodes.

    car = Vehicle("Car", "An electric car for two.")
    seat = car.add("seat", (0, 2, 0), control_label_0="Steering")
    motor = car.add("motor_large", (0, 2, -4))
    car.link(seat, "Axis 2", motor, "Throttle")
    car.add("battery_large", (2, 2, -4))
    car.connect_electrics()
    car.save("car")
"""

import pathlib
import xml.etree.ElementTree

from world.lib import output
from world.lib.definition import ELECTRIC
from world.lib.xml import DECLARATION, element, vector

# Rotations, as the images of the x, y and z axes.
UPRIGHT = "1,0,0,0,1,0,0,0,1"
UPSIDE_DOWN = "-1,0,0,0,-1,0,0,0,1"
TURNED_AROUND = "-1,0,0,0,1,0,0,0,-1"
TURNED_LEFT = "0,0,-1,0,1,0,1,0,0" # front to +x
TURNED_RIGHT = "0,0,1,0,1,0,-1,0,0" # front to -x
Y_ASTERN = "1,0,0,0,0,-1,0,1,0"
Y_AHEAD = "1,0,0,0,0,1,0,-1,0"
Y_TO_LEFT = "0,1,0,-1,0,0,0,0,1"
Y_TO_RIGHT = "0,-1,0,1,0,0,0,0,1"
WHEEL = "0,0,-1,-1,0,0,0,1,0"
MIRROR_Y = 2

LABELLED = ("gate_", "sensor_speed", "sensor_altimeter", "sensor_player")

ROM = pathlib.Path(__file__).resolve().parents[3] / "rom"
definitions = {}


def typed_number(name, value):
    """Returns a setting that is typed into a text field, for a part's `children`."""
    return element(name, {"text": str(value), "value": str(value)})


def read_position(node):
    position = node.find("position")
    return tuple(int(position.get(axis, 0)) for axis in "xyz")


def load_definition(name):
    if name not in definitions:
        path = f"data/definitions/{name}.xml"
        text = output.files.get(path) or (ROM / path).read_bytes()
        definitions[name] = xml.etree.ElementTree.fromstring(text)
    return definitions[name]


class Part:
    def __init__(self, definition, voxel, rotation, mirror, car):
        self.definition, self.voxel, self.car = definition, voxel, car
        axes = [int(number) for number in rotation.split(",")]
        self.axes = [axes[0:3], axes[3:6], axes[6:9]]
        self.signs = [-1 if mirror >> i & 1 else 1 for i in range(3)]
        root = load_definition(definition)
        self.cells = [self.place(read_position(cell)) for cell in root.iter("voxel")]
        self.nodes = [(node.get("label"), node.get("mode") == "1", int(node.get("type", 0)),
                       self.place(read_position(node))) for node in root.iter("logic_node")]

    def place(self, point):
        return tuple(self.voxel[i] + sum(self.axes[j][i] * self.signs[j] * point[j] for j in range(3)) for i in range(3))

    def find(self, label, is_input):
        found = [(type, place) for name, mode, type, place in self.nodes if (name, mode) == (label, is_input)]
        if len(found) != 1:
            raise ValueError(f"{self.definition} has {len(found)} nodes '{label}'")
        return found[0]


class Vehicle:
    def __init__(self, title="", description="", placement=(0, 0, 0)):
        """The editor shows the texts where the player picks a file. `placement` moves the vehicle in the workbench's area,
        in meters."""
        self.texts = {"title": title, "description": description} if title else {}
        self.placement = placement
        self.bodies = [[]]
        self.car = 0
        self.parts = []
        self.taken = {}
        self.links = []
        self.separate = [] # parts that connect_electrics leaves alone

    def next_body(self, is_joined=True):
        """A joint connects the bodies of a car. Links don't lead from one car to another."""
        self.bodies.append([])
        self.car += not is_joined

    def add(self, definition, voxel, rotation=None, mirror=0, children=(), **settings):
        if rotation is None:
            rotation = UPRIGHT
            if definition.startswith(LABELLED): # in the same cells, but turned so that the crew, who look ahead, can read it
                rotation = TURNED_AROUND
                voxel = (*voxel[:2], voxel[2] + len(list(load_definition(definition).iter("voxel"))) - 1)
        part = Part(definition, voxel, rotation, mirror, self.car)
        for cell in part.cells:
            if cell in self.taken:
                raise ValueError(f"{definition} overlaps {self.taken[cell]} at {cell}")
            self.taken[cell] = definition
        state = element("o", {"r": rotation, **settings}, [vector("vp", voxel), *children])
        self.bodies[-1].append(element("c", {"d": definition, "t": mirror}, [state]))
        self.parts.append(part)
        return part

    def fill(self, cells, definition="01_block", color=None):
        """Adds a part of one voxel in each cell that is still free."""
        for cell in cells:
            if cell not in self.taken:
                self.add(definition, cell, **({"bc": color} if color else {}))

    def link(self, source, output_label, target, input_label):
        type, start = source.find(output_label, False)
        input_type, end = target.find(input_label, True)
        if type != input_type:
            raise ValueError(f"'{output_label}' and '{input_label}' carry different signals")
        if source.car != target.car:
            raise ValueError(f"'{output_label}' and '{input_label}' are on different cars")
        self.links.append((start, end, type))

    def compute(self, formula, voxel, source, output_label, *targets, **settings):
        """Adds a function block whose result goes to the targets, pairs of a part and its input's label."""
        gate = self.add("gate_function", voxel, property_text=formula, **settings)
        self.link(source, output_label, gate, "x")
        for target, label in targets:
            self.link(gate, "Result", target, label)
        return gate

    def supply(self, battery, part):
        """Gives the part a battery of its own."""
        self.links.append((*(place for each in (battery, part) for _, _, type, place in each.nodes if type == ELECTRIC),
                           ELECTRIC))
        self.separate += [battery, part]

    def connect_electrics(self):
        """Joins every part that uses or supplies electricity to the first battery of its car."""
        ports = [(part, place) for part in self.parts if part not in self.separate
                 for _, _, type, place in part.nodes if type == ELECTRIC]
        batteries = {}
        for part, place in ports:
            if part.definition.startswith("battery"):
                batteries.setdefault(part.car, (part, place))
        for part, place in ports:
            battery, start = batteries[part.car]
            if part is not battery:
                self.links.append((start, place, ELECTRIC))

    def to_text(self):
        return (DECLARATION + element("vehicle", {"data_version": 3, "bodies_id": len(self.bodies), **self.texts}, [
            *([element("editor_placement_offset", dict(zip("xyz", self.placement)))] if any(self.placement) else []),
            element("bodies", {}, [element("body", {"unique_id": i + 1}, [element("components", {}, body)])
                                   for i, body in enumerate(self.bodies)]),
            element("logic_node_links", {}, [
                element("logic_node_link", {"type": type}, [vector("voxel_pos_0", start), vector("voxel_pos_1", end)])
                for start, end, type in self.links])]) + "\n")

    def save(self, name):
        output.write(f"data/vehicles/{name}.xml", self.to_text())
