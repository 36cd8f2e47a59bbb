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
    /** The document had all of it. */
    | 'covered'
    | 'refused'
    | 'duplicate'
    /** Kept until something else has come. */
    | 'staged'
    /** Kept until its date has come. */
    | 'future'
    /** Not kept. It has to be asked for again. */
    | 'deferred'
    | 'inbox-full'
    | 'rate-dropped'
    /** The document could not take it. */
    | 'blocked';
  readonly reason?: string;
  /** Edits that wait may be ready now. */
  readonly freesOthers?: boolean;
  /** It is no edit, but something else that a member sent. */
  readonly isOther?: boolean;
};

/** All that it takes to judge events of one epoch, as it holds in one turn. */
export type ReceiveContext = {
  readonly turn: BoardTurn;
  readonly boardId: string;
  /** This one. */
  readonly device: string;
  readonly epoch: number;
  /** Names the epoch's updates. */
  readonly stream: string;
  /** Milliseconds. */
  readonly now: number;
  /** Without a record as long as those of the epoch are not installed: all waits then. */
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
  /** Of this device, from before its document was built anew. */
  readonly isRetiredOwn: boolean;
  /** As it waits already. */
  readonly row?: InboxRow | undefined;
};

/** An edit in one piece. */
export type ArrivedEdit = {
  readonly parts: readonly [ArrivedPart, ...ArrivedPart[]];
  readonly payload: Required<Pick<UpdatePart, 'k' | 'ranges' | 'yBytes'>>;
  /** Only when it came in several parts. */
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

/** Gives a text when nothing of the epoch can be looked at now. */
export async function openContext(
  { session, clock }: ReceiveNeeds,
  turn: BoardTurn,
  epoch: number,
): Promise<ReceiveContext | string> {
  const { rows, counters } = turn;
  const { boardId, device } = session;
  // together: each question costs more on its way than the answer does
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
