import { utf8 } from '../../../../lib/crypto/bytes.ts';
import { readStrictEvent } from '../../../../lib/gift-wrap/strict-event.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';

/** A private message as Nostr applications wrote it before NIP-17. Relays see who writes to whom. */
export const LEGACY_MESSAGE_KIND = 4;

const LONGEST_CONTENT = 32_768;
const LARGEST_EVENT_BYTES = 49_152;
const BLOCK_BYTES = 16;

/** Whether it can be opened at all. A connection has checked its signature. */
export function isLegacyMessage(event: NostrEvent, account: string): boolean {
  const { kind, content, tags } = event;
  return (
    readStrictEvent(event, () => true) !== null &&
    kind === LEGACY_MESSAGE_KIND &&
    content.length <= LONGEST_CONTENT &&
    utf8(JSON.stringify(event)).length <= LARGEST_EVENT_BYTES &&
    tags.some(([name, pubkey]) => name === 'p' && pubkey === account) &&
    isNip04Payload(content)
  );
}

/** What was encrypted, in whole blocks, and the vector with which that began. */
function isNip04Payload(text: string): boolean {
  const [encrypted = 0, vector, ...more] = text.split('?iv=').map(bytesIn);
  return more.length === 0 && encrypted > 0 && encrypted % BLOCK_BYTES === 0 && vector === BLOCK_BYTES;
}

function bytesIn(base64: string): number {
  try {
    return atob(base64).length;
  } catch {
    return 0;
  }
}
