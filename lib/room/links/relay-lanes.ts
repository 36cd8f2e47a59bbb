import { normalizeRelayUrlOrText } from '../../nostr/relay-url.ts';

/** How publicly a message travelled, the most public lane first. */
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

const ORDER = Object.keys(LANES) as readonly Lane[];

export const isLane = (value: unknown): value is Lane => ORDER.some((lane) => lane === value);

/** The most public of these lanes. Null for an empty list. */
export const weakestLane = (lanes: readonly Lane[]): Lane | null => ORDER.find((lane) => lanes.includes(lane)) ?? null;

/** Whether more people could see the message than before. */
export const isDowngrade = (before: Lane, after: Lane): boolean => ORDER.indexOf(after) < ORDER.indexOf(before);

/** One relay outside the circle makes the lane public. Null without relays. */
export function laneOfRelays(relays: readonly string[], circle: Iterable<string>): Lane | null {
  if (relays.length === 0) return null;
  const own = new Set([...circle].map(normalizeRelayUrlOrText));
  return relays.every((relay) => own.has(normalizeRelayUrlOrText(relay))) ? 'sheltered' : 'public';
}
