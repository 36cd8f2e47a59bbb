import type { RoomChange } from '../../../../lib/chat/change-history.ts';
import { type RoomLogo, watchRoomLogo } from '../../../../lib/chat/room-logo.ts';
import { type RoomName, watchRoomName } from '../../../../lib/chat/room-name.ts';
import type { ChangingRoom } from '../../../../lib/chat/watch-room-changes.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { tell } from '../../../../lib/session/session-context.ts';

export type AppearanceNeeds = {
  readonly clock: Clock;
  /** What `onName` and `onLogo` gave last, here or to whoever follows them in an open room. */
  readonly kept: { readonly name?: unknown; readonly logo?: unknown };
  onName(name: RoomName): void;
  onLogo(logo: RoomLogo): void;
  /** There may be something else to show. */
  onChange(): void;
};

/** What the people of a room call it, and the picture that they gave it. */
export type WatchedAppearance = {
  name(): RoomName | null;
  logo(): RoomLogo | null;
  /** Hands on what is to be kept for the next visit, when that has changed. */
  settle(): void;
  close(): void;
};

export function watchAppearance(
  room: ChangingRoom,
  { clock, kept, onName, onLogo, onChange }: AppearanceNeeds,
): WatchedAppearance {
  const options = { clock, random: () => 0, onChange };
  const name = watchRoomName(room, { ...options, kept: kept.name });
  const logo = watchRoomLogo(room, { ...options, kept: kept.logo });
  const settleName = handOn(name.current, onName);
  const settleLogo = handOn(logo.current, onLogo);
  return {
    name: name.current,
    logo: logo.current,
    settle() {
      settleName();
      settleLogo();
    },
    close() {
      name.close();
      logo.close();
    },
  };
}

function handOn<Change extends RoomChange>(current: () => Change | null, onNew: (change: Change) => void): () => void {
  let last = current()?.id;
  return () => {
    const change = current();
    if (!change || change.id === last) return;
    last = change.id;
    tell(() => onNew(change));
  };
}
