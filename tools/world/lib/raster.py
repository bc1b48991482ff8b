"""Anti-aliased coverage masks, for glyphs and icons. Coordinates are pixels, with y downwards."""

import math
import struct
from itertools import accumulate

from world.lib.output import write
from world.lib.texture import TEXTURE_RGBA


class Mask:
    def __init__(self, width, height):
        self.width, self.height = width, height
        self.values = bytearray(width * height)

    def stroke(self, a, b, radius):
        """Draws a line with round ends; a disc if the ends are equal."""
        (ax, ay), (bx, by) = a, b
        dx, dy = bx - ax, by - ay
        length_squared = dx * dx + dy * dy or 1
        reach = radius + 1
        columns = range(max(0, int(min(ax, bx) - reach)), min(self.width, int(max(ax, bx) + reach) + 1))
        for row in range(max(0, int(min(ay, by) - reach)), min(self.height, int(max(ay, by) + reach) + 1)):
            y = row + 0.5 - ay
            for column in columns:
                x = column + 0.5 - ax
                t = (x * dx + y * dy) / length_squared
                t = 0 if t < 0 else 1 if t > 1 else t
                coverage = radius + 0.5 - math.sqrt((x - t * dx) ** 2 + (y - t * dy) ** 2)
                if coverage > 0:
                    i = row * self.width + column
                    self.values[i] = max(self.values[i], min(255, int(coverage * 255)))

    def fill(self, contours):
        """Fills closed polygons; one with the opposite winding is a hole. Each edge adds the area to its right."""
        samples, stride = 4, self.width + 2
        steps = [0.0] * (stride * self.height)
        for contour in contours:
            for (ax, ay), (bx, by) in zip(contour, contour[1:] + contour[:1]):
                first = max(0, math.ceil(min(ay, by) * samples - 0.5))
                for line in range(first, min(self.height * samples, math.ceil(max(ay, by) * samples - 0.5))):
                    x = min(max(ax + (bx - ax) * ((line + 0.5) / samples - ay) / (by - ay), 0), self.width)
                    weight, i = (255 if by > ay else -255) / samples, line // samples * stride + int(x)
                    steps[i] += weight * (1 - x % 1)
                    steps[i + 1] += weight * (x % 1)
        for row in range(self.height):
            for i, area in enumerate(accumulate(steps[row * stride:row * stride + self.width]), row * self.width):
                if not -0.5 < area < 0.5:
                    self.values[i] = max(self.values[i], min(255, round(abs(area))))

    def erase(self, other):
        self.values = bytearray(min(a, 255 - b) for a, b in zip(self.values, other.values))

    def paste(self, other, left, top):
        for row in range(other.height):
            start = (top + row) * self.width + left
            self.values[start:start + other.width] = other.values[row * other.width:(row + 1) * other.width]

    def write_texture(self, path):
        """Writes a white texture whose alpha is the mask, so that widgets can tint it. The mask must be square."""
        side = self.width
        pixels = bytearray(b"\xff" * (4 * side * side))
        pixels[3::4] = b"".join(self.values[row * side:(row + 1) * side] for row in reversed(range(side)))
        write(path, struct.pack("<4sIIBHHHI", b"TXTR", 3, TEXTURE_RGBA, 0, side, side, 1, len(pixels)) + pixels)
