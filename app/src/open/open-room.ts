import type { Person } from '../account/person.ts';
import { guestBefore } from '../records/participant-key.ts';
import type { Status } from '../shell/status-line.ts';
import type { Page } from './page.ts';
import type { JoinedRoom, RoomContext } from './room-context.ts';

/** A room that the person is in, with the tools of the lives around it. What is registered with `onClose` ends with it. */
export type OpenRoom = RoomContext &
  JoinedRoom & {
    readonly person: Person;
    readonly page: Page;
    /** As whom the person was there by name alone, before they signed in. On this device that is themselves. */
    readonly guest: string | null;
    /** Tells the person how it stands, while they look at the room. A problem waits until they do. */
    say(status: Status): void;
  };

/** The room stays the object that it was. */
export function openRoom(room: RoomContext, joined: JoinedRoom, person: Person, page: Page): OpenRoom {
  let isShown = false;
  let unsaid: Status | null = null;
  page.stage.whileShown(room, (shown) => {
    isShown = true;
    shown.onClose(() => {
      isShown = false;
    });
    if (unsaid) page.showStatus(unsaid);
    unsaid = null;
  });
  const say = (status: Status) => {
    if (isShown) page.showStatus(status);
    else if (room.current() && status.kind === 'problem') unsaid = status;
  };
  const { roomId, participant } = joined.session;
  const guest = guestBefore(person.records, roomId, participant);
  return Object.assign(room, joined, { person, page, guest, say });
}
