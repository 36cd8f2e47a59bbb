import { beforeEach, expect, test, vi } from 'vitest';
import { openPageStores } from './page-stores.ts';

const DATABASE = 'quendle-store-key-v1';
const ROOM = `quendle.room.${'ab'.repeat(32)}`;
const SECRET = JSON.stringify({ link: 'https://quendle.example/j/#a-secret', name: 'Grüße 🌿' });

const forgetKey = () =>
  new Promise((done, failed) => {
    const request = indexedDB.deleteDatabase(DATABASE);
    request.onsuccess = done;
    request.onerror = failed;
  });

beforeEach(async () => {
  localStorage.clear();
  sessionStorage.clear();
  await forgetKey();
});

test('a record is sealed in storage, also one that stood there in the clear, and opens in the next page', async () => {
  const { device, tab } = await openPageStores();
  device.set(ROOM, SECRET);
  tab.set('quendle.way-back', SECRET);
  localStorage.setItem('quendle.old', SECRET);
  expect(device.get('quendle.old')).toBe(SECRET);
  device.set('quendle.textSize', 'large');

  const texts = [...Object.values(localStorage), ...Object.values(sessionStorage)];
  expect(texts).toHaveLength(4);
  expect(texts.filter((text) => !text.startsWith('sealed.v1.'))).toEqual(['large']);

  const next = await openPageStores();
  expect([ROOM, 'quendle.old'].map(next.device.get)).toEqual([SECRET, SECRET]);
  expect(next.tab.get('quendle.way-back')).toBe(SECRET);
});

test('pages that start side by side for the first time get one key', async () => {
  const pages = await Promise.all([openPageStores(), openPageStores(), openPageStores()]);
  for (const [index, { device }] of pages.entries()) device.set(`quendle.page-${index}`, SECRET);
  for (const { device } of pages) expect(device.keys().map(device.get)).toEqual([SECRET, SECRET, SECRET]);
});

test('a record that was damaged or put under another name is an error that tells nothing, never absent', async () => {
  const { device } = await openPageStores();
  device.set(ROOM, SECRET);
  const sealed = localStorage.getItem(ROOM) as string;
  localStorage.setItem('quendle.other', sealed);
  localStorage.setItem('quendle.cut', sealed.slice(0, -4));
  localStorage.setItem('quendle.empty', 'sealed.v1.');
  for (const key of ['quendle.other', 'quendle.cut', 'quendle.empty']) {
    expect(() => device.get(key)).toThrow('Something that this device keeps for Quendle cannot be opened.');
  }
});

test('without its key a page opens, says so and harms no record, until the person starts afresh', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  (await openPageStores()).device.set(ROOM, SECRET);
  await forgetKey();

  const { device, problem } = await openPageStores();
  expect(problem?.text).toContain('the key to it is gone');
  expect(() => device.get(ROOM)).toThrow();
  expect(() => device.set(ROOM, '{}')).toThrow();
  device.set('quendle.textSize', 'large');

  problem?.startAfresh?.();
  const next = await openPageStores();
  expect(next.problem).toBeNull();
  expect([next.device.get(ROOM), next.device.get('quendle.textSize')]).toEqual([null, 'large']);
});

test('a browser that keeps no databases is no reason to start afresh', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  (await openPageStores()).device.set(ROOM, SECRET);
  const off = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('The operation is insecure.', 'SecurityError');
  });
  expect((await openPageStores()).problem).toMatchObject({ startAfresh: null });
  off.mockRestore();
  expect((await openPageStores()).device.get(ROOM)).toBe(SECRET);
});
