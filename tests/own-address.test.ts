/*
 * Tests a web folder served under its own host, as people meet it through links on phones. The
 * folder is made and served once for all tests here, and one browser engine is shared, in which
 * each phone is a separate context. Ada runs in the program with that host set, creates
 * invitations and weekly links, and the phones open them. Further tests change what the server
 * gives out while a page is open, or serve the same pages over plain http.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { chromium, devices } from 'playwright';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { filesIn } from '../desktop/src/program-files.ts';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { makeWebFolder } from '../scripts/package/web.mjs';
import { PATIENCE_MS } from '../testing/patience.ts';
import { startPerson } from '../testing/person.ts';
import { PROGRAM_FOLDER } from '../testing/program.ts';
import { startWebFolder, startWebPages } from '../testing/web-pages.ts';
import { startWebKit } from '../testing/webkit.ts';

/** A group with an address of its own: a plain web server that shows the folder which `npm run package -- web` makes. */

const out = await mkdtemp(join(tmpdir(), 'quendle-web-'));
afterAll(() => rm(out, { recursive: true, maxRetries: 5 }));
const folder = makeWebFolder({ root: resolve(import.meta.dirname, '..'), version: 'test', out });
/**
 * Used for the folder below and also for the altered site in a later test, so that pages from both
 * know the relay on which the people meet.
 */
const servers = { relays: [inject('relay')], fileServers: [inject('files')] };
const served = await startWebFolder(folder, servers);
afterAll(served.close);
const BOARD = `https://${served.host}/j/plosket/#/b/tea`;
/** A name by which the engine finds this computer, and trusts nothing that comes over http. */
const NAME = 'chat.example';
const engine = await chromium.launch({
  executablePath: findBrowser() ?? 'chromium',
  args: ['--ignore-certificate-errors', `--host-resolver-rules=MAP ${NAME} 127.0.0.1`],
});
afterAll(() => engine.close());

type Person = Awaited<ReturnType<typeof startPerson>>;

/**
 * A context has its own storage, so two phones in one test are strangers to each other. It closes
 * when the test ends, while the engine stays open for the next one.
 */
async function openPhone(address: string) {
  const browser = await engine.newContext({ ...devices['Pixel 7'], ignoreHTTPSErrors: true });
  browser.setDefaultTimeout(PATIENCE_MS);
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.goto(address);
  return page;
}

/** Gives the link of a meeting that the room has each week. */
async function createsWeekly(owner: Person): Promise<string> {
  await owner.clicks('Invite');
  await owner.clicksOn('#weeklyEditor summary');
  await owner.fills('Meeting name', 'Tuesday rehearsal');
  await owner.clicks('Create weekly link');
  await owner.sees('Weekly link ready.');
  const link = await owner.evaluate<string>(`document.getElementById('weeklyUrl').value`);
  await owner.clicks('Close');
  return link;
}

test('links of the group’s own host open on a phone, and in messages by themselves, also with the address that is kept', async () => {
  const ada = await startPerson({ relay: inject('relay'), host: served.host });
  onTestFinished(ada.close);
  await ada.startsRoom('Ada', 'Choir');
  const link = await ada.invites();
  // A string given to toMatch is searched for literally, so the dots in the host are no wildcards
  // here.
  expect(link).toMatch(`https://${served.host}/j/#`);
  const weekly = await createsWeekly(ada);

  const meeting = await openPhone(weekly);
  await meeting.getByRole('heading', { name: 'Tuesday rehearsal' }).waitFor();
  await meeting.getByRole('link', { name: 'Join the room' }).click();
  await meeting.getByLabel('Your name').waitFor();

  const ben = await openPhone(link);
  await ben.getByLabel('Your name').fill('Ben');
  await ben.getByRole('button', { name: 'Join', exact: true }).click();
  await ada.sees('2 here');
  // Names under .invalid resolve nowhere. Ben's click on this form of the link can therefore
  // succeed only if the page itself recognises the link and opens the meeting without asking the
  // network.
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

async function openIPhone(address: string) {
  const browser = await startWebKit(address);
  onTestFinished(browser.close);
  return browser;
}

/** As if the person had chosen a file of their own. */
const choosesFile = ({ evaluate }: Pick<Person, 'evaluate'>, name: string, text: string) =>
  evaluate(`(() => {
    const chosen = new DataTransfer();
    chosen.items.add(new File(['${text}'], '${name}', { type: 'text/plain' }));
    const field = document.querySelector('input[type=file]');
    field.files = chosen.files;
    return field.dispatchEvent(new Event('change', { bubbles: true }));
  })()`);

test('the same links open in the engine of iPhones, where messages and files go both ways', async () => {
  const ada = await startPerson({ relay: inject('relay'), files: inject('files'), host: served.host });
  onTestFinished(ada.close);
  await ada.startsRoom('Ada', 'Choir');
  const ben = await openIPhone(await ada.invites());
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Join');
  await ada.sees('2 here');
  // Each row sends one file and one message, first from Ada to Ben and then back. choosesFile puts
  // the name and the text between single quotes inside a script, so neither may contain an
  // apostrophe.
  for (const [sender, reader, file, text] of [
    [ada, ben, 'tea.txt', 'The tea is in the cupboard.'],
    [ben, ada, 'cake.txt', 'The cake is on the table.'],
  ] as const) {
    await choosesFile(sender, file, text);
    await sender.write(`Read ${file}`);
    await reader.sees(`Read ${file}`);
    await reader.clicks(`Open ${file}`);
    await reader.sees(text);
  }
  // From here the page has the width of a phone, and the way to the boards leads back through the
  // list of rooms.
  await ben.resize(390, 800);
  await ben.clicks('Back to rooms');
  await ben.clicks('Boards');
  await ben.sees('Your own boards');

  const meeting = await openIPhone(await createsWeekly(ada));
  await meeting.sees('Tuesday rehearsal');
  const board = await openIPhone(BOARD);
  await board.sees('Sign in to');
});

test('a link to a board leads to the boards page', async () => {
  const board = await openPhone(BOARD);
  await board.getByRole('button', { name: /^Sign in to/ }).waitFor();
});

test('a page that is older than its site says so once it needs a file that is gone, and goes on after it was loaded again', async () => {
  const files = filesIn(PROGRAM_FOLDER);
  let isReplaced = false;
  // Plays a site that was updated under an open page. Before the switch each file comes through
  // unchanged. After it, everything in web/assets/ is gone, and other files name a different gate:
  // gate-ab12.js becomes gate-next.js, since the pattern runs up to the first dot. A missing file
  // stays null.
  const read = async (path: string) => {
    const content = isReplaced && path.startsWith('web/assets/') ? null : await files.read(path);
    const next =
      isReplaced &&
      content &&
      Buffer.from(content)
        .toString()
        .replace(/gate-[^.]+/g, 'gate-next');
    return next ? Buffer.from(next) : content;
  };
  const site = await startWebPages(servers, { ...files, read });
  onTestFinished(site.close);
  const ben = await openPhone(site.address);
  const opensSettings = () => ben.getByRole('button', { name: 'Settings' }).click();
  // The page must have fetched what it needs at its start before the files vanish. Otherwise the
  // start itself would fail, and not the later step into the settings.
  await ben.waitForLoadState('networkidle');
  isReplaced = true;
  await opensSettings();
  await ben.getByRole('alertdialog', { name: 'Quendle has been updated' }).waitFor();
  // The old files are back before the page loads again, so the new load finds all that it asks
  // for.
  isReplaced = false;
  // Waiting for the load begins together with the click, because an event that fires before anyone
  // listens is lost.
  await Promise.all([ben.waitForEvent('load'), ben.getByRole('button', { name: 'Load again' }).click()]);
  await opensSettings();
  await ben.getByRole('button', { name: /^Calls/ }).click();
  await ben.getByRole('heading', { name: 'Calls', exact: true }).waitFor();
  // Checked after the settings have opened and shown a heading, when a missing file would already
  // have raised the dialog.
  expect(await ben.getByRole('alertdialog').count()).toBe(0);
});

test('pages that came over http lead to the same address over https', async () => {
  // The handler of the https server is reused without TLS. Port 0 lets the system choose a free
  // port, which is known once the server listens.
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
