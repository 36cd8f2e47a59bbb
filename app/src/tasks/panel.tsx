import type { NewStep, OwnAssignmentLog } from '../../../lib/assignments/assignment-log.ts';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { labelsInRoom } from '../conversation/log/person-label.ts';
import type { MessageSource } from '../conversation/send/message-actions.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { whenOutOfSight } from '../open/out-of-sight.ts';
import type { CardAction } from './card-actions.ts';
import { dropNote } from './given-up-notes.ts';
import { keptDrafts, noteKey } from './kept-drafts.ts';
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
import { AT_FIRST, type PanelState, panelModel } from './panel-model.ts';
import { type PanelActions, PanelView } from './panel-view.tsx';
import { sendSteps } from './send-steps.ts';

/** The tasks of an open room, beside its conversation. */
export type TaskPanel = {
  /** Shows all tasks, those that need the person (`due`), or one by its id. */
  showTasks(which?: string): void;
  newTask(): void;
  offerMessage(source: MessageSource, summarise: boolean): void;
  offerCard(card: { readonly title: string; readonly description: string }): void;
  offerTo(owner: string, action: string): void;
};

export type TaskPanelNeeds = {
  readonly log: OwnAssignmentLog;
  people(): readonly TaskPerson[];
  onPeople(listener: () => void): () => void;
};

const UNFINISHED = 'You have an unfinished assignment. Share or discard that draft before starting another.';
const BUSY = 'Wait for the current update to finish.';
const INCOMPLETE = 'Complete the highlighted field before sharing this assignment.';
const NOT_FOUND =
  'This task is not in the room history currently available. Check its connection or ask the sender to restore the history.';
const WITH_AGENT = 'Choose the agent and review the task, then share it. The agent must accept before work starts.';
const NO_AGENT = 'No agent is currently here. Invite an agent to the room before assigning this work.';
const ACTION_GONE = 'That action is no longer available. Choose an owner and action from the current list.';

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
const DISCARD_OFFER = {
  title: 'Discard this unsent update?',
  message: 'The room has not received it. The card and your boards stay as they are.',
  confirmLabel: 'Discard update',
  danger: true,
};

export function createTaskPanel(room: OpenRoom, { log, people, onPeople }: TaskPanelNeeds): TaskPanel {
  const { session, page, person } = room;
  const { participant: me, roomId } = session;
  const { confirmInRoom } = page.dialogs;
  const isQuiet = room.access?.policy?.quiet === true;
  const drafts = keptDrafts(person, roomId);
  const newId = () => crypto.randomUUID();
  let sheet: Sheet | null = null;
  let state = AT_FIRST;
  /** The task to which the panel scrolls once its steps have come. */
  let wanted: string | null = null;
  /** What the panel says holds only while an update waits. */
  let saysWhyUnsent = false;
  // beside anything else, it would speak of another room
  whenOutOfSight(room, () => sheet?.close({ returnFocus: false }));

  function become(change: Partial<PanelState>): void {
    state = { ...state, ...change };
    sheet?.redraw();
  }

  function open(change: Partial<PanelState>): void {
    state = { ...state, ...change };
    sheet = openSheet(page.window.document, {
      id: 'assignmentPanel',
      label: 'assignmentTitle',
      life: room,
      atSide: true,
      view(opened) {
        for (const end of [log.onChange(followLog), onPeople(opened.redraw), session.onChange(opened.redraw)]) {
          opened.onClose(end);
        }
        return draw;
      },
    });
    sheet.redraw();
  }

  function draw() {
    const model = panelModel({ state, log: log.snapshot(), drafts, people: people(), me, isQuiet, newId });
    return <PanelView model={model} actions={actions} me={me} nameOf={labelsInRoom(session)} />;
  }

  function followLog(): void {
    if (saysWhyUnsent && log.snapshot().unsent.length === 0) {
      saysWhyUnsent = false;
      state = { ...state, said: '' };
    }
    sheet?.redraw();
    if (wanted) scrollTo(wanted);
  }

  function scrollTo(id: string): void {
    const card = sheet?.dialog.querySelector<HTMLElement>(`#task-${id}`);
    wanted = card || log.snapshot().isReady ? null : id;
    if (card) {
      card.scrollIntoView({ block: 'center' });
      card.focus();
    } else if (!wanted) {
      become({ said: NOT_FOUND });
    }
  }

  /** False when the person has to do it again. */
  async function send(steps: readonly NewStep[]): Promise<boolean> {
    if (state.isBusy || !log.submit) return false;
    become({ isBusy: true, said: '' });
    const { isSafe, said } = await sendSteps(log, steps, isQuiet);
    saysWhyUnsent = said !== '' && log.snapshot().unsent.length > 0;
    become({ isBusy: false, said });
    return isSafe;
  }

  async function act({ id, head }: Assignment, action: CardAction, text: string): Promise<void> {
    const key = noteKey(id, action.label);
    const isSent = await send([{ operation: action.operation(text), assignment: id, request: newId(), head }]);
    if (isSent && drafts.notes.get(key) === text) dropNote(log, drafts, key);
    sheet?.redraw();
  }

  async function share(missing: HTMLElement | null): Promise<void> {
    if (missing) {
      become({ said: INCOMPLETE });
      missing.focus();
      return;
    }
    const { task } = drafts;
    const isSent = await send([{ operation: toOperation(task, people()), request: newId() }]);
    if (!isSent || drafts.task !== task) return;
    drafts.task = EMPTY_DRAFT;
    become({ isWriting: false });
  }

  async function discardDraft(): Promise<void> {
    if (!(await confirmInRoom(room, DISCARD_DRAFT))) return;
    drafts.task = EMPTY_DRAFT;
    become({ said: '' });
  }

  async function discardNote(key: string): Promise<void> {
    if (!(await confirmInRoom(room, DISCARD_NOTE))) return;
    dropNote(log, drafts, key);
    sheet?.redraw();
  }

  async function discardOffer(eventId: string): Promise<void> {
    if (!(await confirmInRoom(room, DISCARD_OFFER))) return;
    try {
      await log.letGo(eventId);
    } catch (error) {
      become({ said: messageOf(error) });
    }
  }

  const actions: PanelActions = {
    close: () => sheet?.close(),
    showList: () => become({ isWriting: false }),
    filter: (isOnlyDue) => become({ isOnlyDue }),
    writeNew,
    retry() {
      const unsent = log.snapshot().unsent.filter(({ review }) => review !== 'again');
      void send(unsent.map(({ step: { operation, assignment, request } }) => ({ operation, assignment, request })));
    },
    change(change) {
      drafts.task = Object.assign({}, drafts.task, change);
      sheet?.redraw();
    },
    share,
    discardOffer: (eventId) => void discardOffer(eventId),
    discard: discardDraft,
    run: (assignment, action, text) => void act(assignment, action, text),
    notesFor: ({ id }) => ({
      read: (label) => drafts.notes.get(noteKey(id, label)) ?? '',
      write(label, text) {
        if (text) drafts.notes.set(noteKey(id, label), text);
        else dropNote(log, drafts, noteKey(id, label));
      },
      discard: (label) => void discardNote(noteKey(id, label)),
    }),
  };

  function writeNew(): void {
    open({ isWriting: true });
    sheet?.dialog.querySelector<HTMLElement>('#assignmentObjective')?.focus();
  }

  /** Opens the form with this task, unless a draft stands there. `task` is null when the agent no longer offers the action. */
  function offer(task: TaskDraft | null, said: string): void {
    const isFree = !state.isBusy && !hasWords(drafts.task);
    if (isFree && task) drafts.task = task;
    writeNew();
    become({ said: isFree ? said : state.isBusy ? BUSY : UNFINISHED });
  }
  const aboutAgents = () => (people().some(({ agent }) => agent) ? WITH_AGENT : NO_AGENT);

  page.stage.whileShown(room, (shown) => shown.onClose(() => sheet?.close({ returnFocus: false })));

  return {
    showTasks(which) {
      const isOnlyDue = which === 'due';
      open({ isOnlyDue, isWriting: false, said: '' });
      wanted = null;
      if (which && !isOnlyDue) scrollTo(which);
    },
    newTask: writeNew,
    offerMessage: (source, summarise) => offer(offerMessage(source, summarise, people()), aboutAgents()),
    offerCard: (card) => offer(offerCard(card, people()), aboutAgents()),
    offerTo(owner, action) {
      const task = offerTo(owner, action, people());
      offer(task, task ? '' : ACTION_GONE);
    },
  };
}
