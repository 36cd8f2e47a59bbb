/*
 * Plays a connection's statistics through the health check and the repair ladder in simulated
 * time, and compares the steps with their seconds. Both keep state between looks, so the readings
 * must come in order of time.
 */
import { expect, test } from 'vitest';
import type { TrackRole } from '../../room/wire/roster-entry.ts';
import { createRepairLadder } from './repair-ladder.ts';
import { createSlotHealth, type SlotReading } from './slot-health.ts';

const SLOTS: SlotReading['slots'] = new Map([
  ['0', 'mic'],
  ['1', 'camera'],
]);

/**
 * Each function gives the counter's value at a second, not its growth. A missing one stays at 0,
 * as if nothing ever arrived.
 */
type Passing = Partial<Record<'mic' | 'camera' | 'reports', (second: number) => number>>;

/** Checks every two seconds. Returns the actions and their times. */
function watch(
  announced: readonly TrackRole[],
  passing: Passing,
  seconds: number,
  sent: readonly TrackRole[] = [],
  isRelayed = false,
) {
  const ladder = createRepairLadder(() => isRelayed);
  let look = createSlotHealth();
  const done: string[] = [];
  for (let second = 2; second <= seconds; second += 2) {
    const stats = [
      { type: 'inbound-rtp', mid: '0', packetsReceived: passing.mic?.(second) ?? 0 },
      { type: 'inbound-rtp', mid: '1', framesDecoded: passing.camera?.(second) ?? 0 },
      { type: 'outbound-rtp', mid: '0', ssrc: 7 },
      { type: 'remote-inbound-rtp', ssrc: 7, timestamp: passing.reports?.(second) ?? 0 },
    ];
    const reading = { at: second * 1000, stats, slots: SLOTS, announced: new Set(announced), sent: new Set(sent) };
    const step = ladder.observe(look(reading));
    if (!step) continue;
    done.push(`${second} ${step.do}${step.do === 'report' ? ` ${step.dead}` : ''}`);
    if (step.do === 'give-up') break;
    // A new connection is judged afresh, while the ladder remembers that it has already rebuilt.
    if (step.do === 'rebuild') look = createSlotHealth();
  }
  return done;
}

test('a connection without media is restarted, opened anew and given up', () => {
  // The restart gets 8 seconds, from 14 to 22. The rebuild's 12 seconds end at 34, but the new
  // health check, first fed at 24, reports silence only at 36.
  expect(watch(['mic'], {}, 100)).toEqual(['14 restart', '22 rebuild', '36 give-up']);
  expect(watch(['mic'], {}, 100, [], true)).toEqual(['14 restart', '26 rebuild', '46 give-up']);
  expect(watch([], {}, 100)).toEqual([]);
  // Packets arrive from 22 on, just when the rebuild would be due, and progress sends the ladder
  // back to its start.
  expect(watch(['mic'], { mic: (second) => (second < 21 ? 0 : second) }, 100)).toEqual(['14 restart']);
  // it receives the far side, which receives nothing
  const stuck = { reports: (second: number) => Math.min(second, 10) };
  // The run ends at 30, before a rebuild could follow at 32.
  expect(watch([], stuck, 30, ['mic'])).toEqual(['24 restart']);
});

test('when only the camera does not arrive, the far side is told, and again after ten seconds', () => {
  const onlyMic = { mic: (second: number) => second };
  expect(watch(['mic', 'camera'], onlyMic, 36)).toEqual(['14 report camera', '24 report camera', '34 report camera']);
  // no media arrive, but the network path works
  expect(watch(['mic'], { reports: (second) => second }, 26, ['mic'])).toEqual(['14 report mic', '24 report mic']);
});
