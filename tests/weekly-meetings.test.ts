/*
 * Makes a weekly link in one program and opens it in another, where the meeting's name has to
 * appear before the way into the room. Ann's count of two shows that Ben has landed in her room.
 */
import { onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

test('the link to a weekly meeting says when it is, and leads to its room', async () => {
  const relay = await startPublicRelay();
  const [ann, ben] = await Promise.all([startPerson({ relay: relay.url }), startPerson({ relay: relay.url })]);
  // Both people close before the relay does, so that neither loses it while still running.
  onTestFinished(() => Promise.all([ann.close(), ben.close()]).then(relay.close));
  await ann.startsRoom('Ann', 'Choir');
  await ann.clicks('Invite');
  await ann.clicksOn('#weeklyEditor summary');
  await ann.fills('Meeting name', 'Tuesday rehearsal');
  await ann.clicks('Create weekly link');
  await ann.sees('Weekly link ready.');

  await ben.opens(await ann.evaluate(`document.getElementById('weeklyUrl').value`));
  await ben.sees('Tuesday rehearsal');
  await ben.clicks('Join the room');
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Join');
  await ann.clicks('Close');
  await ann.sees('2 here');
});
