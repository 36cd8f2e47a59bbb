import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { BoardSession, BoardTurn } from '../ports.ts';
import type { VoidedRow } from '../store/document-rows.ts';
import type { RecordsView } from '../store/epoch-rows.ts';
import type { BlockedRow, InboxRow, WholeRow } from '../store/received-rows.ts';
import type { StoreName } from '../store/schema.ts';
import { type CheckedBoardEvent, checkBoardEvent, type ExpectedBoardEvent } from '../wire/check-event.ts';
import type { UpdatePart } from '../wire/payloads.ts';

export type ReceiveNeeds = { readonly session: BoardSession; readonly clock: Clock };

export type ReceiveSource = { readonly epoch: number; readonly relay: string };

export type ReceiveResult = {
  readonly status:
    | 'applied'
    /** The document already had all of the edit. */
    | 'covered'
    | 'refused'
    | 'duplicate'
    /** The edit waits for something else to come. */
    | 'staged'
    /** The edit waits until its date has come. */
    | 'future'
    /** The edit was not kept. It has to be asked for again. */
    | 'deferred'
    | 'inbox-full'
    | 'rate-dropped'
    /** The document could not take the edit. */
    | 'blocked';
  readonly reason?: string;
  /** Whether edits that wait may be ready now. */
  readonly freesOthers?: boolean;
  /** Whether the event is no edit, but something else that a member sent. */
  readonly isOther?: boolean;
};

/** Everything that is needed to judge events of one epoch, as it holds in one turn. */
export type ReceiveContext = {
  readonly turn: BoardTurn;
  readonly boardId: string;
  /** The public key of this device. */
  readonly device: string;
  readonly epoch: number;
  /** The id of the epoch's stream of updates. */
  readonly stream: string;
  /** The present time in milliseconds. */
  readonly now: number;
  /** The records' view of the epoch. It has no record until those of the epoch are installed: all edits wait then. */
  readonly view: RecordsView;
  readonly voided: readonly VoidedRow[];
  readonly blocked: readonly BlockedRow[];
  check(event: NostrEvent, isVerified: boolean): CheckedBoardEvent;
};

/** An event with an edit, or with a part of one. */
export type ArrivedPart = {
  readonly event: NostrEvent;
  readonly participant: string;
  readonly device: string;
  readonly credentialExpiresAt: number;
  readonly payload: UpdatePart;
  readonly relays: readonly string[];
  /** Whether the edit is from this device, and from before its document was built anew. */
  readonly isRetiredOwn: boolean;
  /** The row of the event, when it waits here already. */
  readonly row?: InboxRow | undefined;
};

/** An edit whose parts are all here. */
export type ArrivedEdit = {
  readonly parts: readonly [ArrivedPart, ...ArrivedPart[]];
  readonly payload: Required<Pick<UpdatePart, 'k' | 'ranges' | 'yBytes'>>;
  /** The row of an edit that came in several parts. */
  readonly whole?: WholeRow;
};

export const RECEIVE_STORES = [
  'blocked',
  'boards',
  'clients',
  'cursors',
  'docUpdates',
  'epochs',
  'future',
  'inbox',
  'judged',
  'receiverRates',
  'receiverWholes',
  'records',
  'registry',
  'relays',
  'seen',
  'signed',
  'voided',
] as const satisfies readonly StoreName[];

/** Gives the context, or the reason why no event of the epoch can be judged now. */
export async function openContext(
  { session, clock }: ReceiveNeeds,
  turn: BoardTurn,
  epoch: number,
): Promise<ReceiveContext | string> {
  const { rows, counters } = turn;
  const { boardId, device } = session;
  // read at once: each question costs more time on its way than its answer
  const [board, installed, records, voided, blocked] = await Promise.all([
    rows.get('boards'),
    rows.get('epochs', epoch),
    rows.get('records', epoch),
    rows.all('voided'),
    rows.all('blocked'),
  ]);
  const anchor = board?.receiverAnchor;
  const isAnchored =
    anchor?.generation === counters.receiverGeneration &&
    epoch >= anchor.firstHeldEpoch &&
    epoch <= anchor.currentEpoch;
  if (!isAnchored || !installed) return 'authenticated epoch anchor is unavailable';

  const isCurrent = records?.generation === counters.receiverGeneration;
  const later = epoch < anchor.currentEpoch ? await rows.after('records', epoch) : [];
  const laterClosings = later.flatMap(({ view: { closing } }) => (closing ? [closing] : []));
  const { keys, rekeyCreatedAt } = installed;
  const scope = boardScope(keys, boardId, 'update');
  const expected: ExpectedBoardEvent = {
    kind: BOARD_UPDATE_KIND,
    boardId,
    epoch: keys,
    scope,
    rekeyCreatedAt,
    now: nowSeconds(clock),
  };
  return {
    turn,
    boardId,
    device,
    epoch,
    stream: scope.id,
    now: clock.nowMs(),
    view: records && isCurrent ? { ...records.view, laterClosings } : { firstHeldEpoch: anchor.firstHeldEpoch },
    voided,
    blocked,
    check: (event, isVerified) => checkBoardEvent(event, { ...expected, isVerified }),
  };
}
