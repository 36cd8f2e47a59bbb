import { expect, test } from 'vitest';
import type { PublishEvidence, RelayEvidence } from '../../../../lib/nostr/delivery-evidence.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createDeliveryChecks, judge } from './delivery-checks.ts';

const relay = (more: Partial<RelayEvidence>): RelayEvidence => ({
  url: 'wss://relay.example/',
  readable: true,
  acked: true,
  at: 1,
  keeps: false,
  lost: false,
  ...more,
});
const GONE = relay({ found: false });

test.each<[string, Partial<RelayEvidence>[], number, string]>([
  ['a relay took it and was not asked yet', [{}], 0, 'checking'],
  ['a relay returned it', [{ found: true }], 1, 'sent'],
  ['a relay returned it that never said so', [{ acked: false, found: true }, GONE], 0, 'sent'],
  ['a relay took it that keeps such events', [{ keeps: true }], 0, 'sent'],
  ['a relay took it that cannot be asked', [{ readable: false }], 0, 'sent'],
  ['a relay that keeps such events lacks this one', [{ keeps: true, found: false }], 0, 'not-kept'],
  ['all that took it lack it, but one is still tried', [GONE], 1, 'checking'],
  ['one of two has not said yet', [GONE, {}], 0, 'checking'],
  ['nothing is known', [], 0, 'checking'],
])('when %s', (_, relays, pending, state) => {
  expect(judge({ pending, relays: relays.map(relay) })).toBe(state);
});

test('a message that no relay kept is asked for once more before the mark says so, and can be sent again', async () => {
  const clock = createFakeClock();
  const event = { id: 'e1' } as NostrEvent;
  let relays = [relay({})];
  const asked: string[] = [];
  let answer: () => Promise<void> = async () => {};
  const checks = createDeliveryChecks({
    clock,
    relays: {
      publishEvidence: () => ({ kind: 1460, pending: 0, relays }) as PublishEvidence,
      askBack: (id) => asked.push(id),
    },
    publish: () => answer(),
  });
  const seen: (string | null)[] = [];
  checks.onChange(() => seen.push(checks.stateOf('m1')));

  checks.note('m1', event);
  await clock.pass(6_000);
  expect([asked, seen]).toEqual([['e1'], ['checking']]);
  relays = [GONE];
  await clock.pass(1_000);
  expect(checks.stateOf('m1')).toBe('not-kept');

  answer = () => Promise.reject(new Error('no relay could be reached in time'));
  await expect(checks.retry('m1')).rejects.toThrow('no relay');
  expect(checks.stateOf('m1')).toBe('not-kept');
  answer = async () => {
    relays = [relay({ keeps: true })];
  };
  await checks.retry('m1');
  expect(seen).toEqual(['checking', 'not-kept', 'checking', 'not-kept', 'checking', 'checking', 'sent']);
});

test('a relay that never says whether it has a message is believed after a while', async () => {
  const clock = createFakeClock();
  const checks = createDeliveryChecks({
    clock,
    publish: async () => {},
    relays: { publishEvidence: () => null, askBack() {} },
  });
  checks.note('m1', { id: 'e1' } as NostrEvent);
  await clock.pass(44_000);
  expect(checks.stateOf('m1')).toBe('checking');
  await clock.pass(2_000);
  expect(checks.stateOf('m1')).toBe('sent');
});
