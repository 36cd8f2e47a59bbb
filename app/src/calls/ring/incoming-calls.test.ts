/*
 * Tries the ringing of incoming calls with a fake clock and with locks, a channel, notices and a
 * sound that live in memory. The tests report calls through `follow` or `followOthers`, let time
 * pass, and look at the traces a ring leaves: the sounds played, the notices shown, and the card,
 * which `isRinging` stands for. Windows opened from one setup share these traces, so two of them
 * can be seen to ring as one.
 */
import { expect, test } from 'vitest';
import type { NoticeContent } from '../../../../lib/desktop-bridge.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { LockIfFree } from '../../../../lib/flow/lock.ts';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { CallNews } from '../../notifications/call-news.ts';
import { createDeliver } from '../../notifications/deliver.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { createWindowCall } from '../window-call.ts';
import { createIncomingCalls } from './incoming-calls.ts';

const CHAT = 'c'.repeat(64);

/**
 * `seconds` is the age of the call when it is reported: at 30 it has 30 seconds left to ring.
 * `nameOf` gives the id back, so the notice reads "Ann is calling".
 */
const callOf = (id: string, { seconds = 0, isAnswered = false } = {}): CallNews => ({
  roomId: CHAT,
  title: 'Ann and Ben',
  call: { id, since: 0, participants: [{ participant: 'Ann', call: { id, since: 0 } } as unknown as Participant] },
  seconds,
  isAnswered,
  nameOf: (participant) => participant,
});

/** Ben has notices on, and looks elsewhere. His windows share locks, a channel and the screen. */
function sitDown() {
  const clock = createFakeClock();
  const shown: NoticeContent[] = [];
  const rings: number[] = [];
  const locks = new Set<string>();
  const hear = { isHeard: true };
  const heard = createListeners();
  const messages = createListeners<[MessageEvent]>();
  const lockIfFree: LockIfFree = async (name, work) => {
    // While one window holds the name, another that asks gets null and has its card without sound
    // or notice. The name is free again when the work settles, also when it fails.
    if (locks.has(name)) return null;
    locks.add(name);
    return work().finally(() => locks.delete(name));
  };
  function openWindow() {
    const life = createLife();
    const windowCall = createWindowCall(undefined);
    const listeners: ((event: MessageEvent) => void)[] = [];
    messages.add((event) => {
      for (const listener of listeners) listener(event);
    });
    const channel = {
      // The window that posts hears its own message too, unlike with a real BroadcastChannel.
      // `dismiss` ends the ring before it posts, so the echo finds nothing to end.
      postMessage: (data: unknown) => messages.tell({ data } as MessageEvent),
      addEventListener: (_type: string, listener: (event: MessageEvent) => void) => void listeners.push(listener),
      close() {},
    } as unknown as BroadcastChannel;
    const desktop = {
      notify: (notice: NoticeContent) => void shown.push(notice),
      // Changes the array in place, because the tests hold on to the same one. The filter has run
      // before splice empties it.
      clearNotice: (tag: string) => void shown.splice(0, shown.length, ...shown.filter((each) => each.tag !== tag)),
      clearRoomNotices() {},
    };
    const chime = { play: async () => {} };
    const calls = createIncomingCalls({
      clock,
      person: life,
      windowCall,
      isHeard: () => hear.isHeard,
      onHeard: heard.add,
      deliver: createDeliver({ system: desktop, store: deviceInMemory(), chime, isOnCall: () => false }),
      sound: { ring: async () => void rings.push(clock.steadyMs()) },
      lockIfFree,
      channel,
    });
    return { calls, windowCall, life };
  }
  function mute(): void {
    hear.isHeard = false;
    heard.tell();
  }
  return { clock, shown, rings, hear, mute, openWindow, ...openWindow() };
}

type Ben = ReturnType<typeof sitDown>;

test('a call is heard every three seconds and seen, until it is a minute old', async () => {
  const { calls, clock, shown, rings } = sitDown();
  calls.follow(CHAT, callOf('a', { seconds: 30 }));
  const tag = `quendle:${CHAT}:call:a`;
  expect(shown).toEqual([{ title: 'Ann and Ben', body: 'Ann is calling', tag, roomId: CHAT, silent: false }]);
  await clock.pass(29_000);
  calls.follow(CHAT, callOf('a', { seconds: 59 }));
  // Sounds at 0, 3 and so on up to 27 seconds make 10. The second report of the same call starts
  // no new ring.
  expect([rings.length, shown.length, calls.isRinging(CHAT)]).toEqual([10, 1, true]);
  // Reported at an age of 30 seconds and followed for 30 more, the call is now a minute old and
  // ends without an eleventh sound.
  await clock.pass(1000);
  calls.follow(CHAT, callOf('a', { seconds: 60 }));
  await clock.pass(60_000);
  expect([rings.length, shown.length, calls.isRinging(CHAT)]).toEqual([10, 0, false]);
});

test.each<[string, (ben: Ben) => void]>([
  ['it is taken on another device', ({ calls }) => calls.follow(CHAT, callOf('a', { isAnswered: true }))],
  ['the caller gives up', ({ calls }) => calls.follow(CHAT, null)],
  ['the caller gives up or is blocked, in a chat that is not open', ({ calls }) => calls.followOthers([], () => false)],
  ['the room is muted', ({ mute }) => mute()],
  ['the person joins another call', ({ windowCall }) => void windowCall.enter(() => {})],
  ['the person does not want to come', ({ calls }) => calls.dismiss(CHAT)],
  ['somebody else acts at this window', ({ life }) => void life.close()],
])('sound, notice and card end together when %s', async (_when, end) => {
  const ben = sitDown();
  const { calls, clock, shown, rings, hear } = ben;
  calls.followOthers([callOf('a')], () => false);
  await clock.pass(4000);
  expect([rings.length, shown.length, calls.isRinging(CHAT)]).toEqual([2, 1, true]);
  end(ben);
  // Undoes the muting case, so the silence that follows comes from the ended ring and not from a
  // muted room.
  hear.isHeard = true;
  calls.followOthers([callOf('a')], () => false);
  await clock.pass(60_000);
  expect([rings.length, shown.length, calls.isRinging(CHAT)]).toEqual([2, 0, false]);
});

test('where notices are off, a call only has its card, and on another call not even that', async () => {
  const { calls, clock, shown, rings, hear, windowCall } = sitDown();
  hear.isHeard = false;
  calls.follow(CHAT, callOf('a'));
  await clock.pass(10_000);
  expect([rings.length, shown.length, calls.isRinging(CHAT)]).toEqual([0, 0, true]);
  hear.isHeard = true;
  windowCall.enter(() => {});
  calls.follow(CHAT, callOf('b'));
  expect([rings.length, shown.length, calls.isRinging(CHAT)]).toEqual([0, 0, false]);
});

test('a chat goes on ringing while it comes on screen', async () => {
  const { calls, clock, rings } = sitDown();
  calls.followOthers([callOf('a')], () => false);
  // The chat is missing from the list but counts as open, so its ring is not ended.
  calls.followOthers([], () => true);
  await clock.pass(3000);
  calls.follow(CHAT, callOf('a', { seconds: 3 }));
  expect([rings.length, calls.isRinging(CHAT)]).toEqual([2, true]);
});

test('a call can be answered wherever the person looks, and only where it is heard', () => {
  const { calls, hear } = sitDown();
  const elsewhere = () => calls.elsewhere.map(({ call }) => call.id);
  hear.isHeard = false;
  calls.follow(CHAT, callOf('muted'));
  expect([calls.isRinging(CHAT), elsewhere()]).toEqual([true, []]);
  hear.isHeard = true;
  // Another call is needed here: whether a ring is heard is settled when it begins, and the muted
  // one stays as it was.
  calls.follow(CHAT, callOf('a'));
  expect(elsewhere()).toEqual(['a']);
  const turnAway = calls.shownInRoom(CHAT);
  expect(elsewhere()).toEqual([]);
  turnAway();
  expect(elsewhere()).toEqual(['a']);

  // the room is on its way to the screen, and takes the answer once
  calls.answer(CHAT);
  // The items are read in order, so the first `takeAnswer` uses up the answer and the second finds
  // none.
  expect([elsewhere(), calls.takeAnswer(CHAT), calls.takeAnswer(CHAT)]).toEqual([[], true, false]);
  calls.answer(CHAT);
  // The call ends before the room takes the answer, and the answer goes with it.
  calls.follow(CHAT, null);
  expect(calls.takeAnswer(CHAT)).toBe(false);
});

test('two windows ring as one, and either can end it', async () => {
  const { calls, clock, shown, rings, openWindow } = sitDown();
  const other = openWindow().calls;
  for (const each of [calls, other]) each.follow(CHAT, callOf('a'));
  await clock.pass(4000);
  // Both windows have a card, but the lock lets one of them play the sound and show the notice.
  expect([rings.length, shown.length, other.isRinging(CHAT)]).toEqual([2, 1, true]);
  other.dismiss(CHAT);
  await clock.pass(60_000);
  expect([rings.length, shown.length, calls.isRinging(CHAT)]).toEqual([2, 0, false]);
});

test('a caller who calls again and again is not heard for long, until the person has spoken with them', async () => {
  const { calls, clock, rings } = sitDown();
  async function callsAnew(from: number): Promise<number> {
    const before = rings.length;
    for (let call = from; call < from + 10; call++) {
      calls.follow(CHAT, callOf(`${call}`));
      await clock.pass(61_000);
      calls.follow(CHAT, null);
    }
    // A heard call sounds 20 times in its minute, once every 3 seconds, so dividing by 20 gives
    // the number of calls heard.
    return (rings.length - before) / 20;
  }
  expect(await callsAnew(0)).toBe(3);
  // The second round starts at 1810 seconds. The calls heard at 0, 61 and 122 are forgotten after
  // 30 minutes, at 1800, 1861 and 1922, each in time for the new calls at 1810, 1871 and 1932. The
  // fourth finds three remembered and is silent.
  await clock.pass(20 * 60_000);
  expect(await callsAnew(10)).toBe(3);
  // The three calls heard in the second round are still remembered here. The answered call empties
  // that list, without which the next call would not be heard.
  calls.follow(CHAT, callOf('answered', { isAnswered: true }));
  await clock.pass(60_000);
  expect(await callsAnew(20)).toBe(3);
});
