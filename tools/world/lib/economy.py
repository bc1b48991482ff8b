"""What players earn. A second island costs $60,000, and players start with $20,000 to $30,000.

Each income is meant to pay for it in one to two hours of one player's work:

| income | one trip | trips an hour | $ an hour | hours for $40,000 |
| --- | --- | --- | --- | --- |
| rescue | one survivor: 10 minutes of waiting, 4 at sea | 4.3 | 30,000 | 1.3 |
| cargo | three crates over 4 km at 10 m/s, and back; 3 minutes of loading | 3.7 | 28,000 | 1.4 |
| ore | 100 lumps, which one rock holds: 15 minutes | 4 | 28,000 | 1.4 |

A smelted lump pays about twice as much, but takes a furnace 10 seconds.
"""

RESCUE_REWARD = 7000
CARGO_CRATES = 3
CARGO_PRICE = 625  # for each crate and kilometer
# By material: the ores from 1, then the ingots. Coal and uranium ingots are fuel, and have no price.
ORE_PRICES = {
    1: 60,    # iron ore
    2: 70,    # aluminium ore
    3: 100,   # gold ore
    4: 80,    # gold-rich dirt
    5: 90,    # uranium ore
    6: 120,   # iron ingot
    7: 180,   # steel ingot, smelted from an iron ingot
    8: 140,   # aluminium ingot
    9: 160,   # impure gold ingot
    10: 200,  # gold ingot
}
