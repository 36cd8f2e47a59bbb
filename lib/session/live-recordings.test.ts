import { expect, test } from 'vitest';
import { nowSeconds } from '../flow/clock.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import { readRecordingNotice, signRecordingNotice } from './recording-notice.ts';
import { authority, authoritySk, createWorld, openSession, roomId } from './session-fixture.ts';

const call = { id: 'a'.repeat(32), since: 0 };

async function onCall() {
  const world = createWorld();
  const [ann, ben] = [openSession(world, 'Ann'), openSession(world, 'Ben')];
  for (const session of [ann, ben]) await session.join();
  await world.clock.pass(1000);
  for (const { calls } of [ann, ben]) calls.setCall(call);
  await world.clock.pass(1000);
  return { ...world, ann, ben, heardByAnn: () => ann.recordings.heard().map(({ capture }) => capture) };
}

test('members know of a recording when its announcement is done, and of its end also when one event is lost', async () => {
  const { ann, ben, clock, relay, heardByAnn } = await onCall();
  const notice = await ben.recordings.announce('speaker');
  expect(ann.recordings.heard()).toMatchObject([{ recorder: ben.participant, call: call.id, capture: 'speaker' }]);
  const { since, heardAt = 0 } = ann.recordings.heard()[0] ?? {};
  await clock.pass(10_000);
  expect(ann.recordings.heard()).toMatchObject([{ since, heardAt: heardAt + 5 }]);

  relay.refuse = () => ({ error: new Error('away') });
  await expect(notice.confirm()).rejects.toThrow('away');
  notice.end();
  await clock.pass(1000);
  relay.refuse = () => null;
  expect(heardByAnn()).toEqual(['speaker']);
  ben.calls.setCall(null);
  await clock.pass(1000);
  expect(heardByAnn()).toEqual([null]);
});

test('during a recording its device sends no more events than others, because relays limit each address', async () => {
  const { ann, ben, clock, relay } = await onCall();
  await ben.recordings.announce('audio');
  await clock.pass(10_000);
  const said = () => relay.events.filter(({ pubkey }) => pubkey === ben.device).length;
  const before = said();
  await clock.pass(600_000);
  expect(said() - before).toBe(30);
  expect(ann.recordings.heard()[0]?.heardAt).toBeGreaterThan(nowSeconds(clock) - 21);
});

test('a call is not recorded while one of its members cannot be told', async () => {
  const { ann, ben, clock, relay, heardByAnn } = await onCall();
  relay.refuse = ({ kind }) => (kind === ROOM_EVENT_KINDS.ROSTER ? { error: new Error('away') } : null);
  await expect(ben.recordings.announce('audio')).rejects.toThrow('away');
  relay.refuse = () => null;
  await clock.pass(20_000);
  expect(heardByAnn()).toEqual([null]);

  ann.calls.setCall(null);
  await expect(ann.recordings.announce('audio')).rejects.toThrow('Join the call to record it.');
});

test('a recording is announced although the clock of its device was set back, or it does not start', async () => {
  const { ann, clock, relay } = await onCall();
  const deviceSk = generateDeviceKeys().secretKey;
  let behind = 0;
  const wrongClock = { ...clock, nowMs: () => clock.nowMs() - behind * 1000 };
  const isHeard = () => ann.recordings.heard().some(({ isOn }) => isOn);
  async function comes() {
    const cem = openSession({ clock, relay }, 'Cem', { device: { deviceSk, clock: wrongClock } });
    await cem.join();
    cem.calls.setCall(call);
    await clock.pass(1000);
    return cem;
  }

  const before = await comes();
  const first = await before.recordings.announce('audio');
  expect(isHeard()).toBe(true);
  first.end();
  await before.leave();
  expect(isHeard()).toBe(false);

  behind = 30;
  const cem = await comes();
  const second = await cem.recordings.announce('audio');
  expect(isHeard(), 'after a new start').toBe(true);
  second.end();
  await clock.pass(1000);
  expect(isHeard()).toBe(false);

  behind = 75;
  const third = await cem.recordings.announce('audio');
  expect(isHeard(), 'while the program runs').toBe(true);
  third.end();
  await clock.pass(60_000);

  behind = 0;
  await clock.pass(60_000);
  behind = 90;
  await expect(cem.recordings.announce('audio')).rejects.toThrow('cannot hear this device');
  await clock.pass(60_000);
  await expect(cem.recordings.announce('audio')).rejects.toThrow('cannot hear this device');
  await clock.pass(41_000);
  await cem.recordings.announce('audio');
  expect(isHeard(), 'after a while').toBe(true);
});

const [own, other] = [generateDeviceKeys(), generateDeviceKeys()];
const recorder = localIdentity(generateDeviceKeys().secretKey).pubkey;
const said = { id: '1'.repeat(32), capture: 'audio', version: 5, call: call.id, recorder } as const;
const notice = (more = {}, deviceSk = own.secretKey) =>
  signRecordingNotice({ ...said, ...more }, { roomId, device: own.pubkey }, deviceSk);
const entry = (liveRecording: unknown, more: Partial<RosterEntry> = {}) =>
  ({ participant: recorder, device: own.pubkey, recordingProfile: 4, call, liveRecording, ...more }) as RosterEntry;
const { recording, capture } = notice({}, authoritySk);

test.each<[string, boolean, RosterEntry]>([
  ['its own', true, entry(notice())],
  ['the end of its own, on no call', true, entry(notice({ capture: null }), { call: undefined })],
  [
    'of an older version, for which the room’s authority speaks',
    true,
    entry({ recording, capture }, { recordingProfile: 3 }),
  ],
  ['signed by another device', false, entry(notice({}, other.secretKey))],
  ['that another device makes', false, entry(notice(), { device: other.pubkey })],
  ['of a call on which it is not', false, entry(notice({ call: 'b'.repeat(32) }))],
  ['that does not say what it has in it', false, entry({ ...notice(), capture: undefined })],
  [
    'with more in it than was signed',
    false,
    entry({ ...notice(), capture: { ...notice().capture, capture: 'gallery' } }),
  ],
  ['without a word about notices', false, entry(notice(), { recordingProfile: undefined })],
  ['that is no record', false, entry('on')],
])('whether a device’s statement about a recording is believed: %s', (_name, isBelieved, heard) => {
  expect(readRecordingNotice(heard, { roomId, authority }) !== null).toBe(isBelieved);
});
