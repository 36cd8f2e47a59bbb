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
    /**
     * The person's key in the room from before they signed in, when they were there by name alone. On this device both keys are
     * one person.
     */
    readonly guest: string | null;
    /** Shows the person a status while they look at the room. A problem waits until they do. */
    say(status: Status): void;
  };

/** Adds the tools to the room itself: the object stays the same. */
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
