import { type ComponentChildren, type RefObject, render, type VNode } from 'preact';
import { useRef } from 'preact/hooks';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { CALL_BUTTONS } from '../../calls/call-words.ts';
import type { RoomCall } from '../../calls/room-call.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { MoreMenu, type MoreMenuActions } from './more-menu.tsx';

export type RoomBar = Pick<RoomContext, 'title' | 'logo'> & {
  /** Null until the link has been read. */
  readonly roomId: string | null;
  /** Which conversation is open, and who is here now. */
  readonly who: ComponentChildren;
  /** How long the room has left, when it has an end. */
  readonly ends: VNode | null;
};

export type RoomBarActions = {
  /** Back to the list, with no room on screen. */
  leave(): void;
  /** Null while the person is not in the room. */
  readonly inRoom: InRoom | null;
};

type InRoom = Omit<MoreMenuActions, 'call'> & {
  readonly call: Pick<RoomCall, 'isPossible' | 'action' | 'isStarting' | 'press' | 'toggleScreenShare'>;
  /** The call puts here how it can be shown. */
  readonly callViews: RefObject<HTMLDivElement | null>;
};

export function drawRoomBar(
  bar: HTMLElement,
  { title, logo, roomId, who, ends }: RoomBar,
  { leave, inRoom }: RoomBarActions,
): void {
  render(
    <>
      <button class="icon-button to-list" type="button" aria-label="Back to rooms" onClick={leave}>
        <Icon name="back" />
      </button>
      <RoomAvatar id="roomBarAvatar" roomId={roomId} title={title} logo={logo} />
      <div class="room-names">
        <h1 id="roomTitle" dir="auto" title={title}>
          {title}
        </h1>
        <div class="room-line">
          <p id="roomWho">{who}</p>
          {ends}
        </div>
      </div>
      {inRoom && <RoomButtons {...inRoom} />}
      <button class="icon-button close-room" type="button" aria-label="Close this room" onClick={leave}>
        <Icon name="close" />
      </button>
    </>,
    bar,
  );
}

function RoomButtons({ call, callViews, ...others }: InRoom) {
  const search = useRef<HTMLButtonElement>(null);
  return (
    <>
      <div id="callView" class="callView" ref={callViews} />
      {/* first of the buttons: it goes when the call shows its own one, and a late press must not meet another in its place */}
      {call.isPossible && <CallButton call={call} />}
      <button
        id="roomBoardButton"
        class="icon-button in-wide-bar"
        type="button"
        aria-label="Board"
        aria-expanded={others.board.isOpen}
        title="Board"
        onClick={others.board.toggle}
      >
        <Icon name="board" />
      </button>
      <button
        ref={search}
        class="icon-button in-wide-bar"
        type="button"
        aria-label="Search in room"
        title="Search in room"
        onClick={others.search}
      >
        <Icon name="search" />
      </button>
      <button
        class="icon-button in-wide-bar"
        type="button"
        aria-label="Room info"
        title="Room info"
        onClick={others.details}
      >
        <Icon name="info" />
      </button>
      {others.invite && (
        <button class="invite" type="button" onClick={others.invite}>
          Invite
        </button>
      )}
      <MoreMenu {...others} call={call} isSearchInBar={() => search.current?.checkVisibility() ?? false} />
    </>
  );
}

function CallButton({ call: { action, isStarting, press } }: Pick<InRoom, 'call'>) {
  const { text, title } = CALL_BUTTONS[action];
  return (
    <button
      id="callToggle"
      class="icon-button"
      type="button"
      data-stance={action}
      aria-label={text}
      aria-busy={isStarting}
      title={title}
      // the second press of a double click would leave the call that the first one has joined
      onClick={({ detail }) => detail > 1 || press()}
    >
      <Icon name={action === 'leave' ? 'hangup' : 'phone'} />
    </button>
  );
}
