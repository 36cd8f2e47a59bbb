import { expect, test, vi } from 'vitest';
import type { CallMesh, ReceivedTrack } from '../../../lib/calls/mesh/call-mesh.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { generateDeviceKeys, localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createWorld, openSession, type SessionChanges, type World } from '../../../lib/session/session-fixture.ts';
import type { LocalDevices } from './local-tracks.ts';
import { joinOwnCall } from './own-call.ts';

/**
 * Just enough of a media track: it can be listened to, enabled and stopped, and counts its stops.
 */
const deviceTrack = (kind: string) =>
  Object.assign(new EventTarget(), { id: `${Math.random()}`, kind, enabled: true, stop: vi.fn() });

/**
 * Brings one device of a person into the room. Passing the same `identity` twice gives two devices
 * of one person, since the device keys are new each time.
 */
async function enter(world: World, name: string, person: SessionChanges['person'] = {}) {
  const { secretKey: deviceSk, pubkey: device } = generateDeviceKeys();
  const session = openSession(world, name, { device: { deviceSk }, person });
  await session.join();
  await world.clock.pass(1000);
  // Each track that was opened, in order, so that tests can tell a muted device from one that was
  // closed and opened again.
  const opened: ReturnType<typeof deviceTrack>[] = [];
  const devices = {
    async open(kind: string) {
      opened.push(deviceTrack(kind));
      return opened.at(-1);
    },
  } as unknown as LocalDevices;
  const mesh = { publish: vi.fn(), received: () => [], stateOf: () => null, close: vi.fn() } as unknown as CallMesh;
  const sound = { play: vi.fn() };
  // The callbacks below read these at the moment they are asked, so a test may change them in the
  // middle of a call. `changes.tell()` announces a new `silenced`.
  const rules = { silenced: null as string | null, recorded: '', changes: createListeners() };
  const agreesToRecording = vi.fn(async () => true);
  // Each join gets a life of its own, and `leave` closes it. Mesh, sound and rules stay the same
  // over all joins of this device.
  const join = (id: string) => {
    const life = createLife();
    const call = joinOwnCall(life, id, {
      session,
      device,
      devices,
      share: { tracks: [] },
      sound,
      clock: world.clock,
      openMesh: () => mesh,
      onChange() {},
      speaking: { follow() {} },
      meeting: { maySpeak: (participant) => participant !== rules.silenced, onChange: rules.changes.add },
      notices: { isRecordedOn: (callId) => callId === rules.recorded },
      agreesToRecording,
      onDeviceFailure: vi.fn(),
    });
    return Object.assign(call, { leave: life.close });
  };
  return { session, device, join, opened, mesh, sound, rules, agreesToRecording };
}

test('two people who start a call in the same moment end up on one', async () => {
  const world = createWorld();
  const [ann, ben] = [await enter(world, 'Ann'), await enter(world, 'Ben')];
  // Neither has heard of the other's call yet. Both must settle on the same id without asking
  // anybody, and here it is the one made of a's.
  ann.join('b'.repeat(32));
  ben.join('a'.repeat(32));
  await world.clock.pass(1000);
  expect([ann.session.calls.current?.id, ben.session.calls.current?.id]).toEqual(['a'.repeat(32), 'a'.repeat(32)]);
});

test('a member who waits alone is asked once whether they come to a call that others record', async () => {
  const world = createWorld();
  const [ann, ben, cid, dan] = await Promise.all(['Ann', 'Ben', 'Cid', 'Dan'].map((name) => enter(world, name)));
  if (!ann || !ben || !cid || !dan) throw new Error('Somebody is missing.');
  const [waiting, recorded] = ['a'.repeat(32), 'b'.repeat(32)] as const;
  // The call made of b's counts as recorded for everyone, while the one that Ann waits on does
  // not.
  for (const { rules } of [ann, ben, cid, dan]) rules.recorded = recorded;
  const callOf = async ({ session }: typeof ann) => {
    await world.clock.pass(1000);
    return session.calls.current?.id;
  };

  // Ann says no and must stay where she is.
  ann.agreesToRecording.mockResolvedValue(false);
  const call = ann.join(waiting);
  for (const each of [ben, cid]) each.join(recorded);
  expect(await callOf(ann)).toBe(waiting);
  // A third member makes the recorded call larger. That is no reason to ask Ann again.
  dan.join(recorded);
  expect(await callOf(ann)).toBe(waiting);
  expect([ann.agreesToRecording.mock.calls.length, call.others]).toEqual([1, []]);

  await call.leave();
  // The refusal held for the earlier join only. After leaving and joining anew she is asked again,
  // agrees, and finds the three others.
  ann.agreesToRecording.mockResolvedValue(true);
  const next = ann.join(waiting);
  expect(await callOf(ann)).toBe(recorded);
  expect(next.others).toHaveLength(3);
});

test('a member who talks with another one is not asked to leave them for a call that others record', async () => {
  const world = createWorld();
  const people = await Promise.all(['Ann', 'Ben', 'Cid', 'Dan', 'Eve'].map((name) => enter(world, name)));
  for (const [index, { join, rules }] of people.entries()) {
    rules.recorded = 'b'.repeat(32);
    // The first two talk on one call and the other three on the recorded one. Although that one is
    // larger, nobody moves and nobody is asked.
    join(index < 2 ? 'a'.repeat(32) : rules.recorded);
  }
  await world.clock.pass(1000);
  expect(people.map(({ session }) => session.calls.current?.id.slice(0, 1))).toEqual(['a', 'a', 'b', 'b', 'b']);
  expect(people.flatMap(({ agreesToRecording }) => agreesToRecording.mock.calls)).toEqual([]);
});

test('a person speaks and hears on one device, and takes both over on the other', async () => {
  const world = createWorld();
  // One identity on two devices: for the room this is a single person.
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const [desk, phone] = [await enter(world, 'Ann', { identity }), await enter(world, 'Ann', { identity })];
  const atDesk = desk.join('a'.repeat(32));
  atDesk.tracks.turn('mic', true);
  await world.clock.pass(1000);
  const onPhone = phone.join('a'.repeat(32));
  await world.clock.pass(1000);
  // Only the device that came second is beside another one. It starts without microphone and
  // sound, because the desk has both.
  expect([atDesk.isBesideOther, onPhone.isBesideOther]).toEqual([false, true]);
  expect([atDesk.elsewhere, onPhone.elsewhere]).toEqual([
    { mic: false, sound: false },
    { mic: true, sound: true },
  ]);

  // Microphone and sound are taken over separately, so both calls are needed to turn the picture
  // round.
  onPhone.tracks.turn('mic', true);
  onPhone.takeSound();
  await world.clock.pass(1000);
  expect([atDesk.elsewhere, onPhone.elsewhere]).toEqual([
    { mic: true, sound: true },
    { mic: false, sound: false },
  ]);
  expect([atDesk, onPhone].map(({ tracks }) => tracks.isOn('mic'))).toEqual([false, true]);
  // Turning the microphone on at the desk takes it back, and the phone's goes off without a press
  // there.
  atDesk.tracks.turn('mic', true);
  await world.clock.pass(1000);
  expect([atDesk, onPhone].map(({ tracks }) => tracks.isOn('mic'))).toEqual([true, false]);
  expect(desk.opened).toHaveLength(1); // it was muted, not closed

  // When the phone leaves, nothing is held elsewhere any more, and the one track it had opened is
  // stopped once.
  await onPhone.leave();
  await world.clock.pass(1000);
  expect(atDesk.elsewhere).toEqual({ mic: false, sound: false });
  expect(phone.opened.map(({ stop }) => stop.mock.calls.length)).toEqual([1]);
});

test('beside something else that speaks and plays, a device does neither until the person speaks there', async () => {
  const world = createWorld();
  const [ann, ben] = [await enter(world, 'Ann'), await enter(world, 'Ben')];
  const call = ann.join('a'.repeat(32));
  call.tracks.turn('mic', true);
  await world.clock.pass(1000);
  // Ann as Ben's session sees her: `mic` and `monitor` name the device that speaks and the one
  // that plays, or null.
  const seenByBen = () => ben.session.participants().find(({ participant }) => participant === ann.session.participant);
  expect([seenByBen()?.mic, seenByBen()?.monitor]).toEqual([ann.device, ann.device]);
  // Being quiet gives up both at once, also in the eyes of others.
  call.beQuiet(true);
  await world.clock.pass(1000);
  expect([call.tracks.isOn('mic'), seenByBen()?.mic, seenByBen()?.monitor]).toEqual([false, null, null]);
  // Turning the microphone on ends the quiet as a whole, so the sound comes back without being
  // asked for.
  call.tracks.turn('mic', true);
  await world.clock.pass(1000);
  expect([call.isQuiet, seenByBen()?.mic, seenByBen()?.monitor]).toEqual([false, ann.device, ann.device]);
});

test('a device that opens after the person has left is closed at once', async () => {
  const world = createWorld();
  const ann = await enter(world, 'Ann');
  const call = ann.join('a'.repeat(32));
  call.tracks.turn('camera', true);
  // No time passes between turning the camera on and leaving, so the device has not been handed
  // over yet. The track that arrives afterwards must be stopped, or the camera would stay on
  // without a call.
  await call.leave();
  expect(ann.opened.map(({ stop }) => stop.mock.calls.length)).toEqual([1]);
  expect([call.tracks.all, ann.session.calls.current]).toEqual([[], null]);
});

test('a member who may not speak in a meeting is neither heard nor seen, whatever they send', async () => {
  const world = createWorld();
  const ann = await enter(world, 'Ann');
  // Only the two fields that this test looks at. The cast stands for the rest of a received track.
  const sent = (participant: string) => ({ participant, role: 'mic' }) as ReceivedTrack;
  ann.mesh.received = () => ['ben', 'cid'].map(sent);
  const call = ann.join('a'.repeat(32));
  // The members in the latest list given to the sound.
  const heard = () => ann.sound.play.mock.lastCall?.[0].map(({ participant }: ReceivedTrack) => participant);
  ann.rules.silenced = 'ben';
  ann.rules.changes.tell();
  // The silenced member is missing both from what is played and from what `call.mesh` gives out,
  // although the mesh beneath still receives both tracks.
  expect([heard(), call.mesh.received()]).toEqual([['cid'], [sent('cid')]]);
  // Lifting the rule brings the member back from the same received tracks, with nothing sent anew.
  ann.rules.silenced = null;
  ann.rules.changes.tell();
  expect(heard()).toEqual(['ben', 'cid']);
});

test('a member who has turned the microphone on and off many times is soon seen when they turn the camera on', async () => {
  const world = createWorld();
  const [ann, ben] = [await enter(world, 'Ann'), await enter(world, 'Ben')];
  const call = ann.join('a'.repeat(32));
  // Odd presses turn the microphone on and even ones off, so after 26 presses within 2.6 seconds
  // it is off.
  for (let press = 1; press <= 26; press++) {
    call.tracks.turn('mic', press % 2 === 1);
    await world.clock.pass(100);
  }
  call.tracks.turn('camera', true);
  // The camera has to be seen within this time, however many changes came before it.
  await world.clock.pass(1500);
  const seen = ben.session.participants().find(({ participant }) => participant === ann.session.participant);
  // The microphone is still listed although it is off, since muting keeps its track.
  expect(seen?.tracks.map(({ role }) => role)).toEqual(['mic', 'camera']);
  await call.leave();
  await world.clock.pass(2000);
  // After leaving, the person is still in the room but announces no tracks.
  expect(ann.session.participants()[0]?.tracks).toEqual([]);
});
