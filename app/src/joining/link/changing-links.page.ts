import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { encodeRoomLink, parseRoomLink } from '../../../../lib/room/links/room-link.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { saveRoomOwnerRecord } from '../../records/room-owner.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import { rememberRoom } from '../../records/saved-rooms.ts';
import type { AskToJoin } from '../asking/ask-to-join.ts';
import { inviteModel } from '../invite/invite-model.ts';
import { answerGuests } from '../letting-in/answer-guests.ts';
import { setAsks } from '../letting-in/knock-setting.ts';
import { showKnocks } from '../letting-in/show-knocks.ts';
import { nobodyBlocked, openWindow } from '../ways-in-fixture.ts';
import { followLink } from './follow-link.ts';
import { hearLinkEnd } from './hear-link-end.ts';
import { createLinkChanges, type LinkChange } from './link-changes.ts';

const HOUR = 60 * 60 * 1000;

beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue());
afterEach(() => document.body.replaceChildren());

function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();

  /** A window of somebody who asks wherever nobody is let in without. */
  function start(name: string, device = createMemoryStore()) {
    const identity = localIdentity(newSecretKey());
    const askToJoin: AskToJoin = (attempt, { invitation }, request) =>
      attempt.step(
        request({ transport: relay.connect(), clock, invitation, name, identity, participant: identity.pubkey }),
      );
    const window = openWindow({ clock, relay }, { device, askToJoin });
    const cards = document.body.appendChild(document.createElement('div'));

    function enters() {
      const room = window.room();
      const changes = createLinkChanges(room);
      followLink(room);
      hearLinkEnd(room, changes.retired);
      answerGuests(room, {
        knocks: showKnocks(room, { element: cards, elsewhere: cards, showChats() {} }),
        approved: { epochToGrant: vi.fn() },
        metInRoom: () => null,
        retired: changes.retired,
        blocked: nobodyBlocked,
        knocked: () => () => {},
      });
      const model = () => inviteModel(room, room.access as NonNullable<typeof room.access>);
      return {
        room,
        model,
        async makes(change: LinkChange) {
          const made = changes.make(change).catch((error: Error) => error.message);
          await clock.pass(16_000);
          return made;
        },
      };
    }

    return {
      ...window,
      device,
      cards,
      enters,
      async makesRoom(asks: boolean) {
        await window.ways.start({ name: 'Choir', asks, lifetime: null }, new AbortController().signal);
        await clock.pass(1000);
        return enters();
      },
      /** Gives what they read when they do not come in. */
      async opens(link: string): Promise<string | null> {
        window.ways.open(link);
        await clock.pass(1000);
        const { shown } = window.stage;
        if (shown?.phase.at === 'door') await window.ways.join(shown, { byNameAlone: true });
        await clock.pass(1000);
        return shown?.phase.at === 'joined' ? null : JSON.stringify(shown?.phase);
      },
    };
  }

  async function press(cards: HTMLElement, button: string) {
    [...cards.querySelectorAll('button')].find(({ textContent }) => textContent === button)?.click();
    await clock.pass(3000);
  }
  return { clock, relay, start, press };
}

test('the maker of a room that asks is its host for good, and lets guests in one by one', async () => {
  const { clock, start, press } = setUp();
  const first = start('Ann');
  const { link } = (await first.makesRoom(true)).room;
  first.stage.endAll();
  await clock.sleep(7 * 24 * HOUR);

  const ann = start('Ann', first.device);
  expect(await ann.opens(link)).toBeNull();
  const { room, model } = ann.enters();
  expect([room.session.keepsRoom, model().asks, model().changes]).toEqual([true, true, ['keepOpen', 'replace']]);

  const ben = start('Ben');
  expect(await ben.opens(link)).toContain('opening');
  expect(ann.cards.textContent).toContain('Ben wants to join.');
  await press(ann.cards, 'Decline');
  expect(ben.stage.shown?.phase).toMatchObject({ problem: 'Someone in the room declined your request to join.' });
  expect(await ben.opens(link)).toContain('opening');
  await press(ann.cards, 'Let in');
  expect(ben.stage.shown?.access?.roomId).toBe(room.session.roomId);

  setAsks(ann.records, room.session.roomId, false);
  const cem = start('Cem');
  expect([await cem.opens(link), ann.cards.textContent]).toEqual([null, '']);
});

test('a link counts as replaced once a relay has heard of it, and in all windows', async () => {
  const { clock, relay, start } = setUp();
  const ann = start('Ann');
  const here = await ann.makesRoom(false);
  const old = here.room.link;
  const other = start('Ann', ann.device);
  await other.opens(old);
  const there = other.enters();

  relay.refuse = () => ({ error: new Error('every relay rejected the event (a: blocked)') });
  expect(await here.makes('replace')).toContain('every relay rejected');
  expect([here.room.link, loadSavedRoom(ann.records, here.room.session.roomId)?.link]).toEqual([old, old]);
  relay.refuse = () => null;
  const before = new Set(ann.device.keys());
  expect(await here.makes('replace')).toContain('A fresh link is ready.');
  expect(here.room.link).not.toBe(old);

  // as the engine tells the other windows
  const tell = (key: string, newValue: string | null) =>
    other.window.dispatchEvent(Object.assign(new Event('storage'), { key, newValue }));
  for (const key of before) if (ann.device.get(key) === null) tell(key, null);
  expect(other.said.at(-1)).toContain('This link was replaced in another tab');
  tell(`quendle.room.${here.room.session.roomId}`, 'another');
  expect([there.room.link, there.model().changes]).toEqual([here.room.link, ['replace']]);

  const guest = start('Ben');
  expect(await guest.opens(old)).toContain('this room invitation has been retired');
  expect(await guest.opens(here.room.link)).toBeNull();
  await clock.pass(0);
});

test('all members hear that the room’s link has been replaced, and pass the old one on no more', async () => {
  const { clock, start } = setUp();
  const ann = start('Ann');
  const { room, makes } = await ann.makesRoom(false);
  const old = room.link;
  const ben = start('Ben');
  await ben.opens(old);
  const member = ben.enters();
  expect(member.model().link).toContain(old.split('#')[1]);
  await makes('replace');
  expect([ben.said.at(-1), member.model().link]).toEqual([
    expect.stringContaining('They can give you the new one.'),
    null,
  ]);
  expect([ann.said, room.access?.isLinkOver]).toEqual([[], undefined]);

  // nobody has to read it each time they come back
  ben.stage.show(null);
  const before = ben.said.length;
  await ben.opens(old);
  const again = ben.enters();
  await clock.pass(1000);
  expect([ben.said.length, again.model().link]).toEqual([before, null]);
  await ben.opens(room.link);
  expect(ben.enters().model().link).toContain(room.link.split('#')[1]);
});

test('a room that asks can be opened for good, and guests with its first link are still let in until that is replaced', async () => {
  const { start, press } = setUp();
  const ann = start('Ann');
  const { room, makes, model } = await ann.makesRoom(true);
  const first = room.link;
  expect(await makes('keepOpen')).toContain('This room now stays open.');
  expect([model().asks, model().changes]).toEqual([null, ['replace']]);
  const ben = start('Ben');
  expect(await ben.opens(room.link)).toBeNull();
  const cem = start('Cem');
  await cem.opens(first);
  await press(ann.cards, 'Let in');
  expect(cem.stage.shown?.access?.roomId).toBe(room.session.roomId);

  const dot = start('Dot');
  await dot.opens(first);
  expect(ann.cards.textContent).toContain('Dot wants to join.');
  await makes('replace');
  expect([ann.cards.textContent, JSON.stringify(dot.stage.shown?.phase)]).toEqual([
    '',
    expect.stringContaining('has been retired'),
  ]);
});

test('a link that is replaced on another device of the room’s maker leaves the account’s key in none of its records', async () => {
  const { relay, start } = setUp();
  const [desk, laptop] = [start('Ann'), start('Ann')];
  const { access, session, link } = (await desk.makesRoom(false)).room;
  await laptop.opens(link);
  const { room, makes, model } = laptop.enters();
  expect(model().changes).toEqual([]);
  const key = toHex(access?.inviterSk ?? new Uint8Array());
  saveRoomOwnerRecord(laptop.records, session.roomId, room.session.participant, { key, members: [], removed: [] });
  expect(model().changes).toEqual(['replace']);
  await makes('replace');
  expect(room.link).not.toBe(link);
  const others = laptop.device.keys().filter((name) => !name.startsWith('quendle.room-owner.'));
  expect(others.filter((name) => laptop.device.get(name)?.includes(key))).toEqual([]);

  laptop.stage.show(null);
  relay.forget();
  expect(await laptop.opens(room.link)).toBeNull();
});

test('a member who may no longer let guests in makes a link of their own, and it locks no member out', async () => {
  const { clock, start, press } = setUp();
  const ann = start('Ann');
  const annsRoom = await ann.makesRoom(true);
  const ben = start('Ben');
  await ben.opens(annsRoom.room.link);
  await press(ann.cards, 'Let in');
  const guest = ben.enters();
  expect(guest.model().changes).toEqual([]);
  await clock.sleep(13 * HOUR);
  expect([guest.model().asks, guest.model().changes]).toEqual([null, ['own']]);
  expect(await guest.makes('own')).toContain('This device has its own link now.');
  expect([guest.model().asks, guest.model().changes]).toEqual([true, ['replace']]);

  ann.stage.show(null);
  const cem = start('Cem');
  await cem.opens(guest.room.link);
  await press(ben.cards, 'Let in');
  const { roomId } = annsRoom.room.session;
  expect(cem.stage.shown?.access?.roomId).toBe(roomId);

  // her laptop, on which she was let in as a guest, has told her account of such a link
  rememberRoom(ann.records, { roomId, link: guest.room.link, openedAt: 1 });
  ben.stage.show(null);
  expect(await ann.opens(guest.room.link)).toBeNull();
  const again = ann.enters();
  expect([again.room.session.keepsRoom, again.model().changes]).toEqual([true, ['own', 'keepOpen']]);
  await again.makes('own');
  expect(again.room.access?.invitation).toMatchObject({ inviter: annsRoom.room.access?.invitation?.inviter });
});

test('no other person’s link takes a room from its maker', async () => {
  const { start } = setUp();
  const [ann, eve] = [start('Ann'), start('Eve')];
  const { room } = await ann.makesRoom(true);
  const own = room.link;
  const [{ invitation: anns }, { invitation: eves }] = [
    parseRoomLink(own),
    parseRoomLink((await eve.makesRoom(true)).room.link),
  ];
  if (!anns || !eves) throw new Error('The links have no invitations.');
  const invitation = { ...eves, authority: anns.inviter };
  const trap = encodeRoomLink('https://rooms.example/j/', { invitation, relays: [], iceUrls: [] });
  ann.stage.show(null);
  expect(await ann.opens(trap)).toBeNull();
  expect([ann.room().session.roomId, ann.room().link]).toEqual([room.session.roomId, own]);

  // whoever is in the room has its secret
  const secret = ann.room().access?.secret.slice() ?? null;
  ann.stage.show(null);
  const takeover = encodeRoomLink('https://rooms.example/j/', { secret, relays: [], iceUrls: [] });
  expect(await ann.opens(takeover)).toContain('names another keeper');
  expect(loadSavedRoom(ann.records, room.session.roomId)?.link).toBe(own);
});
