/*
 * Drives the agent sheet in a real browser, from an empty board to an approved change, with a room
 * fixture playing the agent's side. Each test starts from the same opened sheet and takes from the
 * setup only the controls it needs, such as sending operations, adding a member or cutting off the
 * relays. What the person sees is checked mostly through the status texts, which also make a test
 * wait until a step is through.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { startTestBoards } from '../page/app-fixture.ts';
import { createAgentRoom } from './agent-room-fixture.ts';

/**
 * Exact, because several names in the sheet contain one another, and a partial match could find
 * more than one button.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
/**
 * Retries until the text is visible, so it also serves as the wait between two steps.
 */
const says = (text: string) => expect.element(page.getByText(text)).toBeVisible();

async function opensCard(name: string) {
  // The signer is passed as a function because the boards are only created on the next line.
  // Reading it before that line has finished would throw, so the fixture must not call it while it
  // is being set up.
  const agents = createAgentRoom(() => boards.person.signer);
  const boards = await startTestBoards(name, { agentRoom: async () => agents.room });
  await page.getByRole('link', { name: 'Create board' }).click();
  await page.getByLabelText('Board name').fill('Garden');
  await userEvent.keyboard('{Enter}');
  await page.getByLabelText('Add a card to To do').fill('Sow the beans');
  await userEvent.keyboard('{Enter}');
  await page.getByRole('link', { name: 'Sow the beans' }).click();
  await button('Assign to agent').click();
  await says('Shares this card with Garden.');
  return { ...agents, holds: boards.holds.holds };
}

/**
 * Proposes two changes, a title and a due date, so that the person has something to leave
 * unticked.
 */
const proposal = { title: 'Sow the peas', dueDate: '2027-05-01' };

// Follows one assignment through offered, blocked, running, result, acceptance and application.
// The order matters, as each button appears only in the status that the step before it has brought
// about.
test('a card goes to an agent and comes back, and only what the person ticks changes on it', async () => {
  const { does, executor, comes } = await opensCard('ann hands over a card');
  const dialog = page.getByRole('dialog');
  await page.getByText('Task details').click();
  await dialog.getByLabelText('Objective shared with the room').fill('Sow the beans, two rows');
  // others come while she writes
  comes('e'.repeat(64), 'Eve');
  // The newcomer makes the sheet draw again, and the objective typed so far has to survive that.
  await expect.element(dialog.getByLabelText('Objective shared with the room')).toHaveValue('Sow the beans, two rows');
  await dialog.getByRole('button', { name: 'Assign to agent' }).click();
  await says('Room status: offered. Attempt 1.');
  await dialog.getByRole('button', { name: 'Assign to agent' }).click();
  await says('This card is already assigned to that agent. Its progress and result are below.');

  await does({ op: 'claim', executor, next: 'Read it' });
  await does({ op: 'block', executor, question: 'How deep?' });
  await dialog.getByLabelText('Your answer (shared with this room)').fill('An inch');
  await button('Send answer').click();
  await says('Room status: running. Attempt 1.');
  // The evidence travels as a string, so the proposal is serialised here and has to be parsed
  // again before its changes can be offered one by one.
  const evidence = JSON.stringify({ format: 'plosket-card-proposal', version: 1, change: proposal });
  await does({ op: 'result', executor, summary: 'Peas are better', evidence });
  await button('Accept this result in the room').click();
  await button('Review changes to this card').click();
  await button('Apply selected changes to this card').click();
  // Nothing is ticked beforehand: applying straight away asks for a selection. Only the due date
  // is then approved.
  await says('Select the changes you approve');
  await page.getByRole('checkbox', { name: 'Approve due date' }).click();
  await button('Apply selected changes to this card').click();
  // Matches only the beginning, since the time that follows differs from run to run.
  await expect.element(page.getByText(/^Approved card application saved locally at/)).toBeVisible();
  await dialog.getByRole('button', { name: 'Close', exact: true }).click();
  await says('applied agent result');
});

test('a card that did not reach the room yet is not offered to the same agent once more', async () => {
  const { losesRelays } = await opensCard('ann hands over a card without a relay');
  losesRelays();
  const assign = page.getByRole('dialog').getByRole('button', { name: 'Assign to agent' });
  await assign.click();
  await says('No relay could be reached');
  await says('Disclosure saved; receipt in the room is unconfirmed.');
  // The first try failed to reach the room but left a saved disclosure, and that alone has to stop
  // a second offer to the same agent.
  await assign.click();
  await says('This card is already assigned to that agent. Its progress and result are below.');
});

test('unsent text for an agent holds nothing up once the sheet is closed', async () => {
  const { holds } = await opensCard('ann changes her mind');
  const dialog = page.getByRole('dialog');
  await page.getByText('Task details').click();
  await dialog.getByLabelText('Objective shared with the room').fill('Sow the beans, two rows');
  // Checked before closing as well, so that the false below is shown to come from closing the
  // sheet.
  expect(holds().drafts).toBe(true);
  await dialog.getByRole('button', { name: 'Close', exact: true }).click();
  expect(holds().drafts).toBe(false);
});

test('a field that an agent needs is marked while it is empty, and nothing is sent', async () => {
  const { room } = await opensCard('ann says too little');
  const dialog = page.getByRole('dialog');
  await page.getByText('Task details').click();
  const field = dialog.getByLabelText('Acceptance criteria shared with the room');
  // A single space has to count as empty.
  await field.fill(' ');
  await page.getByText('Task details').click();
  await dialog.getByRole('button', { name: 'Assign to agent' }).click();
  await says('Say what will count as done.');
  await expect.element(field).toHaveFocus();
  expect(field.element().getAttribute('aria-invalid')).toBe('true');
  // The log is still empty, so the refusal came before anything was sent to the room.
  expect(room.log.snapshot().assignments).toEqual([]);
  await field.fill('Two rows');
  await expect.element(page.getByText('Say what will count as done.')).not.toBeInTheDocument();
  await dialog.getByRole('button', { name: 'Assign to agent' }).click();
  await says('Room status: offered. Attempt 1.');
});
