import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { BoardSession } from '../ports.ts';
import type { Parcel, ParcelOwner } from '../relays/deliver.ts';
import { type Deliveries, deliveryOf, noteAnswer, noteSending, refusesForGood, waitFor } from '../relays/deliveries.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { BoardRows } from '../store/rows.ts';

/** The latest move of a board to other relays and file servers, on the device that keeps the board. Dates are whole seconds. */
export type BoardMove = {
  readonly epoch: number;
  readonly person: string;
  readonly device: string;
  /** The record that says where the board lies from now on, as the authority signed it and as this device sends it. */
  readonly record: { readonly inner: NostrEvent; readonly outer: NostrEvent };
  readonly builtAt: number;
  /** When this device began to use the new relays. */
  readonly installedAt?: number;
  /** Relays that are to have the record: those before, and those after. */
  readonly targets: readonly string[];
  readonly added: readonly string[];
  /** The events that a person needs who knows only an added relay. */
  readonly seeds: readonly NostrEvent[];
  /** The added relays have been given the board as it is. */
  readonly hasSnapshot: boolean;
  /** All relays that the board has left. A member who was away looks there, and learns where the board is. */
  readonly left: readonly LeftRelay[];
  /** When it was last looked whether relays still hold the way. */
  readonly sweptAt?: number;
  readonly sent: Deliveries;
};

export type LeftRelay = {
  readonly relay: string;
  /** The epoch in which the board left the relay. A member who knows no later key can read only events under this one. */
  readonly epoch: number;
  readonly until: number;
};

export type MoveStatus =
  /** No relay has taken it yet. With `refused` for all of them, none will. */
  | {
      readonly status: 'publishing';
      readonly epoch: number;
      readonly refused: readonly string[];
      readonly isRefused: boolean;
      readonly retryAfterMs: number;
    }
  | {
      readonly status: 'changed';
      readonly epoch: number;
      readonly recordId: string;
      /** Relays that don't have it yet, and those that will never take it. */
      readonly missing: readonly string[];
      readonly refused: readonly string[];
      /** Newcomers find all on the added relays. */
      readonly isSeeded: boolean;
      /** Null when nothing is owed. */
      readonly retryAfterMs: number | null;
    };

const AGAIN_MS = 2_000;

const rowId = (boardId: string) => `keeper:relay-change:${boardId}`;

export async function readMove({ device }: BoardRows, boardId: string): Promise<BoardMove | null> {
  const row = await device.get(rowId(boardId));
  return (row?.move as BoardMove | undefined) ?? null;
}

export const writeMove = ({ device }: BoardRows, boardId: string, move: BoardMove): Promise<void> =>
  device.put({ id: rowId(boardId), move } satisfies DeviceRow);

/** Whether it still has to reach a relay before it holds. Nothing comes of it in a later epoch. */
export const isOnItsWay = (
  { installedAt, epoch }: Pick<BoardMove, 'installedAt' | 'epoch'>,
  currentEpoch: number,
): boolean => installedAt === undefined && epoch === currentEpoch;

export const seedKey = ({ id }: NostrEvent): string => `seed/${id}`;
export const heldKey = ({ id }: NostrEvent): string => `held/${id}`;

export const parcelOf = ({ sent }: BoardMove, key: string, more: Partial<Parcel> = {}): Parcel => ({
  key,
  returnedBy: deliveryOf(sent, key).returnedBy,
  ...more,
});

/** Hands out the events of a move. `others` are records that relays had before. */
export function ownerOfMove(
  { boardId, turn }: BoardSession,
  clock: Clock,
  { record }: BoardMove,
  others: readonly NostrEvent[] = [],
): ParcelOwner {
  const step = <T>(work: (rows: BoardRows, move: BoardMove) => Promise<T>, otherwise: T) =>
    turn(['device'], async ({ rows }) => {
      const move = await readMove(rows, boardId);
      return move?.record.outer.id === record.outer.id ? work(rows, move) : otherwise;
    });

  const eventOf = (key: string, move: BoardMove) =>
    key === 'record'
      ? move.record.outer
      : (move.seeds.find((each) => seedKey(each) === key) ?? others.find((each) => heldKey(each) === key));

  return {
    authorise: (key, relay) =>
      step<Awaited<ReturnType<ParcelOwner['authorise']>>>(
        async (rows, move) => {
          const event = eventOf(key, move);
          const isHopeless = move.installedAt !== undefined && refusesForGood(deliveryOf(move.sent, key), relay);
          if (!event || isHopeless) return { wait: null };
          const wait = waitFor(move.sent, relay, clock.nowMs());
          if (wait > 0) return { wait };
          await writeMove(rows, boardId, { ...move, sent: noteSending(move.sent, key, relay) });
          return { event };
        },
        { wait: null },
      ),
    record: (key, relay, answer) =>
      step<void>(
        (rows, move) =>
          writeMove(rows, boardId, { ...move, sent: noteAnswer(move.sent, key, relay, answer, clock.nowMs()) }),
        undefined,
      ),
  };
}

export function moveStatus(move: BoardMove, clock: Clock): MoveStatus {
  const { epoch, record, targets, added, seeds, sent, installedAt, hasSnapshot } = move;
  const delivery = deliveryOf(sent, 'record');
  const refused = targets.filter((relay) => refusesForGood(delivery, relay));
  const againAfter = (relays: readonly string[]) => {
    const waits = relays.map((relay) => waitFor(sent, relay, clock.nowMs())).filter((ms) => ms > 0);
    return waits.length > 0 ? Math.min(...waits) : AGAIN_MS;
  };
  if (installedAt === undefined) {
    const isRefused = refused.length === targets.length;
    return { status: 'publishing', epoch, refused, isRefused, retryAfterMs: againAfter(targets) };
  }
  const missing = targets.filter((relay) => !delivery.returnedBy.includes(relay) && !refused.includes(relay));
  const open = added.filter((relay) => !refused.includes(relay));
  const has = (relay: string, event: NostrEvent) => {
    const seed = deliveryOf(sent, seedKey(event));
    return seed.returnedBy.includes(relay) || refusesForGood(seed, relay);
  };
  const isSeeded = hasSnapshot && open.every((relay) => seeds.every((event) => has(relay, event)));
  const retryAfterMs = missing.length > 0 || !isSeeded ? againAfter([...missing, ...open]) : null;
  return { status: 'changed', epoch, recordId: record.inner.id, missing, refused, isSeeded, retryAfterMs };
}

/** The earlier relays of the board on which members may still look for it. */
export const relaysLeft = ({ left }: BoardMove, clock: Clock): readonly LeftRelay[] =>
  left.filter(({ until }) => until > nowSeconds(clock));
