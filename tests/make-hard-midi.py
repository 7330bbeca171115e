#!/usr/bin/env python3
"""Writes short MIDI files that are hard to write down: runs, tuplets, trills, turns, grace notes and rolled
chords in up to three voices on one track. A seed always gives the same file. They are food for the test
MusicStaysRight:

    tests/make-hard-midi.py FOLDER FIRST-SEED END-SEED
"""
import random
import struct
import sys

DRUMS = 9
# Numerator, and the denominator as a power of two.
METERS = [(4, 2), (4, 2), (3, 2), (2, 2), (6, 3), (3, 3), (2, 1), (7, 3), (12, 3), (5, 4)]


def variable_length(value):
    data = [value & 127]
    while value := value >> 7:
        data.insert(0, value & 127 | 128)
    return bytes(data)


def track_chunk(events):
    """Of one tick, meta events come first and attacks last."""
    events.sort(key=lambda e: (e[0], e[1][0] & 0xF0 != 0xF0, e[1][0] & 0xF0 == 0x90))
    data, now = b"", 0
    for tick, message in events:
        data += variable_length(tick - now) + bytes(message)
        now = tick
    data += b"\0\xff\x2f\0"
    return b"MTrk" + struct.pack(">I", len(data)) + data


# Each figure fills one beat and yields (pitch, attack, release), counted from the start of the beat.

def run(dice, pitch, beat):
    count = dice.choice([1, 1, 2, 2, 3, 3, 4, 5, 6, 7, 8])
    for i in range(count):
        if dice.random() < 0.85:
            root, start, step = pitch + dice.randint(-3, 3), beat * i // count, beat // count
            is_legato = dice.random() < 0.7
            end = beat * (i + 1) // count if is_legato else start + dice.choice([10, step // 2, step * 2, beat * 2])
            for interval in [0, 4, 7][:dice.choice([1, 1, 1, 2, 3])]:
                yield root + interval, start, end


def trill(dice, pitch, beat):
    step, interval = dice.choice([30, 40, 48, 60, 32]), dice.choice([1, 2, 2, 0, 12])
    for i in range(beat // step):
        yield pitch + interval * (i % 2), i * step, (i + 1) * step


def turn(dice, pitch, beat):
    step = dice.choice([30, 40, 60])
    intervals = dice.choice([[2, 0, -1, 0], [0, 2, 0], [0, -1, 0], [0, 2, 0, -1, 0]])
    for i, interval in enumerate(intervals):
        end = (i + 1) * step
        yield pitch + interval, i * step, end if i + 1 < len(intervals) else max(beat, end)


def grace_notes(dice, pitch, beat):
    count, step = dice.choice([1, 1, 2, 3, 6, 9]), dice.choice([7, 16, 27, 30, 55])
    on_beat = dice.random() < 0.3
    for i in range(count):
        start = (i if on_beat else i - count) * step
        yield pitch + dice.randint(-3, 3), start, start + step - 1
    yield pitch, count * step if on_beat and count * step < beat else 0, beat


def rolled_chord(dice, pitch, beat):
    for i in range(dice.randint(3, 5)):
        yield pitch + i * 4, i * dice.choice([15, 30]), beat


def rest(dice, pitch, beat):
    return []


# Each with the upper limit of its share.
FIGURES = [(0.1, rest), (0.55, run), (0.67, trill), (0.77, turn), (0.92, grace_notes), (1, rolled_chord)]


def voice(dice, channel, length, jitter):
    tick, pitch = 0, 38 if channel == DRUMS else dice.choice([48, 60, 64, 72])
    while tick < length:
        beat, share = dice.choice([240, 480, 480, 480, 960]), dice.random()
        pitch = min(90, max(36, pitch + dice.randint(-4, 4)))
        if channel == DRUMS:
            pitch = dice.choice([36, 38, 42, 46])
        figure = next(figure for limit, figure in FIGURES if share < limit)
        for key, start, end in figure(dice, pitch, beat):
            attack = max(0, tick + start + dice.randint(-jitter, jitter))
            yield key, attack, max(attack + 1, tick + end + dice.randint(-jitter, jitter))
        tick += beat


def note_events(dice, channel, notes):
    """A key is released before it is struck again."""
    events, next_attack = [], {}
    for key, attack, release in reversed(sorted(notes, key=lambda note: note[1])):
        if next_attack.get(key) != attack:
            release = min(release, next_attack.get(key, release))
            next_attack[key] = attack
            events += [(attack, [0x90 | channel, key, dice.randint(40, 110)]), (release, [0x80 | channel, key, 64])]
    return events


def midi_file(dice):
    beats, power = dice.choice(METERS)
    tempo = dice.choice([300000, 500000, 800000, 1300000]).to_bytes(3, "big")
    tracks = [track_chunk([(0, [255, 0x58, 4, beats, power, 24, 8]), (0, [255, 0x51, 3, *tempo])])]
    length, jitter = (beats * 1920 >> power) * dice.randint(3, 9), dice.choice([0, 0, 0, 1, 8, 30])
    for channel in dice.choice([[0], [0], [0, 1], [0, 1, DRUMS], [0, 1, 2]]):
        notes = [note for _ in range(dice.choice([1, 1, 2, 2, 3])) for note in voice(dice, channel, length, jitter)]
        tracks.append(track_chunk(note_events(dice, channel, notes)))
    return b"MThd" + struct.pack(">IHHH", 6, 1, len(tracks), 480) + b"".join(tracks)


if len(sys.argv) != 4:
    sys.exit(__doc__)
for seed in range(int(sys.argv[2]), int(sys.argv[3])):
    with open(f"{sys.argv[1]}/f{seed:04}.mid", "wb") as file:
        file.write(midi_file(random.Random(seed)))
