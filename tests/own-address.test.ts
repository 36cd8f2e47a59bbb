import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { chromium, devices } from 'playwright';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { makeWebFolder } from '../scripts/package/web.mjs';
import { PATIENCE_MS } from '../testing/patience.ts';
import { startPerson } from '../testing/person.ts';
import { startWebFolder } from '../testing/web-pages.ts';

/** A group with an address of its own: a plain web server that shows the folder which `npm run package -- web` makes. */

const out = await mkdtemp(join(tmpdir(), 'quendle-web-'));
afterAll(() => rm(out, { recursive: true }));
const folder = makeWebFolder({ root: resolve(import.meta.dirname, '..'), version: 'test', out });
const servers = { relays: [inject('relay')], fileServers: [inject('files')] };
const served = await startWebFolder(folder, servers);
afterAll(served.close);
/** A name by which the engine finds this computer, and trusts nothing that comes over http. */
const NAME = 'chat.example';
const engine = await chromium.launch({
  executablePath: findBrowser() ?? 'chromium',
  args: ['--ignore-certificate-errors', `--host-resolver-rules=MAP ${NAME} 127.0.0.1`],
});
afterAll(() => engine.close());

async function openPhone(address: string) {
  const browser = await engine.newContext({ ...devices['Pixel 7'], ignoreHTTPSErrors: true });
  browser.setDefaultTimeout(PATIENCE_MS);
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.goto(address);
  return page;
}

test('links of the group’s own host open on a phone, and in messages by themselves, also with the address that is kept', async () => {
  const ada = await startPerson({ relay: inject('relay'), host: served.host });
  onTestFinished(ada.close);
  await ada.startsRoom('Ada', 'Choir');
  const link = await ada.invites();
  expect(link).toMatch(`https://${served.host}/j/#`);
  await ada.clicks('Invite');
  await ada.evaluate(`document.querySelector('#weeklyEditor summary').click()`);
  await ada.fills('Meeting name', 'Tuesday rehearsal');
  await ada.clicks('Create weekly link');
  await ada.sees('Weekly link ready.');
  const weekly = await ada.evaluate<string>(`document.getElementById('weeklyUrl').value`);
  await ada.clicks('Close');

  const meeting = await openPhone(weekly);
  await meeting.getByRole('heading', { name: 'Tuesday rehearsal' }).waitFor();
  await meeting.getByRole('link', { name: 'Join the room' }).click();
  await meeting.getByLabel('Your name').waitFor();

  const ben = await openPhone(link);
  await ben.getByLabel('Your name').fill('Ben');
  await ben.getByRole('button', { name: 'Join', exact: true }).click();
  await ada.sees('2 here');
  const kept = weekly.replace(served.host, 'quendle.invalid');
  for (const each of [kept, weekly]) await ada.write(each);
  await ben.getByRole('link', { name: kept }).click();
  await ben.getByRole('heading', { name: 'Tuesday rehearsal' }).waitFor();
  // it takes several lines, and its middle may lie between them
  await ada.evaluate(
    `[...document.querySelectorAll('#chatLog a')].find((link) => link.href === ${JSON.stringify(weekly)}).click()`,
  );
  await ada.sees('Join the room');
});

test('a link to a board leads to the boards page', async () => {
  const board = await openPhone(`https://${served.host}/j/plosket/#/b/tea`);
  await board.getByRole('button', { name: /^Sign in to/ }).waitFor();
});

test('pages that came over http lead to the same address over https', async () => {
  const plain = createServer(served.answer).listen(0, '127.0.0.1');
  await once(plain, 'listening');
  onTestFinished(() => void plain.close());
  const host = `${NAME}:${(plain.address() as AddressInfo).port}`;
  for (const place of ['/j/#abc', '/j/plosket/#abc']) {
    const page = await openPhone(`http://${host}${place}`);
    await page.getByRole('heading', { name: 'This page works over https only' }).waitFor();
    expect(await page.getByRole('link').getAttribute('href')).toBe(`https://${host}${place}`);
  }
});
