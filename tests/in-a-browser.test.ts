import { type BrowserContext, chromium, type Page } from 'playwright';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { PATIENCE_MS } from '../testing/patience.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { startWebPages } from '../testing/web-pages.ts';

/** A guest opens the page by a link, in a browser without the program. */

const served = await startWebPages({ relays: [inject('relay')], fileServers: [inject('files')] });
afterAll(served.close);
// a worker is loaded apart from its page
const engine = await chromium.launch({
  executablePath: findBrowser() ?? 'chromium',
  args: ['--ignore-certificate-errors'],
});
afterAll(() => engine.close());

async function openBrowser(): Promise<BrowserContext> {
  const browser = await engine.newContext({ ignoreHTTPSErrors: true });
  browser.setDefaultTimeout(PATIENCE_MS);
  onTestFinished(() => browser.close());
  return browser;
}

/** The notices that the browser shows for the page. */
const noticesOf = (page: Page) =>
  page.evaluate(async () => {
    const notices = await (await navigator.serviceWorker.getRegistration())?.getNotifications();
    return notices?.map(({ title, body, tag, data }) => JSON.stringify([title, body, tag, data])) ?? [];
  });

test('a page in the background notifies the member of a message without giving the room’s link away, until they forget the room', async () => {
  const ann = await startPerson({ relay: inject('relay') });
  onTestFinished(ann.close);
  await ann.startsRoom('Ann', 'Choir');
  const link = await ann.invites();

  const browser = await openBrowser();
  const ben = await browser.newPage();
  await ben.goto(served.address + new URL(link).hash);
  await ben.getByLabel('Your name').fill('Ben');
  await ben.getByRole('button', { name: 'Join', exact: true }).click();
  await ann.sees('2 here');
  await browser.grantPermissions(['notifications']);
  await ben.getByRole('button', { name: 'Settings' }).click();
  await ben.getByRole('button', { name: /^Notifications/ }).click();
  await ben.getByRole('switch', { name: 'Notify me' }).check();
  await ben.getByRole('button', { name: 'Chats' }).click();
  const isWritten = ben.getByLabel('Message', { exact: true });
  const leave = () => ben.getByRole('button', { name: 'Close this room' }).click();
  await leave();
  await ann.write('Who brings the tea?');

  const noticed = () => noticesOf(ben);
  await expect.poll(noticed).toHaveLength(1);
  const [notice = ''] = await noticed();
  expect(notice).toContain('["Choir","New message"');
  expect(notice).not.toContain(new URL(link).hash.slice(1, 20));
  await browser.serviceWorkers()[0]?.evaluate(`registration.getNotifications().then(([notification]) =>
    void dispatchEvent(new NotificationEvent('notificationclick', { notification })))`);
  await isWritten.waitFor();
  await expect.poll(noticed).toEqual([]);

  // the page was closed meanwhile: then its address says which room was meant
  await leave();
  const { roomId } = JSON.parse(notice)[3];
  await ben.goto('about:blank');
  await ben.goto(`${served.address}#${roomId}`);
  await isWritten.waitFor();
  expect(ben.url()).toBe(served.address);

  await leave();
  await ann.write('And the cake?');
  await expect.poll(noticed).toHaveLength(1);
  await ben.getByRole('button', { name: 'Menu for Choir' }).click();
  await ben.getByRole('menuitem', { name: 'Forget room…' }).click();
  await ben.getByRole('button', { name: 'Forget room', exact: true }).click();
  await expect.poll(noticed).toEqual([]);
});

test('what a member wrote without a relay in a window that is then closed goes out from the one that stays', async () => {
  let relay = await startPublicRelay();
  onTestFinished(() => relay.close());
  const ann = await startPerson({ relay: relay.url });
  onTestFinished(ann.close);
  await ann.startsRoom('Ann', 'Garden');
  const link = await ann.invites();

  const browser = await openBrowser();
  const opens = async () => {
    const page = await browser.newPage();
    await page.goto(served.address + new URL(link).hash);
    return page;
  };
  const stays = await opens();
  await stays.getByLabel('Your name').fill('Ben');
  await stays.getByRole('button', { name: 'Join', exact: true }).click();
  await ann.sees('2 here');
  const goes = await opens();
  const field = goes.getByLabel('Message', { exact: true });
  await field.waitFor();

  await relay.close();
  await goes.getByText('Connecting to the room’s relays…').first().waitFor();
  await field.fill('The beans are coming up');
  await field.press('Enter');
  await goes.getByText('Waiting for a connection').first().waitFor();
  await goes.close({ runBeforeUnload: false });
  await stays.getByText('The beans are coming up').first().waitFor();
  relay = await startPublicRelay({ port: Number(new URL(relay.url).port) });
  await ann.sees('The beans are coming up');
});
