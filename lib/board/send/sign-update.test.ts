import { describe, expect, test } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import { MAX_UPDATE_BYTES } from '../encoding/kinds.ts';
import { NOW } from '../wire/wire-fixture.ts';
import { checkSenderVariantParts, signUpdateParts } from './sign-update.ts';
import { activity, member, signer, writeEdits } from './signing-fixture.ts';

describe('the events of an edit', () => {
  const update = { bytes: writeEdits(['x'.repeat(30_000)])[0]?.bytes as Uint8Array, k: [0] };
  const sign = (changed: object = {}) => signUpdateParts({ ...signer, ...changed }, { ...update, ...changed });
  const parts = sign();

  test('bring it whole, whoever sends them', () => {
    expect(parts).toHaveLength(2);
    expect(() => checkSenderVariantParts(activity, parts, update, NOW + 60)).not.toThrow();
  });

  const [first, second] = parts as [(typeof parts)[0], (typeof parts)[0]];
  const changed = (change: Partial<NostrEvent>) => {
    const event = { ...JSON.parse(new TextDecoder().decode(first.bytes)), ...change };
    return { ...first, bytes: new TextEncoder().encode(JSON.stringify(event)) };
  };
  test.each<[string, readonly (typeof parts)[0][], string, object?]>([
    ['none', [], 'Invalid sender variant parts'],
    ['one twice', [first, first], 'Invalid sender variant parts'],
    ['one too large', [{ ...first, bytes: new Uint8Array(65_537) }, second], 'Invalid signed sender part'],
    ['one of another date', [{ ...first, createdAt: NOW }, second], 'identity changed'],
    ['one with another’s signature', [changed({ sig: '00'.repeat(64) }), second], 'authenticated policy'],
    ['those of another person', parts, 'authenticated policy', { person: member.device }],
    ['one alone', [first], 'do not cover'],
  ])('are not sent: %s', (_what, sent, reason, who) => {
    expect(() => checkSenderVariantParts({ ...activity, ...who }, sent, update, NOW + 60)).toThrow(reason);
  });

  test.each([
    ['with client ids of another counter', { k: [1] }, 'id not derived from k'],
    ['before the certificate', { at: NOW - 301 }, 'Invalid update signer credentials'],
    ['beyond what travels', { bytes: new Uint8Array(MAX_UPDATE_BYTES + 1) }, 'multipart bound'],
  ])('are not signed %s', (_what, change, reason) => {
    expect(() => sign(change)).toThrow(reason);
  });
});
