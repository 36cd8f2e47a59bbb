/*
 * Shows which pairings `parseLocalRelayPairing` takes and which it turns into null.
 */
import { expect, test } from 'vitest';
import { parseLocalRelayPairing } from './local-pairing.ts';

const pairing = {
  v: 1,
  endpoint: `wirrel://${'a'.repeat(64)}?relay=wss%3A%2F%2Frelay.example%2F`,
  id: 'p'.repeat(43),
  secretKey: 'b'.repeat(64),
  participant: 'c'.repeat(64),
  local: { host: '192.168.1.5', port: 23456 },
};

test('the relay on this computer is reached at its place in the home network alone', () => {
  // The unknown field `more` must be dropped, or `toEqual` would fail.
  expect(parseLocalRelayPairing({ ...pairing, more: 1 })).toEqual(pairing);
  // Each entry spoils one thing in a good pairing: a loopback or link-local host, a low port, a
  // web address as endpoint, or a key in capitals.
  const wrong = [
    { local: { host: '127.0.0.1', port: 23456 } },
    { local: { host: '169.254.1.1', port: 23456 } },
    { local: { host: '192.168.1.5', port: 80 } },
    { endpoint: 'https://node.example' },
    { participant: 'C'.repeat(64) },
  ];
  for (const change of wrong) expect(parseLocalRelayPairing({ ...pairing, ...change })).toBeNull();
});
