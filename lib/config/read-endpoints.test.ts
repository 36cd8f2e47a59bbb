import { expect, test } from 'vitest';
import { BUILT_IN_ENDPOINTS } from './endpoints.ts';
import { mistakeInEndpoints, readEndpoints } from './read-endpoints.ts';

const OWN = { relays: ['wss://relay.example.org/'], fileServers: ['https://files.example.org'] };

test.each(['chat.example.org', 'https://chat.example.org/', 'CHAT.example.org'])(
  'a file that names the host %s alone leaves the rest built in',
  (host) => {
    expect(mistakeInEndpoints({ host })).toBeNull();
    expect(readEndpoints({ host })).toEqual({ ...BUILT_IN_ENDPOINTS, host: 'chat.example.org' });
  },
);

test('a file that names relays is complete: a group among its own servers never ends up on public ones', () => {
  expect(readEndpoints({ ...OWN, host: 'chat.example.org' })).toEqual({ ...OWN, host: 'chat.example.org' });
  expect(readEndpoints({ relays: OWN.relays })).toBeNull();
  // the list that was meant would be missing
  expect(readEndpoints({ host: 'chat.example.org', relay: OWN.relays })).toBeNull();
  expect(readEndpoints({ ...OWN, note: 'of the choir' })).toEqual(OWN);
});

test('the signer web application may be written with a slash at its end', () => {
  const signerApp = 'https://signer.example.org';
  expect(readEndpoints({ ...OWN, signerApp: `${signerApp}/` })).toEqual({ ...OWN, signerApp });
});

test('whose updates a copy trusts is no matter of the file that lies beside its pages', () => {
  const updates = { origin: 'https://updates.example.org', keys: ['a'.repeat(64)] };
  expect(mistakeInEndpoints({ ...OWN, updates })).toBeNull();
  expect(readEndpoints({ ...OWN, updates })).toEqual(OWN);
});

test.each([
  [{ host: 'http://chat.example.org' }, '"host" has to be'],
  [{ host: 'chat.example.org/j/' }, '"host" has to be'],
  [{ host: 'https://ann:secret@chat.example.org' }, '"host" has to be'],
  [{ host: '' }, '"host" has to be'],
  [{ hosts: 'chat.example.org' }, 'There is no field "hosts".'],
  [{ constructor: 'x' }, 'There is no field "constructor".'],
  [{ ...OWN, relays: [] }, '"relays" has to be a list of addresses that begin with wss://.'],
  [{ relays: OWN.relays }, 'has to name "fileServers"'],
  [{ zaps: { address: 'ann@example.org' } }, '"zaps" has to be'],
  [{ updates: { origin: 'https://updates.example.org', keys: ['abc'] } }, '"updates" has to be'],
  [['chat.example.org'], 'one JSON object'],
])('%j is refused by a sentence that names the mistake', (file, sentence) => {
  expect(mistakeInEndpoints(file)).toContain(sentence);
});
