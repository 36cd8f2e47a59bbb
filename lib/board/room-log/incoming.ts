import { createBoardChunkAssembler } from '../../chat/board-chunks.ts';
import { type ChannelReading, createChannelReading } from '../../session/channel-reading.ts';
import type { RoomChannel } from '../../session/room-channel.ts';
import { type BoardChange, isBoardChange } from './board-change.ts';
import { withoutRemovals } from './in-pieces.ts';
import { inReadingOrder, READ_BEHIND_SECONDS } from './newcomers-copy.ts';

export type IncomingChange = BoardChange & { readonly isCurrent: boolean };

export type IncomingNeeds = {
  /** What relays had, in reading order. */
  onStored(changes: readonly IncomingChange[]): void;
  onChange(change: IncomingChange): void;
  /** A part of a change that is still on its way. */
  onPiece(): void;
};

/** What others write on the room's board. */
export function createIncoming(channel: RoomChannel, { onStored, onChange, onPiece }: IncomingNeeds): ChannelReading {
  const pieces = createBoardChunkAssembler();
  return createChannelReading<IncomingChange>(channel, {
    // a removed member can still write under the earlier keys, also under another name, and a board unlearns nothing
    isWanted: ({ board, isCurrent, participant }) =>
      board !== undefined && (isCurrent || channel.isMember(participant)),
    read({ board, participant, sentAt, isCurrent }) {
      const whole = board ? pieces.add(participant, board) : null;
      if (!whole) onPiece();
      if (!whole || !isBoardChange(whole.bytes)) return null;
      return { ...whole, bytes: withoutRemovals(whole.bytes), at: sentAt, isCurrent };
    },
    /** Down to a whole board, and a day behind it. */
    readsOn: (until, stored) => !stored.some(({ kind, at }) => kind === 'snapshot' && until < at - READ_BEHIND_SECONDS),
    onStored: (changes) => onStored(inReadingOrder(changes)),
    onItem: onChange,
    forget: pieces.clear,
  });
}
