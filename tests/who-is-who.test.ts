/*
 * Follows people who get to know each other: they compare words, exchange contact cards, talk in
 * private and invite each other into rooms. All tests share one relay, while `start` gives each
 * test fresh people and closes them when it ends. Most steps need an answer from the other side,
 * so the two take turns, and a click on one side relies on what the other has just done.
 */
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { beginPrivateChat } from '../testing/private-chat.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** Members check each other's identity, and hand each other their contact cards. */

let relay: Awaited<ReturnType<typeof startPublicRelay>>;
beforeAll(async () => {
  relay = await startPublicRelay();
});
afterAll(() => relay.close());

/**
 * Must be called inside a test, as it registers the closing of the person there. The relay stays
 * open until all tests are done.
 */
async function start() {
  const person = await startPerson({ relay: relay.url });
  onTestFinished(() => person.close());
  return {
    ...person,
    // One string for each set of words on the page, in the order shown, with the words of a set
    // joined by spaces.
    words: () =>
      person.evaluate<string[]>(
        `[...document.querySelectorAll('.check-words p')].map((each) => [...each.children].map((word) => word.textContent).join(' '))`,
      ),
  };
}

test('two members compare words, and go on in a private chat', async () => {
  const [ann, ben] = await Promise.all([start(), start()]);
  await ann.signsIn(nsecEncode(generateSecretKey()));
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.write('Is that you?');
  await ben.sees('Is that you?');
  await ben.write('It is.');
  await ann.clicks('View details for Ben');
  await ann.clicks('Is this really them?');
  await ann.clicks('Start word check');
  await ann.sees('Waiting for the other person.');
  await ben.clicks('View details for Ann');
  await ben.clicks('check requested');
  await ben.clicks('Accept word check');
  await Promise.all([ann, ben].map((each) => each.sees('Compare both sets of words')));
  const [hers, his] = await Promise.all([ann.words(), ben.words()]);
  expect(hers[0]).toMatch(/^\w+ \w+ \w+$/);
  // Both see the same two sets, but in opposite order: if Ann has [A, B], Ben has [B, A]. The copy
  // keeps `reverse` from turning her own list around.
  expect(his).toEqual([...hers].reverse());
  await ann.clicks('They match, mark them checked');
  await ann.sees('checked here');

  await ann.clicks('Message privately');
  await ann.write('Only for you');
  for (const name of ['Close', 'Close participant details']) await ben.clicks(name);
  await ben.sees('Ann started a private conversation with you.');
  // Looks for the row called "Ann" and clicks it. The comma makes the result true after the click,
  // so the poll below repeats only until the row is there and does not click again.
  const opensChat = `[...document.querySelectorAll('#rooms .row-title')]
    .some((title) => title.textContent === 'Ann' && (title.click(), true))`;
  await expect.poll(() => ben.evaluate(opensChat)).toBe(true);
  await ben.clicks('Join');
  await ben.sees('Only for you');

  // another key would part the two for good, since no invitation leads to such a chat
  await ann.clicks('Room info');
  // Waits until the room's details are there; without this, the missing button could just mean
  // that they had not opened yet.
  await ann.sees('Leave');
  expect(await ann.evaluate(`document.getElementById('recoverExposedLink')`)).toBeNull();
});

test('Ann gets a contact by his card, and by the link of a card only after she has agreed', async () => {
  const [ann, ben] = await Promise.all([start(), start()]);
  await Promise.all([ann, ben].map((each) => each.signsIn(nsecEncode(generateSecretKey()))));
  await ben.clicks('People');
  await ben.clicks('Add a contact');
  await ben.clicks('Show my card');
  await ben.sees('My contact card link');
  const card = await ben.evaluate<string>(`document.getElementById('myCardLink').value`);

  // Puts the card's hash into the page that is already open. Setting a hash that is already there
  // changes nothing, so the second call counts on the page having dropped it since the first.
  const opens = () => ann.evaluate(`location.hash = ${JSON.stringify(new URL(card).hash)}`);
  await opens();
  await ann.sees('to your contacts?');
  await ann.clicks('Cancel');
  await ann.clicks('People');
  // Cancelling must leave no contact behind, which is checked before the link is opened again.
  await ann.sees('No contacts yet.');
  await opens();
  await ann.clicks('Add contact');
  await ann.sees('is in your contacts on this device.');
  await ann.clicks('People');
  await ann.sees('Contact card');

  const opensCards = async () => {
    await ann.clicks('Add a contact');
    await ann.clicks('Paste a contact card or its link…');
  };
  await opensCards();
  // Ann drops the contact she got by the link, so that the card she pastes later has something to
  // add.
  await ann.clicks('Forget');
  await ann.clicks('Forget card');
  // Has the shape of a link but carries no card: it must be turned down, and the form must then
  // still take the real one.
  await ann.fills('Contact card or its link', 'https://quendle.example/#nothing');
  await ann.clicks('Add contact');
  await ann.sees('This is not a contact card');
  await ann.fills('Contact card or its link', card);
  await ann.clicks('Add contact');
  await ann.sees('Added ');
});

test('two accounts start a private chat out of a room, and compare words from People', async () => {
  const [ann, ben] = await Promise.all([start(), start()]);
  await beginPrivateChat(ann, ben);

  await ben.clicks('People');
  // Ben's list is opened by its first row, as the test does not rely on a name there.
  await ben.clicksOn('.personRow > button');
  await ben.clicks('Contact info');
  await ben.clicks('Check words together');
  await ben.clicks('Start word check');
  await ann.sees('asks to compare words.');
  await ann.clicks('Compare words');
  await ann.clicks('Accept word check');
  await Promise.all([ann, ben].map((each) => each.sees('Compare both sets of words')));
});

test('a member invites a person whom they met in one room into another', async () => {
  const [ann, ben] = await Promise.all([start(), start()]);
  await ann.startsRoom('Ann', 'Choir');
  // Said before Ben knows of Choir. When he reads it at the end, he is in that very room and gets
  // what was said earlier.
  await ann.write('We begin at eight.');
  await ann.clicks('New room or invite link');
  await ann.clicks('New room');
  await ann.fills('Room name (optional)', 'Kitchen');
  await ann.clicks('Start a room');
  // Ben gets the link to Kitchen only. His way into Choir has to be the invitation that Ann sends
  // him there.
  await ben.joins(await ann.invites(), 'Ben');
  await ann.sees('Ben came in.');
  await ann.clicks('Room info');
  await ann.clicks('View details for Ben');
  await ann.clicks('Invite Ben to a room');
  await ann.sees('Only Ben can open it.');
  await ann.clicksOn('input[aria-label="Choir"]');
  await ann.clicks('Send invite');
  await ann.sees('You invited Ben to Choir.');
  await ben.sees('Ann invited you to Choir. It is in your rooms.');
  // Clicks the row for Choir once it is in Ben's list, and gives true only then, so the poll can
  // wait for it.
  const opens = `[...document.querySelectorAll('#rooms .row-title')]
    .some((title) => title.textContent === 'Choir' && (title.click(), true))`;
  await expect.poll(() => ben.evaluate(opens)).toBe(true);
  await ben.clicks('Join');
  await ben.sees('We begin at eight.');
});
