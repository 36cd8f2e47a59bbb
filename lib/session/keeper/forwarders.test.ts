import { expect, test } from 'vitest';
import { createPerson } from '../person-fixture.ts';
import { authoritySk, createWorld } from '../session-fixture.ts';
import { checkForwarder, offerForwarders } from './forwarders.ts';

const url = 'wss://forward.example';

test.each([
  [null, 'a forwarder is an object: {"url","pubkey","label"}'],
  [[], 'a forwarder is an object: {"url","pubkey","label"}'],
  [{ url: '' }, 'a forwarder needs a url: the relay to signal to it over'],
  [{ url: 'forward' }, 'forwarder url is not a URL: forward'],
  [{ url: 'https://forward.example' }, 'forwarder url must be ws: or wss:, not https:'],
  [{ url, pubkey: 'a'.repeat(63) }, 'forwarder pubkey must be 64 hex characters'],
  [{ url, label: 'x'.repeat(65) }, 'forwarder label must be text, at most 64 characters'],
])('%j is not a valid forwarder', (entry, message) => {
  expect(() => checkForwarder(entry)).toThrow(message);
});

test('a forwarder keeps its known fields, in one form', () => {
  const entry = { url, pubkey: 'AB'.repeat(32), label: '', more: 1 };
  expect(JSON.stringify(checkForwarder(entry))).toBe(JSON.stringify({ url, pubkey: 'ab'.repeat(32) }));
});

test('new and returning members get the list of forwarders', async () => {
  const world = createWorld();
  const [kim, ben] = [createPerson(world, 'Kim', { room: { authoritySk } }), createPerson(world, 'Ben')];
  await kim.comes();
  const { close } = offerForwarders({ session: kim.here(), clock: world.clock, forwarders: [{ url }] });
  for (const _ of ['comes', 'comes back']) {
    await ben.comes();
    expect(ben.here().descriptors.all()).toMatchObject([{ forwarders: [{ url }] }]);
    await ben.goes();
  }
  close();
  await ben.comes();
  expect(ben.here().descriptors.all()).toEqual([]);
});
