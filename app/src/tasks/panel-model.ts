import { needsPerson } from '../../../lib/assignments/attention.ts';
import type { AssignmentsView } from '../../../lib/assignments/settle-send.ts';
import { type CardModel, type CardSources, cardModel } from './card-model.ts';
import type { TaskDraft, TaskPerson } from './offers.ts';

/** What the person has chosen and done in the panel. The tasks themselves stand in the log, and what they write in their drafts. */
export type PanelState = {
  /** The form for a new task has taken the place of the list. */
  readonly isWriting: boolean;
  /** The list has only the tasks that need the person. */
  readonly isOnlyDue: boolean;
  /** An update is on its way. */
  readonly isBusy: boolean;
  /** The outcome of the person's last action, in words. Empty when there is nothing to say. */
  readonly said: string;
};

export type PanelModel = {
  readonly status: string;
  readonly canRetry: boolean;
  readonly isBusy: boolean;
  readonly people: readonly TaskPerson[];
  readonly draft: TaskDraft;
  /** Null while the form for a new task has its place. */
  readonly list: TaskListModel | null;
};

export type TaskListModel = {
  readonly isOnlyDue: boolean;
  readonly dueCount: number;
  readonly cards: readonly CardModel[];
  /** Updates from cards that the person has to look at again before they go out. */
  readonly toReview: readonly { readonly eventId: string; readonly objective: string }[];
  /** Stands in the place of the cards when there are none. */
  readonly hint: string | null;
};

export type PanelSources = Omit<CardSources, 'isBusy'> & {
  readonly state: PanelState;
  /** Relays of the room get its messages at times that chance chooses. */
  readonly isQuiet: boolean;
};

export const AT_FIRST: PanelState = { isWriting: false, isOnlyDue: false, isBusy: false, said: '' };

const WAITING = 'An update is awaiting delivery. Retry the saved update.';
const LEAVES_SOON = 'Saved on this device. It leaves within some minutes, as everything does in a quiet room.';
const LOADING = 'Loading assignment history…';
const NOTHING_DUE = 'Nothing needs your decision. Follow progress in All work.';
const NO_TASKS = 'Describe an outcome to start shared work with a person or agent.';

export function panelModel(sources: PanelSources): PanelModel {
  const { state, log, drafts, people, isQuiet } = sources;
  const isWaiting = log.unsent.some(({ review }) => review !== 'again');
  return {
    status: state.said || log.error || progressOf(log, isWaiting, isQuiet),
    canRetry: isWaiting && !isQuiet,
    isBusy: state.isBusy,
    people,
    draft: drafts.task,
    list: state.isWriting ? null : listModel(sources),
  };
}

function progressOf({ isReady }: AssignmentsView, isWaiting: boolean, isQuiet: boolean): string {
  if (isWaiting) return isQuiet ? LEAVES_SOON : WAITING;
  return isReady ? '' : LOADING;
}

function listModel({ state, log, drafts, people, me, newId }: PanelSources): TaskListModel {
  const { isOnlyDue, isBusy } = state;
  const due = log.assignments.filter((assignment) => needsPerson(assignment, me));
  const others = log.assignments.filter((assignment) => !due.includes(assignment));
  const shown = isOnlyDue ? due : [...due, ...others];
  return {
    isOnlyDue,
    dueCount: due.length,
    cards: shown.map((assignment) => cardModel(assignment, { log, drafts, people, me, isBusy, newId })),
    toReview: log.unsent
      .filter(({ review }) => review === 'again')
      .map(({ event, step: { assignment, operation } }) => ({
        eventId: event.id,
        objective:
          operation.op === 'create'
            ? operation.objective
            : (log.assignments.find(({ id }) => id === assignment)?.objective ?? ''),
      })),
    hint: shown.length > 0 ? null : isOnlyDue ? NOTHING_DUE : NO_TASKS,
  };
}
