"""Writes vehicle component definitions. Most components need only component():

    component("pump_small", "Small Pump", "Moves fluid from its inlet to its outlet.", type=25, category=FLUIDS,
              mass=6, value=80, cells=box(1, 1, 2), pump_pressure=4.0,
              nodes=[node_in(ON_OFF, "On", "Runs the pump."), electric(),
                     node_in(FLUID, "Inlet", "Takes fluid in.", side=BACK),
                     node_out(FLUID, "Outlet", "Pushes fluid out.", voxel=(0, 0, 1), side=FRONT)],
              meshes={"mesh_0": Mesh().add_cylinder((0, 0, 0), 2, 0.1, 0.05, METAL)})
"""

import collections
import itertools

from world.lib.mesh import Mesh, span
from world.lib.output import write
from world.lib.xml import DECLARATION, element, vector

ORIGIN = (0, 0, 0)
# A side's index is its "orientation" in the file.
SIDES = [(1, 0, 0), (-1, 0, 0), (0, 1, 0), (0, -1, 0), (0, 0, 1), (0, 0, -1)]
RIGHT, LEFT, UP, DOWN, FRONT, BACK = SIDES

# The editor's categories.
(BLOCKS, VEHICLE_CONTROL, MECHANICS, PROPULSION, SPECIALIST_EQUIPMENT, LOGIC, DISPLAYS, SENSORS, DECORATIVE, FLUIDS,
 ELECTRICS, JET_ENGINES, WEAPONS, MODULAR_ENGINES, INDUSTRY, WINDOWS) = range(16)

# Logic node modes and types.
OUTPUT, INPUT = 0, 1
ON_OFF, NUMBER, POWER, FLUID, ELECTRIC, COMPOSITE, VIDEO, AUDIO, ROPE = range(9)
# End the descriptions of composite nodes, which can't be linked to numbers and on/off signals.
TO_READ = " To read it, use Composite Read in a microcontroller."
TO_WRITE = " To set it, use Composite Write in a microcontroller."

# What a port surface carries (its "trans_type").
POWER_PORT, FLUID_PORT = 1, 2

# Surface shapes.
INVISIBLE, FULL, PORT = 0, 1, 3

Node = collections.namedtuple("Node", "voxel side mode type label description flags", defaults=[0])


def row_flags(axes):
    """Returns the flags with which a drag in the vehicle editor repeats a component along these of its axes."""
    return sum(0x8 << "xyz".index(axis) for axis in axes)


def node_in(type, label, description, voxel=ORIGIN, side=UP, flags=0):
    return Node(voxel, side, INPUT, type, label, description, flags)


def node_out(type, label, description, voxel=ORIGIN, side=UP, flags=0):
    return Node(voxel, side, OUTPUT, type, label, description, flags)


def electric(description="Electric power supply."):
    """Returns the node that joins a component to a circuit. By default, it is that of a consumer."""
    return node_in(ELECTRIC, "Electric", description)


def box(x, y, z):
    """Returns the voxels of a box with these extents. Each axis is centered on 0, or starts at 0 if its extent is 2."""
    return list(itertools.product(*(range(-((extent - 1) // 2), extent // 2 + 1) for extent in (x, y, z))))


def rotate_surface_point(orientation, rotation, point):
    """Rotates a point as the game rotates a surface: quarter turns about y, then y onto the given side."""
    x, y, z = point
    for _ in range(rotation):
        x, z = z, -x
    return [(y, -x, z), (-y, x, z), (x, y, z), (-x, -y, z), (x, -z, y), (x, z, -y)][orientation]


def surface(voxel, shape, orientation, rotation=0, trans_type=0):
    return element("surface", {"orientation": orientation, "rotation": rotation, "shape": shape,
                               "trans_type": trans_type}, [vector("position", voxel)])


PASSABLE = 4  # a voxel that doesn't collide, but that the editor's pointer finds


def solid(voxel, physics_shape=0, rotation=None, flags=1, buoy_pipes=0):
    """Returns a voxel element. Bit 0 of `flags` makes it collide; at 0, not even the editor's pointer finds it."""
    turn = [element("physics_shape_rotation", dict(rotation))] if rotation else []
    return element("voxel", {"flags": flags, "physics_shape": physics_shape, "buoy_pipes": buoy_pipes},
                   [vector("position", voxel), *turn])


def closed(cells, ports={}, shape=FULL):
    """Returns the outer faces of full voxels. `ports` replaces some of them: {(voxel, side): trans_type}."""
    cells = set(cells)
    faces = []
    for cell in sorted(cells):
        for orientation, side in enumerate(SIDES):
            if tuple(a + b for a, b in zip(cell, side)) not in cells:
                port = ports.get((cell, side))
                faces.append(surface(cell, shape if port is None else PORT, orientation, 0, port or 0))
    return faces


def write_definition(name, title, description, attributes, voxels, surfaces, nodes=(), buoyancy=None, extra=()):
    """Writes a definition from ready-made voxel and surface elements. `extra` holds further child elements."""
    attributes = {"name": title} | attributes
    children = [
        element("tooltip_properties", {"short_description": description, "description": ""}),
        element("surfaces", {}, surfaces),
        element("buoyancy_surfaces", {}, surfaces if buoyancy is None else buoyancy),
        element("logic_nodes", {}, [
            element("logic_node", {"orientation": SIDES.index(node.side), "label": node.label, "mode": node.mode,
                                   "type": node.type, "description": node.description, "flags": node.flags},
                    [vector("position", node.voxel)])
            for node in nodes]),
        element("voxels", {}, voxels), *extra]
    write(f"data/definitions/{name}.xml", DECLARATION + element("definition", attributes, children) + "\n")


def component(name, title, description, *, type, category, mass, value, cells=(ORIGIN,), passable_cells=(), free_cells=(),
              nodes=(), mesh=None, meshes={}, ports={}, watertight=True, extra=(), rows="", **settings):
    """Writes the definition and the meshes of a component made of full voxels.

    cells           voxels that collide
    passable_cells  voxels of its moving parts, which neither collide nor keep water out
    free_cells      voxels that it keeps free
    mesh            the static Mesh, or the path of a shared mesh; by default a painted box around `cells`;
                    False for a type that loads none and shows its surfaces instead
    meshes          further meshes by key, such as {"mesh_0": Mesh()}; each sets the attribute "<key>_name"
    ports           {(voxel, side): trans_type}; power and fluid nodes get a port without being listed
    watertight      whether `cells` keep water out
    extra           further child elements, such as couplings
    rows            its axes along which a drag in the vehicle editor repeats it, such as "xz"
    settings        other attributes of the file; a tuple or list becomes a vector element
    """
    attributes = {"category": category, "type": type, "mass": mass, "value": value}
    if rows:
        settings["flags"] = settings.get("flags", 0) | row_flags(rows)
    vectors = []
    for key, setting in settings.items():
        if isinstance(setting, (tuple, list)):
            vectors.append(element(key, {axis: str(number) for axis, number in zip("xyz", setting)}))
        else:
            # Zeros are written too, since a setting's default need not be 0.
            attributes[key] = str(setting).lower() if isinstance(setting, bool) else str(setting)
    static_mesh = {} if mesh is False else {"mesh_data": mesh or Mesh().add_cells(cells, inset=0.005)}
    for key, part in (static_mesh | meshes).items():
        if isinstance(part, str):
            attributes[f"{key}_name"] = part
            continue
        suffix = "" if key == "mesh_data" else "_" + key.removeprefix("mesh_")
        attributes[f"{key}_name"] = f"meshes/component_{name}{suffix}.mesh"
        part.write(attributes[f"{key}_name"])

    port_types = {POWER: POWER_PORT, FLUID: FLUID_PORT}
    ports = {(node.voxel, node.side): port_types[node.type] for node in nodes if node.type in port_types} | ports
    for voxel, side in ports:
        if voxel not in cells or tuple(a + b for a, b in zip(voxel, side)) in cells:
            raise ValueError(f"{name}: the port at {voxel} facing {side} is not on an outer face")
    # The mesh gives the component its appearance; the other faces are there for neighbors to attach to.
    surfaces = closed(cells, ports, INVISIBLE) if static_mesh else closed(cells, ports)
    voxels = [solid(cell, flags=flags) for flags, group in ((1, cells), (PASSABLE, passable_cells), (0, free_cells))
              for cell in group]
    write_definition(name, title, description, attributes, voxels, surfaces, nodes,
                     closed(cells) if watertight else [], [*vectors, *extra])


def spread(nodes, cells):
    """Moves the n-th node of each type to the n-th cell, since a link finds its node by voxel and type."""
    used = collections.Counter()
    placed = []
    for node in nodes:
        placed.append(node._replace(voxel=cells[used[node.type]]))
        used[node.type] += 1
    return placed
