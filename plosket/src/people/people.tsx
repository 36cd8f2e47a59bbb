import type { PersonOnBoard } from '../../../lib/board/people/people.ts';
import { RoomAvatar } from '../../../lib/ui/room-avatar.tsx';
import { Way } from '../boards/way.tsx';
import { ChangeStatus } from './change-status.tsx';
import type { PageProps, PeoplePages } from './pages.ts';
import {
  keeperDeviceText,
  lockedText,
  MODES,
  NEWCOMERS,
  ONLY_YOU,
  otherDeviceText,
  personLine,
  removePersonQuestion,
  UNREADABLE,
} from './people-words.ts';
import { answeringCount } from './place-words.ts';
import { JoinRequests } from './requests.tsx';

/** The page with the people on the board, and the ways to everything else that its keeper decides. */
export function PeoplePage({ pages }: PageProps) {
  const { board, own, model, go } = pages;
  const { facts, hasFailed, card } = model;
  const { kept } = own.served;
  if (!facts) {
    if (!hasFailed) return <p role="status">Loading people…</p>;
    return (
      <>
        <p role="alert">{UNREADABLE}</p>
        <button type="button" onClick={() => void model.refresh()}>
          Try again
        </button>
      </>
    );
  }
  const { people, mode } = facts.people;
  const isLocked = card?.isLocked === true;
  const leaving = facts.progress?.change.kind === 'remove' && isLocked ? facts.progress.change.people : [];
  const ownName = own.session.snapshot().memberNames[board.boards.person.pubkey];
  return (
    <>
      <p class="for-ears" role="status">
        {card?.said}
      </p>
      <ChangeStatus pages={pages} />
      <JoinRequests pages={pages} />
      <section class="sheet-part" aria-label="People">
        {kept && isLocked && <p class="hint">{lockedText(board.name)}</p>}
        <ul class="rows people-on-board">
          {people.map((each) => (
            <Person
              key={each.person}
              person={each}
              name={model.nameOf(each.person)}
              isLeaving={leaving.includes(each.person)}
              isLocked={isLocked}
              remove={kept && !each.isYou ? () => askToRemove(each, pages) : null}
            />
          ))}
        </ul>
        {people.length < 2 && <p class="hint">{ONLY_YOU}</p>}
        <p class="hint">{NEWCOMERS}</p>
      </section>
      <div class="rows">
        <Way id="to-name" icon="person" title="Your name on this board" line={ownName} go={() => go('name')} />
        {kept && <Way id="to-invite" icon="link" title="Invite link" line={MODES[mode]} go={() => go('invite')} />}
        <Way
          id="to-relays"
          icon="relay"
          title="Relays"
          line={answeringCount(facts.places.relays)}
          go={() => go('relays')}
        />
      </div>
      {kept && <p class="hint">{keeperDeviceText(board.name)}</p>}
      {!kept && facts.people.isKeeper && <p class="hint">{otherDeviceText(board.name)}</p>}
    </>
  );
}

function askToRemove({ person }: PersonOnBoard, { board, model, ask }: PeoplePages): void {
  const question = removePersonQuestion({
    person,
    name: model.nameOf(person),
    board: board.name,
    hasFiles: board.view?.records.some(({ attachments }) => attachments.length > 0) ?? false,
    hasOneRelay: model.facts?.people.relays.length === 1,
    mayLackPeople: model.facts?.people.mayLackPeople === true,
  });
  ask(question, () => void model.start({ kind: 'remove', people: [person] }));
}

type PersonProps = {
  readonly person: PersonOnBoard;
  readonly name: string;
  readonly isLeaving: boolean;
  readonly isLocked: boolean;
  /** Null where it is not for this person to decide. */
  readonly remove: (() => void) | null;
};

const Person = ({ person, name, isLeaving, isLocked, remove }: PersonProps) => (
  <li class="row">
    <RoomAvatar roomId={person.person} title={name} />
    <span class="row-title" dir="auto">
      {name}
    </span>
    <span class="row-line">{personLine(person, name, isLeaving)}</span>
    {remove && !isLeaving && (
      <button
        id={`remove-${person.person}`}
        class="row-end"
        type="button"
        aria-label={`Remove ${name}`}
        disabled={isLocked}
        onClick={remove}
      >
        Remove
      </button>
    )}
  </li>
);
