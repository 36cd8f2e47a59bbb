/*
 * Sets the relay's clock apart from the computer's, and checks that a member who joins is warned,
 * and that the warning goes once the clocks agree.
 */
import { expect, onTestFinished, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

const WRONG = 'This computer’s clock seems to be wrong. Until it is right, others may not see you here.';

test('a member whose clock differs from the relay’s is told so once, until it is right', async () => {
  let secondsBehind = 0;
  // The relay asks for the time anew, so changing the variable moves its clock while it runs. At
  // 120 it is two minutes ahead of the members.
  const relay = await startPublicRelay({ now: () => Date.now() / 1000 + secondsBehind });
  onTestFinished(relay.close);
  const ada = await startPerson({ relay: relay.url });
  await ada.startsRoom('Ada');
  const link = await ada.invites();
  secondsBehind = 120;
  const gus = await startPerson({ relay: relay.url });
  await gus.joins(link, 'Gus');
  await gus.sees(WRONG);
  // Splitting at a text that occurs once gives two pieces, so two means one warning.
  expect((await gus.screen()).split(WRONG)).toHaveLength(2);
  secondsBehind = 0;
  await expect.poll(gus.screen).not.toContain(WRONG);
  await Promise.all([ada.close(), gus.close()]);
});
