import { describe, expect, test } from 'vitest';
import { fromHex } from '../crypto/bytes.ts';
import { publicKeyOf, verifyDigest } from '../crypto/nostr-keys.ts';
import { type ControlOperation, encodeControlMessage, parseControlMessage } from './control-message.ts';
import { isSignedBy, type SignedOperation, signStatement } from './signed-statements.ts';

const host = 'ab'.repeat(32);
const id = 'cd'.repeat(16);
const sig = 'ef'.repeat(64);
const parse = (operation: object) => parseControlMessage(JSON.stringify(operation));

describe('reading an operation', () => {
  test.each<ControlOperation>([
    { op: 'logo', id, at: 1, sha256: null },
    { op: 'name', name: 'Workshop', id, at: 1, carried: true },
    { op: 'catalogue?' },
    { op: 'invited', host, agent: 'scribe', name: 'Scribe' },
    { op: 'channel', name: 'plans', open: true },
    { op: 'storage', nodes: [], version: 0, sig },
    { op: 'meeting', on: true, speakers: [host], version: 2, sig },
    { op: 'approval-request', id: 'Ask-1', text: 'Delete it?', options: ['Yes', 'No'], expiresAt: 9 },
    { op: 'hand', up: false },
  ])('$op arrives as it was sent', (operation) => {
    expect(parseControlMessage(encodeControlMessage(operation))).toEqual(operation);
  });

  test.each<[string, object]>([
    ['of another program', { op: 'toString' }],
    ['with a logo that was not carried', { op: 'logo', id, at: 1, sha256: null, carried: false }],
    ['with a room name of 33 characters', { op: 'name', name: ` ${'a'.repeat(32)}`, id, at: 1 }],
    ['with a channel that agents write', { op: 'channel', name: 'minutes', open: true }],
    ['with a key that is none', { op: 'mute', participant: 'ann' }],
    ['with more than it may carry', { op: 'storage', nodes: [], version: 0, sig, by: host }],
    ['with too many choices', { op: 'approval-request', id: 'a', text: 'a', options: Array(9).fill('a') }],
  ])('is refused %s', (_, operation) => expect(parse(operation)).toBeNull());

  test('keeps the valid parts of a catalogue', () => {
    const agent = (name: string, more = {}) => ({ id: name, name, ...more });
    const agents = Array.from({ length: 13 }, (_, index) => agent(`agent-${index}`));
    const twice = [agent('m'), agent('m')].map(({ id }) => ({ id, label: id }));
    expect(parse({ op: 'catalogue', host, agents, running: [] })).toMatchObject({
      name: 'Agent host',
      agents: agents.slice(0, 12),
    });
    const mixed = [agent('good', { listens: true, secret: 1 }), agent('Bad id'), agent('models', { models: twice })];
    expect(parse({ op: 'catalogue', host, agents: mixed, running: [{ id: 'good' }] })).toMatchObject({
      agents: [{ id: 'good', name: 'good', listens: true }],
      running: [],
    });
  });

  test('an operation must fit into a message', () => {
    const request = { op: 'approval-request', id: 'a', text: 'a'.repeat(2000) } as const;
    expect(() => encodeControlMessage(request)).toThrow('control message too long');
  });
});

describe('statements of the room’s authority', () => {
  const roomId = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
  const speaker = '4f355bdcb7cc0af728ef3cceb9615d90684bb5b2ca5f859ab0f0b704075871aa';
  const authoritySk = new Uint8Array(32).fill(7);
  const authority = publicKeyOf(authoritySk);
  const relays = signStatement(
    { op: 'relays', relays: ['wss://b.example', 'wss://a.example'], version: 1 },
    roomId,
    authoritySk,
  );
  const meeting = signStatement({ op: 'meeting', on: true, speakers: [speaker], version: 1 }, roomId, authoritySk);

  test('a statement is signed as every program signs it', () => {
    expect(relays.relays).toEqual(['wss://a.example/', 'wss://b.example/']);
    for (const [operation, digest] of [
      [relays, 'a7c6df2986d236d59f5efadfbddb0acf4c1198bb5c1d6f09ef2b9a1c3d3c209b'],
      [meeting, 'e1bd5d7b6be853a37b223f43651997111d6244f76a525249e1c56880ef3a51c0'],
    ] as const) {
      expect(verifyDigest(operation.sig, fromHex(digest), authority)).toBe(true);
      expect(isSignedBy(authority, operation, roomId)).toBe(true);
    }
  });

  test.each<[string, SignedOperation]>([
    ['in another order', { ...relays, relays: relays.relays.toReversed() }],
    ['with another version', { ...relays, version: 2 }],
    ['with something else in its place', { ...meeting, on: false }],
    ['by somebody else', signStatement({ op: 'recording', on: true, id, version: 1 }, roomId, fromHex(speaker))],
  ])('does not count %s', (_, operation) => expect(isSignedBy(authority, operation, roomId)).toBe(false));

  test('accepts no more names than fit into a message', () => {
    const admins = Array.from({ length: 27 }, (_, index) => index.toString(16).padStart(64, 'a'));
    const list = { op: 'admins', host, epoch: 0 } as const;
    const signed = signStatement({ ...list, admins: admins.slice(1) }, roomId, authoritySk);
    expect(parseControlMessage(encodeControlMessage(signed))).toEqual(signed);
    expect(() => signStatement({ ...list, admins }, roomId, authoritySk)).toThrow('This list is full');
  });
});
