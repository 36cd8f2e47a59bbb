import { render } from 'preact';
import { Icon } from '../../../../lib/ui/icons.tsx';

import { MoreMenu } from './more-menu.tsx';

export type RoomBar = { readonly title: string; readonly who: string };

export type RoomBarActions = {
  /** Back to the list, with no room on screen. */
  leave(): void;
  invite(): void;
  search(): void;
  details(): void;
  /** For good, not only off the screen. */
  leaveRoom(): void;
};

export function drawRoomBar(
  bar: HTMLElement,
  { title, who }: RoomBar,
  { leave, invite, search, details, leaveRoom }: RoomBarActions,
): void {
  render(
    <>
      <button class="icon-button to-list" type="button" aria-label="Back to rooms" onClick={leave}>
        <Icon name="back" />
      </button>
      <div class="room-names">
        <h1 id="roomTitle" dir="auto" title={title}>
          {title}
        </h1>
        <p id="roomWho">{who}</p>
      </div>
      <button
        class="icon-button in-wide-bar"
        type="button"
        aria-label="Search in room"
        title="Search in room"
        onClick={search}
      >
        <Icon name="search" />
      </button>
      <button class="icon-button in-wide-bar" type="button" aria-label="Room info" title="Room info" onClick={details}>
        <Icon name="info" />
      </button>
      <button type="button" onClick={invite}>
        Invite
      </button>
      <MoreMenu search={search} details={details} invite={invite} leaveRoom={leaveRoom} />
      <button class="icon-button close-room" type="button" aria-label="Close this room" onClick={leave}>
        <Icon name="close" />
      </button>
    </>,
    bar,
  );
}
