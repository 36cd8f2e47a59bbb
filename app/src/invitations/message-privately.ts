import type { Writer } from '../conversation/log/message-row.tsx';
import type { OpenRoom } from '../open/open-room.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import type { PeopleOffers } from '../people/pane/host.ts';
import type { RoomConversations } from '../room/conversations/room-conversations.ts';
import { otherInChat } from './chat-invitation.ts';
import type { PrivateChats } from './private-chats.ts';
import { sealedLinks } from './sealed-link.ts';

export type PrivateMessagesNeeds = {
  /** Null for whoever is here by name alone: others would learn of their account. */
  readonly chats: PrivateChats | null;
  readonly offers: Pick<PeopleOffers, 'current'>;
  readonly directory: PageInbox['directory'];
  /** Says it in the room. */
  readonly invite: RoomConversations['invite'];
  isBlocked(participant: string): boolean;
};

/**
 * Gives what opens a chat with somebody in the room, for the two alone, or the sentence why it did not open. Null for whom there can be
 * none.
 */
export function privateMessages(
  room: OpenRoom,
  { chats, offers, directory, invite, isBlocked }: PrivateMessagesNeeds,
): (person: Writer) => (() => Promise<string | null>) | null {
  const { session, access } = room;
  const { participant: me } = session;
  const isPrivateChat = otherInChat({ policy: access?.policy ?? null }, me) !== null;
  const isAgent = (participant: string) =>
    session.participants().some((each) => each.agent && each.participant === participant);

  /** Whoever publishes no inbox would not hear of it otherwise. The others in the room learn that they were invited, not where to. */
  async function start(chats: PrivateChats, { participant, name }: Writer): Promise<void> {
    if (chats.with(participant)) return;
    const { roomId, link } = await chats.start(participant, name);
    const found = await directory.lookUp([participant]);
    if (found.get(participant)?.relays.length) return;
    const sealed = await sealedLinks(room).seal(participant, link);
    await invite('Started a private conversation', { to: participant, room: roomId, link: sealed });
  }

  return (other) => {
    const { participant, name } = other;
    const { invitePrivateChat } = offers.current;
    const isPossible = participant !== me && !isPrivateChat && !isAgent(participant) && !isBlocked(participant);
    if (!chats || !invitePrivateChat || !isPossible) return null;
    return async () => {
      await start(chats, other);
      return invitePrivateChat({ pubkey: participant, name }, () => {});
    };
  };
}
