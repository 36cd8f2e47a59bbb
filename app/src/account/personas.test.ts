/*
 * Runs whole windows over a fake device, a fake clock and fake signer extensions, and follows what
 * becomes of accounts, their saved signer connections and their rooms. Calling start again with
 * the same device stands for another window or a later visit, and passing the same tab as well
 * stands for a reload of that window. The extension on page.host decides which account answers, so
 * tests swap it before they add or switch. Saved connections outlive a page and are erased before
 * each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { encodeRoomLink } from '../../../lib/room/links/room-link.ts';
import { deriveRoom } from '../../../lib/room/room-keys.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { fakeExtension, NSEC_1, PUBKEY_1, PUBKEY_2, SECRET_1 } from '../../../obrin-login/src/login-fixture.ts';
import { OBRIN_LOGIN_KEYS } from '../../../obrin-login/src/login-storage.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { participantKey } from '../records/participant-key.ts';
import { personName, savePersonName } from '../records/person-name.ts';
import { listRoomRecords } from '../records/saved-room.ts';
import { markRoomJoined, rememberRoom } from '../records/saved-rooms.ts';
import { createSharedStore, type PersonStore } from '../records/stores.ts';
import { byExtension, lock, pasted, startAccount } from './account-fixture.ts';
import { PERSONAS_IN_USE } from './own-records.ts';
import { createSignerPersonas, personaRecordStore } from './signer-personas.ts';

const start = (device?: KeyValueStore, host?: { nostr?: unknown }) => startAccount(createFakeClock(), device, host);
const ANN = PUBKEY_1;
const BEN = PUBKEY_2;
/**
 * Replacing a string changes only its first match, so the second secret differs from the first in
 * one digit. That one has to be the secret behind PUBKEY_2, since the tests expect BEN from it.
 */
const [annsExtension, bensExtension] = [fakeExtension(), fakeExtension(SECRET_1.replace('1', '2'))];
/**
 * In seconds, because it also serves as created_at of a signed event.
 */
const T = 1_767_225_600;

beforeEach(async () => {
  // This store is opened without a device, so a fresh device alone would not give a test an empty
  // list of personas.
  await createSignerPersonas(personaRecordStore(lock), 'https://app.example').erase();
});

/** A room as it lies on the device when somebody has been in it. */
function joinRoom(store: PersonStore, name: string, joinedAs?: string): string {
  // The secret depends on the length of the name alone: 'Choir' fills it with 5, 'Workshop' with
  // 8. The same name therefore leads to the same room again, and two names of equal length would
  // collide.
  const secret = new Uint8Array(32).fill(name.length);
  const { roomId } = deriveRoom(secret);
  const link = encodeRoomLink('https://quendle.example/j/', { relays: [], iceUrls: [], name, secret });
  rememberRoom(store, { roomId, link, openedAt: T });
  // Without a key the room is remembered but belongs to nobody in particular, which decides later
  // whether it moves to an account.
  if (joinedAs) markRoomJoined(store, roomId, T, joinedAs);
  store.set(`quendle.device.${roomId}`, `device key in ${name}`);
  store.set(`quendle.pending.${roomId}`, JSON.stringify([{ id: `unsent in ${name}` }]));
  return roomId;
}

const roomsIn = (store: PersonStore) => listRoomRecords(store).map(({ name }) => name);

test('personas are kept, renamed and switched, and the person who was here before them is one of them', async () => {
  const page = start(undefined, { nostr: annsExtension });
  await page.signIn(byExtension);
  // Has to come before the add below: the first switch takes the label of the earlier account from
  // this name, and would find none otherwise.
  savePersonName(page.records.current(), ANN, 'Ann');
  page.host.nostr = bensExtension;
  await page.add(byExtension, 'Work');
  expect(page.account.current?.pubkey).toBe(BEN);
  expect(await page.saved.selection()).toEqual({
    active: BEN,
    personas: [
      { pubkey: BEN, label: 'Work', method: 'nip07' },
      { pubkey: ANN, label: 'Ann', method: 'nip07' },
    ],
  });
  // The sign-in from before personas is removed from the device once its connection is kept among
  // them.
  expect(page.device.keys().filter((key) => key.startsWith('obrin:'))).toEqual([]);

  page.host.nostr = annsExtension;
  await page.switchTo(ANN);
  // The persona selected last comes first, so switching back turns the order around.
  expect((await page.saved.selection())?.personas.map(({ label }) => label)).toEqual(['Ann', 'Work']);

  const next = start(page.device, { nostr: annsExtension });
  await next.bringBack().first;
  expect(next.account.current?.pubkey).toBe(ANN);
});

test('the persona selected last acts where none is named, also while its signer is away', async () => {
  const page = start(undefined, { nostr: annsExtension });
  await page.add(byExtension);
  // With this entry gone, neither the new window nor the device names an account, and bringBack
  // has to fall back on the active persona in the saved selection.
  page.device.remove('quendle.last-nostr-account');

  const next = start(page.device);
  // Not awaited, since this page has no extension that could answer. The account is recalled
  // before its signer is asked, so polling for the remembered one is enough.
  next.bringBack();
  await expect.poll(() => next.account.remembered?.pubkey).toBe(ANN);
});

test('a person who signs out stays signed out, though their connection could not be removed', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const page = start(undefined, { nostr: annsExtension });
  await page.add(byExtension);
  vi.spyOn(page.saved, 'disconnect').mockRejectedValue(new Error('full'));
  await page.signOut();
  // The selection still names Ann as active, so the next window must learn from somewhere else
  // that she signed out. Otherwise bringBack would reconnect her.
  expect(await page.saved.selection()).toMatchObject({ active: ANN });

  const next = start(page.device, { nostr: annsExtension });
  await next.bringBack().first;
  expect([next.account.current, next.account.remembered]).toEqual([null, null]);
});

test('a persona that is removed leaves its rooms, and the persona that acts here goes on', async () => {
  const anns = start(undefined, { nostr: annsExtension });
  await anns.add(byExtension);
  // A second window on the same device. It has a tab of its own, so Ben acts here while Ann goes
  // on acting in the first.
  const bens = start(anns.device, { nostr: bensExtension });
  await bens.add(byExtension);
  const roomId = joinRoom(bens.records.current(), 'Choir', BEN);
  bens.records.current().set(`quendle.own-credential.${roomId}`, 'pass');

  // The persona acting in this window cannot be removed from it, while Ben can, although another
  // window acts as him.
  await expect(anns.remove({ pubkey: ANN, label: 'Ann' })).rejects.toThrow('Switch to another persona');
  await anns.remove({ pubkey: BEN, label: 'Ben' });
  expect((await anns.saved.selection())?.personas.map(({ pubkey }) => pubkey)).toEqual([ANN]);
  const left = anns.records.of(BEN);
  // Removal takes the room credential but leaves the room itself and, as the next line checks, its
  // unsent messages.
  expect([roomsIn(left), left.get(`quendle.own-credential.${roomId}`)]).toEqual([['Choir'], null]);
  expect(left.get(`quendle.pending.${roomId}`)).toContain('unsent in Choir');
  expect(start(anns.device).account.remembered).toBeNull();
  // The same tab still knows Ann, whereas the fresh one above, which has only the device to go by,
  // finds nobody after Ben's removal.
  expect(startAccount(createFakeClock(), anns.device, {}, anns.tab).account.remembered?.pubkey).toBe(ANN);
});

test('a signer that comes back by itself chooses no persona for other windows', async () => {
  const anns = start(undefined, { nostr: annsExtension });
  await anns.add(byExtension);
  await start(anns.device, { nostr: bensExtension }).add(byExtension);

  // Ann's own tab after a reload, with Ben selected in the meantime by the other window. Bringing
  // her back only reconnects the signer and does not select her.
  const again = startAccount(createFakeClock(), anns.device, { nostr: annsExtension }, anns.tab);
  await again.bringBack().first;
  expect(again.account.current?.pubkey).toBe(ANN);
  expect(start(anns.device).account.remembered?.pubkey).toBe(BEN);

  const saved = await anns.saved.connection(ANN);
  if (!saved) throw new Error('nothing was kept');
  const moved = { ...saved, session: { ...saved.session, [OBRIN_LOGIN_KEYS.displayName]: 'Ann' } };
  // Renewing replaces what is kept of Ann's connection, yet Ben stays the active one.
  expect((await anns.saved.renew(saved, moved)).active).toBe(BEN);
  expect(await anns.saved.connection(ANN)).toEqual(moved);
});

test('after a first switch that fails, the earlier sign-in is still there', async () => {
  const page = start(undefined, { nostr: annsExtension });
  await page.signIn(byExtension);
  page.host.nostr = bensExtension;
  // Taken before the spy is set, so that the mock can pass other writes on without calling itself.
  const { set } = page.device;
  vi.spyOn(page.device, 'set').mockImplementation((key, text) => {
    // A failure to keep a connection is only warned about, but this write belongs to making the
    // records personal, and its error ends the switch. The old sign-in is forgotten only after
    // that step, so it still lies on the device for the next start.
    if (key === PERSONAS_IN_USE) throw new Error('The disk is full.');
    set(key, text);
  });
  await expect(page.add(byExtension)).rejects.toThrow('The disk is full.');

  const next = start(page.device, { nostr: annsExtension });
  await next.bringBack().first;
  expect(next.account.current?.pubkey).toBe(ANN);
});

test('the window stops waiting for a signer that speaks for another account now', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const page = start(undefined, { nostr: annsExtension });
  await page.add(byExtension);
  const next = start(page.device, { nostr: bensExtension });
  await next.bringBack().first;
  // Asking again would not help with a signer that holds another key, so the person is told once
  // and nobody is signed in.
  expect([next.account.current, next.said]).toEqual([null, ['The saved sign-in is of no use.']]);
});

test('a persona that another window changed meanwhile is not switched to', async () => {
  const page = start(undefined, { nostr: annsExtension });
  await page.add(byExtension);
  const saved = await page.saved.connection(ANN);
  if (!saved) throw new Error('nothing was kept');
  const changed = { ...saved, session: { ...saved.session, [OBRIN_LOGIN_KEYS.displayName]: 'Ann' } };
  await page.saved.add(changed);
  // The first argument is the connection as the caller last saw it. It no longer matches what is
  // kept, so selecting it must fail instead of overwriting the other window's change.
  await expect(page.saved.select(saved, saved)).rejects.toThrow(
    'This signer connection changed. Open Personas and choose it again.',
  );
  // Renewing from the same outdated connection does not fail, but changes nothing either, as the
  // last line of the test shows.
  await page.saved.renew(saved, saved);
  // A label with a space in front, a method that does not fit the session, and a session without
  // its usual entries: each spoils a connection that is otherwise good.
  for (const odd of [{ label: ' Ann' }, { method: 'bunker' as const }, { session: { more: '1' } }]) {
    await expect(page.saved.add({ ...changed, ...odd })).rejects.toThrow('A saved signer connection is unreadable.');
  }
  expect((await page.saved.connection(ANN))?.session).toEqual(changed.session);
});

test('a person loses no room, key or unsent message by signing in, switching and signing out', async () => {
  const page = start(undefined, { nostr: annsExtension });
  const { device, records } = page;
  const shared = createSharedStore(device);
  // Joined under the key of a person without an account, so this room stays in the shared records
  // after Ann signs out.
  joinRoom(shared, 'Book club', publicKeyOf(participantKey(shared, null, T)));
  await page.signIn(byExtension);
  savePersonName(records.current(), ANN, 'Ann');
  const workshop = joinRoom(records.current(), 'Workshop', ANN);
  const texts = [`quendle.device.${workshop}`, `quendle.pending.${workshop}`];
  // The method is passed without its object, so get must work without this.
  const before = texts.map(records.current().get);
  const all = roomsIn(records.current());

  page.host.nostr = bensExtension;
  await page.add(byExtension);
  expect([roomsIn(records.current()), personName(records.current(), BEN)]).toEqual([[], null]);
  joinRoom(records.current(), 'Office', BEN);

  page.host.nostr = annsExtension;
  await page.switchTo(ANN);
  expect([roomsIn(records.current()), personName(records.current(), ANN)]).toEqual([all, 'Ann']);
  expect(texts.map(records.current().get)).toEqual(before);

  await page.signOut();
  // Workshop has gone with Ann, and only the room from before her sign-in is left to somebody
  // without an account.
  expect(roomsIn(records.current())).toEqual(['Book club']);
  expect(page.account.remembered).toBeNull();

  const next = start(device, { nostr: annsExtension });
  await next.add(byExtension);
  expect(roomsIn(next.records.current())).toEqual(all);
  expect(texts.map(next.records.current().get)).toEqual(before);
  next.host.nostr = bensExtension;
  await next.switchTo(BEN);
  expect(roomsIn(next.records.current())).toEqual(['Office']);
});

test('what another window left in the shared records comes along, and no unsent message replaces another', async () => {
  const page = start(undefined, { nostr: annsExtension });
  await page.signIn(byExtension);
  const shared = createSharedStore(page.device);
  const workshop = joinRoom(shared, 'Workshop', ANN);
  await page.add(byExtension);
  // Stands for a window that still writes to the shared records after Ann's have become personal.
  // The new pending id differs from the one already moved, so a plain overwrite would lose a
  // message.
  joinRoom(shared, 'Workshop', ANN);
  shared.set(`quendle.pending.${workshop}`, JSON.stringify([{ id: 'later' }]));
  const pass = signEvent({ kind: 20460, created_at: T, tags: [], content: '' }, new Uint8Array(32).fill(9));
  const others = joinRoom(shared, 'Choir');
  // Signed by a key other than Ann's, so the room is not hers and has to stay behind in the shared
  // records.
  shared.set(`quendle.own-credential.${others}`, JSON.stringify(pass));

  // Opening a window is enough to bring the leftovers along; nobody signs in here.
  const own = start(page.device).records.current();
  expect(JSON.parse(own.get(`quendle.pending.${workshop}`) ?? '')).toEqual([
    { id: 'unsent in Workshop' },
    { id: 'later' },
  ]);
  expect([roomsIn(own), roomsIn(shared)]).toEqual([['Workshop'], ['Choir']]);
});

test('a pasted key is used as a persona and never kept; the one before it is', async () => {
  const page = start(undefined, { nostr: bensExtension });
  await page.signIn(byExtension);
  await page.add(pasted(NSEC_1));
  expect(page.account.current?.pubkey).toBe(ANN);
  // A pasted key has no connection to keep, so Ben's earlier one is added and the selection is
  // then cleared: one persona, none active.
  expect(await page.saved.selection()).toMatchObject({ active: null, personas: [{ pubkey: BEN }] });
});

test('a signer that fails to come leaves the present persona in place', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const page = start(undefined, { nostr: annsExtension });
  await page.add(byExtension);
  page.host.nostr = bensExtension;
  await page.add(byExtension);
  // the extension still speaks for Ben
  expect(await page.switchTo(ANN)).toBeNull();
  // The signer for another key counts as one that has not come, so the switch gives null before
  // Ben's session is touched.
  expect(page.account.current?.pubkey).toBe(BEN);
  expect(await page.saved.connection(ANN)).not.toBeNull();
});

test('a switch to another persona ends no call without a question', async () => {
  const page = start(undefined, { nostr: annsExtension });
  await page.add(byExtension);
  page.host.nostr = bensExtension;
  await page.add(byExtension);
  // The extension is ready to answer for Ann, which leaves the question about the call as the only
  // thing that can stop the switch.
  page.host.nostr = annsExtension;
  page.enterRoom({ isOnCall: true });
  page.answer(false);
  expect(await page.switchTo(ANN)).toBe('stays');
  // Refusing leaves the room open as well: nothing was closed.
  expect([page.account.current?.pubkey, page.happened]).toEqual([BEN, []]);
  page.answer(true);
  expect(await page.switchTo(ANN)).toMatchObject({ pubkey: ANN });
  expect(page.happened).toEqual(['closed']);
  expect(page.asked).toEqual(['Leave the call and switch personas?', 'Leave the call and switch personas?']);
});
