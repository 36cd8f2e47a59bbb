import { render } from 'preact';

export type RoomBar = { readonly title: string; readonly who: string };

export type RoomBarActions = {
  /** Back to the list, with no room on screen. */
  leave(): void;
  invite(): void;
  search(): void;
  details(): void;
};

export function drawRoomBar(
  bar: HTMLElement,
  { title, who }: RoomBar,
  { leave, invite, search, details }: RoomBarActions,
): void {
  render(
    <>
      <button class="icon-button to-list" type="button" aria-label="Back to rooms" onClick={leave}>
        <svg viewBox="0 0 16 16" aria-hidden="true">
          <path d="M10 3 5 8l5 5" />
        </svg>
      </button>
      <div class="room-names">
        <h1 id="roomTitle" dir="auto" title={title}>
          {title}
        </h1>
        <p id="roomWho">{who}</p>
      </div>
      <button class="icon-button" type="button" aria-label="Search in room" title="Search in room" onClick={search}>
        <svg viewBox="0 0 16 16" aria-hidden="true">
          <path d="M7 2.5a4.5 4.5 0 1 0 0 9 4.5 4.5 0 0 0 0-9M10.5 10.5l3.5 3.5" />
        </svg>
      </button>
      <button class="icon-button" type="button" aria-label="Room info" title="Room info" onClick={details}>
        <svg viewBox="0 0 16 16" aria-hidden="true">
          <path d="M8 1.75a6.25 6.25 0 1 0 0 12.5 6.25 6.25 0 0 0 0-12.5M8 7.25v4M8 4.75v.01" />
        </svg>
      </button>
      <button type="button" onClick={invite}>
        Invite
      </button>
      <button class="icon-button close-room" type="button" aria-label="Close this room" onClick={leave}>
        <svg viewBox="0 0 16 16" aria-hidden="true">
          <path d="m4 4 8 8M12 4l-8 8" />
        </svg>
      </button>
    </>,
    bar,
  );
}
