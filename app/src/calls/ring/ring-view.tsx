import { render } from 'preact';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { NO_CALLS_HERE } from '../call-words.ts';

type Caller = {
  readonly caller: string;
  readonly name: string;
  readonly photo: StillImage | null;
  /** The title of the room, where it is not in sight and bears another name than the caller. */
  readonly room?: string | undefined;
};

/** Somebody is calling, or a call goes on that nobody answered here. */
export type CallNotice = ({ readonly kind: 'ring' } & Caller) | { readonly kind: 'on'; readonly text: string };

export type CallNoticeActions = {
  /** Null where this browser has no calls. */
  readonly join: (() => void) | null;
  dismiss(): void;
};

const NO_ACTIONS: CallNoticeActions = { join: null, dismiss() {} };

export function drawCallNotice(element: HTMLElement, notice: CallNotice | null, actions = NO_ACTIONS): void {
  const { join } = actions;
  const banner = (text: string) => (
    <p id="callBanner" class="call-banner in-call">
      {join ? text : `${text}. ${NO_CALLS_HERE}`}
      {join && (
        <button id="joinCall" type="button" onClick={join}>
          Join call
        </button>
      )}
    </p>
  );
  render(notice && (notice.kind === 'ring' ? <Ring {...notice} {...actions} /> : banner(notice.text)), element);
}

const Ring = ({ caller, name, photo, room, join, dismiss }: Caller & CallNoticeActions) => (
  <section
    class="call-ring in-call"
    role="alertdialog"
    aria-label={`${name} is calling`}
    onKeyDown={({ key }) => key === 'Escape' && dismiss()}
  >
    <RoomAvatar roomId={caller} title={name} logo={photo} />
    <h2>
      <bdi>{name}</bdi> is calling
      {room && (
        <span class="hint" dir="auto">
          {room}
        </span>
      )}
    </h2>
    {!join && <p>{NO_CALLS_HERE}</p>}
    <button type="button" onClick={dismiss}>
      Not now
    </button>
    {join && (
      <button class="primary with-icon" type="button" onClick={join}>
        <Icon name="phone" />
        Join call
      </button>
    )}
  </section>
);
