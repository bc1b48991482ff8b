"""Builds and writes animated mesh files (".anim"). Lengths are in meters, angles in radians.

    bones = [Bone("root", None, (0, 0, 0), capsule=Capsule((0, 0.2, 0), radius=0.1)), Bone("tail", "root", (0, 0, -0.3))]
    model = Model(bones).add_box("fur", "root", (-0.1, 0, -0.3), (0.1, 0.2, 0.3), (120, 90, 60))
    model.add_clip("idle", {"tail": [(0, 0.3, 0), (0, -0.3, 0)]}).write("meshes/dog.anim")
"""

import collections
import itertools
import math
import struct

from world.lib.output import write

# `position` is in model space, where no bone is rotated. Parents come before their children.
Bone = collections.namedtuple("Bone", "name parent position capsule", defaults=[None])
# A ragdoll capsule that reaches from its bone's position to `end`, in model space.
# Its y axis points at `end`, or away from it if `is_reversed`; `up` is the wanted direction of its x axis.
Capsule = collections.namedtuple("Capsule", "end radius swing twist up is_reversed", defaults=[0.7, 0.2, None, False])

IDENTITY = (1, 0, 0, 0, 1, 0, 0, 0, 1)
# The corners of a box are numbered x * 4 + y * 2 + z; faces are wound clockwise as seen from outside.
BOX_FACES = [(0, 2, 3, 1), (4, 5, 7, 6), (0, 1, 5, 4), (2, 6, 7, 3), (0, 4, 6, 2), (1, 3, 7, 5)]


def text(name):
    return struct.pack("<H", len(name)) + name.encode()


def block(data):
    return struct.pack("<I", len(data)) + data


def records(items):
    return struct.pack("<I", len(items)) + b"".join(items)


def floats(*values):
    return struct.pack(f"<{len(values)}f", *(round(value, 6) + 0.0 for value in values))


def minus(a, b):
    return [p - q for p, q in zip(a, b)]


def cross(a, b):
    return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]


def unit(vector):
    return [value / math.hypot(*vector) for value in vector]


def quaternion(x, y, z):
    """Returns the rotation Rz(z) * Ry(y) * Rx(x) as (x, y, z, w)."""
    (sx, cx), (sy, cy), (sz, cz) = ((math.sin(angle / 2), math.cos(angle / 2)) for angle in (x, y, z))
    return (sx * cy * cz - cx * sy * sz, cx * sy * cz + sx * cy * sz, cx * cy * sz - sx * sy * cz,
            cx * cy * cz + sx * sy * sz)


def looping_keys(values):
    """Spreads the values evenly over one play, and ends on the first again."""
    values = list(values) + list(values[:1]) if len(values) > 1 else values
    return records([struct.pack("<H", i * 65535 // max(len(values) - 1, 1)) + floats(*value)
                    for i, value in enumerate(values)])


class Model:
    """Mesh parts, bones and clips. The add_ methods return the model, so calls can be chained."""

    def __init__(self, bones):
        self.bones = bones
        self.index = {bone.name: i for i, bone in enumerate(bones)}
        self.parts = {}  # name -> (vertex bytes, indices)
        self.clips = []

    def add_box(self, part, bone, low, high, color):
        """Adds a box in model space that follows one bone. Its corners share their normals, so it is shaded round."""
        vertices, indices = self.parts.setdefault(part, ([], []))
        first = len(vertices)
        for corner in itertools.product((0, 1), repeat=3):
            position = [(low, high)[side][axis] for axis, side in enumerate(corner)]
            vertices.append(floats(*position) + bytes((*color, 255)) +
                            floats(0, 0, *unit([2 * side - 1 for side in corner]), self.index[bone], 0, 1, 0))
        for a, b, c, d in BOX_FACES:
            indices += [first + corner for corner in (a, b, c, a, c, d)]
        return self

    def add_clip(self, name, angles):
        """Adds a looping clip. `angles` gives a list of Euler angles per bone name, one for each key."""
        tracks = []
        for bone in self.bones:
            if bone.name in angles:
                positions = [self.local_position(bone)]
                rotations = [quaternion(*key) for key in angles[bone.name]]
                tracks.append(struct.pack("<I", self.index[bone.name]) + looping_keys(positions) + looping_keys(rotations))
        self.clips.append(text(name) + records(tracks))
        return self

    def local_position(self, bone):
        return minus(bone.position, self.bones[self.index[bone.parent]].position) if bone.parent else bone.position

    def bone_record(self, bone):
        children = [struct.pack("<I", i) for i, other in enumerate(self.bones) if other.parent == bone.name]
        return (text(bone.name) + floats(*IDENTITY, *self.local_position(bone)) +
                struct.pack("<i", self.index.get(bone.parent, -1)) + records(children))

    def capsule_record(self, bone):
        reach = minus(bone.capsule.end, bone.position)
        y = unit([-value for value in reach] if bone.capsule.is_reversed else reach)
        z = unit(cross(bone.capsule.up or ((1, 0, 0) if abs(y[0]) < 0.9 else (0, 1, 0)), y))
        length = max(math.hypot(*reach) - bone.capsule.radius, 0)
        return (struct.pack("<I", self.index[bone.name]) + floats(*cross(y, z), *y, *z, *(value / 2 for value in reach)) +
                floats(bone.capsule.radius, length, bone.capsule.swing, bone.capsule.twist) + bytes(72))

    def write(self, path, with_skeleton=True):
        """Without its skeleton, the file can only be drawn with the pose of another file that has the same bones."""
        parts = [struct.pack("<II", 0, 0) + text(name) + block(b"".join(vertices)) +
                 block(struct.pack(f"<{len(indices)}I", *indices)) for name, (vertices, indices) in self.parts.items()]
        bones = self.bones if with_skeleton else []
        write(path, b"anim" + struct.pack("<I", 1) + records(parts) + records([self.bone_record(bone) for bone in bones]) +
              records([]) + records(self.clips) + records([self.capsule_record(bone) for bone in bones if bone.capsule]))
