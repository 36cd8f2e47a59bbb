import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../../lib/ui/menu.tsx';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { CheckChipButton } from '../../people/check-chip.tsx';
import { CheckedMark } from '../../people/pane/person-row.tsx';
import type { KeyChecks } from '../checks/key-checks.ts';
import type { RoomPhotos } from '../people/room-photos.ts';
import type { PersonRow } from './people-rows.ts';

type PersonItemProps = {
  readonly person: PersonRow;
  readonly picture: ReturnType<RoomPhotos['of']>;
  readonly check: ReturnType<KeyChecks['chipOf']>;
  /** Shows who the person is, and what can be done about them. */
  showPerson(person: PersonRow): void;
  /** Whose removal is under way. */
  readonly removing: string | null;
  remove(person: PersonRow): void;
  requestMute(person: PersonRow): void;
  /** The room's keeper does it. */
  requestRemoval(person: PersonRow): void;
};

/** One of the people of a room. */
export function PersonItem(props: PersonItemProps) {
  const { person, picture, check, showPerson, removing, remove, requestMute, requestRemoval } = props;
  const { participant, name, notes, isSelf, isHere, canBeRemoved, canBeManaged } = person;
  const line = notes.join(' · ');
  return (
    <li class="row">
      <PersonAvatar pubkey={participant} name={name} picture={picture} />
      {isSelf ? (
        <span class="row-title" dir="auto">
          {name}
        </span>
      ) : (
        <button
          class="row-title with-mark"
          type="button"
          aria-label={`View details for ${name}`}
          onClick={() => showPerson(person)}
        >
          <span dir="auto">{name}</span>
          {check?.status === 'verified' && <CheckedMark />}
        </button>
      )}
      {(line || check?.isQuiet === false) && (
        <span class="row-line">
          {line} {check?.isQuiet === false && <CheckChipButton {...check} />}
        </span>
      )}
      {canBeRemoved && (
        <button
          class="row-end"
          type="button"
          aria-label={`Remove ${name}`}
          disabled={removing !== null}
          onClick={() => remove(person)}
        >
          {removing === participant ? 'Removing…' : 'Remove'}
        </button>
      )}
      {canBeManaged && (
        <span class="row-end">
          <MenuButton
            id={`manage-${participant}`}
            label={`More for ${name}`}
            class="icon-button"
            sections={() => [
              isHere ? [{ label: 'Request mute', icon: 'micOff', run: () => requestMute(person) }] : [],
              [{ label: 'Remove…', icon: 'leave', danger: true, run: () => requestRemoval(person) }],
            ]}
          >
            <Icon name="more" />
          </MenuButton>
        </span>
      )}
    </li>
  );
}
