/*
 * Shows one notice in a test shell and compares the events heard with and without the permission
 * for notifications.
 */
import { expect, test } from 'vitest';
import { startTestShell, TEST_ORIGIN } from '../../../../../testing/test-shell.ts';

test.each([
  ['shows and closes', ['notifications'], ['show', 'close']],
  ['fails where the engine refuses it', [], ['failed']],
])('a notice %s', async (_, permissions, expected) => {
  const shell = await startTestShell({ rules: { permissions } });
  await shell.main.load(`${TEST_ORIGIN}/j/`);
  const heard: string[] = [];
  const notice = shell.main.notify({ title: 'A room', body: '<b>Hello</b>', silent: true });
  for (const event of ['show', 'click', 'close', 'failed'] as const) notice.on(event, () => heard.push(event));
  // Waits for show or failed before closing; after failed, the close must add no further event.
  await expect.poll(() => heard).toHaveLength(1);
  notice.close();
  await expect.poll(() => heard).toEqual(expected);
  await shell.close();
});
