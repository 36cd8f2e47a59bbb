import { expect, test, vi } from 'vitest';
import { createDeviceCheck, type DeviceCheckNeeds } from './device-check.ts';
import type { DeviceFacts } from './device-report.ts';

const RELAY = 'wss://relay.example/';
const FILES = 'https://files.example';

function openCheck(needs: Partial<DeviceCheckNeeds> = {}) {
  const shown: DeviceFacts[] = [];
  const check = createDeviceCheck({
    desktop: { platform: 'linux', screenAccess: async () => 'granted' },
    storage: () => ({ keeps: true, lastStart: null }),
    endpoints: async () => ({ relays: [RELAY], fileServers: [FILES] }),
    reach: async () => true,
    online: () => true,
    now: () => 1000,
    patience: () => new AbortController().signal,
    show: (facts) => shown.push(facts),
    ...needs,
  });
  return { check, shown };
}

test('shows what is known at once and ends with every answer', async () => {
  const { check, shown } = openCheck({ reach: async ({ kind }) => kind === 'relay' });
  const done = check();
  expect(shown).toHaveLength(1);
  expect(shown[0]).toMatchObject({ desktop: { answers: undefined }, storage: { keeps: true }, checkedAt: null });
  await done;
  expect(shown.at(-1)).toMatchObject({
    desktop: { answers: true },
    servers: [
      { kind: 'relay', address: RELAY, answers: true },
      { kind: 'files', address: FILES, answers: false },
    ],
    checkedAt: 1000,
  });
});

test.each<[string, () => Promise<string>]>([
  ['fails', () => Promise.reject(new Error('gone'))],
  ['does not trust the page', async () => 'unknown'],
  ['stays silent', () => new Promise(() => {})],
])('a desktop process that %s does not count as there', async (_, screenAccess) => {
  const patience = new AbortController();
  const { check, shown } = openCheck({
    desktop: { platform: 'linux', screenAccess },
    patience: () => patience.signal,
  });
  const done = check();
  await vi.waitFor(() => expect(shown.at(-1)?.servers).toMatchObject([{ answers: true }, { answers: true }]));
  patience.abort();
  await done;
  expect(shown.at(-1)?.desktop?.answers).toBe(false);
});

test('answers to an earlier check never change what a later one shows', async () => {
  const answers: ((reached: boolean) => void)[] = [];
  const { check, shown } = openCheck({
    endpoints: async () => ({ relays: [RELAY], fileServers: [] }),
    reach: () => new Promise((resolve) => answers.push(resolve)),
  });
  const first = check();
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  const second = check();
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]?.(true);
  await second;
  answers[0]?.(false);
  await first;
  expect(shown.at(-1)?.servers).toMatchObject([{ answers: true }]);
});
