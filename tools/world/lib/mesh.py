"""Builds and writes mesh files. Lengths are in meters; a voxel is 0.25 m wide and centered on its position."""

import itertools
import math
import struct

from world.lib.output import write

VOXEL = 0.25

# The game replaces these three colors by the component's paint colors.
PAINT, PAINT_2, PAINT_3 = (255, 125, 0), (155, 125, 0), (55, 125, 0)
METAL = (140, 145, 150)
DARK = (40, 42, 46)
EMBER = (205, 85, 25)
BRASS = (190, 145, 60)
ARROW = (240, 200, 40)  # of the arrows that only the editor shows
OPAQUE, GLASS, GLOWING = range(3) # materials

# Letters of 3 by 5 pixels: a digit for each row, whose bits 4, 2 and 1 are the pixels from left to right.
LETTERS = {
    "A": "25755", "B": "65656", "C": "34443", "D": "65556", "E": "74647", "F": "74644", "G": "34553", "H": "55755",
    "I": "72227", "J": "11152", "K": "55655", "L": "44447", "M": "57755", "N": "65555", "O": "25552", "P": "65644",
    "R": "65655", "S": "34216", "T": "72222", "U": "55557", "V": "55552", "W": "55775", "X": "55255", "Y": "55222",
    "Z": "71247", "0": "75557", "1": "26227", "2": "71747", "3": "71717", "4": "55711", "+": "02720", "-": "00700", "*": "05250", "/": "11244",
    "<": "12421", ">": "42124", "^": "25000"}


def span(low, high):
    """Returns the voxels between two corners, both included."""
    return list(itertools.product(*(range(a, b + 1) for a, b in zip(low, high))))


def shift_layer(low, high, axis, side):
    """Returns the voxels next to the box along the axis, at its positive or its negative side."""
    place = (high if side > 0 else low)[axis] + side
    return set(span(*(corner[:axis] + (place,) + corner[axis + 1:] for corner in (low, high))))


def block(*cells):
    """Returns a painted box around the voxels, or around the origin."""
    return Mesh().add_cells(cells or [(0, 0, 0)], inset=0.005)


class Mesh:
    """A triangle list, wound clockwise as seen from outside. The add_ methods return the mesh, so calls can be chained."""

    def __init__(self):
        self.vertices = []
        self.indices = []
        self.material = OPAQUE

    def add_surface(self, triangles, get_color):
        """Adds a smooth surface: corners at the same position share a normal, and get_color(position, normal)."""
        normals = {}
        for corners in triangles:
            (ax, ay, az), b, c = corners
            (ux, uy, uz), (vx, vy, vz) = ((q[0] - ax, q[1] - ay, q[2] - az) for q in (c, b))
            for corner in corners:
                total = normals.setdefault(tuple(corner), [0, 0, 0])
                for axis, value in enumerate((uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx)):
                    total[axis] += value
        places = {}
        for corner, total in normals.items():
            length = math.sqrt(sum(n * n for n in total)) or 1
            normal = [n / length for n in total]
            places[corner] = len(self.vertices)
            self.vertices.append((corner, get_color(corner, normal), normal))
        self.indices += [places[tuple(corner)] for corners in triangles for corner in corners]
        return self

    def add_polygon(self, corners, color):
        a, b, c = corners[:3]
        u, v = ([q - p for p, q in zip(a, other)] for other in (c, b))
        normal = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]]
        length = math.sqrt(sum(n * n for n in normal))
        first = len(self.vertices)
        self.vertices += [(corner, color, [n / length for n in normal]) for corner in corners]
        for i in range(1, len(corners) - 1):
            self.indices += [first, first + i, first + i + 1]
        return self

    def add_box(self, low, high, color):
        for axis in range(3):
            for side in (0, 1):
                u, v = (axis + 1) % 3, (axis + 2) % 3
                corners = []
                for i, j in ((0, 0), (0, 1), (1, 1), (1, 0)) if side else ((0, 0), (1, 0), (1, 1), (0, 1)):
                    corner = [0, 0, 0]
                    corner[axis], corner[u], corner[v] = (low, high)[side][axis], (low, high)[i][u], (low, high)[j][v]
                    corners.append(corner)
                self.add_polygon(corners, color)
        return self

    def add_cells(self, cells, color=PAINT, inset=0):
        """Adds the surface of the voxels, shrunk by `inset`, as few boxes."""
        left = set(cells)
        while left:
            low = high = min(left)
            for axis in range(3):
                while (layer := shift_layer(low, high, axis, 1)) <= left:
                    high = max(layer)
            left -= set(span(low, high))
            # The boxes of one part touch without a gap.
            ends = [[VOXEL * (end[axis] + 0.5 * side) - side * inset * (not shift_layer(low, high, axis, side) <= set(cells))
                     for axis in range(3)] for end, side in ((low, -1), (high, 1))]
            self.add_box(*ends, color)
        return self

    def add_tube(self, radius, length, color, sides=12):
        """Adds a tube around the z axis, open at both ends."""
        ring = [(radius * math.cos(2 * math.pi * i / sides), radius * math.sin(2 * math.pi * i / sides))
                for i in range(sides + 1)]
        for (x0, y0), (x1, y1) in zip(ring, ring[1:]):
            self.add_polygon([(x0, y0, -length / 2), (x0, y0, length / 2), (x1, y1, length / 2), (x1, y1, -length / 2)],
                             color)
        return self

    def add_cylinder(self, center, axis, radius, length, color, sides=12, top_radius=None, caps=(True, True)):
        """Adds a cylinder along axis 0, 1 or 2 (x, y, z). A `top_radius` above 0 tapers its positive end.

        `caps` tells whether its negative and its positive end are closed.
        """
        def ring(offset, ring_radius):
            points = [list(center) for _ in range(sides)]
            for i, point in enumerate(points):
                point[axis] += offset
                point[(axis + 1) % 3] += ring_radius * math.cos(2 * math.pi * i / sides)
                point[(axis + 2) % 3] += ring_radius * math.sin(2 * math.pi * i / sides)
            return [[round(value, 6) for value in point] for point in points]

        return self.add_prism(ring(-length / 2, radius), ring(length / 2, top_radius or radius), color, caps)

    def add_prism(self, bottom, top, color, caps=(True, True)):
        """Adds the sides between two outlines, which lead from +z to +x, and closes the ends that `caps` names."""
        for i in range(len(bottom)):
            self.add_polygon([bottom[i - 1], top[i - 1], top[i], bottom[i]], color)
        for is_closed, cap in zip(caps, (bottom, top[::-1])):
            if is_closed:
                self.add_polygon(cap, color)
        return self

    def add_discs(self, sides, radius, color, voxel=(0, 0, 0)):
        """Adds a disc in the middle of each of these sides of a voxel, barely above a box that is inset by 5 mm."""
        for side in sides:
            axis = next(i for i in range(3) if side[i])
            self.add_cylinder([VOXEL * cell + 0.12 * way for cell, way in zip(voxel, side)], axis, radius, 0.009, color)
        return self

    def add_label(self, text, center, color=(205, 220, 230), along_z=False):
        """Writes a few letters on a horizontal face of 0.14 m, to be read toward -x, or toward z."""
        columns = 4 * len(text) - 1
        pixel = 0.14 / max(columns, 5)
        x, y, z = center
        for index, letter in enumerate(text):
            for row, digit in enumerate(LETTERS[letter]):
                for is_set, run in itertools.groupby(range(3), lambda column: int(digit) >> 2 - column & 1):
                    run = list(run)
                    left, right = (4 * index + column - columns / 2 for column in (run[0], run[-1] + 1))
                    corners = [(left, row - 2.5), (left, row - 1.5), (right, row - 1.5), (right, row - 2.5)]
                    if is_set:
                        self.add_polygon([(x + pixel * v, y, z + pixel * u) if along_z else
                                          (x - pixel * u, y, z + pixel * v) for u, v in corners], color)
        return self

    def glow(self):
        """Makes the whole mesh shine in the color with which the game draws it."""
        self.material = GLOWING
        return self

    def glaze(self):
        """Makes the whole mesh transparent."""
        self.material = GLASS
        return self

    def write(self, path):
        data = struct.pack("<4sHHHI", b"MESH", 1, 1, len(self.vertices), 19)
        for position, color, normal in self.vertices:
            data += struct.pack("<3f4B3f", *position, *color, 255, *normal)
        data += struct.pack(f"<I{len(self.indices)}H", len(self.indices), *self.indices)
        positions = list(zip(*(position for position, _, _ in self.vertices)))
        bounds = [min(p) for p in positions] + [max(p) for p in positions]
        data += struct.pack("<HIIHH6fHH3f", 1, 0, len(self.indices), 0, self.material, *bounds, 0, 0, 0, 0, 0)
        write(path, data)


def editor_arrow(x=0, z=0, y=0.13, to_right=False):
    """Returns the arrow that the editor shows on top of a part. It points along +z, or along +x if it is to the right."""
    mesh = Mesh()
    for corners in ([(-0.05, 0), (0.05, 0), (0, 0.08)], [(-0.015, -0.08), (0.015, -0.08), (0.015, 0), (-0.015, 0)]):
        mesh.add_polygon([(x + b, y, z - a) if to_right else (x + a, y, z + b) for a, b in corners], ARROW)
    return mesh
