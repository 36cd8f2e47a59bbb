import { expect, inject, onTestFinished, test } from 'vitest';
import { startCaller } from '../testing/caller.ts';
import { startFirefox } from '../testing/firefox.ts';
import { startStun } from '../testing/stun.ts';
import { startWebPages } from '../testing/web-pages.ts';

test('a friend in Firefox sees and is seen, shares a screen and stops', async () => {
  const [relay, files] = [inject('relay'), inject('files')];
  const stun = await startStun();
  onTestFinished(stun.close);
  const pages = await startWebPages({ relays: [relay], fileServers: [files], stunServers: [stun.url] });
  onTestFinished(pages.close);
  const ann = await startCaller({ relay, stun: stun.url });
  onTestFinished(ann.close);
  await ann.startsRoom('Ann', 'Choir');
  const ben = await startFirefox(pages.address + new URL(await ann.invites()).hash);
  onTestFinished(ben.close);
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Join');
  await ann.sees('2 here');
  await ann.clicks('Start call');
  await ben.clicks('Join call');
  await ann.sees('On the call with Ben.');

  /** Of the other person's camera. */
  const pictures = ({ evaluate }: Pick<typeof ben, 'evaluate'>) =>
    evaluate(`[...document.querySelectorAll('.media[data-own="false"] video')]
      .filter(({ videoWidth }) => videoWidth > 0).length`);
  for (const each of [ann, ben]) await each.clicks('Camera');
  for (const each of [ann, ben]) await expect.poll(() => pictures(each)).toBe(1);

  await ben.clicks('Screen share');
  await ann.sees('Ben’s screen');
  await ben.sees('No sound is shared: this browser shares pictures alone.');
  await ben.clicks('Stop screen sharing');
  await expect.poll(() => ann.evaluate(`document.querySelector('.shared-screen')`)).toBeNull();

  for (const each of [ann, ben]) await each.clicks('Camera');
  for (const each of [ann, ben]) await expect.poll(() => pictures(each)).toBe(0);
});
