import { render } from 'preact';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { CALL_BUTTONS, type CallAction } from '../../calls/call-words.ts';

export type RoomBar = {
  readonly title: string;
  readonly who: string;
  /** What the call button does. */
  readonly action: CallAction;
  readonly isStarting: boolean;
};

export type RoomBarActions = {
  /** Back to the list, with no room on screen. */
  leave(): void;
  call(): void;
  invite(): void;
  search(): void;
  details(): void;
};

export function drawRoomBar(
  bar: HTMLElement,
  { title, who, action, isStarting }: RoomBar,
  { leave, call, invite, search, details }: RoomBarActions,
): void {
  const button = CALL_BUTTONS[action];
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
        id="callToggle"
        class="icon-button"
        type="button"
        data-stance={action}
        aria-label={button.text}
        aria-busy={isStarting}
        title={button.title}
        onClick={call}
      >
        <Icon name={action === 'leave' ? 'hangup' : 'phone'} />
      </button>
      <button class="icon-button" type="button" aria-label="Search in room" title="Search in room" onClick={search}>
        <Icon name="search" />
      </button>
      <button class="icon-button" type="button" aria-label="Room info" title="Room info" onClick={details}>
        <Icon name="info" />
      </button>
      <button type="button" onClick={invite}>
        Invite
      </button>
      <button class="icon-button close-room" type="button" aria-label="Close this room" onClick={leave}>
        <Icon name="close" />
      </button>
    </>,
    bar,
  );
}
