import { normalizeRelayUrlOrText } from '../../nostr/relay-url.ts';

/** How far a message travelled, the most public first. */
export const LANES = {
  public: {
    label: 'public',
    glyph: '○',
    meaning: 'A relay operator could see who this was for and when.',
  },
  sheltered: {
    label: 'sheltered',
    glyph: '◐',
    meaning: 'No operator outside your circle saw this.',
  },
  direct: {
    label: 'direct',
    glyph: '●',
    meaning: 'Only the two devices were involved.',
  },
} as const;

export type Lane = keyof typeof LANES;

/** One relay outside the circle makes the whole way public. Null for no relays at all. */
export function laneOfRelays(relays: readonly string[], circle: Iterable<string>): Lane | null {
  if (relays.length === 0) return null;
  const own = new Set([...circle].map(normalizeRelayUrlOrText));
  return relays.every((relay) => own.has(normalizeRelayUrlOrText(relay))) ? 'sheltered' : 'public';
}
