import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { Rumor } from '../../../lib/gift-wrap/layers.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { buildInvitationRumor } from './chat-invitation.ts';
import { newChatRecord } from './chat-record.ts';
import type { PrivateChat } from './find-chats.ts';
import type { KeptChats } from './kept-chats.ts';

export type RoomsForTwo = {
  create(peer: string, name?: string): Promise<Pick<PrivateChat, 'roomId' | 'link'>>;
  /** Leaves nothing of a room to which nobody was invited. */
  discard(roomId: string): void;
};

export type ChatBeginnerNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly kept: Pick<KeptChats, 'all' | 'save' | 'remove'>;
  isBlocked(pubkey: string): boolean;
  readonly rooms: RoomsForTwo;
  /** A copy for each of the two. */
  seal(rumor: Rumor, peer: string): Promise<{ readonly theirs: NostrEvent; readonly mine: NostrEvent }>;
};

const BLOCKED = 'The room or contact permission changed.';

/**
 * Makes private chats. A signer may take minutes for the invitation, and the program may end meanwhile: so each is kept as begun
 * until it is sealed.
 */
export function createChatBeginner(
  life: Pick<Life, 'current'>,
  { account, clock, kept, rooms, isBlocked, seal }: ChatBeginnerNeeds,
) {
  async function discard(roomId: string): Promise<void> {
    rooms.discard(roomId);
    await kept.remove(roomId).catch((error) => console.warn('A chat without an invitation is still kept:', error));
  }

  return {
    /** The invitation waits to be sent. Rejects with the sentence to show, and leaves nothing then. */
    async begin(peer: string, name?: string): Promise<PrivateChat> {
      const { roomId, link } = await rooms.create(peer, name);
      const sentAt = nowSeconds(clock);
      try {
        const rumor = buildInvitationRumor({ sender: account, recipient: peer, roomId, link, sentAt });
        await kept.save(roomId, { ...newChatRecord(rumor), isBegun: true });
        const unsent = await seal(rumor, peer);
        if (!life.current() || isBlocked(peer)) throw new Error(BLOCKED);
        await kept.save(roomId, newChatRecord(rumor, unsent));
      } catch (error) {
        await discard(roomId);
        throw error;
      }
      return { roomId, link, sentAt, isSaved: true };
    },
    /** Those that were begun when the program ended. */
    async discardBegun(): Promise<void> {
      for (const [roomId, { isBegun }] of kept.all) if (isBegun) await discard(roomId);
    },
  };
}
