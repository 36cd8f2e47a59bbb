import { nowSeconds } from '../../flow/clock.ts';
import { type Filter, type NostrEvent, tagValue } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { BoardRelays, BoardSession } from '../ports.ts';
import type { CursorRow } from '../store/received-rows.ts';
import type { ReceiveNeeds, ReceiveResult } from './context.ts';
import { advanceReceiverCursor, openCursor, querySince } from './cursors.ts';
import { isOwed } from './receive.ts';
import { listOf } from './struct-graph.ts';

/** Where the updates of one epoch are found, and the key under which they are sealed. */
export type UpdateStream = { readonly epoch: number; readonly id: string; readonly key: Uint8Array };

type CatchUpNeeds = ReceiveNeeds & {
  readonly relays: Pick<BoardRelays, 'storedAt'>;
  receive(event: NostrEvent, stream: UpdateStream): Promise<ReceiveResult>;
};

/** Relays keep updates no longer. */
const LIFETIME_SECONDS = 90 * 24 * 60 * 60;

/** The epochs of which something may still come. */
export const readStreams = ({ session, clock }: ReceiveNeeds): Promise<readonly UpdateStream[]> =>
  session.turn(['epochs'], async ({ rows }) => {
    const epochs = await rows.all('epochs');
    const closedAt = (epoch: number) => epochs.find((next) => next.epoch === epoch + 1)?.rekeyCreatedAt;
    const isRead = ({ epoch }: { readonly epoch: number }) =>
      nowSeconds(clock) - (closedAt(epoch) ?? Number.POSITIVE_INFINITY) < LIFETIME_SECONDS;
    return epochs.filter(isRead).map(({ epoch, keys }) => ({ epoch, ...boardScope(keys, session.boardId, 'update') }));
  });

type CaughtUp = {
  /** The relay gave all that it holds. */
  readonly isWhole: boolean;
  /** Not everything could be kept. */
  readonly isOwed: boolean;
};

/** Asks one relay for what came since it was read last, and takes that, the oldest first. Resolves once all is stored. */
export async function catchUpUpdates(
  needs: CatchUpNeeds,
  relay: string,
  streams: readonly UpdateStream[],
  { isFull = false, signal }: { readonly isFull?: boolean; readonly signal?: AbortSignal },
): Promise<CaughtUp> {
  const { session, clock, relays, receive } = needs;
  const cursors = await openCursors(session, relay, streams);
  if (cursors.size === 0) return { isWhole: true, isOwed: false };
  const settled = new Set(isFull ? [] : [...cursors.values()].flatMap((cursor) => cursor?.settledIds ?? []));
  const found = new Map<string, NostrEvent>();
  const filters = Array.from(cursors, ([stream, cursor]) =>
    filterOf(stream, isFull ? undefined : querySince(cursor, nowSeconds(clock))),
  );
  const { eosed } = await relays.storedAt(relay)(filters, (event) => void found.set(event.id, event), signal);

  const byId = new Map(streams.map((stream) => [stream.id, stream]));
  let hasOwed = false;
  const taken = new Map<UpdateStream, NostrEvent[]>();
  const oldestFirst = [...found.values()].sort((a, b) => a.created_at - b.created_at || (a.id < b.id ? -1 : 1));
  for (const event of oldestFirst) {
    signal?.throwIfAborted();
    const stream = byId.get(tagValue(event, 'd') ?? '');
    if (!stream) continue;
    if (settled.has(event.id) || !isOwed(await receive(event, stream))) listOf(taken, stream).push(event);
    else hasOwed = true;
  }
  if (!eosed.includes(relay)) return { isWhole: false, isOwed: hasOwed };
  for (const [stream, events] of taken) await noteRead(needs, relay, stream, events);
  return { isWhole: true, isOwed: hasOwed };
}

/** The relay has given all up to these events. */
export async function noteRead(
  { session, clock }: ReceiveNeeds,
  relay: string,
  { epoch, id }: UpdateStream,
  events: readonly NostrEvent[],
): Promise<void> {
  const place = { boardId: session.boardId, epoch, stream: id, relay };
  await session.turn(['cursors'], ({ rows }) => advanceReceiverCursor(rows, place, events, nowSeconds(clock)));
}

/** Opens the cursors of the epochs for which the relay counts. */
const openCursors = (session: BoardSession, relay: string, streams: readonly UpdateStream[]) =>
  session.turn(['cursors', 'relays'], async ({ rows }) => {
    const cursors = new Map<UpdateStream, CursorRow | undefined>();
    const standing = await rows.get('relays', relay);
    for (const stream of streams) {
      const { epoch, id } = stream;
      if (!standing?.receiverEpochs.includes(epoch)) continue;
      cursors.set(stream, await openCursor(rows, { boardId: session.boardId, epoch, stream: id, relay }));
    }
    return cursors;
  });

const filterOf = ({ id }: UpdateStream, since: number | undefined): Filter => ({
  kinds: [BOARD_UPDATE_KIND],
  '#d': [id],
  ...(since !== undefined && { since }),
});
