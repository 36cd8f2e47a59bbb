/*
 * Runs a task through its whole life between two people in a room, and checks each step by what
 * the other side gets to see. Ann hands out the task and accepts the result; Ben starts it and
 * submits it. The first test then gives a message to an agent in the same room, the second finds
 * Ben's open items from outside the room. Each test has a relay of its own, and the steps build on
 * each other, so their order matters.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startAgent } from '../testing/agent.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

test('a member does a task that another gives them, and so does an agent', async () => {
  const relay = await startPublicRelay();
  onTestFinished(relay.close);
  const [ann, ben] = await Promise.all([startPerson({ relay: relay.url }), startPerson({ relay: relay.url })]);
  await ann.startsRoom('Ann', 'Saturday workshop');
  const link = await ann.invites();
  await ben.joins(link, 'Ben');
  await ann.sees('2 here');

  await ann.clicks('More');
  await ann.clicks('New task…');
  await ann.fills('What needs doing?', 'Bring the big kettle');
  await ann.fills('What will count as done?', 'There is tea');
  await ann.chooses('assignmentOwner', 'Ben');
  await ann.clicks('Share assignment with this room');
  await ann.sees('Ben has not started');

  await ben.sees('1 assignment needs your attention');
  await ben.clicks('Review decisions');
  await ben.sees('Ann asks you');
  await ben.fills('Your next action', 'I fetch it on the way');
  await ben.clicks('Start work');
  await ann.sees('I fetch it on the way');
  await ben.clicks('All');
  await ben.fills('Result and evidence', 'It stands in the hall');
  await ben.clicks('Submit for review');
  await ann.sees('Ben is done');
  await ann.clicks('Accept this result');
  await ben.sees('You have done it');

  // The agent comes in by the same link as Ben did, and from then on is counted apart from the
  // people.
  const agent = await startAgent(link);
  onTestFinished(agent.close);
  await ann.clicks('Close');
  await ann.write('My notes from last Saturday are long');
  await ann.sees('2 people, 1 agent');
  await ann.actsOnMessageOf('Ann');
  await ann.clicks('Summarise this');
  await ann.sees('The agent must accept before work starts.');
  await ann.clicks('Share assignment with this room');
  // The agent asks back before it delivers. Its last message repeats the answer, which shows that
  // "One page" has reached it.
  await ann.sees('How long may it be?');
  await ann.fills('Answer for the owner', 'One page');
  await ann.clicks('Send answer');
  await ann.sees('As you said: One page');
});

test('tasks that wait for a member in any room stand under Boards, and lead to that room', async () => {
  const relay = await startPublicRelay();
  onTestFinished(relay.close);
  const [ann, ben] = await Promise.all([startPerson({ relay: relay.url }), startPerson({ relay: relay.url })]);
  // Ben has an account before he opens the link, so he goes on with "Continue with your Nostr
  // account" where a guest would press "Join".
  await ben.signsIn('5'.repeat(64));
  await ann.startsRoom('Ann', 'Saturday workshop');
  await ben.opens(await ann.invites());
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Continue with your Nostr account');
  await ann.sees('2 here');
  await ann.clicks('More');
  await ann.clicks('New task…');
  await ann.fills('What needs doing?', 'Bring the big kettle');
  await ann.fills('What will count as done?', 'There is tea');
  await ann.chooses('assignmentOwner', 'Ben');
  await ann.clicks('Share assignment with this room');
  await ben.sees('1 assignment needs your attention');
  // With the room closed, Boards is the only way to the task that this test takes.
  await ben.clicks('Close this room');
  await ben.clicks('Boards');
  await ben.sees('1 item needs attention.');
  await ben.clicks('Bring the big kettle');
  await ben.fills('Your next action', 'I fetch it on the way');
  await ben.clicks('Start work');
  await ann.sees('Ben is at it');

  await ben.clicks('Close');
  await ben.clicks('Close this room');
  await ann.clicks('Close');
  await ann.write('@Ben is there milk, too?');
  // A later message, so that the mention is not the last one. Ending up at the newest message
  // would not pass the check below.
  await ann.write('And who brings the cups?');
  await ben.clicks('Boards');
  await ben.clicks('@Ben is there milk, too?');
  // The focus has to be on the message itself. While it is elsewhere the expression gives false,
  // and the poll tries again.
  await expect
    .poll(() => ben.evaluate(`document.activeElement.matches('.msg') && document.activeElement.innerText`))
    .toContain('milk');
});
