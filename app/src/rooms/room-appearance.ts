import { type RoomChange, readKeptChange } from '../../../lib/chat/change-history.ts';
import { CONTROL_CHANNEL } from '../../../lib/chat/logo-image.ts';
import { type RoomLogo, watchRoomLogo } from '../../../lib/chat/room-logo.ts';
import { type RoomName, watchRoomName } from '../../../lib/chat/room-name.ts';
import type { ChangingRoom } from '../../../lib/chat/watch-room-changes.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { StillImage } from '../../../lib/room/wire/roster-profile.ts';
import { sayWithKey } from '../conversation/send/say-with-key.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { keepRoomLogo, keepRoomName, keptRoomLogo, keptRoomName } from '../records/kept-appearance.ts';
import { loadSavedRoom, type SavedRoom } from '../records/saved-room.ts';
import { roomTitle } from '../records/saved-rooms.ts';
import type { PersonStore } from '../records/stores.ts';
import { type ChatName, nameChat } from '../room/details/chat-name.ts';

/** What the people of a room call it, and the picture that they gave it. */
export interface RoomAppearance {
  /** The name that its people gave the room. Null while only the link names it, and in private chats. */
  readonly name: string | null;
  /** The room's logo. Null for none, undefined while this device does not know. */
  readonly logo: StillImage | null | undefined;
  /** Renames the room for all its members, or a private chat for this person alone. Throws the sentence to show. */
  rename(name: string): Promise<unknown>;
  /** Gives the room another logo for all its members. Null takes it away. Rejects with the sentence to show. */
  replaceLogo(image: StillImage | null): Promise<unknown>;
  /** Keeps what is new for the next visit. */
  keep(): void;
  close(): void;
}

export type AppearanceNeeds = {
  readonly clock: Clock;
  readonly random: () => number;
  readonly kept: KeptAppearance;
  /** In a private chat, each of the two people chooses their own name for it. */
  readonly isPrivateChat?: boolean;
  /** Called when the name or the logo changes, but not for what is known when `followAppearance` returns. */
  onChange(): void;
};

/** The name and the logo that this device remembers. `followAppearance` checks them anew. */
export type KeptAppearance = {
  readonly name?: unknown;
  readonly logo?: unknown;
  /** Keeps the room's name. Null when the member who gave the last one does not belong to the room any more. */
  keepName(name: RoomName | null): void;
  keepLogo(logo: RoomLogo | null): void;
};

/** Follows the name and the logo of a room that the person is in, or that is only watched. */
export function followAppearance(
  room: ChangingRoom,
  { clock, random, kept, isPrivateChat = false, onChange }: AppearanceNeeds,
): RoomAppearance {
  let isKnown = false;
  const options = { clock, random, onChange: () => isKnown && onChange() };
  const name = isPrivateChat ? null : watchRoomName(room, { ...options, kept: kept.name });
  const logo = watchRoomLogo(room, { ...options, kept: kept.logo });
  const keepName = name && whenNew(kept.name, name.current, kept.keepName);
  const keepLogo = whenNew(kept.logo, logo.current, kept.keepLogo);
  isKnown = true;
  return {
    get name() {
      return name?.current()?.name ?? null;
    },
    get logo() {
      return logo.current()?.image;
    },
    replaceLogo: logo.replace,
    async rename(next) {
      await name?.rename(next);
    },
    keep() {
      keepName?.();
      keepLogo();
    },
    close() {
      name?.close();
      logo.close();
    },
  };
}

/** The appearance of a room that the person is in. `chatName` is what they call a private chat. */
export type OpenRoomAppearance = RoomAppearance & { readonly chatName: ChatName | null };

/**
 * Follows how a room looks, and shows it so on screen: its link keeps the name that it had when it was made. Ends with the room.
 */
export function followOpenRoomAppearance(room: OpenRoom, onChange: () => void): OpenRoomAppearance {
  const { session, person, page } = room;
  const { clock, random } = page;
  const kept = keptAppearance(person.records, session.roomId, (saved) => room.rename(roomTitle(saved)));
  const chatName = nameChat(room);
  const isPrivateChat = chatName !== null;
  const appearance = followAppearance(session, { clock, random, kept, isPrivateChat, onChange: show });
  const { rename, replaceLogo } = appearance;
  room.onClose(appearance.close);

  function show(): void {
    appearance.keep();
    if (appearance.name !== null) room.rename(appearance.name);
    room.changeLogo(appearance.logo ?? null);
    onChange();
  }

  show();
  if (!isPrivateChat) {
    void sayFirstName(room, appearance).catch((error) =>
      console.warn('A room’s name was not said, and will be later:', error),
    );
  }
  return Object.assign(appearance, {
    chatName,
    rename: async (name: string) => (chatName ? chatName.choose(name) : sayWithKey(session, () => rename(name))),
    replaceLogo: (image: StillImage | null) => sayWithKey(session, () => replaceLogo(image)),
  });
}

/** A link to a home node has no name in it, so that other members know only what the room's keeper says there. */
async function sayFirstName({ session, access, current }: OpenRoom, appearance: RoomAppearance): Promise<void> {
  if (!access?.node || !access.startedHere || access.name === null) return;
  await session.channel(CONTROL_CHANNEL).firstAnswer;
  if (current() && appearance.name === null) await appearance.rename(access.name);
}

/**
 * What this device remembers of a room's appearance. `onNameless` is told when the kept name no longer holds: the saved room then
 * has that of its link again.
 */
export const keptAppearance = (
  store: PersonStore,
  roomId: string,
  onNameless: (saved: SavedRoom) => void,
): KeptAppearance => ({
  name: keptRoomName(store, roomId),
  logo: keptRoomLogo(store, roomId),
  keepName(name) {
    keepRoomName(store, roomId, name);
    const saved = name ? null : loadSavedRoom(store, roomId);
    if (saved) onNameless(saved);
  },
  keepLogo: (logo) => keepRoomLogo(store, roomId, logo),
});

/**
 * Keeps a change when it is new. One that its member has repeated under a newer key is new as well: it goes on counting when they
 * no longer belong to the room.
 */
function whenNew<Change extends RoomChange>(
  before: unknown,
  current: () => Change | null,
  keep: (change: Change | null) => void,
): () => void {
  let kept = readKeptChange(before);
  return () => {
    const change = current();
    if (change?.id === kept?.id && change?.by === kept?.by && change?.stream === kept?.stream) return;
    kept = change;
    keep(change);
  };
}
