import type { VNode } from 'preact';
import { NOTIFY_LABELS } from '../../../../lib/menu-commands.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import type { IconName } from '../../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../../lib/ui/menu.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import { notificationSections } from '../../notifications/notifications-menu.ts';
import type { RoomNotifications } from '../../notifications/room-notifications.ts';
import { EndRoomButtons, type EndRoomButtonsProps } from '../endings/end-room-button.tsx';
import type { PersonRow } from './people-rows.ts';
import { PersonItem, type PersonItemProps } from './person-item.tsx';

/** Whether this device keeps the person's way back into the room. */
export type KeepSetting = { readonly isOn: boolean; readonly hint: string; choose(on: boolean): void };

export type RoomDetailsProps = PeopleProps & {
  readonly roomId: string;
  readonly title: string;
  readonly logo: StillImage | null | undefined;
  /** How many are here, and who else may come. */
  readonly line: string;
  /** What leads to another page, or elsewhere. */
  readonly places: readonly RoomPlace[];
  readonly notifications: RoomNotifications;
  /** Null where it is no question. */
  readonly keep: KeepSetting | null;
  /** Null in a room without any. */
  readonly agents: VNode | null;
  /** Where its files go, in a sentence. */
  readonly files: string | null;
  /** How often its key has changed, the same way. */
  readonly lock: string | null;
  leave(): void;
  /** Null where the person cannot. */
  readonly ending: EndRoomButtonsProps | null;
};

type PeopleProps = Omit<PersonItemProps, 'person'> & {
  readonly people: readonly PersonRow[];
  /** How the last thing went that was asked for. */
  readonly status: string;
  readonly canReplaceKey: boolean;
  /** Who has not come along since the shared key was replaced. */
  readonly leftBehind: readonly string[];
  replaceKey(): void;
  invite(): void;
};

export type RoomPlace = {
  readonly id: string;
  readonly icon: IconName;
  readonly title: string;
  readonly line?: string | undefined;
  open(): void;
};

/** The first page of what there is to know about a room. */
export const RoomDetails = ({
  roomId,
  title,
  logo,
  line,
  places,
  keep,
  leave,
  files,
  lock,
  notifications,
  agents,
  ending,
  ...about
}: RoomDetailsProps) => (
  <>
    <div class="room-card">
      <RoomAvatar roomId={roomId} title={title} logo={logo ?? null} />
      <div>
        <h3 id="infoName" dir="auto">
          {title}
        </h3>
        <p class="hint">{line}</p>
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
      </div>
    </div>
    <div class="rows">
      {places.map((place) => (
        <PlaceRow key={place.id} {...place} />
      ))}
      <NotificationsRow notifications={notifications} />
    </div>
    {keep && (
      <div class="rows">
        <SwitchSetting id="toggleKeep" label="Remember this room here" {...keep} />
      </div>
    )}
    <People {...about} />
    {agents}
    <div class="rows">
      <button id="leave" class="row danger" type="button" onClick={leave}>
        <span class="row-icon">
          <Icon name="leave" />
        </span>
        <span class="row-title">Leave room…</span>
      </button>
    </div>
    {ending && <EndRoomButtons {...ending} />}
    {!ending && about.host.isAdmin && (
      <button id="closeRoom" class="danger" type="button" onClick={() => about.run(about.host.closeRoomForEverybody)}>
        Close this room for everybody…
      </button>
    )}
  </>
);

const NotificationsRow = ({ notifications }: Pick<RoomDetailsProps, 'notifications'>) => (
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
);

const PlaceRow = ({ id, icon, title, line, open }: RoomPlace) => (
  <button id={id} class="row" type="button" onClick={open}>
    <span class="row-icon">
      <Icon name={icon} />
    </span>
    <span class="row-title">{title}</span>
    {line && (
      <span class="row-line" dir="auto">
        {line}
      </span>
    )}
    <span class="row-end">
      <Icon name="chevron" />
    </span>
  </button>
);

const People = ({ people, status, canReplaceKey, leftBehind, replaceKey, invite, ...items }: PeopleProps) => (
  <>
    <section aria-labelledby="peopleTitle">
      <div class="people-head">
        <h3 id="peopleTitle">People</h3>
        <button id="infoInvite" class="link-button" type="button" onClick={invite}>
          Invite
        </button>
      </div>
      {status && (
        <p class="hint" role="status">
          {status}
        </p>
      )}
      <ul aria-labelledby="peopleTitle">
        {people.map((person) => (
          <PersonItem key={person.participant} person={person} {...items} />
        ))}
      </ul>
    </section>
    {leftBehind.length > 0 && (
      <section class="part" aria-labelledby="leftBehindTitle">
        <h3 id="leftBehindTitle">Not here since the shared key was replaced</h3>
        <p dir="auto">{leftBehind.join(', ')}</p>
        <button class="link-button" type="button" onClick={invite}>
          Send them the new invitation.
        </button>
      </section>
    )}
    {canReplaceKey && (
      <section class="part" aria-labelledby="sharedKeyTitle">
        <h3 id="sharedKeyTitle">Did the link reach somebody it should not?</h3>
        <button id="recoverExposedLink" type="button" onClick={replaceKey}>
          Recover from a shared room key
        </button>
      </section>
    )}
  </>
);
