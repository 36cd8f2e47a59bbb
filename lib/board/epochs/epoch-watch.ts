import { type Clock, every } from '../../flow/clock.ts';
import { untilAborted } from '../../flow/until-aborted.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import type { BoardHold, BoardRelays, BoardSession, BoardTurn, EpochWatch } from '../ports.ts';
import { JOURNAL_STORES, type Journal, noteObservations, readJournal } from './journal.ts';
import { isNewsOfKeeper, type KeeperStream, readKeeperStream } from './keeper-stream.ts';
import { judgeRecordNews } from './record-news.ts';
import { judgeRekeyObservations } from './winner.ts';

export type EpochWatchNeeds = {
  readonly session: BoardSession;
  readonly clock: Clock;
  readonly relays: Pick<BoardRelays, 'live' | 'storedAt'>;
  /** The person who uses this device. */
  readonly person: string;
  /** There is a key or a record that this device may have to follow. */
  onNews?(): void;
  /** A relay has been caught up with, or is no longer heard. */
  onLine?(): void;
};

/** One stretch of time in which a relay is heard. */
type Line = {
  readonly isOpen: boolean;
  /** What the relay had before has been read. */
  isWhole: boolean;
  reading: Promise<void> | undefined;
};

const LOOK_AGAIN_MS = 60_000;

/** Hears of each new key of a board, and of each change of its records, for as long as the board is open. */
export function createEpochWatch({ session, clock, relays, person, onNews, onLine }: EpochWatchNeeds): EpochWatch {
  const owner = { boardId: session.boardId, person, device: session.device };
  const lines = new Map<string, Line>();
  let stream: KeeperStream | null = null;
  let endLive = () => {};
  let judged: { readonly of: string; readonly hold: BoardHold | null } | null = null;

  async function note(events: readonly NostrEvent[], { epoch: { epoch } }: KeeperStream): Promise<void> {
    if (events.length === 0) return;
    const isRecord = ({ kind }: NostrEvent) => kind === BOARD_RECORD_KIND;
    const records = events.filter(isRecord).map((event) => ({ epoch, event }));
    const rekeys = events.filter((event) => !isRecord(event));
    await session.turn(JOURNAL_STORES, (turn) => noteObservations(turn, owner, { rekeys, records }));
    onNews?.();
  }

  function read(relay: string, line: Line, from: KeeperStream): Promise<void> {
    line.reading ??= readNow(relay, line, from)
      .catch(warn)
      .finally(() => {
        line.reading = undefined;
      });
    return line.reading;
  }

  async function readNow(relay: string, line: Line, from: KeeperStream): Promise<void> {
    const found: NostrEvent[] = [];
    const take = (event: NostrEvent) => {
      if (isNewsOfKeeper(event, from)) found.push(event);
    };
    const { eosed } = await relays.storedAt(relay)(from.filters, take, session.signal);
    await note(found, from);
    line.isWhole = eosed.includes(relay);
    onLine?.();
  }

  /** Listens to the records of the present epoch. The line is open before earlier records are asked for. */
  async function listen(): Promise<void> {
    const found = await session.turn(JOURNAL_STORES, readKeeperStream);
    if (found?.records.id === stream?.records.id) return;
    endLive();
    lines.clear();
    stream = found;
    if (!found) return;
    endLive = relays.live(found.filters, {
      event: (event, relay) => void hear(event, relay, found),
      line(relay, isOpen) {
        const line: Line = { isOpen, isWhole: false, reading: undefined };
        lines.set(relay, line);
        if (isOpen) void read(relay, line, found);
        else onLine?.();
      },
    });
  }

  async function hear(event: NostrEvent, relay: string, from: KeeperStream): Promise<void> {
    if (!isNewsOfKeeper(event, from)) return;
    const line = lines.get(relay);
    try {
      await note([event], from);
    } catch (error) {
      if (line) line.isWhole = false;
      warn(error);
    }
  }

  async function catchUp(signal?: AbortSignal): Promise<void> {
    await listen();
    const from = stream;
    if (!from) return;
    const behind = [...lines].filter(([, line]) => line.isOpen && !line.isWhole);
    await untilAborted(Promise.all(behind.map(([relay, line]) => read(relay, line, from))), signal);
  }

  /** The verdict is kept: it takes several signature checks, and every step of sending asks for it. */
  async function judgeRecords(turn: BoardTurn, { revision, records }: Journal): Promise<BoardHold | null> {
    if (records.length === 0) return null;
    const of = `${revision}/${turn.counters.receiverGeneration}`;
    if (judged?.of !== of) judged = { of, hold: await judgeRecordNews(turn, records) };
    return judged.hold;
  }

  const warn = (error: unknown) => {
    if (session.current()) console.warn('boards: what the keeper sent could not be taken:', error);
  };

  session.onClose(every(clock, LOOK_AGAIN_MS, () => void catchUp().catch(warn)));
  session.onClose(() => endLive());
  void listen().catch(warn);

  return {
    catchUp,
    isCaughtUp(relay) {
      const line = lines.get(relay);
      return line?.isOpen === true && line.isWhole;
    },
    async hold(turn, { isMoving = false } = {}) {
      const journal = await readJournal(turn, owner);
      if (!journal) return null;
      const others = journal.rekeys.filter(({ id }) => id !== turn.counters.keeperRekeyHold?.rekeyId);
      const hold = judgeRekeyObservations(others, journal.standing);
      return hold && !(isMoving && hold.reason === 'later-epoch') ? hold : judgeRecords(turn, journal);
    },
  };
}
