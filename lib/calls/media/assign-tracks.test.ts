/*
 * Checks how received tracks are matched to roles by score, and how long a track counts as live
 * after its last packet. Each case names the evidence for the tracks and the roles that must
 * result.
 */
import { expect, test } from 'vitest';
import type { RosterTrack, TrackRole } from '../../room/wire/roster-entry.ts';
import { assignReceivedTracks, type ReceiverRecord } from './assign-tracks.ts';
import { TrackProgress } from './track-progress.ts';

/**
 * Holds just the two fields that the assignment reads from a track.
 */
const track = (kind: string, readyState = 'live') => ({ kind, readyState }) as MediaStreamTrack;
const [x, y, z] = [track('video'), track('video'), track('video')];
/**
 * By default a receiver gives no evidence: no id, no slot and no recent media.
 */
const from = (received: MediaStreamTrack, more: Partial<ReceiverRecord> = {}): ReceiverRecord => ({
  track: received,
  trackId: null,
  role: null,
  receives: true,
  progressing: false,
  ...more,
});
const says = (...adverts: [TrackRole, string][]): RosterTrack[] =>
  adverts.map(([role, trackId]) => ({ role, trackId }));
const none = new Map<TrackRole, MediaStreamTrack>();

/**
 * In the first case x scores 32 + 2 + 1 = 35 as the screen and beats y with 8 + 1 = 9, so z gets
 * the camera with 9. In the second all scores are 0, and the stable sort leaves the camera and the
 * first receiver in front.
 */
const CASES: [
  what: string,
  adverts: RosterTrack[],
  receivers: ReceiverRecord[],
  bound: typeof none,
  expected: object,
][] = [
  [
    'a slot outdoes every word in the room',
    says(['camera', 'z'], ['screen', 'y']),
    [from(x, { role: 'screen', progressing: true }), from(y, { trackId: 'y' }), from(z, { trackId: 'z' })],
    none,
    { screen: x, camera: z },
  ],
  ['nothing is known: the first is the camera', [], [from(y), from(x)], none, { camera: y, screen: x }],
  ['it stays what it was', [], [from(y), from(x)], new Map([['camera', x]]), { camera: x, screen: y }],
  [
    'one that was replaced is still the only one',
    says(['camera', 'new']),
    [from(x, { trackId: 'old' })],
    none,
    { camera: x },
  ],
  [
    'what is no longer received gives way',
    [],
    [from(x, { receives: false, progressing: true }), from(y)],
    none,
    { camera: y },
  ],
  [
    'unless nothing else is there',
    [],
    [from(x, { receives: false }), from(y, { receives: false, progressing: true })],
    none,
    { camera: y },
  ],
  ['sound and what has ended are no pictures', [], [from(track('audio')), from(track('video', 'ended'))], none, {}],
];

test.each(CASES)('%s', (_what, adverts, receivers, bound, expected) => {
  const assigned = assignReceivedTracks({ kind: 'video', adverts, receivers, bound });
  const wanted = Object.entries(expected);
  // Catches roles that were not wanted, and is the whole check when nothing is expected.
  expect(assigned.size).toBe(wanted.length);
  // Compares identity, because x, y and z have equal contents and toEqual could not tell them
  // apart.
  for (const [role, received] of wanted) expect(assigned.get(role as TrackRole) === received, role).toBe(true);
});

// The count last grows at 1000, so 6999 is 5999 ms later and still live, while 7000 is exactly six
// seconds and is not. New growth at 8000 makes it live again.
test('a track counts as live until six seconds after its last packet', () => {
  const progress = new TrackProgress();
  expect([
    progress.look(x, 0, 0),
    progress.look(x, 10, 1000),
    progress.look(x, 10, 6999),
    progress.look(x, 10, 7000),
    progress.look(x, 20, 8000),
  ]).toEqual([false, true, true, false, true]);
});
