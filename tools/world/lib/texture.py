"""Writes texture files and generates noise for them."""

import struct

from world.lib.output import write

TEXTURE_RGBA = 2


def write_texture(path, side, texel):
    """Writes a square texture from texel(column, row) -> (red, green, blue, alpha), each 0 to 1."""
    pixels = bytearray()
    for row in range(side):
        for column in range(side):
            pixels += bytes(min(255, max(0, round(value * 255))) for value in texel(column, row))
    header = struct.pack("<4sIIBHHH", b"TXTR", 3, TEXTURE_RGBA, 0, side, side, 1)
    write(path, header + struct.pack("<I", len(pixels)) + pixels)


class Noise:
    """Smooth, seamlessly tiling noise with values distributed uniformly from 0 to 1."""

    def __init__(self, side, cells, seed):
        layers = [self.layer(side, cells << octave, seed + octave) for octave in range(4)]
        self.side = side
        self.values = [sum(layer[i] / (1 << octave) for octave, layer in enumerate(layers)) for i in range(side * side)]
        order = sorted(range(side * side), key=self.values.__getitem__)
        for rank, i in enumerate(order):
            self.values[i] = rank / (side * side - 1)

    @staticmethod
    def layer(side, cells, seed):
        """Returns one octave: a random value at each cell corner, interpolated with smoothstep."""
        state = seed * 7919 + 1
        corners = []
        for _ in range(cells * cells):
            state = (state * 214013 + 2531011) & 0xFFFFFFFF
            corners.append((state >> 16 & 0x7FFF) / 32767)
        values = []
        for row in range(side):
            for column in range(side):
                x, y = column * cells / side, row * cells / side
                i, j = int(x), int(y)
                u, v = ((3 - 2 * t) * t * t for t in (x - i, y - j))
                at = lambda a, b: corners[b % cells * cells + a % cells]
                low = at(i, j) + (at(i + 1, j) - at(i, j)) * u
                high = at(i, j + 1) + (at(i + 1, j + 1) - at(i, j + 1)) * u
                values.append(low + (high - low) * v)
        return values

    def __call__(self, column, row):
        return self.values[row * self.side + column]
