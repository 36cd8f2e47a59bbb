/*
 * Feeds made-up levels and times to the gate and the tracker, so that the thresholds and the
 * hangover are tested without sound or waiting.
 */
import { expect, test } from 'vitest';
import { SpeakingTracker, VoiceActivityGate } from './voice-gate.ts';

test('speaking begins loud, and ends only after a longer silence', () => {
  const gate = new VoiceActivityGate();
  // The silence from 200 lasts 399 ms at 599 and ends speaking at 600. At 1050 a level of exactly
  // 0.01 still counts, so the silence begun at 700 is forgotten and a new one runs from 1100 to
  // 1500.
  const steps: readonly (readonly [now: number, level: number, speaks: boolean])[] = [
    [0, 0.015, false],
    [50, 0.02, true],
    [100, 0.015, true],
    [200, 0.005, true],
    [599, 0.005, true],
    [600, 0.005, false],
    [650, 0.3, true],
    [700, 0.005, true],
    [1050, 0.01, true],
    [1100, 0.005, true],
    [1499, 0.005, true],
    [1500, 0.005, false],
  ];
  for (const [now, level, speaks] of steps) expect([now, gate.update(level, now)]).toEqual([now, speaks]);
});

test('people are told apart, and a member who has gone no longer speaks', () => {
  const tracker = new SpeakingTracker();
  const changes = [
    [{ ann: 0.1, ben: 0 }, 0],
    [{ ann: 0.1, ben: 0 }, 50],
    [{ ann: 0.1, ben: 0.1 }, 100],
    [{ ben: 0.1 }, 150],
  ] as const;
  // The flag tells of a change in who speaks, so the second step, with the same levels, gives
  // false.
  const heard = changes.map(([levels, now]) => [
    tracker.update(new Map(Object.entries(levels)), now),
    [...tracker.speaking].join(' '),
  ]);
  expect(heard).toEqual([
    [true, 'ann'],
    [false, 'ann'],
    [true, 'ann ben'],
    [true, 'ben'],
  ]);
});
