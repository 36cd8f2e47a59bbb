import { BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND, type PartedType } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { checkBoardEvent, type ExpectedBoardEvent } from '../wire/check-event.ts';
import type { Payloads } from '../wire/payloads.ts';
import { SnapshotWireError, type StoredEvent } from './stored-events.ts';

/** An event that brings a part of an edit, of a member's note or of a snapshot, with its sender. */
export type StreamPart<Type extends PartedType = PartedType> = {
  [Each in Type]: StoredEvent & {
    readonly type: Each;
    readonly participant: string;
    readonly device: string;
    readonly payload: Payloads[Each];
  };
}[Type];

const STREAMS = { [BOARD_UPDATE_KIND]: 'update', [BOARD_SNAPSHOT_KIND]: 'pointer' } as const;

/** What holds for every event in one of the streams of the board's current epoch. */
export function streamScope(anchor: BoardAnchor, kind: keyof typeof STREAMS): Omit<ExpectedBoardEvent, 'now'> {
  const { boardId, currentEpoch, epochs } = anchor;
  const held = epochs.find(({ keys }) => keys.epoch === currentEpoch);
  if (!held) throw new SnapshotWireError(`${currentEpoch === 0 ? 'epoch-zero' : 'current epoch'} key is absent`);
  const { keys, rekeyCreatedAt } = held;
  if (currentEpoch > 0 && rekeyCreatedAt === undefined) {
    throw new SnapshotWireError('current epoch rekey time is absent');
  }
  return { kind, boardId, epoch: keys, rekeyCreatedAt, scope: boardScope(keys, boardId, STREAMS[kind]) };
}

/** Null for all but parts by members. Those that are dated ahead wait until they come again. */
export function authenticateStreamEvent(stored: StoredEvent, expected: ExpectedBoardEvent): StreamPart | null {
  const event = checkBoardEvent(stored.event, expected);
  if (event.status !== 'accepted') return null;
  const { type, participant, device, payload } = event;
  // a part's own type says which payload it has
  return type === 'u' || type === 'm' || type === 's'
    ? ({ ...stored, type, participant, device, payload } as StreamPart)
    : null;
}

/** Each part once, with all relays that gave it. */
export function collectAuthenticatedParts(
  events: readonly StoredEvent[],
  expected: ExpectedBoardEvent,
): readonly StreamPart[] {
  const parts = new Map<string, StreamPart>();
  for (const stored of events) {
    const known = parts.get(stored.event.id);
    const part = known
      ? { ...known, relays: [...new Set([...known.relays, ...stored.relays])] }
      : authenticateStreamEvent(stored, expected);
    if (part) parts.set(stored.event.id, part);
  }
  return [...parts.values()];
}
