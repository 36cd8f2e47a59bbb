import { isPrivateChat } from '../../../../lib/room/access/room-policy.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { shortNpub } from '../../account/short-npub.ts';
import { asTitle, labelsInRoom } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { keepRoomName, nameByPeople } from '../../records/kept-appearance.ts';
import { loadSavedRoom, type SavedRoom, writeSavedRoom } from '../../records/saved-room.ts';
import { roomTitle } from '../../records/saved-rooms.ts';
import { quietTitle } from '../bar/who-line.ts';

/** What the person calls a private chat. Nobody else hears of it. */
export type ChatName = {
  /** Null while it is called like the other one. */
  readonly own: string | null;
  /** An empty name takes theirs back. Throws the sentence to show. */
  choose(name: string): void;
};

const NOT_SAVED = 'Wait for this chat to be saved before naming it.';
const NOBODY_YET = 'Private chat';

/** Calls the chat on screen and in the list like the other one, or as the person has chosen. Null for any other room. */
export function nameChat(room: OpenRoom): ChatName | null {
  const { session, person, access } = room;
  const { roomId, participant: me } = session;
  const { records } = person;
  const other = access?.policy?.members?.find((member) => member !== me);
  if (!isPrivateChat(access?.policy, me) || other === undefined) return null;

  /** Null as long as only their key is known. */
  function calledOther(participant: string): string | null {
    const label = labelsInRoom(session)(participant);
    return label === shortNpub(participant) ? null : asTitle(label, participant);
  }

  function save(saved: SavedRoom): void {
    writeSavedRoom(records, saved);
    room.rename(roomTitle(saved));
  }

  function update(): void {
    const saved = loadSavedRoom(records, roomId);
    if (!saved) return;
    const called = calledOther(other as string);
    const name = (called && access?.policy?.quiet ? quietTitle(called) : called) ?? saved.name ?? NOBODY_YET;
    if (name !== saved.name) save({ ...saved, name });
    else room.rename(roomTitle(saved));
  }

  // one of the two may have named it for both, in an earlier version
  if (nameByPeople(records, roomId) !== null) keepRoomName(records, roomId, null);
  update();
  room.onClose(session.onChange(update));
  room.onClose(session.chat.onChange(update));
  return {
    get own() {
      return loadSavedRoom(records, roomId)?.chatLabel ?? null;
    },
    choose(name) {
      const saved = loadSavedRoom(records, roomId);
      if (!saved) throw new Error(NOT_SAVED);
      save({ ...saved, chatLabel: sanitiseDisplayName(name) ?? undefined });
    },
  };
}
