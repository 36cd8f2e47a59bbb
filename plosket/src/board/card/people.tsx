import { useState } from 'preact/hooks';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { type BoardMember, shortKey } from '../../words/people.ts';
import { FieldError } from '../field-error.tsx';
import { useDraftField } from './draft-field.ts';
import type { CardPartProps } from './part.ts';

const LONGEST_NAME = 80;

/** The line with the people who look after the card. It unfolds to all who could. */
export function CardPeople(props: CardPartProps) {
  const { members } = props.shown;
  const { assignees } = props.card;
  const assigned = members.filter(({ pubkey }) => assignees.includes(pubkey));
  return (
    <details class="folded">
      <summary>
        <span>Assigned</span>
        <span>
          {assigned.length === 0 && 'Nobody'}
          {assigned.map(({ pubkey, name }) => (
            <span key={pubkey} class="card-person">
              <RoomAvatar roomId={pubkey} title={name} />
              <bdi>{name}</bdi>
            </span>
          ))}
        </span>
        <Icon name="chevron" />
      </summary>
      <fieldset class="plain-group" aria-label="Assigned">
        <ul>
          {members.map((member) => (
            <Person key={member.pubkey} {...props} member={member} isAssigned={assignees.includes(member.pubkey)} />
          ))}
        </ul>
        <p class="hint">Names are shared within this board. A name does not change who a person is.</p>
      </fieldset>
    </details>
  );
}

type PersonProps = CardPartProps & {
  readonly member: BoardMember;
  readonly isAssigned: boolean;
};

function Person({ page, shown, card, change, member, isAssigned }: PersonProps) {
  const { pubkey, name } = member;
  const { mayWrite } = shown;
  const [isNamed, setNamed] = useState(false);
  const keyId = `key-${pubkey}`;
  return (
    <li class="person">
      <label class="choice">
        <input
          type="checkbox"
          name={`assign-${pubkey}`}
          aria-describedby={keyId}
          checked={isAssigned}
          disabled={!mayWrite}
          onChange={() => void change({ type: isAssigned ? 'removeAssignee' : 'addAssignee', id: card.id, pubkey })}
        />
        <RoomAvatar roomId={pubkey} title={name} />
        <span dir="auto">{name}</span>
      </label>
      <span id={keyId} class="hint" title={pubkey}>
        {shortKey(pubkey)}
      </span>
      {mayWrite && (
        <button
          class="icon-button"
          type="button"
          aria-label={`Rename ${name} on this board`}
          title="Rename"
          aria-expanded={isNamed}
          onClick={() => setNamed(!isNamed)}
        >
          <Icon name="edit" />
        </button>
      )}
      {isNamed && <PersonName page={page} mayWrite={mayWrite} member={member} />}
    </li>
  );
}

type PersonNameProps = Pick<CardPartProps, 'page'> & { readonly member: BoardMember; readonly mayWrite: boolean };

function PersonName({ page, member: { pubkey, name }, mayWrite }: PersonNameProps) {
  const draft = useDraftField({
    page,
    place: { boardId: page.board.boardId, field: `Name of ${pubkey}` },
    stored: name,
    mayWrite,
    isTrimmed: true,
    alwaysWins: true,
    send: (text) => page.send({ type: 'setMemberName', pubkey, name: text }),
  });
  const id = `name-error-${pubkey}`;
  return (
    <div class="person-name">
      <input
        {...draft.field}
        name={`member-name-${pubkey}`}
        aria-label={`Board name for ${name}`}
        aria-describedby={id}
        maxLength={LONGEST_NAME}
        autocomplete="off"
        dir="auto"
        readOnly={!mayWrite}
      />
      <FieldError id={id} text={draft.problem} />
    </div>
  );
}
