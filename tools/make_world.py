#!/usr/bin/env python3
"""Makes the game data under rom/: a small world of the project's own, for ./run and the tests.

    tools/make_world.py

Everything follows from the numbers in here, so that a second run changes no byte. Run it after a change and commit
what it wrote.
"""

import pathlib
import struct

ROM = pathlib.Path(__file__).resolve().parent.parent / "rom"


def write(path, data):
    file = ROM / path
    file.parent.mkdir(parents=True, exist_ok=True)
    file.write_bytes(data)


# ---- Textures ----

TEXTURE_RGBA = 2


def write_texture(path, side, texel):
    """A square texture from texel(column, row) -> (red, green, blue, alpha), each 0 to 1."""
    pixels = bytearray()
    for row in range(side):
        for column in range(side):
            pixels += bytes(min(255, max(0, round(value * 255))) for value in texel(column, row))
    header = struct.pack("<4sIIBHHH", b"TXTR", 3, TEXTURE_RGBA, 0, side, side, 1)
    write(path, header + struct.pack("<I", len(pixels)) + pixels)


class Noise:
    """Smooth noise on a square that repeats without a seam: values from 0 to 1, half of them below 0.5."""

    def __init__(self, side, cells, seed):
        layers = [self.layer(side, cells << octave, seed + octave) for octave in range(4)]
        self.side = side
        self.values = [sum(layer[i] / (1 << octave) for octave, layer in enumerate(layers)) for i in range(side * side)]
        order = sorted(range(side * side), key=self.values.__getitem__)
        for rank, i in enumerate(order):
            self.values[i] = rank / (side * side - 1)

    @staticmethod
    def layer(side, cells, seed):
        """One random value a cell corner, and curves between them."""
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


def make_climate():
    """The two textures that the weather moves over each other: what it reads is a product of two places.

    The first holds warmth, rain and fog, the second wind direction and strength. Four days in ten are dry, and on one it
    pours; thick fog is rare; some wind blows nearly always.
    """
    side = 128
    warmth, rain, fog, direction, wind = (Noise(side, 4, seed) for seed in (1, 21, 41, 61, 81))
    write_texture("graphics/noise/weather_1.txtr", side, lambda x, y: (
        0.4 + 0.4 * warmth(x, y), 0.15 + 0.6 * rain(x, y), 0.7 * fog(x, y) ** 2, 1))
    write_texture("graphics/noise/weather_2.txtr", side, lambda x, y: (
        direction(x, y), 0.1 + 0.45 * wind(x, y), 0, 1))


make_climate()
