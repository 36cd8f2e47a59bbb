import { isHexKey, isWholeNumber } from '../../check.ts';
import { isEpoch } from '../../room/room-keys.ts';
import type { EpochKey } from '../../session/kit.ts';
import { isBoardId } from '../encoding/scope.ts';
import type { ReceiverAnchor } from '../store/board-rows.ts';
import { type Checked, checked, must } from '../wire/checked.ts';

/** The basis of this device's trust in a board, with the keys that it holds. */
export type BoardAnchor = Omit<ReceiverAnchor, 'generation' | 'roomId'> & { readonly epochs: readonly HeldEpoch[] };

export type HeldEpoch = {
  readonly keys: EpochKey;
  /** The rekey that opened the epoch, and its date in seconds. A board's first epoch has none. */
  readonly winnerId?: string | undefined;
  readonly rekeyCreatedAt?: number | undefined;
};

export const checkBoardAnchor = (anchor: BoardAnchor): Checked<BoardAnchor> =>
  checked(() => {
    const { boardId, authority, created, firstHeldEpoch: first, currentEpoch: current, epochs } = anchor;
    const isSpan = isEpoch(first) && isEpoch(current) && first <= current;
    const isAnchor = isBoardId(boardId) && isHexKey(authority) && isDate(created) && isSpan;
    must(isAnchor, 'invalid durable receiver anchor');
    const held = new Set(epochs.map(({ keys }) => keys.epoch));
    const areWithin = [...held].every((epoch) => isEpoch(epoch) && epoch >= first && epoch <= current);
    const areEpochs = held.size === epochs.length && areWithin && epochs.every(isHeldEpoch);
    must(areEpochs, 'invalid durable epoch anchor');
    must(held.has(first) && held.has(current), 'anchor endpoints are missing');
    return anchor;
  });

const isHeldEpoch = ({ keys, winnerId, rekeyCreatedAt }: HeldEpoch) =>
  isHexKey(keys.id) && keys.key.length === 32 && (keys.epoch === 0 || (isHexKey(winnerId) && isDate(rekeyCreatedAt)));

const isDate = (value: unknown) => isWholeNumber(value) && value >= 0;
