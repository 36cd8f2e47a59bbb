import type { NostrEvent } from '../../nostr/event.ts';
import { claimedSender, type ExpectedBoardEvent } from '../wire/check-event.ts';
import type { SnapshotReadBounds } from './read-input.ts';
import { authenticateStreamEvent, type StreamPart } from './stream-parts.ts';

type SnapshotPart = StreamPart<'s'>;

/** The parts of snapshots by those who are trusted, as they come in from all relays. */
type TrustedParts = {
  take(event: NostrEvent, relay: string): void;
  /** Whether there are more parts than there can be. Then there is no telling which snapshot is the newest. */
  readonly isOverfull: boolean;
  list(): readonly SnapshotPart[];
};

/** A device writes fewer than these in a day. */
const MOST_DAILY_PARTS = 384;
const DAY_SECONDS = 24 * 60 * 60;

export function createTrustedParts(
  expected: ExpectedBoardEvent,
  trusted: readonly string[],
  bounds: SnapshotReadBounds,
): TrustedParts {
  const seen = new Set<string>();
  const parts = new Map<string, SnapshotPart>();
  /** Ids under which there are two signatures. */
  const doubtful = new Set<string>();
  let length = 0;
  let isOverfull = false;

  const isTrusted = (person: string | null) => person !== null && trusted.includes(person);

  function keep(part: SnapshotPart): void {
    const { id, content } = part.event;
    if (parts.has(id)) {
      doubtful.add(id);
      return;
    }
    length += content.length;
    isOverfull = parts.size === bounds.trustedParts || length > bounds.trustedBytes;
    parts.set(id, part);
  }

  return {
    take(event, relay) {
      const mark = event.id + event.sig;
      // the seal is opened first: it costs less than signatures, and tells whether these are worth a look
      if (isOverfull || seen.has(mark) || !isTrusted(claimedSender(event, expected.scope.key))) return;
      seen.add(mark);
      isOverfull = seen.size > bounds.authentications;
      const part = isOverfull ? null : authenticateStreamEvent({ event, relays: [relay] }, expected);
      if (part?.type === 's' && isTrusted(part.participant)) keep(part);
    },
    get isOverfull() {
      return isOverfull;
    },
    list() {
      const perDay = new Map<string, number>();
      const flooding = new Set<string>();
      const sound = [...parts.values()].filter(({ event }) => !doubtful.has(event.id));
      for (const { device, event } of sound) {
        const day = `${device} ${Math.floor(event.created_at / DAY_SECONDS)}`;
        const count = (perDay.get(day) ?? 0) + 1;
        perDay.set(day, count);
        if (count > MOST_DAILY_PARTS) flooding.add(device);
      }
      return sound.filter(({ device }) => !flooding.has(device));
    },
  };
}
