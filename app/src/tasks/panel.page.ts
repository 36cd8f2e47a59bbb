/*
 * Tests the task panel in a real browser page, against a log and a room made of plain objects.
 * `openPanel` builds both and returns the panel with a few functions that change what the log
 * holds and then tell its listeners, as news from the room would. The tests act through labels and
 * buttons and check what the person sees, and what reached `submit`. They follow a draft, a note
 * or an unsent update through refusals, delays and changes of the task.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { NewStep, OwnAssignmentLog } from '../../../lib/assignments/assignment-log.ts';
import type { AssignmentsView } from '../../../lib/assignments/settle-send.ts';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { createTaskPanel } from './panel.tsx';

/**
 * Keys of 64 characters, all the same letter, so they are easy to tell apart. Ann is the person at
 * the screen.
 */
const [ANN, BEN] = ['a'.repeat(64), 'b'.repeat(64)] as [string, string];
/**
 * Neither has actions, so the form shows no action field and needs just an objective, criteria and
 * an owner.
 */
const people = [
  { pubkey: ANN, label: 'Ann', agent: false, actions: [] },
  { pubkey: BEN, label: 'Ben', agent: false, actions: [] },
];
/**
 * A message by Ben, used as the subject of an offer that must not replace Ann's draft.
 */
const source = { id: 'm1', participant: BEN, channel: 'chat', author: 'Ben', text: 'My notes are long' };

// The tests look things up in the whole document, so what one panel leaves behind would be found
// by the next test.
afterEach(() => document.body.replaceChildren());

/**
 * `quiet` sets the room's policy, on which the words about a waiting update and the retry button
 * depend.
 */
function openPanel(assignments: readonly Assignment[] = [], quiet = false) {
  const changes = createListeners();
  // Replaced by a new object at each change and not altered in place, so a snapshot taken earlier
  // stays as it was.
  let view: AssignmentsView = { isReady: true, assignments, incomplete: [], unsent: [], error: null };
  // Resolves to null and leaves the log as it is, so a shared task does not turn up in the list
  // unless a test puts it there.
  const submit = vi.fn(async (_step: NewStep): Promise<Assignment | null> => null);
  // Stands in for the person's log, with `view` as its whole state.
  const log: OwnAssignmentLog = {
    roomId: 'r',
    participant: ANN,
    // Reads the variable at each call, so the panel gets the newest view.
    snapshot: () => view,
    onChange: changes.add,
    submit,
    // No step has been given up, so in these tests each note comes from what the person types.
    givenUp: () => [],
    async letGo(eventId) {
      // Drops one step by its event id and leaves the others.
      view = { ...view, unsent: view.unsent.filter(({ event }) => event.id !== eventId) };
      // Comes after the new view is set, since a listener may ask for the snapshot at once.
      changes.tell();
    },
  };
  const participants = () => people.map(({ pubkey, label }) => ({ participant: pubkey, name: label, agent: false }));
  // Has just a few members of an open room, hence the cast through `unknown`. The question in the
  // room is answered with yes, and whatever waits to be shown is shown at once.
  const room = {
    ...createLife(),
    access: { policy: { quiet } },
    session: { participant: ANN, roomId: 'r', participants, chat: { messages: () => [] }, onChange: () => () => {} },
    page: {
      window,
      dialogs: { confirmInRoom: async () => true },
      stage: { whileShown: (_room: unknown, show: (shown: Life) => void) => show(createLife()) },
    },
    person: { ...createLife(), account: { beforeEnd: () => () => {} } },
  } as unknown as OpenRoom;
  // The people don't change during a test, so the subscription does nothing.
  const panel = createTaskPanel(room, { log, people: () => people, onPeople: () => () => {} });
  return {
    panel,
    submit,
    /** Steps that the person signs stay on this device. */
    keeps(outcome: () => Promise<null>) {
      // Call this before the person shares, because it replaces what `submit` does from then on.
      submit.mockImplementation(async ({ operation, request }) => {
        // A new task takes its id from the request, so both have the same value and there is no
        // previous step.
        const step = { v: 1, assignment: request, request, previous: null, operation } as const;
        // The step has no `review`, so the panel counts it as waiting for delivery.
        view = { ...view, unsent: [...view.unsent, { event: {} as NostrEvent, step, envelope: null }] };
        changes.tell();
        // The step is in the log before the outcome is known, which is the order that the tests on
        // sending rely on.
        return outcome();
      });
    },
    // Puts one step in the log that must be looked at again. Unlike a step from `keeps`, it does
    // not count as waiting, so it brings no retry button.
    waitsForReview(objective: string) {
      const operation = { op: 'create', objective, criteria: 'Two rows', owner: BEN } as const;
      const step = { v: 1, assignment: 'a', request: 'a', previous: null, operation } as const;
      const event = { id: '1' } as NostrEvent;
      // Takes the place of all unsent steps. The id "1" is what discarding it has to hand to
      // `letGo`.
      view = { ...view, unsent: [{ event, step, envelope: null, review: 'again' }] };
      changes.tell();
    },
    // Empties the list as if everything had gone out. It adds no task.
    isSent() {
      view = { ...view, unsent: [] };
      changes.tell();
    },
    // The given task becomes the only one in the log.
    becomes(assignment: Assignment) {
      view = { ...view, assignments: [assignment] };
      changes.tell();
    },
  };
}

/**
 * A function, so each use looks the field up anew after the form has closed and opened.
 */
const objective = () => page.getByLabelText('What needs doing?');
const share = () => page.getByRole('button', { name: 'Share assignment with this room' });

// Goes from a refused offer to a refused share and then to a complete one, with the same draft
// throughout.
test('no offer replaces a draft, and a draft goes only once the person has shared it as it stands', async () => {
  const { panel, submit } = openPanel();
  panel.newTask();
  await objective().fill('Sow the beans');
  // The form already has words in it, so the offer is turned down and the status says why.
  panel.offerMessage(source, true);
  await expect.element(page.getByRole('status')).toHaveTextContent('You have an unfinished assignment.');
  await expect.element(objective()).toHaveValue('Sow the beans');
  // Criteria and owner are both empty. The focus goes to the criteria, which come first in the
  // form.
  await share().click();
  await expect.element(page.getByLabelText('What will count as done?')).toHaveFocus();
  expect(submit).not.toHaveBeenCalled();

  await page.getByLabelText('What will count as done?').fill('Two rows');
  await page.getByLabelText('Owner').selectOptions('Ben');
  await share().click();
  expect(submit.mock.lastCall?.[0].operation).toMatchObject({ objective: 'Sow the beans', owner: BEN });
  // The list is back, and its hint shows because the log still has no tasks.
  await expect.element(page.getByText('Describe an outcome to start shared work')).toBeVisible();
});

// The panel listens for the event by which the program announces a new destination.
test('the tasks of a room go when the person turns to another place of the program', async () => {
  const { panel } = openPanel();
  panel.newTask();
  await expect.element(objective()).toBeVisible();
  document.dispatchEvent(new CustomEvent('shell:destination', { detail: { destination: 'boards' } as const }));
  // Checked without waiting: the dialog has to be gone by the time the event has been dispatched.
  expect(document.querySelector('dialog')).toBeNull();
});

/**
 * A function, so the rejected promise is made when the step is submitted and not while the tests
 * are being set up.
 */
const noRelay = () => Promise.reject(new Error('No relay could be reached'));
/**
 * Stays pending, like a send that a quiet room holds back, so the panel can't rely on an answer to
 * clear the form.
 */
const notYet = () => new Promise<null>(() => {});

// Each row gives the room's policy, the outcome of sending and the words expected in the status.
// In both cases the step is already in the log.
test.each([
  ['did not leave', false, noRelay, 'No relay could be reached'],
  ['leaves a quiet room later', true, notYet, 'It leaves within some minutes'],
])('a task that %s is no longer in the form, because it goes out by itself', async (_, isQuiet, outcome, says) => {
  const { panel, keeps, isSent } = openPanel([], isQuiet);
  keeps(outcome);
  panel.newTask();
  await objective().fill('Sow the beans');
  await page.getByLabelText('What will count as done?').fill('Two rows');
  await page.getByLabelText('Owner').selectOptions('Ben');
  await share().click();
  await expect.element(page.getByRole('status')).toHaveTextContent(says);
  // In a quiet room the update leaves at its own time, so there is no retry button. Elsewhere
  // there is one.
  expect(page.getByRole('button', { name: 'Retry pending update' }).elements()).toHaveLength(isQuiet ? 0 : 1);
  isSent();
  // With nothing unsent and the history ready, the status has nothing left to say, so the earlier
  // message must go too.
  await expect.poll(() => page.getByRole('status').element().textContent).toBe('');
  panel.newTask();
  // Had the draft stayed, the person could share the same task a second time.
  await expect.element(objective()).toHaveValue('');
});

// A note belongs to an action of a task. When the task moves on and the action is no longer
// offered, the text must still be there to read.
test('a note for a step that the task has passed stays until the person discards it', async () => {
  // Offered by Ben to Ann, so her card has the button to start work.
  const task = {
    id: 'e'.repeat(64),
    creator: BEN,
    owner: ANN,
    objective: 'Sow the beans',
    criteria: 'Two rows',
    status: 'offered',
    head: '1',
    attempt: 1,
    next: 'Waiting',
    progress: '',
    history: [],
  } as unknown as Assignment;
  const { panel, becomes, submit } = openPanel([task]);
  panel.showTasks();
  // Pressed with an empty note first: the panel asks for the text and submits nothing.
  await page.getByRole('button', { name: 'Start work' }).click();
  await expect.element(page.getByText('Complete “Your next action” before sending.')).toBeVisible();
  expect(submit).not.toHaveBeenCalled();
  await page.getByLabelText('Your next action').fill('Fetch the rake');
  // The same task under the same id, so the note still belongs to it, though work can no longer be
  // started.
  becomes({ ...task, status: 'cancelled' });
  await expect.element(page.getByText('Start work — unsent note from an earlier step')).toBeVisible();
  await expect.element(page.getByText('Fetch the rake')).toBeVisible();
  await page.getByRole('button', { name: 'Discard unsent note' }).click();
  await expect.element(page.getByText('Fetch the rake')).not.toBeInTheDocument();
});

// Covers an update that must not go out by itself, in contrast to the ones that wait for delivery.
test('an offer whose card has to be looked at again says so, and the person can discard it', async () => {
  const { panel, waitsForReview } = openPanel();
  // Set before the panel shows its tasks, so the list has the offer from the start.
  waitsForReview('Sow the beans');
  panel.showTasks();
  await expect.element(page.getByText('Look at its card again before it goes out.')).toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Retry pending update' })).not.toBeInTheDocument();
  await page.getByRole('button', { name: 'Discard unsent update' }).click();
  // In this log a single step goes away through `letGo`, so the text disappears once the panel has
  // called it with the right id.
  await expect.element(page.getByText('Sow the beans')).not.toBeInTheDocument();
});
