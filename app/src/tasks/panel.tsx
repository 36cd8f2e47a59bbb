import type { AssignmentLog, NewStep } from '../../../lib/assignments/assignment-log.ts';
import { needsPerson } from '../../../lib/assignments/attention.ts';
import type { AssignmentsView } from '../../../lib/assignments/settle-send.ts';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { labelsInRoom } from '../conversation/log/person-label.ts';
import type { MessageSource } from '../conversation/send/message-actions.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { TaskCard } from './card.tsx';
import { type CardAction, cardActions } from './card-actions.ts';
import { keptDrafts } from './kept-drafts.ts';
import { NewTask } from './new-task.tsx';
import {
  EMPTY_DRAFT,
  hasWords,
  offerCard,
  offerMessage,
  offerTo,
  type TaskDraft,
  type TaskPerson,
  toOperation,
} from './offers.ts';

/** The tasks of an open room, beside its conversation. */
export type TaskPanel = {
  /** All, those that need the person (`due`), or one by its id. */
  showTasks(which?: string): void;
  newTask(): void;
  offerMessage(source: MessageSource, summarise: boolean): void;
  offerCard(card: { readonly title: string; readonly description: string }): void;
  offerTo(owner: string, action: string): void;
};

export type TaskPanelNeeds = {
  readonly log: AssignmentLog;
  people(): readonly TaskPerson[];
  onPeople(listener: () => void): () => void;
};

const UNFINISHED = 'You have an unfinished assignment. Share or discard that draft before starting another.';
const SAVED = 'Update saved and acknowledged by a relay.';
const WAITING = 'An update is awaiting delivery. Retry the saved update.';
const LEAVES_SOON = 'Saved on this device. It leaves within some minutes, as everything does in a quiet room.';
const LOADING = 'Loading assignment history…';
const NOT_FOUND =
  'This task is not in the room history currently available. Check its connection or ask the sender to restore the history.';
const WITH_AGENT = 'Choose the agent and review the task, then share it. The agent must accept before work starts.';
const NO_AGENT = 'No agent is currently here. Invite an agent to the room before assigning this work.';

const DISCARD_DRAFT = {
  title: 'Discard this assignment draft?',
  message:
    'The objective, criteria and action inputs in this form will be cleared. Shared assignments stay in the room.',
  confirmLabel: 'Discard draft',
  danger: true,
};
const DISCARD_NOTE = {
  title: 'Discard this unsent note?',
  message: 'This clears only your unsent note. The shared assignment and its history stay in the room.',
  confirmLabel: 'Discard note',
  danger: true,
};

export function createTaskPanel(room: OpenRoom, { log, people, onPeople }: TaskPanelNeeds): TaskPanel {
  const { session, page, person } = room;
  const { participant: me, roomId } = session;
  const { confirmInRoom } = page.dialogs;
  const isQuiet = room.access?.policy?.quiet === true;
  const drafts = keptDrafts(person, roomId);
  let sheet: Sheet | null = null;
  let isWriting = false;
  let isOnlyDue = false;
  let isBusy = false;
  let status = '';
  /** To be shown once its steps have come. */
  let wanted: string | null = null;

  const redraw = () => sheet?.redraw();
  const newId = () => crypto.randomUUID();
  const nameOf = (pubkey: string) => labelsInRoom(session)(pubkey);

  function open(): void {
    sheet = openSheet(page.window.document, {
      id: 'assignmentPanel',
      label: 'assignmentTitle',
      life: room,
      atSide: true,
      view(opened) {
        for (const end of [log.onChange(drawn), onPeople(opened.redraw), session.onChange(opened.redraw)]) {
          opened.onClose(end);
        }
        return view;
      },
    });
    sheet.redraw();
  }
  function drawn(): void {
    redraw();
    if (wanted) showWanted(wanted);
  }
  function showWanted(id: string): void {
    const card = sheet?.dialog.querySelector<HTMLElement>(`#task-${id}`);
    if (card || log.snapshot().isReady) wanted = null;
    if (card) {
      card.scrollIntoView({ block: 'center' });
      card.focus();
    } else if (!wanted) say(NOT_FOUND);
  }
  function say(text: string): void {
    status = text;
    redraw();
  }

  const isUnsent = (request: string) => log.snapshot().unsent.some(({ step }) => step.request === request);

  /** Chance chooses when something leaves a quiet room. Nobody waits here for that. */
  function submit(step: NewStep): Promise<unknown> {
    const sent = Promise.resolve(log.submit?.(step));
    if (!isQuiet) return sent;
    const kept = new Promise<void>((resolve) => {
      const look = () => isUnsent(step.request) && resolve();
      const stop = log.onChange(look);
      sent.then(stop, stop);
      look();
    });
    return Promise.race([sent, kept]);
  }

  /** Gives whether nobody has to say it again: what did not leave is kept, and goes out later. */
  async function run(steps: readonly NewStep[]): Promise<boolean> {
    if (isBusy || !log.submit) return false;
    isBusy = true;
    say('');
    let problem: string | null = null;
    for (const step of steps) {
      try {
        await submit(step);
      } catch (error) {
        // the others don't wait for it
        problem ??= messageOf(error);
      }
    }
    const areWaiting = steps.some(({ request }) => isUnsent(request));
    status = problem ?? (areWaiting ? '' : SAVED);
    isBusy = false;
    redraw();
    return problem === null || steps.every(({ request }) => isUnsent(request));
  }

  async function act({ id, head }: Assignment, action: CardAction, text: string): Promise<void> {
    const key = noteKey(id, action.label);
    const operation = action.operation(text);
    const isDone = await run([{ operation, assignment: id, request: newId(), head }]);
    if (isDone && drafts.notes.get(key) === text) drafts.notes.delete(key);
    redraw();
  }

  async function share(missing: HTMLElement | null): Promise<void> {
    if (missing) {
      say('Complete the highlighted field before sharing this assignment.');
      missing.focus();
      return;
    }
    const { task } = drafts;
    if (!(await run([{ operation: toOperation(task, people()), request: newId() }])) || drafts.task !== task) return;
    drafts.task = EMPTY_DRAFT;
    isWriting = false;
    redraw();
  }

  const retry = (unsent: AssignmentsView['unsent']) =>
    run(unsent.map(({ step: { operation, assignment, request } }) => ({ operation, assignment, request })));

  async function discard(): Promise<void> {
    if (!(await confirmInRoom(room, DISCARD_DRAFT))) return;
    drafts.task = EMPTY_DRAFT;
    say('');
  }

  async function discardNote(key: string): Promise<void> {
    if (!(await confirmInRoom(room, DISCARD_NOTE))) return;
    drafts.notes.delete(key);
    redraw();
  }

  /** Null when what was offered is not there any more. */
  function offer(task: TaskDraft | null, text: string): void {
    const isFree = !isBusy && !hasWords(drafts.task);
    if (isFree && task) drafts.task = task;
    isWriting = true;
    open();
    say(isFree ? text : isBusy ? 'Wait for the current update to finish.' : UNFINISHED);
    sheet?.dialog.querySelector<HTMLElement>('#assignmentObjective')?.focus();
  }
  const aboutAgents = () => (people().some(({ agent }) => agent) ? WITH_AGENT : NO_AGENT);

  const statusOf = ({ isReady, error, unsent }: AssignmentsView): string =>
    status || error || (unsent.length > 0 ? (isQuiet ? LEAVES_SOON : WAITING) : isReady ? '' : LOADING);

  function view() {
    const now = log.snapshot();
    return (
      <SheetPage
        id="assignmentTitle"
        title="Room task"
        back={isWriting ? showList : undefined}
        close={() => sheet?.close()}
        closeId="assignmentClose"
      >
        <p id="assignmentStatus" class="hint" role="status">
          {statusOf(now)}
        </p>
        {now.unsent.length > 0 && !isQuiet && (
          <button id="assignmentRetry" type="button" disabled={isBusy} onClick={() => retry(now.unsent)}>
            Retry pending update
          </button>
        )}
        {isWriting ? (
          <NewTask
            task={drafts.task}
            people={people()}
            isBusy={isBusy}
            change={(change) => {
              drafts.task = Object.assign({}, drafts.task, change);
              redraw();
            }}
            share={share}
            discard={discard}
          />
        ) : (
          tasks(now)
        )}
      </SheetPage>
    );
  }

  function showList(): void {
    isWriting = false;
    redraw();
  }

  function tasks(now: AssignmentsView) {
    const due = now.assignments.filter((assignment) => needsPerson(assignment, me));
    const others = now.assignments.filter((assignment) => !due.includes(assignment));
    const shown = isOnlyDue ? due : [...due, ...others];
    const filter = (id: string, label: string, isDue: boolean) => (
      <button
        id={id}
        type="button"
        aria-pressed={isOnlyDue === isDue}
        onClick={() => {
          isOnlyDue = isDue;
          redraw();
        }}
      >
        {label}
      </button>
    );
    return (
      <>
        <div class="tasks-head">
          <fieldset class="segments" aria-label="Show assignments">
            {filter('assignmentAll', 'All', false)}
            {filter('assignmentDecisions', `Needs you (${due.length})`, true)}
          </fieldset>
          <button id="assignmentNew" class="icon-button" type="button" aria-label="New assignment" onClick={writeNew}>
            <Icon name="plus" />
          </button>
        </div>
        {shown.length === 0 && <p class="hint">{isOnlyDue ? NOTHING_DUE : NO_TASKS}</p>}
        <ul id="assignmentCards" class="tasks">
          {shown.map((assignment) => card(assignment, now))}
        </ul>
      </>
    );
  }

  function card(assignment: Assignment, { isReady, incomplete, unsent }: AssignmentsView) {
    const { id } = assignment;
    const there = people();
    const isAgent = there.some(({ pubkey, agent }) => pubkey === me && agent);
    const actions = cardActions(assignment, { pubkey: me, agent: isAgent }, there, newId);
    const isMissing = incomplete.includes(id);
    const isWaiting = unsent.some(({ step }) => step.assignment === id);
    const labels = new Set(actions.map(({ label }) => label));
    const written = [...drafts.notes.keys()].filter((key) => key.startsWith(id)).map((key) => key.slice(id.length + 1));
    return (
      <TaskCard
        key={id}
        assignment={assignment}
        me={me}
        people={there}
        nameOf={nameOf}
        actions={actions}
        problem={isMissing ? 'Some assignment history is missing. Restore it before acting.' : null}
        isBusy={isBusy || !isReady || isMissing || isWaiting}
        noteOf={(label) => drafts.notes.get(noteKey(id, label)) ?? ''}
        write={(label, text) => {
          if (text) drafts.notes.set(noteKey(id, label), text);
          else drafts.notes.delete(noteKey(id, label));
        }}
        leftNotes={written.filter((label) => !labels.has(label))}
        discard={(label) => void discardNote(noteKey(id, label))}
        run={(action, text) => void act(assignment, action, text)}
      />
    );
  }

  function writeNew(): void {
    isWriting = true;
    open();
    sheet?.dialog.querySelector<HTMLElement>('#assignmentObjective')?.focus();
  }

  page.stage.whileShown(room, (shown) => shown.onClose(() => sheet?.close({ returnFocus: false })));

  return {
    showTasks(which) {
      isOnlyDue = which === 'due';
      isWriting = false;
      status = '';
      open();
      wanted = which && !isOnlyDue ? which : null;
      if (wanted) showWanted(wanted);
    },
    newTask: writeNew,
    offerMessage: (source, summarise) => offer(offerMessage(source, summarise, people()), aboutAgents()),
    offerCard: (card) => offer(offerCard(card, people()), aboutAgents()),
    offerTo(owner, action) {
      const task = offerTo(owner, action, people());
      offer(task, task ? '' : 'That action is no longer available. Choose an owner and action from the current list.');
    },
  };
}

const NOTHING_DUE = 'Nothing needs your decision. Follow progress in All work.';
const NO_TASKS = 'Describe an outcome to start shared work with a person or agent.';

const noteKey = (assignment: string, label: string): string => `${assignment} ${label}`;
