import { expect, onTestFinished, test } from 'vitest';
import { startBoards } from '../testing/boards.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** The keeper of a board decides who its members are, and when it ends. */

/** A card each moment, for as long as there is a field for it. */
const TYPES_ON = `void setInterval(() => {
  const field = document.querySelector('.quick-add-form input');
  if (!field) return;
  field.value = 'Late ' + (window.written = (window.written ?? 0) + 1);
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  field.form.requestSubmit();
}, 200)`;

const { profiles, openBoards } = await startBoards();

test('the keeper removes a member who is typing, and the others go on until the board is closed', async () => {
  const [ann, ben, carl] = await Promise.all([openBoards('ann'), openBoards('ben'), openBoards('carl')]);
  await ann.makes('Summer party');
  await ann.sees('To do');
  const link = await ann.shares();
  for (const [member, name] of [
    [ben, 'Ben'],
    [carl, 'Carl'],
  ] as const) {
    await member.joinsBoard(link);
    await member.sees('Summer party');
    await member.adds('Add a card to To do', `Hello from ${name}`);
    await ann.sees(`Hello from ${name}`);
    await member.clicks('People');
    await member.clicks('Your name on this board');
    await member.adds('Your name on this board', name);
    await member.clicks('Close');
  }

  await ben.evaluate(TYPES_ON);
  await ann.sees('Late 1');
  await ann.clicks('People');
  await ann.clicks('Remove Ben');
  await ann.sees('Ben keeps what they’ve already seen');
  await ann.clicks('Remove Ben');
  await ann.sees('Summer party has a new key, and Ben wasn’t given it.');
  await ben.sees('You were removed from Summer party on');
  await ann.clicks('Close');
  await carl.adds('Add a card to To do', 'Cake');
  await ann.adds('Add a card to To do', 'Tea');
  for (const staying of [ann, carl]) await expect.poll(staying.cards).toEqual(expect.arrayContaining(['Cake', 'Tea']));
  const isSame = async () => String(await carl.cards()) === String(await ann.cards());
  await expect.poll(isSame).toBe(true);
  expect(await ann.cards()).toContain('Late 1');
  const seen = await ben.cards();
  expect(seen).toContain('Hello from Carl');
  for (const later of ['Cake', 'Tea']) expect(seen).not.toContain(later);

  await carl.fills('Add a card to To do', 'Half a card');
  await ann.clicks('More board actions');
  await ann.clicks('Close board…');
  await ann.clicks('Close board');
  for (const person of [ann, carl]) await person.sees('was closed on');
  await carl.sees('Not saved when the board ended');
  await carl.sees('Half a card');
  await carl.clicks('Discard');
  await ben.clicks('Remove from this device');
  await ben.clicks('Remove from this device');
  await ben.sees('No boards on this device yet.');
});

test('a board moves to another relay, and a member who was away finds it there', async () => {
  const next = await startPublicRelay();
  onTestFinished(next.close);
  const [dora, eve] = await Promise.all([openBoards('dora'), openBoards('eve')]);
  await dora.makes('Removal firm');
  await dora.sees('To do');
  await eve.joinsBoard(await dora.shares());
  await eve.sees('Removal firm');
  await eve.close();

  await dora.clicks('More board actions');
  await dora.clicks('Relays');
  await dora.adds('Add a relay', next.url);
  await dora.sees('Relays changed.');
  const { host } = new URL(profiles.relay.url);
  await dora.clicks(`Remove ${host}`);
  await dora.sees('Devices that haven’t caught up keep using it');
  await dora.clicks(`Remove ${host}`);
  await dora.sees('stays in use until');
  await dora.clicks('Close');
  await dora.adds('Add a card to To do', 'Boxes');

  const back = await openBoards('eve');
  await back.clicks('Removal firm');
  await expect.poll(back.cards).toContain('Boxes');
});
