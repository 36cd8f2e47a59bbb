/*
 * Leads to a quiet chat for two with somebody in the room, making it on the first press and
 * returning to it later. quietMessages first rules out people who cannot be written to, then gives
 * a function that looks for a saved chat with that person, tells them of it if they were never
 * told, or starts a new one, and finally opens the link. The saved rooms and the record of invited
 * people are what connects one press to the next. The record is written after the invitation was
 * sent, which is how an announced chat is told from a half-made one.
 */
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import { conversationRelays } from '../../../lib/nostr/inbox-relays.ts';
import type { Writer } from '../conversation/log/message-row.tsx';
import { createRoomFlow } from '../joining/create/create-room.ts';
import { madeHere } from '../joining/link/keeper-key.ts';
import type { WaysIn } from '../joining/ways-in.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import { invitedPeople, noteInvited } from '../records/invited-people.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import { forgetSavedRoom } from '../records/saved-rooms.ts';
import { quietTitle } from '../room/bar/who-line.ts';
import type { RoomConversations } from '../room/conversations/room-conversations.ts';
import type { RoomList } from '../rooms/list/room-list.ts';
import { otherInQuietChat, privateChatPolicy } from './chat-invitation.ts';
import { inboxesOf } from './inboxes-of.ts';
import { sealedLinks } from './sealed-link.ts';

export type QuietMessagesNeeds = {
  readonly list: Pick<RoomList, 'rooms'>;
  readonly ways: Pick<WaysIn, 'open'>;
  readonly inbox: PageInbox;
  readonly conversations: Pick<RoomConversations, 'invite' | 'note'>;
  isBlocked(participant: string): boolean;
  /** Whether this person is one of the room's admins. They may write to anybody's agent, and others to their own. */
  isAdmin(): boolean;
};

type QuietChat = Pick<SavedRoom, 'roomId' | 'link'>;

const CHANGED = 'The room or contact permission changed.';

/**
 * Gives what begins a quiet chat with somebody in the room, or leads back to it. Null for whom there can be none. Its link cannot
 * go by the inboxes of private chats, so the other one finds it in this room alone.
 */
export function quietMessages(
  room: OpenRoom,
  { list, ways, inbox, conversations, isBlocked, isAdmin }: QuietMessagesNeeds,
): (person: Writer) => (() => Promise<null>) | null {
  const { session, access, person, page, transport } = room;
  const { participant: me } = session;
  const { records } = person;
  const { clock, relays, linkBase: base } = page;
  const createRoom = createRoomFlow({ store: records, clock, relays, participant: () => me, base });

  // Recognises a chat by the policy inside its saved link, not by its title.
  const isTheirs = (participant: string) => (saved: SavedRoom) =>
    otherInQuietChat(readLink(saved.link)?.policy, me) === participant;
  // Oldest first: openedAt 5 against 9 gives -4. Equal times fall back to the room id, so the
  // choice does not depend on the order of the list.
  const byAge = (a: SavedRoom, b: SavedRoom) => a.openedAt - b.openedAt || (a.roomId < b.roomId ? -1 : 1);

  async function relaysWith(participant: string): Promise<readonly string[]> {
    // Inboxes are looked up only when the person is in this room under their account's key.
    // Otherwise both lists are empty and only this room's relays are handed on.
    const [theirs = [], mine = []] = person.pubkey === me ? await inboxesOf(inbox, participant, me) : [];
    // A relay counts only if it is used for both reading and writing; one with read true and write
    // false is dropped.
    const here = transport.describe().flatMap(({ url, read, write }) => (read && write ? [url] : []));
    return conversationRelays({ theirs, mine, fallback: here });
  }

  async function start({ participant, name }: Writer): Promise<Pick<QuietChat, 'link'>> {
    const policy = { ...privateChatPolicy(me, participant), quiet: true } as const;
    const chat = { policy, relays: await relaysWith(participant) };
    const { access, link } = await createRoom(
      { name: quietTitle(name), asks: false, lifetime: null, chat },
      room.signal,
    );
    const { roomId } = access;
    try {
      await invite({ participant, name }, { roomId, link });
    } catch (error) {
      // The room was saved before the other one was told. Forgetting it and its relay choices lets
      // the next press begin anew, and the error still reaches whoever pressed.
      forgetSavedRoom(records, roomId);
      relays.choices.forgetRoom(roomId);
      throw error;
    }
    return { link };
  }

  // Serves a new chat and one found untold. A rejection makes start forget its new room, while a
  // chat found in the list stays saved for another try.
  async function invite({ participant, name }: Writer, { roomId, link }: QuietChat): Promise<void> {
    const sealed = await sealedLinks(room).seal(participant, link);
    // Both can change while the link is being sealed, so they are checked right before sending.
    if (!room.current() || isBlocked(participant)) throw new Error(CHANGED);
    await conversations.invite('Started a private conversation', { to: participant, room: roomId, link: sealed });
    // Must follow the sending: recorded earlier, a failed invitation would count as told and
    // isSecret would not have it repeated.
    noteInvited(records, roomId, participant);
    conversations.note(`You started a quiet conversation with ${name}.`, nowSeconds(clock));
  }

  /** The program has ended between making the room and telling the other one of it. */
  function isSecret({ roomId, link, joinedAs }: SavedRoom, participant: string): boolean {
    // A link that cannot be read gives a null authority, so its room does not count as made here
    // and nobody is told of it again.
    const { authority = null } = readLink(link) ?? {};
    const isOwn = authority !== null && madeHere(records, authority) !== undefined;
    return isOwn && joinedAs === undefined && !invitedPeople(records, roomId).includes(participant);
  }

  return (other) => {
    const { participant, name } = other;
    const agent = session.participants().find((each) => each.agent && each.participant === participant);
    // Ownership counts only with the strength 'proof'. An agent that names this person as owner
    // with any other strength is treated as somebody else's, which only an admin may write to.
    const isOwn = agent?.owner?.strength === 'proof' && agent.owner.principal === me;
    const isOthers = agent !== undefined && !isOwn && !isAdmin();
    // A room whose policy names exactly two members offers no further chat of this kind.
    const isChat = access?.policy?.members?.length === 2;
    if (participant === me || isOthers || isChat || isBlocked(participant)) return null;
    return async () => {
      // Read when pressed, not when the function was given, so a chat made in between is found.
      // filter returns a new array, so sorting leaves the room list as it was.
      const [chat] = list.rooms.filter(isTheirs(participant)).sort(byAge);
      // Awaited before the chat opens: if the other one cannot be told, the press rejects and
      // nothing is opened.
      if (chat && isSecret(chat, participant)) await invite(other, chat);
      const { link } = chat ?? (await start(other));
      ways.open(link, quietTitle(name), true);
      return null;
    };
  };
}
