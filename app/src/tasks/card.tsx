import { useState } from 'preact/hooks';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { formatFullTime } from '../../../lib/ui/dates.ts';
import { draft } from '../../../lib/ui/draft.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../lib/ui/menu.tsx';
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { type CardAction, CHOOSE_OWNER } from './card-actions.ts';
import type { CardModel } from './card-model.ts';
import { cardWords } from './card-words.ts';
import { criteriaForPeople, type TaskPerson } from './offers.ts';

/** The texts that the person has written for a task and not sent, by the labels of their actions. */
export type CardNotes = {
  /** Empty without one. */
  read(label: string): string;
  write(label: string, text: string): void;
  discard(label: string): void;
};

type TaskCardProps = {
  readonly card: CardModel;
  readonly me: string;
  readonly people: readonly TaskPerson[];
  nameOf(person: string): string;
  readonly notes: CardNotes;
  run(action: CardAction, text: string): void;
};

/** One task, with what the person can do about it. */
export function TaskCard({ card, me, people, nameOf, notes, run }: TaskCardProps) {
  const { assignment, actions, problem, isBusy, leftNotes } = card;
  const [chosen, setChosen] = useState<string | null>(null);
  const [hasHistory, setHistory] = useState(false);
  const written = actions.find(({ label, note }) => note && notes.read(label));
  const shown = actions.find(({ label }) => label === chosen) ?? written ?? actions.find(({ isPrimary }) => isPrimary);
  const isAgent = (person: string) => people.some(({ pubkey, agent }) => agent && pubkey === person);
  const { person, who, heading, lines } = cardWords(assignment, me, (key) =>
    isAgent(key) ? `${nameOf(key)}, an agent,` : nameOf(key),
  );
  const press = (action: CardAction) => (action.note ? setChosen(action.label) : run(action, ''));
  const menu = actions.filter(({ isDue }) => !isDue);
  return (
    <li id={`task-${assignment.id}`} class="task" aria-label={heading} tabIndex={-1}>
      <div class="task-head">
        <PersonAvatar pubkey={person} name={nameOf(person)} picture={null} />
        <span dir="auto">{who}</span>
        <MenuButton
          id={`menu-${assignment.id}`}
          label={`More for ${assignment.objective}`}
          class="icon-button"
          sections={() => [
            menu.map((action) => ({ label: `${action.label}…`, disabled: isBusy, run: () => press(action) })),
            [{ label: 'History', checked: hasHistory, toggle: true, run: () => setHistory(!hasHistory) }],
          ]}
        >
          <Icon name="more" />
        </MenuButton>
      </div>
      <h3 dir="auto">{heading}</h3>
      {lines.map((line) => (
        <p key={line} class="hint" dir="auto">
          {line}
        </p>
      ))}
      {problem && <p class="hint">{problem}</p>}
      {shown && (
        <ActionForm
          key={shown.label}
          id={`note-${assignment.id}`}
          action={shown}
          people={people}
          isBusy={isBusy}
          notes={notes}
          run={run}
        />
      )}
      {actions
        .filter((action) => action.isDue && action !== shown)
        .map((action) => (
          <button key={action.label} class="link-button" type="button" disabled={isBusy} onClick={() => press(action)}>
            {action.label}
          </button>
        ))}
      {leftNotes.map((label) => (
        <div key={label} class="field">
          <span class="label">{label} — unsent note from an earlier step</span>
          <p dir="auto">{notes.read(label)}</p>
          <button class="link-button" type="button" onClick={() => notes.discard(label)}>
            Discard unsent note
          </button>
        </div>
      ))}
      {hasHistory && <History assignment={assignment} nameOf={nameOf} />}
    </li>
  );
}

type ActionFormProps = Pick<TaskCardProps, 'people' | 'notes' | 'run'> & {
  /** The id of the text field. */
  readonly id: string;
  readonly action: CardAction;
  readonly isBusy: boolean;
};

function ActionForm({ id, action, people, isBusy, notes, run }: ActionFormProps) {
  const { label, note, isPrimary } = action;
  const [isMissing, setMissing] = useState(false);
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    const text = notes.read(label);
    setMissing(note !== undefined && text.trim() === '');
    if (note === undefined || text.trim()) run(action, text);
    else (event.currentTarget as HTMLElement).querySelector<HTMLElement>(`#${id}`)?.focus();
  };
  const field = {
    id,
    'aria-label': note,
    'aria-invalid': isMissing,
    onInput: ({ currentTarget }: { readonly currentTarget: HTMLSelectElement | HTMLTextAreaElement }) =>
      notes.write(label, currentTarget.value),
  };
  return (
    <form class="field" noValidate onSubmit={submit}>
      {note === CHOOSE_OWNER && (
        <select {...field} value={notes.read(label)}>
          <option value="">Choose an owner</option>
          <People people={people} />
        </select>
      )}
      {note && note !== CHOOSE_OWNER && (
        <textarea {...field} placeholder={note} maxLength={2000} rows={2} ref={draft(notes.read(label))} />
      )}
      {isMissing && (
        <p class="hint" role="alert">
          Complete “{note}” before sending.
        </p>
      )}
      <button class={isPrimary ? 'primary' : undefined} type="submit" disabled={isBusy}>
        {label}
      </button>
    </form>
  );
}

export const People = ({ people }: { readonly people: readonly TaskPerson[] }) =>
  people.map(({ pubkey, label, agent }) => (
    <option key={pubkey} value={pubkey}>
      {agent ? `${label}, an agent` : label}
    </option>
  ));

const History = ({ assignment, nameOf }: Pick<TaskCardProps, 'nameOf'> & { readonly assignment: Assignment }) => (
  <div class="hint">
    <p dir="auto">Acceptance: {criteriaForPeople(assignment.criteria)}</p>
    <p>
      Attempt {assignment.attempt} · {assignment.next}
    </p>
    <ol>
      {assignment.history.map(({ id, at, by, operation }) => (
        <li key={id}>{[formatFullTime(at), nameOf(by), operation.op].join(' · ')}</li>
      ))}
    </ol>
  </div>
);
