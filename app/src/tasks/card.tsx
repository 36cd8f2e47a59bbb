import { useState } from 'preact/hooks';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { formatFullTime } from '../../../lib/ui/dates.ts';
import { draft } from '../../../lib/ui/draft.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../lib/ui/menu.tsx';
import { PersonAvatar } from '../account/profile/person-avatar.tsx';
import { type CardAction, CHOOSE_OWNER } from './card-actions.ts';
import { cardWords } from './card-words.ts';
import { criteriaForPeople, type TaskPerson } from './offers.ts';

export type TaskCardProps = {
  readonly assignment: Assignment;
  readonly me: string;
  readonly people: readonly TaskPerson[];
  nameOf(person: string): string;
  readonly actions: readonly CardAction[];
  /** Why nothing can be done with it, beside what it says of itself. */
  readonly problem: string | null;
  /** Nothing can be done now. */
  readonly isBusy: boolean;
  /** What was written for this task and not sent, by what it was written for. */
  noteOf(label: string): string;
  write(label: string, text: string): void;
  readonly leftNotes: readonly string[];
  discard(label: string): void;
  run(action: CardAction, text: string): void;
};

/** One task: what is asked, what it is about, and what the person can do. */
export function TaskCard(props: TaskCardProps) {
  const { assignment, me, nameOf, actions, isBusy, leftNotes, noteOf } = props;
  const [chosen, setChosen] = useState<string | null>(null);
  const [hasHistory, setHistory] = useState(false);
  const written = actions.find(({ label, note }) => note && noteOf(label));
  const shown = actions.find(({ label }) => label === chosen) ?? written ?? actions.find(({ isPrimary }) => isPrimary);
  const isAgent = (person: string) => props.people.some(({ pubkey, agent }) => agent && pubkey === person);
  const { person, who, heading, lines } = cardWords(assignment, me, (key) =>
    isAgent(key) ? `${nameOf(key)}, an agent,` : nameOf(key),
  );
  const press = (action: CardAction) => (action.note ? setChosen(action.label) : props.run(action, ''));
  const menu = actions.filter(({ isDue }) => !isDue);
  return (
    <li id={`task-${assignment.id}`} class="task" tabIndex={-1}>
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
      {props.problem && <p class="hint">{props.problem}</p>}
      {shown && <ActionForm key={shown.label} action={shown} {...props} />}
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
          <p dir="auto">{noteOf(label)}</p>
          <button class="link-button" type="button" onClick={() => props.discard(label)}>
            Discard unsent note
          </button>
        </div>
      ))}
      {hasHistory && <History assignment={assignment} nameOf={nameOf} />}
    </li>
  );
}

function ActionForm({
  action,
  assignment,
  people,
  isBusy,
  noteOf,
  write,
  run,
}: TaskCardProps & { action: CardAction }) {
  const { label, note, isPrimary } = action;
  const [isMissing, setMissing] = useState(false);
  const id = `note-${assignment.id}`;
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    const text = noteOf(label);
    setMissing(note !== undefined && text.trim() === '');
    if (note === undefined || text.trim()) run(action, text);
    else (event.currentTarget as HTMLElement).querySelector<HTMLElement>(`#${id}`)?.focus();
  };
  const field = {
    id,
    'aria-label': note,
    'aria-invalid': isMissing,
    onInput: ({ currentTarget }: { readonly currentTarget: HTMLSelectElement | HTMLTextAreaElement }) =>
      write(label, currentTarget.value),
  };
  return (
    <form class="field" noValidate onSubmit={submit}>
      {note === CHOOSE_OWNER && (
        <select {...field} value={noteOf(label)}>
          <option value="">Choose an owner</option>
          <People people={people} />
        </select>
      )}
      {note && note !== CHOOSE_OWNER && (
        <textarea {...field} placeholder={note} maxLength={2000} rows={2} ref={draft(noteOf(label))} />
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

const History = ({ assignment, nameOf }: Pick<TaskCardProps, 'assignment' | 'nameOf'>) => (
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
