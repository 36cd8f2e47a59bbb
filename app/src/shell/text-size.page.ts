import { beforeEach, expect, test, vi } from 'vitest';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createDeviceStore } from '../records/stores.ts';
import { createTextSize } from './text-size.ts';

const store = createDeviceStore(createKeyValueStore(() => localStorage));
const openPage = () => document.createElement('html');
beforeEach(() => localStorage.clear());

test('the chosen size applies at once and to the next page', () => {
  const first = openPage();
  createTextSize(first, store).choose('huge');
  const next = openPage();
  expect(createTextSize(next, store).current).toBe('huge');
  for (const { style, dataset } of [first, next]) expect([style.fontSize, dataset.textSize]).toEqual(['150%', 'huge']);

  createTextSize(next, store).choose('standard');
  expect(next.style.fontSize).toBe('');
});

test('an unknown kept size counts as standard', () => {
  localStorage.setItem('quendle.textSize', 'giant');
  expect(createTextSize(openPage(), store).current).toBe('standard');
});

test('without storage the choice holds until the page is loaded again', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const off = createKeyValueStore(() => {
    throw new DOMException('The operation is insecure.', 'SecurityError');
  });
  const page = openPage();
  createTextSize(page, createDeviceStore(off)).choose('large');
  expect(page.dataset.textSize).toBe('large');
  expect(warn).toHaveBeenCalledOnce();
});
