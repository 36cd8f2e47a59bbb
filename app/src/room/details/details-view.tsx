import type { ComponentChildren } from 'preact';
import { NOTIFY_LABELS } from '../../../../lib/menu-commands.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../../lib/ui/menu.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { notificationSections } from '../../notifications/notifications-menu.ts';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';
import type { RoomPlace } from './room-places.ts';

/** The parts of a room's first page, from the top. */

type RoomCardProps = {
  readonly roomId: string;
  readonly title: string;
  readonly logo: StillImage | null | undefined;
  /** How many are here, and who else may come. */
  readonly line: string;
  /** The name of the home node on which it lives. */
  readonly node: string | null;
  /** Where its files go, in a sentence. */
  readonly files: string | null;
  /** How often its key has changed, the same way. */
  readonly lock: string | null;
  /** What a quiet room does for its people, and what not. */
  readonly quiet: string | null;
  /** What the maker of the room would lose with this device. */
  readonly onlyHere: string | null;
};

export const RoomCard = ({ roomId, title, logo, line, node, files, lock, quiet, onlyHere }: RoomCardProps) => (
  <div class="room-card">
    <RoomAvatar roomId={roomId} title={title} logo={logo ?? null} />
    <div>
      <h3 id="infoName" dir="auto">
        {title}
      </h3>
      <p class="hint">{line}</p>
      {node && (
        <p id="infoNodeHosted" class="hint">
          Hosted on <bdi>{node}</bdi> · Calls through this node
        </p>
      )}
      {files && (
        <p id="roomFilesLine" class="hint">
          {files}
        </p>
      )}
      {lock && (
        <p id="roomLockState" class="hint">
          {lock}
        </p>
      )}
      {quiet && (
        <p id="quietState" class="hint">
          {quiet}
        </p>
      )}
      {onlyHere && (
        <p id="roomOnlyHere" class="hint">
          {onlyHere}
        </p>
      )}
    </div>
  </div>
);

type PlacesProps = { readonly places: readonly RoomPlace[]; readonly notifications: RoomNotifications };

export const Places = ({ places, notifications }: PlacesProps) => (
  <div class="rows">
    {places.map((place) => (
      <PlaceRow key={place.id} {...place} />
    ))}
    <MenuButton
      id="infoRowNotifications"
      label="Notifications"
      class="row"
      sections={() => notificationSections(notifications)}
    >
      <span class="row-icon">
        <Icon name="bell" />
      </span>
      <span class="row-title">Notifications</span>
      <span class="row-line">{notifications.mute ? 'Muted' : NOTIFY_LABELS[notifications.level]}</span>
      <span class="row-end">
        <Icon name="chevron" />
      </span>
    </MenuButton>
  </div>
);

const PlaceRow = ({ id, icon, title, line, isBusy = false, open }: RoomPlace) => (
  <button id={id} class="row" type="button" aria-disabled={isBusy} onClick={() => isBusy || open()}>
    <span class="row-icon">
      <Icon name={icon} />
    </span>
    <span class="row-title">{title}</span>
    {line && (
      <span class="row-line" dir="auto">
        {line}
      </span>
    )}
    <span class="row-end">{isBusy ? <span class="row-busy" /> : <Icon name="chevron" />}</span>
  </button>
);

type PeopleProps = {
  readonly invite: (() => void) | null;
  /** How the last thing went that was asked for. */
  readonly status: string;
  /** An item for each. */
  readonly children: ComponentChildren;
};

export const People = ({ invite, status, children }: PeopleProps) => (
  <section aria-labelledby="peopleTitle">
    <div class="people-head">
      <h3 id="peopleTitle">People</h3>
      {invite && (
        <button id="infoInvite" class="link-button" type="button" onClick={invite}>
          Invite
        </button>
      )}
    </div>
    {status && (
      <p class="hint" role="status">
        {status}
      </p>
    )}
    <ul aria-labelledby="peopleTitle">{children}</ul>
  </section>
);

/** Who has not come along since the shared key was replaced. */
export const LeftBehind = ({
  names,
  invite,
}: {
  readonly names: readonly string[];
  readonly invite: (() => void) | null;
}) =>
  names.length > 0 && (
    <section class="part" aria-labelledby="leftBehindTitle">
      <h3 id="leftBehindTitle">Not here since the shared key was replaced</h3>
      <p dir="auto">{names.join(', ')}</p>
      {invite && (
        <button class="link-button" type="button" onClick={invite}>
          Send them the new invitation.
        </button>
      )}
    </section>
  );

export const ReplaceKey = ({ replaceKey }: { replaceKey(): void }) => (
  <section class="part" aria-labelledby="sharedKeyTitle">
    <h3 id="sharedKeyTitle">Did the link reach somebody it should not?</h3>
    <button id="recoverExposedLink" type="button" onClick={replaceKey}>
      Recover from a shared room key
    </button>
  </section>
);

export const LeaveRow = ({ label, leave }: { readonly label: string; leave(): void }) => (
  <div class="rows">
    <button id="leave" class="row danger" type="button" onClick={leave}>
      <span class="row-icon">
        <Icon name="leave" />
      </span>
      <span class="row-title">{label}</span>
    </button>
  </div>
);
