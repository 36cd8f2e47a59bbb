import { expect, test } from 'vitest';
import { recordBody, signRecord } from '../record/record-fixture.ts';
import { bridgeRecordBody } from './bridge.ts';
import { type RelayChange, validateRelayChange } from './change.ts';

const relay = (name: string) => `wss://${name}.example/`;
const server = (name: string) => `https://${name}.example/`;
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map(relay) as [string, string, string, string];
const eight = Array.from({ length: 8 }, (_, index) => `x${index}`);

const grace = { relays: [c, d], servers: [], until: 2000 };
const current = { relays: [a, b], servers: [server('s')], grace };

test('a board that leaves a relay is still found there for a week', () => {
  const checked = validateRelayChange(current, { addRelays: ['WSS://C.example'], removeRelays: [a] }, 1999, 15);
  expect(checked).toEqual({
    ok: true,
    plan: {
      relays: [b, c],
      servers: [server('s')],
      grace: { relays: [d, a], servers: [], until: 606_799 },
      added: { relays: [c], servers: [] },
      removed: { relays: [a], servers: [] },
    },
  });
});

test.each<[string, RelayChange, object]>([
  ['invalid-address', { addRelays: ['ws://far.example'], removeServers: ['s'] }, { places: ['ws://far.example', 's'] }],
  ['duplicate', { addRelays: [relay('e')], removeRelays: [relay('e')] }, { places: [relay('e')] }],
  ['duplicate', { addRelays: ['wss://A.example'] }, { places: [a] }],
  ['not-present', { removeRelays: [c] }, { places: [c] }],
  ['no-change', { addRelays: [] }, {}],
  ['last-relay', { removeRelays: [a, b] }, {}],
  ['too-many-relays', { addRelays: eight.map(relay) }, {}],
  ['too-many-servers', { addServers: eight.map(server) }, {}],
])('refuses: %s', (reason, change, more) => {
  expect(validateRelayChange(current, change, 1999, 0)).toEqual({ ok: false, refusal: { reason, ...more } });
});

test('only so many places can be left in a week, and a board can move only so often in a day', () => {
  const full = { ...current, grace: { ...grace, relays: eight.map(relay) } };
  const leave: RelayChange = { removeRelays: [a] };
  expect(validateRelayChange(full, leave, 1999, 0)).toEqual({
    ok: false,
    refusal: { reason: 'grace-full', graceUntil: 2000 },
  });
  expect(validateRelayChange(full, leave, 2000, 0)).toMatchObject({ ok: true, plan: { grace: { relays: [a] } } });
  expect(validateRelayChange(current, leave, 1999, 16)).toEqual({ ok: false, refusal: { reason: 'daily-limit' } });
});

test('a move goes along into an epoch that was prepared before it', () => {
  const body = recordBody('a'.repeat(64), { seq: 4, relays: [a, b], grace });
  const record = { event: signRecord(body), body };
  expect(bridgeRecordBody(record, { relays: [b, d], servers: [] }, 1999)).toEqual({
    ...body,
    seq: 5,
    prev: record.event.id,
    relays: [b, d],
    grace: { relays: [c, a], servers: [], until: 606_799 },
  });
  expect(bridgeRecordBody(record, { relays: [a, b], servers: [] }, 1999)).toBeNull();
});
