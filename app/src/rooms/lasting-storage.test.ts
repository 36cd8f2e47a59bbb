import { expect, test, vi } from 'vitest';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { Page } from '../open/page.ts';
import { createDeviceStore } from '../records/stores.ts';
import { keepStorage } from './lasting-storage.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

test('a browser is asked for lasting storage once a month at most, and never when it has promised that', async () => {
  const storage = { persist: vi.fn(async () => false), persisted: vi.fn(async () => false) };
  const [clock, store] = [createFakeClock(), createDeviceStore(createMemoryStore())];
  const window = { navigator: { storage } } as unknown as Page['window'];
  const asked: number[] = [];
  for (let day = 0; day < 100; day++) {
    if (day === 70) storage.persisted.mockResolvedValue(true);
    const before = storage.persist.mock.calls.length;
    await keepStorage({ window, clock, store });
    if (storage.persist.mock.calls.length > before) asked.push(day);
    clock.setBack(-DAY_MS);
  }
  expect(asked).toEqual([0, 30, 60]);
});
