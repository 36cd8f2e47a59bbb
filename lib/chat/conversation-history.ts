import { type Clock, pause } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import { createSlices } from '../nostr/slices.ts';
import type { Transport } from '../nostr/transport.ts';
import { KINDS } from '../room/kinds.ts';
import { type ArchivePort, type ArchiveSelection, compareNewestFirst } from './archive-port.ts';
import type { ChatStreams } from './chat-streams.ts';
import type { HeldMessages } from './held-messages.ts';
import type { MessageIntake } from './message-intake.ts';
import { createMissedMessages } from './missed-messages.ts';
import { createOlderMessages } from './older-messages.ts';

/**
 * What was said while nobody looked here. This device brings back what it has kept, relays add the newest, and what neither
 * shows by itself, because it lies between the two or further back, is asked for.
 */
export type ConversationHistory = {
  /** Whether asking for older messages may bring some. */
  readonly hasOlder: boolean;
  /** Gives how many came. */
  loadOlder(limit: number): Promise<number>;
  /** For the next visit. */
  keep(event: NostrEvent): void;
  /** What was kept under the keys as they stand now comes into the log. */
  recall(): void;
  /** An event came from a relay. */
  heard(event: NostrEvent): void;
  close(): void;
};

export type ConversationHistoryNeeds = {
  readonly transport: Pick<Transport, 'subscribe' | 'connected' | 'onConnection'>;
  readonly archive: ArchivePort;
  readonly clock: Clock;
  readonly streams: ChatStreams;
  readonly held: HeldMessages;
  readonly intake: MessageIntake;
  /** Where the log begins. Whole seconds. */
  readonly since: number;
  /** So many of the newest messages relays were asked for. */
  readonly limit: number;
  /** The room keeps off the relays. */
  readonly quiet: boolean;
  readonly firstAnswer: Promise<void>;
  readonly signal: AbortSignal;
  onChange(): void;
};

/** After a break relays give everything once more, and do not say when they have. */
const GIVEN_AGAIN_MS = 10_000;

export function createConversationHistory(needs: ConversationHistoryNeeds): ConversationHistory {
  const { archive, clock, streams, held, intake, since, limit, quiet, firstAnswer, signal } = needs;
  const inSlices = createSlices(clock);
  const filter = streams.all;
  const missed = createMissedMessages({ ...needs, filter, take: takeMissed });
  /** The seconds of what relays give, until they have given all. */
  let heardAt: number[] | null = null;

  function take(event: NostrEvent, source: 'archive' | 'relay'): void {
    if (!signal.aborted && intake.take(event, source)) needs.onChange();
  }

  /** It may belong between messages that somebody has scrolled back to, and must not push the oldest of them out. */
  function takeMissed(event: NostrEvent): void {
    if (!held.isTooOld(event.created_at) && !intake.hasSeen(event)) held.grow(1);
    take(event, 'relay');
  }

  /** Of all keys that the room had, newest first. */
  async function readKept(selection: ArchiveSelection): Promise<readonly NostrEvent[]> {
    const pages = await Promise.all(
      streams.list.map(({ id }) => archive.read({ kind: KINDS.CHAT, d: id, ...selection })),
    );
    return pages.flat().sort(compareNewestFirst).slice(0, selection.limit);
  }

  /** Gives the second of the newest message that was kept. */
  async function recall(): Promise<number> {
    const events = await readKept({ since, limit });
    for (const event of events) inSlices(() => take(event, 'archive'));
    await new Promise<void>((resolve) => inSlices(resolve));
    return events[0]?.created_at ?? since;
  }
  const recalled = recall();

  /** Relays have given the newest that came after what is known here. Between the two there may be more. */
  async function closeGap(known: Promise<number>, given: Promise<void>): Promise<void> {
    heardAt = [];
    const [from] = await Promise.all([known, given]);
    const newestFirst = (heardAt ?? []).sort((a, b) => b - a);
    heardAt = null;
    // relays that keep little reach further back than the others, and beyond the limit they leave gaps
    const to = newestFirst[limit - 1] ?? newestFirst.at(-1);
    if (to !== undefined && !signal.aborted) missed.fetch(from, to);
  }
  void closeGap(recalled, firstAnswer);

  const stopHearing = needs.transport.onConnection?.(() => {
    if (!needs.transport.connected || heardAt) return;
    const known = Promise.resolve(held.list.at(-1)?.sentAt ?? since);
    void closeGap(known, pause(clock, GIVEN_AGAIN_MS));
  });

  const older = createOlderMessages({
    ...{ ...needs, filter },
    kept: (until, most) => readKept({ before: { created_at: until + 1, id: '' }, limit: most }),
    checkLater: missed.fetch,
  });

  return {
    get hasOlder() {
      return !signal.aborted && older.hasMore;
    },
    async loadOlder(most) {
      await recalled;
      const count = signal.aborted ? 0 : await older.load(most);
      if (count > 0) needs.onChange();
      return count;
    },
    keep(event) {
      const epoch = streams.of(event)?.epoch;
      // what arrives while the archive is read must not pass for what it had before
      void recalled.then(() => archive.keep(event, { quiet, epoch }));
    },
    recall: () => void recall(),
    heard: (event) => void heardAt?.push(event.created_at),
    close() {
      missed.close();
      stopHearing?.();
    },
  };
}
