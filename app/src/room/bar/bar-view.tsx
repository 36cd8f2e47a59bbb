import { render } from 'preact';

export type RoomBar = { readonly title: string; readonly who: string };

export type RoomBarActions = {
  /** Back to the list, with no room on screen. */
  leave(): void;
  invite(): void;
};

export function drawRoomBar(bar: HTMLElement, { title, who }: RoomBar, { leave, invite }: RoomBarActions): void {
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
