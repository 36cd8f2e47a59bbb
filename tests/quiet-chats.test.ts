import { expect, inject, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';

async function start() {
  const person = await startPerson({ relay: inject('relay') });
  onTestFinished(() => person.close());
  return person;
}

test('two people begin a quiet chat out of a room, and what they write there waits for its slot', async () => {
  const [ann, ben] = await Promise.all([start(), start()]);
  await ann.startsRoom('Ann', 'Choir');
  await ben.joins(await ann.invites(), 'Ben');
  await ann.write('Is that you?');
  await ben.sees('Is that you?');
  await ben.write('It is.');
  await ann.clicks('View details for Ben');
  await ann.clicks('Message Ben quietly');
  await ann.sees('Quiet chat');
  await ben.sees('Ann started a quiet conversation with you. It is in your rooms.');
  const opensChat = `[...document.querySelectorAll('#rooms .row-title')]
    .some((title) => title.textContent === 'Quiet: Ann' && (title.click(), true))`;
  await expect.poll(() => ben.evaluate(opensChat)).toBe(true);
  await ben.clicks('Join');
  await ben.sees('Quiet chat');
  await ben.write('Tonight at eight');
  await ben.sees('Waiting for this quiet room’s next slot, within');
});
