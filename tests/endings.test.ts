import { expect, test } from 'vitest';
import { KINDS } from '../lib/room/kinds.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

test('when its owner ends a room, all members are out, and can still read it from their lists until they forget it', async () => {
  const relay = await startPublicRelay();
  const [ann, ben] = await Promise.all([startPerson({ relay: relay.url }), startPerson({ relay: relay.url })]);
  await ann.startsRoom('Ann', 'Choir');
  const link = await ann.invites();
  await ben.joins(link, 'Ben');
  await ann.write('Thank you all');
  await ben.sees('Thank you all');

  await ann.clicks('Room info');
  await ann.clicks('End room for everyone…');
  await ann.clicks('End room');
  await ann.sees('You ended this room for everyone. Its invite link no longer works.');
  await ben.sees('This room was ended by the person who started it.');
  for (const person of [ann, ben]) {
    await person.sees('Ended');
    await person.clicks('Choir');
    await person.sees('Thank you all');
    expect(await person.evaluate(`document.getElementById('chatForm').checkVisibility()`)).toBe(false);
  }

  for (const press of ['Menu for Choir', 'Forget room…', 'Forget room']) await ben.clicks(press);
  await expect.poll(() => ben.screen()).not.toContain('Thank you all');

  // the next room has its message box again
  await ben.clicks('New room or invite link');
  await ben.clicks('New room');
  await ben.clicks('Start a room');
  await ben.write('Hello');
  await ben.sees('Hello');
  await Promise.all([ann.close(), ben.close()]);
  await relay.close();
});

test('a room that destroys itself is gone from all members’ devices, also of one who has left, and from the relay', async () => {
  const relay = await startPublicRelay();
  const start = () => startPerson({ relay: relay.url });
  const [ann, ben, cem] = await Promise.all([start(), start(), start()]);
  await ann.startsRoom('Ann', 'Choir');
  const link = await ann.invites();
  await ben.joins(link, 'Ben');
  await cem.joins(link, 'Cem');
  await cem.write('I sing elsewhere now');
  await ann.sees('I sing elsewhere now');
  for (const name of ['More', 'Leave room…', 'Leave']) await cem.clicks(name);
  await cem.sees('Choose a room');
  for (const [writes, reads] of [
    [ann, ben],
    [ben, ann],
  ] as const) {
    await writes.write('Tell nobody');
    await reads.sees('Tell nobody');
  }
  const messages = () => [...relay.events.values()].filter(({ kind }) => kind === KINDS.CHAT).length;
  expect(messages()).toBeGreaterThan(0);
  await ben.fills('Message', 'In the middle of a');
  const roomId = await ben.evaluate<string>(`document.querySelector('.roomRow').dataset.room`);
  const records = () =>
    ben.evaluate<readonly string[]>(`Object.keys(localStorage).filter((name) => name.includes('${roomId}'))`);
  await expect.poll(async () => (await records()).filter((name) => name.includes('draft'))).toHaveLength(1);

  await ann.clicks('Room info');
  await ann.clicks('Self-destruct now…');
  await ann.clicks('Self-destruct now');
  for (const person of [ann, ben, cem]) {
    await person.sees('A room self-destructed');
    expect(await person.screen()).not.toContain('Choir');
  }
  await expect.poll(async () => [messages(), await records()]).toEqual([0, []]);
  await ben.clicks('Dismiss');
  await ben.opens(link);
  await ben.sees('This room was ended by the person who started it');
  await Promise.all([ann, ben, cem].map((person) => person.close()));
  await relay.close();
});
