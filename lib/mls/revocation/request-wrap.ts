import { utf8 } from '../../crypto/bytes.ts';
import { GIFT_WRAP_KIND } from '../../gift-wrap/layers.ts';
import { readStrictEvent } from '../../gift-wrap/strict-event.ts';
import { isSameTags, type NostrEvent } from '../../nostr/event.ts';

const LONGEST_WRAP_BYTES = 40_000;

/** A request as it travels, for this keeper alone. Null for anything else, and for one that is not from this time. */
export function readRequestWrap(value: unknown, keeper: string, since: number, until: number): NostrEvent | null {
  const wrap = readStrictEvent(value);
  if (wrap?.kind !== GIFT_WRAP_KIND || wrap.created_at < since || wrap.created_at > until) return null;
  const { content, tags } = wrap;
  const isSmall = content !== '' && utf8(content).length <= LONGEST_WRAP_BYTES;
  return isSmall && isSameTags(tags, [['p', keeper]]) ? wrap : null;
}
