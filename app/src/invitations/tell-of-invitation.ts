import { labelsInRoom } from '../conversation/log/person-label.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { NO_TITLE } from '../people/pane/host.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import type { RoomConversations } from '../room/conversations/room-conversations.ts';
import { otherInChat } from './chat-invitation.ts';
import type { PrivateChats } from './private-chats.ts';

export const NOT_CONFIRMED =
  'Some invitations are not confirmed. They are kept encrypted on this device; retry when connected.';

/** Whoever has begun a private chat reads there what became of their invitation, until somebody has written. */
export function tellOfInvitation(
  room: OpenRoom,
  chats: Pick<PrivateChats, 'sentTo' | 'onChange'>,
  note: RoomConversations['note'],
): void {
  const { session, access, person, say } = room;
  const peer = otherInChat({ policy: access?.policy ?? null }, session.participant);
  let told: 'late' | 'sent' | null = null;

  /** The chat may be called like them already, before they have told it their name. */
  function nameOf(participant: string): string {
    const title = loadSavedRoom(person.records, session.roomId)?.name;
    return labelsInRoom(session)(participant, title === NO_TITLE ? undefined : title);
  }

  function look(): void {
    const invitation = session.chat.messages().length === 0 ? chats.sentTo(session.roomId) : null;
    if (!peer || !invitation || invitation.state === 'sending' || told === 'sent' || told === invitation.state) return;
    told = invitation.state;
    if (told === 'late') say({ kind: 'problem', text: NOT_CONFIRMED });
    else note(`${nameOf(peer)} was invited.`, invitation.sentAt);
  }

  room.onClose(chats.onChange(look));
  void session.chat.firstAnswer.then(() => room.current() && look());
}
