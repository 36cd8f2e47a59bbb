/*
 * Holds `parsePairingUri` against links that `buildPairingUri` writes, so that both ends of the
 * pairing link stay in step. One sound link is built once. The cases then change a field, the
 * length or the clock, and compare the request and the warnings that come back. The time is passed
 * in, so no result hangs on the real clock.
 */
import { expect, test } from 'vitest';
import { buildPairingUri } from './pairing.ts';
import { parsePairingUri } from './parse-pairing-uri.ts';
import { BLOCKS, DIRECTORY } from './scopes.ts';

const [account, challenge, relay, now] = ['a'.repeat(64), 'c3'.repeat(16), 'wss://relay.example/', 1000];
const link = buildPairingUri({ account, scopes: [DIRECTORY, BLOCKS], relay, challenge, now });
const parse = (text: unknown, nowSec = now) => parsePairingUri(text, { nowSec });
const changed = (field: string, value: string) => {
  const url = new URL(link);
  url.searchParams.set(field, value);
  return parse(url.href);
};

test('the application reads what this program asks for', () => {
  expect(parse(link, now + 300)).toEqual({
    request: {
      v: 2,
      appPubkey: account,
      appName: 'Quendle',
      capabilities: [DIRECTORY, BLOCKS],
      directory: 'owner',
      rendezvousRelay: relay,
      t: now,
      challenge,
    },
    warnings: [],
  });
});

const unknown = Array.from({ length: 16 }, (_, index) => `x${index}`);

// Several cases lie one step past the limit: 2049 letters where 2048 pass, 301 seconds where 300
// pass. Of seventeen capabilities the last is cut, and it is the only known one, so the remark on
// the cut comes before the refusal.
test.each([
  ['too-long', parse(link.padEnd(2049, '0'))],
  ['malformed', parse('https://relay.example/?v=2')],
  ['bad-version', changed('v', '1')],
  ['bad-app-pubkey', changed('app', 'ann')],
  ['bad-relay', changed('relay', 'ws://relay.example')],
  ['bad-timestamp', changed('t', '-1')],
  ['stale-timestamp', parse(link, now + 301)],
  ['bad-challenge', changed('challenge', 'c3')],
  ['caps-truncated,caps-empty', changed('caps', [...unknown, DIRECTORY].join())],
  ['bad-app-name', changed('name', '\u200b')],
])('a link is refused for being %s', (warnings, parsed) =>
  expect(parsed).toEqual({ request: null, warnings: warnings.split(',') }),
);

test('a link with smaller faults is read as far as it goes', () => {
  expect(changed('caps', `x,${DIRECTORY}`)).toMatchObject({
    request: { capabilities: [DIRECTORY] },
    warnings: ['caps-unknown-token'],
  });
  expect(changed('dir', 'all')).toMatchObject({ request: { directory: 'owner' }, warnings: ['bad-directory'] });
  // 64 letters that take 128 code units, so a limit counted by `length` would cut this name in
  // half.
  const name = '😀'.repeat(64);
  expect(changed('name', `${name}x`)).toMatchObject({ request: { appName: name }, warnings: ['name-truncated'] });
});
