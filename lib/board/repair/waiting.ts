import * as Y from 'yjs';
import { isRecord, isWholeNumber } from '../../check.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { EditTooLargeError } from '../document/edit-size.ts';
import { decodeCanonicalStateVector, encodeCanonicalStateVector, type StateVector } from '../encoding/state-vector.ts';
import type { BoardTurn } from '../ports.ts';
import type { ReceiveNeeds } from '../receive/context.ts';
import { createOwnClients } from '../receive/identities.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { ClientRow, ReplayRow } from '../store/document-rows.ts';
import type { ClockId } from '../store/received-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import { type IntentContext, judgeIntentReplay, replacedBy } from './judge-intent.ts';
import type { IntentValue, ReplayIntent } from './own-intents.ts';
import { writeIntent } from './replay.ts';

/** An edit of this device that can't be made again before another member's has come. */
export type WaitingIntent = {
  readonly intent: ReplayIntent;
  /** The beginning of the key of the device that made what is missing. */
  readonly creator: string;
  /** How far the document had come with that device's edits, and when it last went on. */
  readonly creatorHas: number;
  readonly lastSeenAt: number;
  readonly createdAt: number;
  /** What this device had seen when it wrote. */
  readonly known: StateVector;
};

const FIRST_WORD = 'intent:';
/** The most edits that are looked at in one go. */
const MOST_AT_ONCE = 64;
/** How long an edit waits for a writer from whom nothing comes: such a writer will hardly send the missing edit. */
const PATIENCE_SECONDS = 7 * 24 * 60 * 60;

/** Needs the stores `clients` and `replay`. */
export async function keepWaitingIntent(
  { rows, counters: { boardId } }: BoardTurn,
  doc: Y.Doc,
  waiting: Pick<WaitingIntent, 'intent' | 'creator' | 'known'>,
  now: number,
): Promise<void> {
  const { intent, creator, known } = waiting;
  const creatorHas = clocksOf(doc, await rows.all('clients'), creator);
  await rows.put('replay', rowOf(boardId, { intent, creator, creatorHas, known, createdAt: now, lastSeenAt: now }));
}

/**
 * Makes those edits again whose place has come, each as a new edit. Gives how many. To be called after others' edits have come into the
 * document; `isAny` false spares looking for them.
 */
export async function retryWaitingIntents(
  needs: ReceiveNeeds,
): Promise<{ readonly count: number; readonly isAny: boolean }> {
  const { session, clock } = needs;
  const now = nowSeconds(clock);
  const found = await session.turn(['clients', 'epochTransitions', 'replay'], (turn) =>
    sort(turn, session.device, now),
  );
  let count = 0;
  for (const waiting of found.ready) {
    const { id } = rowOf(session.boardId, waiting);
    const forget = { stores: ['replay'], write: (rows: BoardRows) => rows.delete('replay', id) } as const;
    try {
      await session.commit(({ doc }) => {
        // another edit may have been written there since
        const verdict = judgeIntentReplay(doc, waiting.intent, contextOf(waiting, found.isOwn));
        if (verdict.status === 'apply') writeIntent({ intent: waiting.intent, container: verdict.container });
        return undefined;
      }, forget);
      count += 1;
    } catch (error) {
      if (!(error instanceof EditTooLargeError)) throw error;
      await session.turn(forget.stores, ({ rows }) => forget.write(rows));
    }
  }
  return { count, isAny: found.isAny };
}

/** Makes them again as soon as their place has come, for as long as the board is open. */
export function followWaitingIntents(needs: ReceiveNeeds): {
  /** There are new ones. */
  expect(): void;
} {
  const { session } = needs;
  let isAny = true;
  let looked = '';
  let running = false;

  async function look(): Promise<void> {
    running = true;
    try {
      while (isAny && session.current() && looked !== session.snapshot().activityKey) {
        looked = session.snapshot().activityKey;
        isAny = (await retryWaitingIntents(needs)).isAny;
      }
    } catch (error) {
      if (session.current()) console.warn('boards: an edit could not be made again:', error);
    } finally {
      running = false;
    }
  }
  const stop = session.subscribe(() => {
    if (isAny && !running) void look();
  });
  session.onClose(stop);
  return {
    expect() {
      isAny = true;
    },
  };
}

type Sorted = {
  readonly ready: readonly WaitingIntent[];
  readonly isAny: boolean;
  isOwn(client: number): boolean;
};

/** Sorts the waiting edits, and forgets those that are no longer needed. */
async function sort({ rows, counters, doc, showReplaced }: BoardTurn, device: string, now: number): Promise<Sorted> {
  const isOwn = ownClients(counters, device);
  const stored = (await rows.all('replay')).filter(({ id }) => id.startsWith(FIRST_WORD)).slice(0, MOST_AT_ONCE);
  if (stored.length === 0 || counters.writerHold) return { ready: [], isAny: stored.length > 0, isOwn };
  const clients = await rows.all('clients');
  const isRemoved = await removedDevices(rows, counters);
  const ready: WaitingIntent[] = [];
  for (const row of stored) {
    const waiting = readRow(row);
    const creatorHas = waiting ? clocksOf(doc, clients, waiting.creator) : 0;
    const isSeen = waiting !== null && creatorHas > waiting.creatorHas;
    const lastSeenAt = isSeen ? now : (waiting?.lastSeenAt ?? 0);
    if (!waiting || isRemoved(waiting.creator) || now - lastSeenAt > PATIENCE_SECONDS) {
      const lost = waiting && replacedBy(waiting.intent, null);
      if (lost) showReplaced([lost]);
      await rows.delete('replay', row.id);
      continue;
    }
    const verdict = judgeIntentReplay(doc, waiting.intent, contextOf(waiting, isOwn));
    if (verdict.status === 'apply') ready.push(waiting);
    if (verdict.status === 'drop') {
      if (verdict.replaced) showReplaced([verdict.replaced]);
      await rows.delete('replay', row.id);
    }
    if (verdict.status === 'wait' && isSeen) {
      await rows.put('replay', rowOf(row.boardId, { ...waiting, creatorHas, lastSeenAt }));
    }
  }
  return { ready, isAny: true, isOwn };
}

const contextOf = ({ known, creator }: WaitingIntent, isOwn: IntentContext['isOwn']): IntentContext => ({
  wasKnown: ({ client, clock }) => clock < (known.get(client) ?? 0),
  isOwn,
  creatorOf: () => creator,
});

export function ownClients({ boardId, k }: BoardCounters, device: string): IntentContext['isOwn'] {
  const isOwn = createOwnClients(boardId, device);
  return (client) => isOwn(client, k);
}

/** The devices of people who are no longer on the board, as far as their owners are known. */
async function removedDevices(
  rows: BoardRows,
  { currentEpoch }: BoardCounters,
): Promise<(devicePrefix: string) => boolean> {
  const { removed = [], attribution = [] } = (await rows.get('epochTransitions', currentEpoch)) ?? {};
  const people = new Map(attribution);
  return (devicePrefix) => {
    const owners = people.get(devicePrefix) ?? [];
    return owners.length > 0 && owners.every((person) => removed.includes(person));
  };
}

const clocksOf = ({ store }: Y.Doc, clients: readonly ClientRow[], devicePrefix: string): number =>
  clients
    .filter((client) => client.devicePrefix === devicePrefix)
    .reduce((sum, { clientId }) => sum + Y.getState(store, clientId), 0);

function rowOf(boardId: string, { intent, known, ...waiting }: WaitingIntent): ReplayRow {
  const { source, path, key, value, isReused = false } = intent;
  const { creator, creatorHas, createdAt, lastSeenAt } = waiting;
  const id = `${FIRST_WORD}${source.client}:${source.clock}`;
  const sv = encodeCanonicalStateVector(known);
  return { boardId, id, path, key, value, isReused, creator, creatorHas, createdAt, lastSeenAt, known: sv };
}

function readRow(row: ReplayRow): WaitingIntent | null {
  const { id, path, key, value, isReused, creator, creatorHas, createdAt, lastSeenAt } = row;
  const source = readId(id);
  const known = decodeCanonicalStateVector(row.known);
  const isText = typeof key === 'string' && typeof creator === 'string';
  const isPath = Array.isArray(path) && path.every((step) => typeof step === 'string');
  if (!source || !known.ok || !isText || !isPath || !isValue(value)) return null;
  if (!isWholeNumber(creatorHas) || !isWholeNumber(createdAt) || !isWholeNumber(lastSeenAt)) return null;
  const intent = { source, path, key, value, ...(isReused === true && { isReused }) };
  return { intent, creator, creatorHas, createdAt, lastSeenAt, known: known.entries };
}

function readId(id: string): ClockId | null {
  const [client, clock] = id.slice(FIRST_WORD.length).split(':').map(Number);
  return isWholeNumber(client) && isWholeNumber(clock) ? { client, clock } : null;
}

function isValue(value: unknown): value is IntentValue {
  if (!isRecord(value)) return false;
  const { kind, entries } = value;
  const isEntry = (entry: unknown) =>
    Array.isArray(entry) && entry.length === 2 && typeof entry[0] === 'string' && isValue(entry[1]);
  return kind === 'any' || (kind === 'map' && Array.isArray(entries) && entries.every(isEntry));
}
