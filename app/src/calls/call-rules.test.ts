import { expect, test, vi } from 'vitest';
import { type ControlOperation, encodeControlMessage } from '../../../lib/chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../../lib/chat/logo-image.ts';
import { signStatement } from '../../../lib/chat/signed-statements.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createIntruder } from '../../../lib/session/intruder-fixture.ts';
import {
  authority,
  authoritySk,
  createWorld,
  openSession,
  roomId,
  type World,
} from '../../../lib/session/session-fixture.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { readControlMessages } from '../room/control/read-control.ts';
import { createSayToRoom } from '../room/facts/say-to-room.ts';
import { followCallRules } from './call-rules.ts';

const CALL = { id: 'c'.repeat(32), since: 0 };

/** Somebody on the room's call, with their microphone on. */
async function enter(world: World, name: string, room = {}) {
  const { clock } = world;
  const session = openSession(world, name, { room });
  await session.join();
  await clock.pass(1000);
  session.calls.setCall(CALL);
  const [told, notes]: [string[], string[]] = [[], []];
  const page = { clock, showStatus: ({ text }: { readonly text: string }) => void told.push(text) };
  const access = { authority };
  const open = { ...createLife(), session, page, access } as unknown as OpenRoom;
  const silence = vi.fn(() => ['microphone']);
  const { meeting, notices, readers } = followCallRules(open, {
    sayToRoom: createSayToRoom(open),
    note: (text) => void notes.push(text),
    silence,
  });
  readControlMessages(open, readers);
  const { participant: me } = session;
  return { session, meeting, notices, told, notes, silence, me, maySpeak: () => meeting.maySpeak(me) };
}

/** Ann has made the room. */
async function annAndBen() {
  const world = createWorld();
  const ann = await enter(world, 'Ann', { authoritySk });
  const ben = await enter(world, 'Ben');
  await world.clock.pass(1000);
  return { ...world, ann, ben };
}

test('in a meeting, only those speak whom the person chooses who made the room', async () => {
  const { ann, ben, clock } = await annAndBen();
  ann.meeting.host?.setOn(true);
  await clock.pass(1000);
  expect([ann.maySpeak(), ben.maySpeak(), ann.meeting.maySpeak(ben.me)]).toEqual([true, false, false]);
  expect([ann.silence.mock.calls.length, ben.silence.mock.calls.length, ben.meeting.host]).toEqual([0, 1, null]);
  expect(ben.told).toEqual(['Meeting mode: only speakers can talk or show video. Your microphone was turned off.']);

  ben.meeting.raiseHand(true);
  await clock.pass(1000);
  expect([ann.told, ann.meeting.hands.has(ben.me)]).toEqual([['Ben raised their hand.'], true]);
  ann.meeting.host?.setSpeaker(ben.me, true);
  await clock.pass(1000);
  expect([ben.maySpeak(), ben.told.at(-1)]).toEqual([
    true,
    'You are a speaker now. Your microphone and camera are yours to turn on.',
  ]);
  expect([ann.meeting.hands.size, ann.told.at(-1)]).toEqual([0, 'Ben is a speaker now.']);

  ann.meeting.host?.setSpeaker(ben.me, false);
  ann.meeting.host?.setOn(false);
  await clock.pass(1000);
  expect([ben.maySpeak(), ben.notes]).toEqual([
    true,
    [
      'This call is now in meeting mode: only speakers can talk or show video.',
      'Meeting mode is off: everybody can talk again.',
    ],
  ]);
});

test('only the keeper can hold a meeting, and rules that hold already are no news to members who come later', async () => {
  const { ann, ben, clock, relay } = await annAndBen();
  const meeting = { op: 'meeting', on: true, speakers: [ben.me], version: clock.nowMs() } as const;
  const bySomebody = signStatement(meeting, roomId, new Uint8Array(32).fill(9));
  const older = signStatement(meeting, roomId, authoritySk);
  const benSays = async (operation: ControlOperation) => {
    await ben.session.channel(CONTROL_CHANNEL).send(encodeControlMessage(operation));
    await clock.pass(1000);
  };
  await benSays(bySomebody);
  expect(ann.maySpeak()).toBe(true);
  ann.meeting.host?.setOn(true);
  await clock.pass(1000);
  await benSays(older);
  expect([ann.maySpeak(), ben.maySpeak()]).toEqual([true, false]);

  await clock.pass(61_000);
  const cid = await enter({ clock, relay }, 'Cid');
  await clock.pass(1000);
  expect([cid.maySpeak(), cid.notes]).toEqual([false, []]);
});

test('who records is known while they do, and doubtful once their program has vanished', async () => {
  const { ann, ben, clock, relay } = await annAndBen();
  const { end } = await ben.notices.announce('audio');
  expect(ann.notices.current).toMatchObject({ state: 'on', who: 'Ben is capturing call audio.' });
  expect([ben.notices.current, ben.notices.isRecordedOn(CALL.id)]).toEqual([null, true]);
  expect([CALL.id, 'd'.repeat(32)].map(ann.notices.isRecordedOn)).toEqual([true, false]);
  end();
  await clock.pass(1000);
  expect([ann.notices.current, ben.notices.isRecordedOn(CALL.id)]).toEqual([null, false]);

  await ben.notices.announce('gallery');
  relay.refuse = ({ pubkey }) => (pubkey === ben.session.device ? { error: new Error('gone') } : null);
  await clock.pass(15 * 60_000);
  expect(ann.notices.current?.state).toBe('on');
  await clock.pass(60_000);
  expect(ann.notices.current?.state).toBe('unconfirmed');
});

test('beside a version that would not say it, only the room’s maker records, and tells the room', async () => {
  const { ann, ben, clock, relay } = await annAndBen();
  const old = await createIntruder({ clock, relay });
  await old.appears({ call: CALL });
  await clock.pass(1000);
  expect([ann.notices.refusal, ben.notices.refusal]).toEqual([
    null,
    'Everyone on this call needs a current Quendle version to see participant recording warnings.',
  ]);
  const { stands, end } = await ann.notices.announce('speaker');
  await clock.pass(1000);
  expect(ben.notices.current?.who).toBe('Ann is capturing speaker video and call audio.');
  expect([ann.notices.current, stands()]).toEqual([null, true]);
  expect([CALL.id, 'd'.repeat(32)].map(ben.notices.isRecordedOn)).toEqual([true, false]);
  end();
  await clock.pass(1000);
  expect([ben.notices.current, stands(), ben.notes]).toEqual([
    null,
    false,
    [
      'This call is being recorded. Everybody on the call is told, and sees a notice until it stops.',
      'The recording has stopped.',
    ],
  ]);
});
