import type { Filter, NostrEvent } from '../../nostr/event.ts';
import type { RekeySource } from '../../room/epochs/rekey-reader.ts';
import { isRekeyCandidate, KINDS } from '../../session/kit.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { BoardTurn } from '../ports.ts';
import { checkBoardRecord } from '../record/check-record.ts';
import { isFromNewerVersion } from '../record/read-records.ts';
import { rekeySince } from '../session/activity.ts';
import type { EpochRow } from '../store/epoch-rows.ts';
import { boardRoomId, installedEpochs } from '../store/installed-epochs.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { isRekeyWithin } from './open-rekey.ts';

/** The stream in which a board's keeper writes for all members, and the means to tell it from others' events under the same tags. */
export type KeeperStream = {
  readonly filters: readonly Filter[];
  readonly rekeys: RekeySource;
  readonly created: number;
  /** The present one, under whose key its records are found. */
  readonly epoch: EpochRow;
  readonly records: ReturnType<typeof boardScope>;
  /** The ids of those that this device had before. Relays give them each time, and they were judged once. */
  readonly heldIds: ReadonlySet<string>;
};

/** Null for a board that only this device has. */
export async function readKeeperStream({ rows }: BoardTurn): Promise<KeeperStream | null> {
  const anchor = (await rows.get('boards'))?.receiverAnchor;
  if (!anchor) return null;
  const { boardId, authority, created } = anchor;
  const epochs = installedEpochs(await rows.all('epochs'), anchor);
  const epoch = epochs.at(-1) as EpochRow;
  const records = boardScope(epoch.keys, boardId, 'record');
  const roomId = boardRoomId(anchor, epochs);
  const since = rekeySince(epochs);
  const held = (await rows.get('records', epoch.epoch))?.held ?? [];
  return {
    filters: [
      { kinds: [KINDS.ROOM_REKEY], authors: [authority], '#d': [roomId], ...(since !== undefined && { since }) },
      { kinds: [BOARD_RECORD_KIND], '#d': [records.id] },
    ],
    rekeys: { roomId, authority },
    created,
    epoch,
    records,
    heldIds: new Set(held.map(({ event }) => event.id)),
  };
}

/** For events of `BoardRelays`, which has checked their signatures. */
export function isNewsOfKeeper(event: NostrEvent, stream: KeeperStream): boolean {
  const { rekeys, created, epoch: held, records, heldIds } = stream;
  if (event.kind === KINDS.ROOM_REKEY) return isRekeyCandidate(event, rekeys) && isRekeyWithin(event);
  if (heldIds.has(event.id)) return false;
  const { boardId, epoch, keys, rekeyCreatedAt } = held;
  const sent = checkBoardEvent(event, {
    kind: BOARD_RECORD_KIND,
    boardId,
    epoch: keys,
    scope: records,
    rekeyCreatedAt,
    now: event.created_at,
    isVerified: true,
  });
  if (sent.status !== 'accepted' || sent.type !== 'r') return false;
  const { participant: outerParticipant, payload } = sent;
  const expected = { authority: rekeys.authority, boardId, epoch, created, outerParticipant };
  return checkBoardRecord(payload.rec, expected).ok || isFromNewerVersion(payload.rec, expected);
}
