import { every } from '../../flow/clock.ts';
import { untilAborted } from '../../flow/until-aborted.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import type { BoardRelays } from '../ports.ts';
import { claimedSender } from '../wire/check-event.ts';
import { catchUpUpdates, noteRead, readStreams, type UpdateStream } from './catch-up.ts';
import { createClockSamples } from './clock-samples.ts';
import { checkpoint } from './compact.ts';
import type { ReceiveNeeds, ReceiveResult, ReceiveSource } from './context.ts';
import { drainReceiverInbox } from './drain.ts';
import { type BoardFeed, OwnClockRepairError } from './feed-types.ts';
import { giveUpFrozenWaits } from './frozen-waits.ts';
import { hasLostEdits } from './inbox.ts';
import { forgetMiscounted, MISCOUNTED_STORES } from './miscounted.ts';
import { isOwed, receiveUpdateEvent } from './receive.ts';
import { listOf } from './struct-graph.ts';
import { hasDueEvents } from './waiting.ts';

export type BoardFeedNeeds = ReceiveNeeds & {
  readonly relays: Pick<BoardRelays, 'live' | 'storedAt'>;
  /** The person who uses this device. */
  readonly person: string;
  /** Hears of what is no edit: members' notes, and approvals that were taken back. Says whether it is new. */
  hearOther?(event: NostrEvent, source: ReceiveSource): Promise<boolean>;
  /** A relay has been caught up with, or is no longer heard. */
  onLine?(): void;
};

/** One stretch of time in which a relay is heard. */
type Line = {
  readonly openedAt: number;
  isOpen: boolean;
  /** What the relay had before has been read. */
  isWhole: boolean;
  /** Whether the relay gave something that could not be kept. */
  isOwed: boolean;
  /** What came since, as far as it is not noted that it has been read. */
  readonly heard: Map<UpdateStream, NostrEvent[]>;
  reading: Promise<boolean> | undefined;
};

const LOOK_AGAIN_MS = 60_000;

const OLD_NEWS: ReadonlySet<ReceiveResult['status']> = new Set(['duplicate', 'refused', 'deferred'] as const);

/** When a relay is back, others send it what they wrote meanwhile. Such dates say nothing of their clocks. */
const UNSETTLED_MS = 120_000;

/** Listens to a board's relays for as long as the board is open. */
export function startBoardFeed(needs: BoardFeedNeeds): BoardFeed {
  const { session, clock, relays, person, hearOther, onLine } = needs;
  const lines = new Map<string, Line>();
  const samples = createClockSamples(clock, person);
  let streams: readonly UpdateStream[] = [];
  let endLive = () => {};
  let isQuiet = true;
  let mayHaveLostEdits = true;
  let aheadMs = clock.nowMs() - clock.steadyMs();

  async function take(event: NostrEvent, stream: UpdateStream, relay: string) {
    isQuiet = false;
    const source = { epoch: stream.epoch, relay };
    const result = await receiveUpdateEvent(needs, event, { ...source, isVerified: true });
    if (result.reason === 'own-catch-up') mayHaveLostEdits = true;
    const isNew = result.isOther ? await hearOther?.(event, source) : !OLD_NEWS.has(result.status);
    return { ...result, isNew: isNew === true };
  }

  async function hear(event: NostrEvent, relay: string): Promise<void> {
    const line = lines.get(relay);
    const stream = streams.find(({ id }) => id === tagValue(event, 'd'));
    if (!line || !stream) return;
    try {
      const result = await take(event, stream, relay);
      const sender = result.isNew && claimedSender(event, stream.key);
      if (sender && clock.steadyMs() - line.openedAt >= UNSETTLED_MS) samples.hear(sender, event.created_at);
      if (isOwed(result)) line.isOwed = true;
      else if (line.isWhole) listOf(line.heard, stream).push(event);
      if (result.freesOthers) await drain();
    } catch (error) {
      // what it was has to be read: as after a gap
      beginLine(relay, line.isOpen);
      warn(error);
    }
  }

  function beginLine(relay: string, isOpen: boolean): Line {
    const openedAt = clock.steadyMs();
    const line = { openedAt, isOpen, isWhole: false, isOwed: false, heard: new Map(), reading: undefined };
    lines.set(relay, line);
    return line;
  }

  /** What became ready makes room for what could not be kept before. */
  async function drain(): Promise<void> {
    if ((await drainReceiverInbox(needs)) === 0) return;
    for (const [relay, line] of lines) if (line.isOwed) void read(relay, line);
  }

  /** Says whether the relay gave all. */
  async function read(relay: string, line: Line, isFull = false): Promise<boolean> {
    if (line.reading && !isFull) return line.reading;
    const before = line.reading ?? Promise.resolve();
    const reading = before
      .then(() => readNow(relay, line, isFull))
      .catch((error) => {
        line.isOwed = true;
        warn(error);
        return false;
      })
      .finally(() => {
        if (line.reading === reading) line.reading = undefined;
      });
    line.reading = reading;
    const isWhole = await reading;
    await drain().catch(warn);
    return isWhole;
  }

  async function readNow(relay: string, line: Line, isFull: boolean): Promise<boolean> {
    const receive = (event: NostrEvent, stream: UpdateStream) => take(event, stream, relay);
    line.isOwed = false;
    const from = { session, clock, relays, receive };
    const read = await catchUpUpdates(from, relay, streams, { isFull, signal: session.signal });
    line.isWhole ||= read.isWhole;
    line.isOwed ||= read.isOwed || !read.isWhole;
    onLine?.();
    return read.isWhole;
  }

  /** Listens to the streams of the present epochs. Does nothing as long as these are the same. */
  async function listen(): Promise<void> {
    const found = await readStreams(needs);
    if (!session.current()) return;
    if (found.map(({ id }) => id).join() === streams.map(({ id }) => id).join()) return;
    endLive();
    lines.clear();
    streams = found;
    endLive = relays.live([{ kinds: [BOARD_UPDATE_KIND], '#d': streams.map(({ id }) => id) }], {
      event: (event, relay) => void hear(event, relay),
      line(relay, isOpen) {
        const line = beginLine(relay, isOpen);
        if (isOpen) void read(relay, line);
        else onLine?.();
      },
    });
  }

  /** While the clock was ahead, relays may have been asked only for what is newer than anything they have. */
  function noticeSetClock(): void {
    const before = aheadMs;
    aheadMs = clock.nowMs() - clock.steadyMs();
    if (before - aheadMs > LOOK_AGAIN_MS) for (const line of lines.values()) line.isWhole = false;
  }

  /** Events whose date has come, relays that did not answer, and the document's rows when nothing happens. */
  async function lookAgain(): Promise<void> {
    noticeSetClock();
    if (await session.turn(['future'], (turn) => hasDueEvents(turn, clock.nowMs()))) await drain();
    for (const [relay, line] of lines) if (line.isOpen && !line.isWhole) void read(relay, line);
    for (const [relay, { heard }] of lines) {
      const events = [...heard];
      heard.clear();
      for (const [stream, taken] of events) await noteRead(needs, relay, stream, taken);
    }
    if (isQuiet) await checkpoint(session, clock.nowMs());
    isQuiet = true;
  }

  const lookAgainAtRefused = (isFull: boolean): Promise<void> =>
    session.turn(MISCOUNTED_STORES, (turn) => forgetMiscounted(turn, isFull));

  const isCaughtUp = (relay: string): boolean => {
    const line = lines.get(relay);
    return line?.isOpen === true && line.isWhole;
  };

  const warn = (error: unknown) => {
    if (session.current()) console.warn('boards: what others sent could not be taken:', error);
  };

  session.onClose(every(clock, LOOK_AGAIN_MS, () => void lookAgain().catch(warn)));
  session.onClose(() => endLive());
  void lookAgainAtRefused(false).then(listen).then(drain).catch(warn);

  return {
    isCaughtUp,
    clockSamples: samples.list,
    async catchUp({ full = false, signal } = {}) {
      if (full) await lookAgainAtRefused(true);
      await listen();
      const open = [...lines].filter(([, line]) => line.isOpen && (full || !line.isWhole));
      const reading = Promise.all(open.map(([relay, line]) => read(relay, line, full)));
      const areWhole = await untilAborted(reading, signal);
      const isAll = open.length > 0 && areWhole.every((isWhole) => isWhole);
      await giveUpFrozenWaits(needs, full && isAll ? streams.map(({ epoch }) => epoch) : []);
      if (mayHaveLostEdits) mayHaveLostEdits = await needs.session.turn(['inbox'], hasLostEdits);
      if (mayHaveLostEdits) throw new OwnClockRepairError();
      return full ? open.flatMap(([relay], at) => (areWhole[at] ? relay : [])) : [...lines.keys()].filter(isCaughtUp);
    },
  };
}
