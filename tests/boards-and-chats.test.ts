import { expect, onTestFinished, test } from 'vitest';
import { startAgent } from '../testing/agent.ts';
import { atBoards } from '../testing/boards-frame.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** Ann has an account, and a relay of her own. */
async function startAnn() {
  const relay = await startPublicRelay();
  onTestFinished(relay.close);
  const ann = await startPerson({ relay: relay.url });
  await ann.signsIn('5'.repeat(64));
  return ann;
}

test('Ann hands a card of her own board to an agent of a chat, and brings the card up in the chat', async () => {
  const ann = await startAnn();
  await ann.startsRoom('Ann', 'Saturday workshop');
  const agent = await startAgent(await ann.invites());
  onTestFinished(agent.close);
  await ann.sees('1 agent');
  await ann.clicks('Close this room');

  await ann.clicks('Boards');
  await ann.clicks('Your own boards');
  const boards = atBoards(ann);
  await boards.makes('Garden');
  await boards.adds('Add a card to To do', 'Sow the beans');
  await ann.clicks('Belongs to…');
  await ann.chooses('boardsRoom', 'Saturday workshop');
  await ann.clicks('Use these labels');
  await ann.sees('Quendle · Saturday workshop · Garden');

  await boards.clicks('Sow the beans');
  await boards.clicks('Assign to agent');
  await boards.sees('Shares this card with Saturday workshop.');
  await boards.clicks('Assign to agent');
  await boards.sees('How long may it be?');
  await boards.clicks('Close');
  await boards.clicks('Discuss in chat');
  await ann.sees('Card title and link added to your draft');
  expect(await ann.evaluate('document.querySelector("#chatInput").value')).toMatch(/^Sow the beans\nhttps:/);
  await ann.sees('Boards in this chat');
  await ann.clicks('Garden');
  await boards.sees('Sow the beans');
});

/** The page that the window opened last shows, as text. */
const OWN_WINDOW = `window.opened?.document.querySelector('iframe')?.contentDocument.body?.innerText ?? ''`;

test('a board moves into a window of its own, and back', async () => {
  const ann = await startAnn();
  await ann.clicks('Boards');
  await ann.clicks('Your own boards');
  const boards = atBoards(ann);
  await boards.makes('Garden');
  await boards.adds('Add a card to To do', 'Sow the beans');
  await ann.evaluate(`{
    const { open } = window;
    window.open = (...how) => (window.opened = open.apply(window, how));
  }`);
  await ann.clicks('Pop out');
  await ann.sees('This board is open in its own window.');
  await expect.poll(() => ann.evaluate(OWN_WINDOW)).toContain('Sow the beans');
  await boards.sees('Create a board');
  // it is written there now, and only read here
  await expect.poll(() => ann.evaluate(OWN_WINDOW)).toContain('Invite people');
  await ann.evaluate(`window.opened.document.querySelector('button').click()`);
  await boards.sees('Sow the beans');
  await expect.poll(boards.screen).not.toContain('another tab');
  await boards.adds('Add a card to To do', 'Water them');
});
