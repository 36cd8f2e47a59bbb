/*
 * Covers the three ways in which relay settings arrive, which are typed fields, the stored record
 * and a file, and also the person's STUN list. All relay paths end in parseTurnSettings, so its
 * rules are tested in detail once, and the later tests look at what each path adds. Typed input
 * must fail with a precise sentence, while a damaged STUN record just counts as empty.
 */
import { expect, test } from 'vitest';
import { createMemoryStore } from '../../storage/memory-store.ts';
import { readCallRelayFile } from './relay-file.ts';
import { parseStunAddresses, readStunOverride, STUN_RECORD } from './stun-list.ts';
import {
  CALL_RELAY_RECORD,
  INCOMPLETE_RELAY,
  loadCallRelayServer,
  parseTurnSettings,
  saveCallRelayServer,
  WRONG_TURN_URL,
  withStandbyRelay,
} from './turn-settings.ts';

/**
 * The default login is valid, so a test that passes only addresses can fail only because of them.
 */
const read = (addresses: string, username = 'ann', password = 'secret') =>
  parseTurnSettings(addresses, username, password);

test('the fields of a relay are accepted in the forms that people type', () => {
  // Addresses are trimmed and put in lower case, and the blank entry between the commas is
  // dropped. The username keeps its spaces: it is trimmed only to see whether anything is left.
  expect(read(' TURN:a.example , ,turns:[2001:db8::1]:443?transport=tcp', ' ann ')).toEqual({
    urls: ['turn:a.example', 'turns:[2001:db8::1]:443?transport=tcp'],
    username: ' ann ',
    credential: 'secret',
  });
  // The comma leaves no address, and with both other fields empty this means no relay. With a
  // login beside it, the same text would throw INCOMPLETE_RELAY.
  expect(parseTurnSettings(' , ', '', '')).toBeNull();
});

// The number of addresses is checked before their form, so nine good ones give the sentence for
// incomplete fields. Port 65536 has five digits and passes the pattern, then fails the comparison
// with 65535. The host [:::::] also passes the pattern, and only URL.canParse refuses it.
test.each([
  ['no address', '', INCOMPLETE_RELAY],
  ['too many', Array(9).fill('turn:a.example').join(), INCOMPLETE_RELAY],
  ['another kind of server', 'stun:a.example', WRONG_TURN_URL],
  ['TLS over UDP', 'turns:a.example?transport=udp', WRONG_TURN_URL],
  ['no such port', 'turn:a.example:65536', WRONG_TURN_URL],
  ['port 0', 'turn:a.example:0', WRONG_TURN_URL],
  ['an address that would keep every call from connecting', 'turn:[:::::]', WRONG_TURN_URL],
  ['a login in the address', 'turn:ann@a.example', WRONG_TURN_URL],
])('%s is refused', (_, addresses, sentence) => expect(() => read(addresses)).toThrow(sentence));

test('a login needs both fields, without control characters', () => {
  for (const [username, password] of [
    ['  ', 'secret'],
    ['ann', ''],
    ['ann', 'a\nb'],
    ['a'.repeat(1025), 'secret'],
  ]) {
    // Two spaces fail because nothing is left after trimming, and 1025 characters are one more
    // than the limit.
    expect(() => read('turn:a.example', username, password)).toThrow(INCOMPLETE_RELAY);
  }
});

test('a relay is stored with its standby, and a damaged record causes an error', () => {
  const store = createMemoryStore();
  const relay = read('turn:a.example');
  const standby = read('turn:b.example');
  if (!relay || !standby) throw new Error('There is no relay');
  const both = withStandbyRelay(relay, standby);
  saveCallRelayServer(store, both);
  expect(loadCallRelayServer(store)).toEqual(both);
  expect(() => withStandbyRelay(relay, relay)).toThrow('different TURN addresses');

  // In order: broken JSON, a list, a record without a login, and a standby with the primary's
  // address. The last throws WRONG_STANDBY inside, which loadCallRelayServer replaces with its own
  // sentence.
  for (const text of ['{', '[]', '{"urls":["turn:a.example"]}', JSON.stringify({ ...relay, standby: relay })]) {
    store.set(CALL_RELAY_RECORD, text);
    expect(() => loadCallRelayServer(store)).toThrow('The saved relay server can’t be read.');
  }
  // Saving null removes the record, which is why loading then gives null and no error.
  saveCallRelayServer(store, null);
  expect(loadCallRelayServer(store)).toBeNull();
});

test('a relay file contains only a relay', () => {
  const file = { urls: 'turn:a.example', username: 'ann', credential: 'secret', credentialType: 'password' };
  expect(readCallRelayFile(JSON.stringify(file)).urls).toEqual(['turn:a.example']);
  // Two addresses in one string are refused although the typed field allows commas: a file must
  // use a list for them.
  const wrong = [
    { ...file, ttl: 1 },
    { ...file, credentialType: 'oauth' },
    { ...file, urls: 'turn:a.example,turn:b.example' },
    { ...file, standby: file },
    { ...file, standby: { ...file, urls: 'turn:b.example', standby: {} } },
    [file],
  ];
  for (const each of wrong) expect(() => readCallRelayFile(JSON.stringify(each))).toThrow('not a supported call relay');
});

test('the person’s STUN servers are checked when they are typed and when they are read', () => {
  expect(parseStunAddresses('stun:A.example, stun:a.example,,stun:[::1]:3478')).toEqual([
    'stun:a.example',
    'stun:a.example',
    'stun:[::1]:3478',
  ]);
  // The ports 0 and 65536 match the pattern of the list, so isStunServer has to refuse them.
  for (const wrong of ['stun:host:0', 'stun:host:65536', 'stun:-bad.example', 'turn:host:3478', 'host:3478']) {
    expect(() => parseStunAddresses(wrong)).toThrow('Use stun:host:3478');
  }
  expect(() => parseStunAddresses('stun:a,stun:b,stun:c,stun:d,stun:e')).toThrow('up to 4');
  const store = createMemoryStore();
  // Two of these are no list and one holds a number. The TURN address gets as far as
  // parseStunAddresses, whose error is caught.
  for (const text of ['{}', '["stun:a.example",1]', '["turn:a.example"]', '"stun:a.example"']) {
    store.set(STUN_RECORD, text);
    expect(readStunOverride(store)).toEqual([]);
  }
});
