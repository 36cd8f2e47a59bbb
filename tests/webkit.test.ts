/*
 * Lets a friend in WebKit join a room that somebody in the program has started, over web pages
 * served for this test. The relay and the file server are not started here but come from the test
 * run's setup through `inject`. Ben writes from a narrow window, then learns that he cannot join a
 * call.
 */
import { expect, inject, onTestFinished, test } from 'vitest';
import { leaveAndClose } from '../testing/caller.ts';
import { startPerson } from '../testing/person.ts';
import { startWebPages } from '../testing/web-pages.ts';
import { startWebKit } from '../testing/webkit.ts';

test('in WebKit a friend looks at boards, makes the window narrow, and reads how to join a call', async () => {
  const relay = inject('relay');
  const pages = await startWebPages({ relays: [relay], fileServers: [inject('files')] });
  onTestFinished(pages.close);
  const ann = await startPerson({ relay });
  onTestFinished(() => leaveAndClose(ann));
  await ann.startsRoom('Ann', 'Choir');
  // Only the part after the "#" is taken from the invitation; the address before it is that of the
  // local pages.
  const ben = await startWebKit(pages.address + new URL(await ann.invites()).hash);
  onTestFinished(ben.close);
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Join');
  await ann.sees('2 here');

  await ben.clicks('Boards');
  await ben.clicks('Chats');
  await ben.resize(500, 800);
  await expect.poll(() => ben.evaluate('innerWidth')).toBe(500);
  await ben.write('I am on my phone');
  await ann.sees('I am on my phone');

  // the engine as Debian builds it has no calls
  await ann.clicks('Start call');
  await ben.sees('This browser cannot join calls. Open this room in another browser');
  await expect.poll(ben.screen).not.toContain('Join call');
});
