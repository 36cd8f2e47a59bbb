/*
 * Runs openPageStores against the browser's real localStorage, sessionStorage and IndexedDB. Each
 * call of start() stands for a page load, so a second call within a test plays the next page on
 * the same device. Between the loads a test takes away or damages records, the key or a database,
 * then checks what comes back, what is refused and which problem is reported. Every test begins
 * with empty web storage and without the key and copy databases.
 */
import { deleteDB, openDB } from 'idb';
import { beforeEach, expect, test, vi } from 'vitest';
import { PATIENCE_MS } from '../../testing/patience.ts';
import { systemClock } from '../flow/clock.ts';
import { COPY_DATABASE } from './copy-database.ts';
import { beginForgetting, eraseDevice, isBeingForgotten } from './erase-device.ts';
import { FORGETTING, IS_FORGETTING } from './forget-records.ts';
import { DATABASE_TOO_NEW, TOO_NEW } from './open-database.ts';
import { openPageStores } from './page-stores.ts';

const KEY_DATABASE = 'quendle-store-key-v1';
const ROOM = `quendle.room.${'ab'.repeat(32)}`;
const SECRET = JSON.stringify({ link: 'https://quendle.example/j/#a-secret', name: 'Grüße 🌿' });

/**
 * Only receipts count as replaceable here, and each page believes that it is the only window.
 */
const start = () => openPageStores({ mayGo: (key) => key === 'quendle.receipts', isFirst: async () => true });
/**
 * Takes away the key alone, so sealed records stay behind with nothing to open them.
 */
const forgetKey = () => deleteDB(KEY_DATABASE);

beforeEach(async () => {
  localStorage.clear();
  sessionStorage.clear();
  await Promise.all([KEY_DATABASE, COPY_DATABASE].map((name) => deleteDB(name)));
});

test('a record is sealed in storage, also one that was plain before, and opens in the next page', async () => {
  const { device, tab } = await start();
  device.set(ROOM, SECRET);
  tab.set('quendle.way-back', SECRET);
  // Written past the store, as plain text. The read below must still return it, and it must be
  // sealed by the time the texts are counted.
  localStorage.setItem('quendle.old', SECRET);
  expect(device.get('quendle.old')).toBe(SECRET);
  device.set('quendle.textSize', 'large');

  const records = [...Object.entries(localStorage), ...Object.entries(sessionStorage)];
  // The dot in the prefix matters: it leaves out bookkeeping records such as
  // 'quendle-copy.complete'.
  const texts = records.filter(([name]) => name.startsWith('quendle.')).map(([, text]) => text);
  expect(texts).toHaveLength(4);
  // Of the four texts, three hold SECRET and must be sealed. The text size is a plain setting that
  // has to stay readable without a key.
  expect(texts.filter((text) => !text.startsWith('sealed.v1.'))).toEqual(['large']);

  const next = await start();
  expect([ROOM, 'quendle.old'].map(next.device.get)).toEqual([SECRET, SECRET]);
  expect(next.tab.get('quendle.way-back')).toBe(SECRET);
});

test('pages that start at the same time for the first time get the same key', async () => {
  const pages = await Promise.all([start(), start(), start()]);
  for (const [index, { device }] of pages.entries()) device.set(`quendle.page-${index}`, SECRET);
  const names = [0, 1, 2].map((index) => `quendle.page-${index}`);
  // Each page reads the records of all three, which works only when they were sealed with one key.
  for (const { device } of pages) expect(names.map(device.get)).toEqual([SECRET, SECRET, SECRET]);
});

test('a damaged or renamed record causes an error that reveals nothing, and never counts as absent', async () => {
  const { device } = await start();
  device.set(ROOM, SECRET);
  const sealed = localStorage.getItem(ROOM) as string;
  // The sealed text is whole and only its name differs, so opening must depend on the name too.
  localStorage.setItem('quendle.other', sealed);
  localStorage.setItem('quendle.cut', sealed.slice(0, -4));
  // The mark of a sealed text with nothing after it.
  localStorage.setItem('quendle.empty', 'sealed.v1.');
  for (const key of ['quendle.other', 'quendle.cut', 'quendle.empty']) {
    expect(() => device.get(key)).toThrow('Something that this device keeps for Quendle cannot be opened.');
  }
});

test('without its key a page opens, says so and harms no record, until the person starts afresh', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  (await start()).device.set(ROOM, SECRET);
  await forgetKey();

  const { device, problem } = await start();
  expect(problem?.text).toContain('the key to it is gone');
  expect(() => device.get(ROOM)).toThrow();
  // A write must fail as well, or it would replace a record whose key may only be out of reach.
  expect(() => device.set(ROOM, '{}')).toThrow();
  device.set('quendle.textSize', 'large');

  await problem?.startAfresh?.();
  const next = await start();
  expect(next.problem).toBeNull();
  // Starting afresh takes the sealed records and leaves the plain settings.
  expect([next.device.get(ROOM), next.device.get('quendle.textSize')]).toEqual([null, 'large']);
});

test.each([KEY_DATABASE, COPY_DATABASE])(
  'a page older than the database %s says that a newer program was here',
  async (name) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const told = vi.fn();
    window.addEventListener(DATABASE_TOO_NEW, told, { once: true });
    // Creates the database with a higher version than the page asks for, so that opening it fails
    // with a VersionError. The connection is closed at once, because an open one would hold up the
    // deletion before the next test.
    (await openDB(name, 2)).close();

    expect((await start()).problem).toEqual({ text: TOO_NEW, startAfresh: null });
    expect(told).toHaveBeenCalledOnce();
  },
);

test('a browser that keeps no databases does not offer to start afresh', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  (await start()).device.set(ROOM, SECRET);
  // Throws at the call itself instead of failing through a request, so the page must cope with
  // that form of failure too.
  const off = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('The operation is insecure.', 'SecurityError');
  });
  expect((await start()).problem).toMatchObject({ startAfresh: null });
  off.mockRestore();
  // Once databases work again the old record opens, which is why no fresh start may be offered
  // meanwhile.
  expect((await start()).device.get(ROOM)).toBe(SECRET);
});

test('records that the engine has lost come back, but none that were removed or changed since', async () => {
  const { device } = await start();
  const names = [ROOM, 'quendle.left', 'quendle.draft', 'quendle.receipts', 'obrin:login.pubkey'];
  for (const name of names) device.set(name, SECRET);
  // Removed before the loss: the removal has to reach the second copy, or the record would come
  // back.
  device.remove('quendle.left');
  localStorage.clear();
  // Written after the loss: the older copy must not replace it.
  device.set('quendle.draft', 'written since');

  const next = await start();
  // The receipts stay away because mayGo excludes them from the copy. The login record returns, as
  // it is copied because of its name.
  expect(names.map(next.device.get)).toEqual([SECRET, null, 'written since', null, SECRET]);
});

test('receipts make room for the records that come back', async () => {
  const { device } = await start();
  const LONG = 'x'.repeat(1_500_000);
  for (const name of [ROOM, 'quendle.draft']) device.set(name, LONG);
  localStorage.removeItem(ROOM);
  localStorage.removeItem('quendle-copy.complete');
  // Takes up the space that the missing room record needs when it returns.
  localStorage.setItem('quendle.receipts', LONG);

  const next = await start();
  // A missing record reads as null, which the optional chaining turns into undefined. So the room
  // and the draft are whole, and the receipts have gone.
  expect([ROOM, 'quendle.draft', 'quendle.receipts'].map((name) => next.device.get(name)?.length)).toEqual([
    LONG.length,
    LONG.length,
    undefined,
  ]);
});

test('a key that is lost together with the records looks like a new device, and starting afresh is final', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  (await start()).device.set(ROOM, SECRET);
  // With both gone, localStorage looks like that of a new device. Only the records from the second
  // copy reveal that a key is missing, so they must be back before the key is judged.
  localStorage.clear();
  await forgetKey();

  const { problem } = await start();
  expect(problem?.text).toContain('the key to it is gone');
  await problem?.startAfresh?.();
  // Gives the second copy another chance to restore the room. It stays away only if starting
  // afresh has emptied the copy too.
  localStorage.clear();
  const next = await start();
  expect([next.problem, next.device.get(ROOM)]).toEqual([null, null]);
});

test('a browser that was told to forget does so, whatever the engine still had on the disk when it was killed', async () => {
  // Puts localStorage back to an earlier state, as if later writes had never reached the disk.
  const killed = (onDisk: object) => {
    localStorage.clear();
    Object.assign(localStorage, onDisk);
  };
  const marked = { [FORGETTING]: IS_FORGETTING };
  (await start()).device.set(ROOM, SECRET);
  const before = { ...localStorage };
  await beginForgetting(systemClock, () => void Object.assign(localStorage, marked));

  // This also undoes the mark just set in localStorage, so the next page must learn of the
  // forgetting from elsewhere.
  killed(before);
  await start();
  expect(isBeingForgotten()).toBe(true);
  expect(await eraseDevice(systemClock)).toEqual([]);
  // The old room record is back after the erasure, and must not be readable again.
  killed(before);
  const { device, problem } = await start();
  expect([problem, isBeingForgotten(), device.get(ROOM)]).toEqual([null, false, null]);

  device.set('quendle.draft', SECRET);
  await vi.waitFor(async () => {
    // The old state returns together with its mark, and without the draft. The draft can therefore
    // only come from outside localStorage, while the room must stay forgotten. The block is
    // repeated until this holds or the time is up.
    killed({ ...before, ...marked });
    expect(await eraseDevice(systemClock)).toEqual([]);
    const next = (await start()).device;
    expect([next.get(ROOM), next.get('quendle.draft')]).toEqual([null, SECRET]);
  }, PATIENCE_MS);
});
