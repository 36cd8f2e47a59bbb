import { deriveScoped, type EpochKey } from '../../session/kit.ts';

/** The purpose of a key or an identifier of a board. */
export type BoardStream = 'signer' | 'uploader' | 'record' | 'update' | 'pointer' | 'snapshot';

/** A board in one of its epochs. */
export type BoardEpoch = {
  readonly boardId: string;
  readonly epoch: Pick<EpochKey, 'key'>;
};

const BOARD_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

/** Whether the value is a random UUID in lower case. */
export const isBoardId = (value: unknown): value is string => typeof value === 'string' && BOARD_ID.test(value);

export function assertBoardId(id: string): void {
  if (!isBoardId(id)) throw new Error(`invalid boardId: ${JSON.stringify(id)}`);
}

/** The identifier by which relays find a stream of the board, and the key under which it is sealed. */
export function boardScope(epoch: BoardEpoch['epoch'], boardId: string, stream: BoardStream) {
  assertBoardId(boardId);
  return deriveScoped(epoch, `plosket/v1/board/${boardId}/${stream}`);
}
