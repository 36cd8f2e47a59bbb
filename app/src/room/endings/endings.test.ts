/*
 * Plays room endings through with one fake clock and one in-memory relay per test. setUp has Ann
 * start a room and Ben come in by her link. A test then ends the room, by time or by a call to
 * ends, and looks at what is left: the room on each stage, the last text said, the saved records
 * and the events on the relay. Work that may wait for the clock is started first and awaited once
 * the clock moves, because nothing else moves it.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { extendDelegation } from '../../../../lib/room/invitations/delegation.ts';
import { deriveInvitationId } from '../../../../lib/room/invitations/invitation-keys.ts';
import { ROOM_ENDED_MESSAGE } from '../../../../lib/room/invitations/retirement.ts';
import { KINDS } from '../../../../lib/room/kinds.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { AskToJoin } from '../../joining/asking/ask-to-join.ts';
import { keysToEndRoom } from '../../joining/link/link-rights.ts';
import { makeOwnLink } from '../../joining/link/own-link.ts';
import { openWindow } from '../../joining/ways-in-fixture.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { endingOf } from './countdown.ts';
import { endRoomForEveryone } from './end-room.tsx';
import { ENDED_BY_KEEPER, ENDED_BY_YOU } from './end-texts.ts';
import { scheduleRoomEnd } from './end-timer.ts';

/**
 * Has to outlast the nine seconds that setUp passes on the clock, or the room would be over before
 * a test gets it.
 */
const LIFETIME = 300;

/**
 * Looks the room up at the moment of the call, so a test that closed its room and opened it again
 * ends the one now open.
 */
const ends = ({ room }: Pick<ReturnType<typeof openWindow>, 'room'>, destruct = false) =>
  endRoomForEveryone(room(), keysToEndRoom(room()), destruct);

// This only mutes the output. No test here looks at it, so an unexpected warning fails nothing.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});

/** Ann has made a room, and Ben is in it. */
async function setUp(lifetime: number | null = null) {
  // Every window of a test shares these two, so what Ann publishes can reach Ben and one pass of
  // time counts for both.
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const start = (askToJoin?: AskToJoin) => {
    const window = openWindow({ clock, relay }, askToJoin && { askToJoin });
    // Gives the phase reached after three seconds, or undefined if no room is on the stage by
    // then.
    const opens = async (link: string) => {
      window.ways.open(link);
      await clock.pass(3000);
      return window.stage.shown?.phase;
    };
    return { ...window, opens };
  };
  const [ann, ben] = [start(), start()];
  await ann.ways.start({ name: 'Choir', asks: false, lifetime }, new AbortController().signal);
  await clock.pass(3000);
  const { link, access } = ann.room();
  await ben.opens(link);
  const { shown } = ben.stage;
  if (!shown || !access) throw new Error('Ben has no room.');
  await ben.ways.join(shown, { byNameAlone: true });
  await clock.pass(3000);
  // Read anew at each call, since the record changes while a test runs.
  const saved = () => loadSavedRoom(ben.records, access.roomId);
  return { clock, relay, start, ann, ben, link, saved };
}

test('a room leaves the screen when its time is over, and what was said can still be read', async () => {
  const { clock, ann, ben, link } = await setUp(LIFETIME);
  const room = ben.room();
  const ending = room.access && endingOf(room.access);
  if (!ending) throw new Error('Ben does not know of the end.');
  // The same call that roomEnding makes for a room with an end.
  scheduleRoomEnd(room, ending);
  await ann.room().session.chat.send('See you on Sunday');
  // Stops one second short of the end, where the room must still be shown. The two seconds after
  // that carry the clock one second past it.
  await clock.pass(ending.endsAt * 1000 - clock.nowMs() - 1000);
  expect(ben.stage.shown).toBe(room);
  await clock.pass(2000);
  expect([ben.stage.shown, ben.said.at(-1)]).toEqual([null, expect.stringMatching(/^This conference room ended on /)]);

  const phase = await ben.opens(link);
  if (phase?.at !== 'over') throw new Error(`The room stands at ${phase?.at}.`);
  expect(phase.chat.messages().map(({ text }) => text)).toEqual(['See you on Sunday']);
  // The timer reports the end with endsAt as its time, which whyOver counts as an end by time, so
  // the note repeats the sentence from the status line.
  expect([phase.chat.readOnly, phase.note]).toEqual([true, ben.said.at(-1)]);
});

test('a keeper ends their room for all members, and its link says so afterwards', async () => {
  const { clock, relay, start, ann, ben, link, saved } = await setUp();
  await ann.room().session.chat.send('Goodbye');
  await clock.pass(1000);
  // Ben tries first, while the room is still open: his refused attempt must leave it as it is for
  // Ann.
  await expect(ends(ben)).rejects.toThrow('Only the browser that started this room can end it.');
  const ending = ends(ann);
  await clock.pass(3000);
  await ending;
  expect([ann.stage.shown, ann.said.at(-1)]).toEqual([null, ENDED_BY_YOU]);
  expect([ben.stage.shown, ben.said.at(-1)]).toEqual([null, ENDED_BY_KEEPER]);
  expect(saved()?.endedAt).toBeGreaterThan(0);
  const { ROOM_REKEY, INVITATION_RETIREMENT } = KINDS;
  const last = relay.events.slice(-3).map(({ kind }) => kind);
  // The new key goes out before the link is retired. Of the two retirements one is for the room
  // and one for Ann's link, whose key her browser holds.
  expect(last).toEqual([ROOM_REKEY, INVITATION_RETIREMENT, INVITATION_RETIREMENT]);

  // A newcomer has no saved copy, so the link fails for good. Ann and Ben, below, still get their
  // saved room, and Ann reads the keeper's text as well, because whyOver has none for the one who
  // ended it.
  expect(await start().opens(link)).toMatchObject({ at: 'failed', problem: ROOM_ENDED_MESSAGE, isFinal: true });
  for (const { opens } of [ann, ben]) expect(await opens(link)).toMatchObject({ at: 'over', note: ENDED_BY_KEEPER });
});

test('a keeper can end their room from each of their devices, by whatever link that device came in', async () => {
  const { clock, relay, start, ann, ben, link } = await setUp();
  // Ann's second device will come in by Ben's link, so it holds no key to the link that she made
  // herself.
  await makeOwnLink(ben.room());
  const { link: bens, access } = ben.room();
  if (!access?.invitation || !access.inviterSk) throw new Error('Ben has no link.');
  const delegateSk = newSecretKey();
  const terms = {
    invitation: deriveInvitationId(access.invitation),
    room: access.roomId,
    delegate: publicKeyOf(delegateSk),
  };
  // Ben's link key signs for the new delegate key. The chain starts empty, so this is its first
  // step.
  const chain = extendDelegation([], terms, access.inviterSk, nowSeconds(clock));
  // Answers the second device's request to join directly, with the room's secret and the
  // delegation from Ben's link.
  const second = start(async () => ({ secret: access.secret, epoch: 0, delegate: { delegateSk, chain } }) as never);
  await second.opens(bens);
  const { shown } = second.stage;
  if (!shown) throw new Error('The second device has no room.');
  await second.ways.join(shown, { byNameAlone: true });
  const { session } = second.room();
  const key = toHex(ann.room().access?.inviterSk ?? new Uint8Array());
  // as the account brings it to each device
  saveRoomOwnerRecord(second.records, session.roomId, session.participant, { key, members: [], removed: [] });
  // The room was opened before the owner record was there. Closing it and opening it again lets it
  // start with the record in place.
  second.stage.show(null);
  await clock.pass(3000);
  await second.opens(bens);

  // Both calls start while the array is built, before the first await, so the clock already runs
  // while the ending is under way. Awaiting the ending before starting the clock could wait
  // forever.
  for (const work of [ends(second), clock.pass(3000)]) await work;
  expect([second, ann, ben].map(({ stage }) => stage.shown)).toEqual([null, null, null]);
  expect(second.said.at(-1)).toBe(ENDED_BY_YOU);
  // of the room alone: it has the key of no link
  expect(relay.events.filter(({ kind }) => kind === KINDS.INVITATION_RETIREMENT)).toHaveLength(1);
  expect(await ann.opens(link)).toMatchObject({ at: 'over', note: ENDED_BY_KEEPER });
});

test('a room can be ended as soon as it is open', async () => {
  const { clock, ann, ben, link } = await setUp();
  ann.stage.show(null);
  await clock.pass(3000);
  ann.ways.open(link);
  // Lets only work that is due at once run, so the ending begins without the three seconds that
  // other tests allow for opening.
  await clock.pass(0);
  for (const work of [ends(ann), clock.pass(3000)]) await work;
  expect([ann.stage.shown, ben.stage.shown]).toEqual([null, null]);
});

test('an ending that reaches no relay changes nothing, and does not come back with the next removal', async () => {
  const { clock, relay, start, ann, ben, link } = await setUp();
  // Only the key change is refused. It is the first step of an ending, so its failure must stop
  // the retirements and leave no destruct mark in either record.
  relay.refuse = ({ kind }) => (kind === KINDS.ROOM_REKEY ? { error: new Error('no relay could be reached') } : null);
  await expect(ends(ann, true)).rejects.toThrow('no relay could be reached');
  const { roomId } = ann.room().session;
  expect([ann, ben].map(({ records }) => loadSavedRoom(records, roomId)?.destruct)).toEqual([undefined, undefined]);
  relay.refuse = () => null;
  await clock.pass(60_000);
  // The relay has taken everything again for a minute, and still no retirement came: a failed
  // ending is not tried again later.
  expect(relay.events.some(({ kind }) => kind === KINDS.INVITATION_RETIREMENT)).toBe(false);

  const removing = ann.room().session.rekey({ removed: ['c'.repeat(64)] });
  await clock.pass(3000);
  await removing;
  // Both stand at epoch 1, so the failed ending used up no epoch, and the removal brought a plain
  // key change that ends nothing.
  expect([ann.room().session.epoch, ben.room().session.epoch]).toEqual([1, 1]);
  expect(await start().opens(link)).toMatchObject({ at: 'door' });
});

test.each([
  { destruct: false, byOwnLink: false },
  { destruct: true, byOwnLink: false },
  { destruct: true, byOwnLink: true },
])(
  'a device that missed a key change learns that the room was ended, whoever made its link ($destruct, $byOwnLink)',
  async ({ destruct, byOwnLink }) => {
    const { clock, ann, ben, saved } = await setUp();
    // the keeper cannot retire it
    if (byOwnLink) await makeOwnLink(ben.room());
    const destructs: unknown[] = [];
    ben.page.destructs.add((...told) => destructs.push(told));
    ben.stage.show(null);
    await clock.pass(60_000);
    const { session } = ann.room();
    // Ben is away for this key change, so the ending that follows is made under a key that he
    // never received.
    for (const work of [session.rekey({ removed: ['c'.repeat(64)] }), clock.pass(3000)]) await work;
    for (const work of [ends(ann, destruct), clock.pass(3000)]) await work;
    await ben.opens(saved()?.link ?? '');
    await clock.pass(30_000);
    // The mark is either true or absent, never false, hence the undefined.
    expect([ben.stage.shown, saved()?.destruct]).toEqual([null, destruct || undefined]);
    // For a room that destroys itself, createRoomEnded tells destructs instead of setting the
    // status line. The true says that the room was open here when its end was heard.
    if (destruct) expect(destructs).toContainEqual([saved()?.roomId, true]);
    else expect(ben.said.at(-1)).toBe(ENDED_BY_KEEPER);
  },
);
