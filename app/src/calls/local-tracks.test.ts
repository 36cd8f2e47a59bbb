import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createLocalTracks, type LocalDevice, type OpenDeviceUse } from './local-tracks.ts';

const deviceTrack = () => Object.assign(new EventTarget(), { enabled: true, stop: vi.fn() });

/** Devices that take half a second to open. */
function setUp() {
  const clock = createFakeClock();
  const opened: (ReturnType<typeof deviceTrack> & { device: LocalDevice; use: OpenDeviceUse })[] = [];
  const broken = new Set<LocalDevice>();
  const onFailure = vi.fn();
  const tracks = createLocalTracks({
    clock,
    onFailure,
    onChange() {},
    devices: {
      open: (device, use) =>
        new Promise((resolve, reject) => {
          clock.later(() => {
            if (broken.has(device)) return reject(new Error('It does not work.'));
            const track = Object.assign(deviceTrack(), { device, use });
            opened.push(track);
            resolve(track as unknown as MediaStreamTrack);
          }, 500);
        }),
    },
  });
  /** What the button says, and whether anybody is heard or seen. */
  const state = (device: LocalDevice) => [tracks.isOn(device), tracks.track(device)?.enabled === true];
  return { clock, opened, broken, onFailure, tracks, state };
}

test('a microphone that opens after the person has let go is silent', async () => {
  const { clock, tracks, state } = setUp();
  tracks.turn('mic', true);
  expect(state('mic')).toEqual([true, false]);
  await clock.pass(100);
  tracks.turn('mic', false);
  await clock.pass(2000);
  expect(state('mic')).toEqual([false, false]);

  // it is open now, so nobody waits
  tracks.turn('mic', true);
  expect(state('mic')).toEqual([true, true]);
});

test('a camera that is no longer wanted goes out, also while it opens', async () => {
  const { clock, tracks, state, opened } = setUp();
  tracks.turn('camera', true);
  await clock.pass(100);
  tracks.turn('camera', false);
  tracks.turn('camera', true);
  await clock.pass(500);
  expect(opened.map(({ stop }) => stop.mock.calls.length)).toEqual([1, 0]);
  expect(state('camera')).toEqual([true, true]);
  tracks.turn('camera', false);
  expect(opened.map(({ stop, use }) => [stop.mock.calls.length, use.signal.aborted])).toEqual([
    [1, true],
    [1, true],
  ]);
});

test('in place of a lost device comes another one, but only while it is wanted and as long as one works', async () => {
  const { clock, tracks, state, opened, broken, onFailure } = setUp();
  tracks.turn('mic', true);
  await clock.pass(10_000);
  opened[0]?.dispatchEvent(new Event('ended'));
  expect(state('mic')).toEqual([true, false]);
  await clock.pass(10_000);
  expect(state('mic')).toEqual([true, true]);

  tracks.turn('mic', false);
  opened[1]?.dispatchEvent(new Event('ended'));
  await clock.pass(10_000);
  expect(opened).toHaveLength(2);

  tracks.turn('mic', true);
  await clock.pass(1000);
  opened[2]?.dispatchEvent(new Event('ended')); // as soon as it came
  expect([state('mic'), onFailure.mock.calls.length]).toEqual([[false, false], 1]);

  broken.add('mic');
  tracks.turn('mic', true);
  await clock.pass(1000);
  expect([state('mic'), onFailure.mock.calls.length]).toEqual([[false, false], 2]);
});

test('what cannot go on as the person wants it is off, and nothing switches it on again', async () => {
  const { clock, tracks, state, opened, onFailure } = setUp();
  tracks.turn('mic', true);
  await clock.pass(10_000);
  opened[0]?.use.failed(new Error('No mask.'));
  opened[0]?.dispatchEvent(new Event('ended'));
  await clock.pass(10_000);
  expect([state('mic'), opened.length, onFailure.mock.calls.length]).toEqual([[false, false], 1, 1]);
  expect(opened[0]?.stop).toHaveBeenCalledOnce();
});

test.each(['mic', 'camera'] as const)(
  'a %s that the system mutes is off until the system gives it back',
  async (device) => {
    const { clock, tracks, state, opened } = setUp();
    tracks.turn(device, true);
    await clock.pass(5000);
    const [first] = opened;
    first?.use.muted(true);
    await clock.pass(500);
    first?.use.muted(false); // it has only stalled
    await clock.pass(5000);
    expect([state(device), tracks.muted]).toEqual([[true, true], []]);

    first?.use.muted(true);
    await clock.pass(5000);
    expect([state(device), tracks.muted]).toEqual([[false, false], [device]]);
    first?.use.muted(false);
    expect([state(device), tracks.muted, opened.length]).toEqual([[true, true], [], 1]);
  },
);

test('a muted device that the person has turned off stays off, and one that they turn on is opened anew', async () => {
  const { clock, tracks, state, opened } = setUp();
  tracks.turn('mic', true);
  await clock.pass(5000);
  opened[0]?.use.muted(true);
  await clock.pass(5000);
  tracks.turn('mic', false);
  opened[0]?.use.muted(false);
  expect(state('mic')).toEqual([false, false]);

  opened[0]?.use.muted(true);
  await clock.pass(5000);
  tracks.turn('mic', true);
  await clock.pass(5000);
  expect([state('mic'), opened.length, opened[0]?.stop.mock.calls.length]).toEqual([[true, true], 2, 1]);
});
