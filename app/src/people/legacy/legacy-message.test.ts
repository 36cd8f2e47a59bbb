/*
 * Takes one NIP-04 message from Ben to Ann and spoils it in one way per row, to show that
 * isLegacyMessage refuses each.
 */
import { encrypt } from 'nostr-tools/nip04';
import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { isLegacyMessage } from './legacy-message.ts';

const [annSk, benSk] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)];
const ann = publicKeyOf(annSk);
const written = encrypt(benSk, ann, 'Are you there?');
const [text = '', vector = ''] = written.split('?iv=');

// Rows without `is` expect a refusal. The one that is too long still has whole blocks: 16 × 1537 =
// 24,592 bytes become 32,792 base64 characters, over the limit of 32,768. The one cut off has 15
// bytes, which is no whole block.
test.each([
  { what: 'as others write it', is: true },
  { what: 'for somebody else', tags: [['p', publicKeyOf(benSk)]] },
  { what: 'of another kind', kind: 14 },
  { what: 'in the clear', content: 'Are you there?' },
  { what: 'without its vector', content: text },
  { what: 'with two vectors', content: `${written}?iv=${vector}` },
  { what: 'with a vector of 15 bytes', content: `${text}?iv=${btoa('x'.repeat(15))}` },
  { what: 'cut off', content: `${btoa('x'.repeat(15))}?iv=${vector}` },
  { what: 'too long', content: `${btoa('x'.repeat(16 * 1537))}?iv=${vector}` },
  { what: 'with a field more', more: { extra: 1 } },
])('a legacy message $what: $is', ({ is = false, kind = 4, content = written, tags = [['p', ann]], more = {} }) => {
  // `more` is added after signing, so the extra field is not covered by the signature.
  const event = { ...signEvent({ kind, created_at: 1, tags, content }, benSk), ...more };
  expect(isLegacyMessage(event, ann)).toBe(is);
});
