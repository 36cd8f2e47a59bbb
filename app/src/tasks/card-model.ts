import type { AssignmentsView } from '../../../lib/assignments/settle-send.ts';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { type CardAction, cardActions } from './card-actions.ts';
import { labelsOfNotes, noteKey, type RoomDrafts } from './kept-drafts.ts';
import type { TaskPerson } from './offers.ts';

/** What the person can do with a task now. */
export type CardModel = {
  readonly assignment: Assignment;
  readonly actions: readonly CardAction[];
  /** What keeps the person from going on, or what they should know before. */
  readonly problem: string | null;
  readonly isBusy: boolean;
  /** Notes for steps that the task has passed, by the labels of their actions. */
  readonly leftNotes: readonly string[];
};

export type CardSources = {
  readonly log: AssignmentsView;
  readonly drafts: RoomDrafts;
  readonly people: readonly TaskPerson[];
  /** The person who looks at the card. */
  readonly me: string;
  /** An update is on its way, perhaps of another task. */
  readonly isBusy: boolean;
  newId(): string;
};

const HISTORY_MISSING = 'Some assignment history is missing. Restore it before acting.';
const NOT_SENT = 'This assignment changed before your update reached the room. Your words are kept here.';

export function cardModel(assignment: Assignment, sources: CardSources): CardModel {
  const { log, drafts, people, me, isBusy, newId } = sources;
  const { id } = assignment;
  const isAgent = people.some(({ pubkey, agent }) => pubkey === me && agent);
  const actions = cardActions(assignment, { pubkey: me, agent: isAgent }, people, newId);
  const isMissing = log.incomplete.includes(id);
  const isWaiting = log.unsent.some(({ step }) => step.assignment === id);
  const hasWords = actions.some(({ label }) => drafts.givenUp.has(noteKey(id, label)));
  return {
    assignment,
    actions,
    problem: isMissing ? HISTORY_MISSING : hasWords ? NOT_SENT : null,
    isBusy: isBusy || !log.isReady || isMissing || isWaiting,
    leftNotes: labelsOfNotes(drafts, id).filter((label) => !actions.some((action) => action.label === label)),
  };
}
