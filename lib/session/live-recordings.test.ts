import { expect, test } from 'vitest';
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

test('a recording has been heard of when its announcement is done, and its end is heard also when one word is lost', async () => {
  const { ann, ben, clock, relay, heardByAnn } = await onCall();
  const notice = await ben.recordings.announce('speaker');
  expect(ann.recordings.heard()).toMatchObject([{ recorder: ben.participant, call: call.id, capture: 'speaker' }]);
  const { since, heardAt } = ann.recordings.heard()[0] ?? {};
  await clock.pass(10_000);
  expect(ann.recordings.heard()).toMatchObject([{ since, heardAt: (heardAt ?? 0) + 10 }]);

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

test('nobody is recorded whom no word reaches', async () => {
  const { ann, ben, clock, relay, heardByAnn } = await onCall();
  relay.refuse = ({ kind }) => (kind === ROOM_EVENT_KINDS.ROSTER ? { error: new Error('away') } : null);
  await expect(ben.recordings.announce('audio')).rejects.toThrow('away');
  relay.refuse = () => null;
  await clock.pass(20_000);
  expect(heardByAnn()).toEqual([null]);

  ann.calls.setCall(null);
  await expect(ann.recordings.announce('audio')).rejects.toThrow('Join the call to record it.');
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
])('a device is believed about a recording or not: %s', (_name, isBelieved, heard) => {
  expect(readRecordingNotice(heard, { roomId, authority }) !== null).toBe(isBelieved);
});
