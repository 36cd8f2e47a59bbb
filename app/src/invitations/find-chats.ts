import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import { isRoomOver, type SavedRoom } from '../records/saved-room.ts';
import { otherInChat } from './chat-invitation.ts';
import { invitationIn } from './chat-record.ts';
import type { KeptChats } from './kept-chats.ts';
import { type ChatCandidate, chooseChat } from './which-chat.ts';

/** Where this person and another one write to each other, both in Quendle. */
export type PrivateChat = {
  readonly roomId: string;
  readonly link: string;
  readonly sentAt: Seconds;
  /** It stands in the list of rooms. */
  readonly isSaved: boolean;
};

export type FoundChat = PrivateChat &
  ChatCandidate & {
    /** By this person. The other one knows nothing of either. */
    readonly isDeclined: boolean;
    readonly isForgotten: boolean;
  };

export type ChatFinderNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly kept: Pick<KeptChats, 'all'>;
  /** The person has forgotten it, on any of their devices. */
  isForgotten(roomId: string): boolean;
};

type WithPeer = readonly [peer: string, chat: FoundChat];

/** Gives the chat that both choose, by the other person: one in the list of rooms, or one to which either has invited the other. */
export function createChatFinder({ account, clock, kept, isForgotten }: ChatFinderNeeds) {
  /** With whom the rooms of these links are private chats. */
  const others = new Map<string, string | null>();

  function otherIn(link: string): string | null {
    const known = others.get(link);
    if (known !== undefined) return known;
    const other = readOther(link, account);
    others.set(link, other);
    return other;
  }

  function invitedChats(saved: ReadonlyMap<string, SavedRoom>): readonly WithPeer[] {
    return [...kept.all].flatMap(([roomId, record]): readonly WithPeer[] => {
      const { sender, recipient, link, sentAt } = invitationIn(record, account);
      const { usedAt, isBegun, isDeclined } = record;
      const peer = sender === account ? recipient : sender;
      const room = saved.get(roomId);
      // anybody can name a room in which this person is with others
      if (isBegun || (room && otherIn(room.link) !== peer)) return [];
      const chat = {
        roomId,
        sentAt,
        usedAt,
        isDeclined,
        inviter: sender,
        link: room?.link ?? link,
        isSaved: room !== undefined,
        isForgotten: !room && isForgotten(roomId),
      };
      return [[peer, chat]];
    });
  }

  /** Another device of this person's may have the invitation. */
  function chatWithoutInvitation({ roomId, link, startsAt, openedAt }: SavedRoom): readonly WithPeer[] {
    const peer = kept.all.get(roomId)?.isBegun ? null : otherIn(link);
    if (!peer) return [];
    const chat = {
      roomId,
      link,
      sentAt: startsAt ?? openedAt,
      usedAt: new Map(),
      inviter: null,
      isSaved: true,
      isDeclined: false,
      isForgotten: false,
    };
    return [[peer, chat]];
  }

  return (rooms: readonly SavedRoom[]): ReadonlyMap<string, FoundChat> => {
    const now = nowSeconds(clock);
    const saved = new Map(rooms.map((room) => [room.roomId, room]));
    const invited = invitedChats(saved);
    const known = new Set(invited.map(([, { roomId }]) => roomId));
    const elsewhere = rooms.filter(({ roomId }) => !known.has(roomId)).flatMap(chatWithoutInvitation);
    const byPeer = new Map<string, FoundChat[]>();
    for (const [peer, chat] of [...invited, ...elsewhere]) {
      const room = saved.get(chat.roomId);
      if (!room || !isRoomOver(room, now)) byPeer.set(peer, [...(byPeer.get(peer) ?? []), chat]);
    }
    return new Map(
      [...byPeer].flatMap(([peer, chats]) => {
        const chat = chooseChat(chats);
        return chat ? [[peer, chat]] : [];
      }),
    );
  };
}

function readOther(link: string, account: string): string | null {
  const room = readLink(link);
  return room && otherInChat(room, account);
}
