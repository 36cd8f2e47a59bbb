/*
 * Draws the task panel of a room from a finished model and sends each click to an action. Whether
 * `model.list` is null decides between the form for a new task and the list, and also whether
 * there is a way back. The status line and the retry button stand above both, so news of an update
 * can be seen while the person writes. Nothing here keeps state: a change shows when a new model
 * comes in.
 */
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { type CardNotes, TaskCard } from './card.tsx';
import type { CardAction } from './card-actions.ts';
import { NewTask, type NewTaskProps } from './new-task.tsx';
import type { PanelModel, TaskListModel } from './panel-model.ts';

/**
 * The form's three callbacks are picked from its own props, so they can be passed on unchanged.
 */
export type PanelActions = Pick<NewTaskProps, 'change' | 'share' | 'discard'> & {
  close(): void;
  retry(): void;
  /**
   * Leaves the form for the list. It is the target of the back button, which exists just while the
   * form is open.
   */
  showList(): void;
  /**
   * True keeps the tasks that need the person, false shows all.
   */
  filter(isOnlyDue: boolean): void;
  writeNew(): void;
  /**
   * `text` is what the person wrote for the action. The card supplies the action and the text, and
   * the list adds the task.
   */
  run(assignment: Assignment, action: CardAction, text: string): void;
  /**
   * Takes the id of the unsent event and not of a task, since an offer that has not gone out may
   * have no task in the log yet.
   */
  discardOffer(eventId: string): void;
  /**
   * Called for each card on each render.
   */
  notesFor(assignment: Assignment): CardNotes;
};

/**
 * `me` and `nameOf` are passed through to the cards and used nowhere else in the view.
 */
export type PanelProps = {
  readonly model: PanelModel;
  readonly actions: PanelActions;
  /**
   * The key of the person, to be compared with the creator and owner of a task.
   */
  readonly me: string;
  nameOf(person: string): string;
};

/**
 * The title stays the same for list and form. What changes is the body and the back button.
 */
export function PanelView({ model, actions, me, nameOf }: PanelProps) {
  // `draft` is in the model even while the list shows, so a half-written task is there when the
  // form opens again.
  const { status, canRetry, isBusy, people, draft, list } = model;
  return (
    <SheetPage
      id="assignmentTitle"
      title="Room task"
      back={list ? undefined : actions.showList}
      close={actions.close}
      closeId="assignmentClose"
    >
      <p id="assignmentStatus" class="hint" role="status">
        {status}
      </p>
      {canRetry && (
        <button id="assignmentRetry" type="button" disabled={isBusy} onClick={actions.retry}>
          Retry pending update
        </button>
      )}
      {list ? (
        <TaskList list={list} people={people} actions={actions} me={me} nameOf={nameOf} />
      ) : (
        <NewTask
          task={draft}
          people={people}
          isBusy={isBusy}
          change={actions.change}
          share={actions.share}
          discard={actions.discard}
        />
      )}
    </SheetPage>
  );
}

/**
 * Here `list` can't be null: `PanelView` has already chosen the list over the form.
 */
type TaskListProps = Omit<PanelProps, 'model'> & Pick<PanelModel, 'people'> & { readonly list: TaskListModel };

/**
 * The cards arrive filtered and sorted, with the tasks that need the person first, so their order
 * is kept as it is.
 */
function TaskList({ list, people, actions, me, nameOf }: TaskListProps) {
  const { isOnlyDue, dueCount, cards, toReview, hint } = list;
  // One half of the switch. `isDue` is the value that the button stands for, and `isOnlyDue` the
  // one in force, so one of the two is pressed.
  const filter = (id: string, label: string, isDue: boolean) => (
    <button id={id} type="button" aria-pressed={isOnlyDue === isDue} onClick={() => actions.filter(isDue)}>
      {label}
    </button>
  );
  // Updates to look at again stand above the cards and don't depend on the filter. They also show
  // beside the hint, when there are no cards at all.
  return (
    <>
      <div class="tasks-head">
        <fieldset class="segments" aria-label="Show assignments">
          {filter('assignmentAll', 'All', false)}
          {filter('assignmentDecisions', `Needs you (${dueCount})`, true)}
        </fieldset>
        <button
          id="assignmentNew"
          class="icon-button"
          type="button"
          aria-label="New assignment"
          onClick={actions.writeNew}
        >
          <Icon name="plus" />
        </button>
      </div>
      {toReview.map(({ eventId, objective }) => (
        <div key={eventId} class="field">
          <span class="label">Not sent. Look at its card again before it goes out.</span>
          <p dir="auto">{objective}</p>
          <button class="link-button" type="button" onClick={() => actions.discardOffer(eventId)}>
            Discard unsent update
          </button>
        </div>
      ))}
      {hint && <p class="hint">{hint}</p>}
      <ul id="assignmentCards" class="tasks">
        {cards.map((card) => (
          <TaskCard
            key={card.assignment.id}
            card={card}
            me={me}
            people={people}
            nameOf={nameOf}
            notes={actions.notesFor(card.assignment)}
            run={(action, text) => actions.run(card.assignment, action, text)}
          />
        ))}
      </ul>
    </>
  );
}
