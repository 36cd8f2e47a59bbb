import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type BrowserContext, chromium, type Page } from 'playwright';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { KINDS } from '../lib/room/kinds.ts';
import { startAgent } from '../testing/agent.ts';
import { startBoardsPage } from '../testing/boards-page.ts';
import { PATIENCE_MS } from '../testing/patience.ts';
import { startRoomKeeper } from '../testing/room-keeper.ts';

/** The boards page in a browser, without the program. */

const served = await startBoardsPage({ relays: [inject('relay')], fileServers: [inject('files')] });
afterAll(served.close);
const engine = await chromium.launch({ executablePath: findBrowser() ?? 'chromium' });
afterAll(() => engine.close());

async function openBrowser(): Promise<BrowserContext> {
  const browser = await engine.newContext({ ignoreHTTPSErrors: true });
  browser.setDefaultTimeout(PATIENCE_MS);
  onTestFinished(() => browser.close());
  return browser;
}

async function signsIn(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: /^Sign in to/ }).click();
  await page.getByRole('button', { name: 'Paste private key' }).click();
  await page.getByLabel('nsec, ncryptsec or hex key').fill(Buffer.from(name.padEnd(32)).toString('hex'));
  await page.getByRole('button', { name: 'Sign in', exact: true }).click();
}

test('a person signs in on the boards page, makes a board, finds it at the next visit, and sends its link', async () => {
  const page = await (await openBrowser()).newPage();
  await page.goto(served.address);
  await signsIn(page, 'ann alone');
  await page.getByText('You’ll paste it again each time').waitFor();
  await page.getByRole('button', { name: 'My key is backed up' }).click();
  await page.getByRole('button', { name: 'Account' }).click();
  const licences = await page.getByRole('link', { name: 'Dependency licences' }).getAttribute('href');
  expect(await page.evaluate(`fetch('${licences}').then((answer) => answer.text())`)).toContain('MIT');
  await page.getByText('This device needs approval from your signer.').waitFor();
  await page.getByRole('button', { name: 'Renew device approval' }).click();
  await page.getByText('Device approval is current.').waitFor();
  await page.getByRole('link', { name: 'Create board' }).click();
  await page.getByLabel('Board name').fill('Garden');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Garden' }).waitFor();
  expect(await page.title()).toBe('Garden · Plosket');

  await page.reload();
  await signsIn(page, 'ann alone');
  await page.getByRole('button', { name: 'Invite people' }).click();
  await page.getByRole('button', { name: 'Add file server' }).click();
  const link = await page.getByLabel('Invite link').inputValue();
  await page.getByRole('button', { name: 'Close', exact: true }).click();
  await page.getByRole('button', { name: 'All boards' }).click();
  await page.getByRole('heading', { name: 'Boards', exact: true }).waitFor();
  // the link leads a member of the board to it, and stays in no history
  await page.evaluate(`location.hash = ${JSON.stringify(new URL(link).hash)}`);
  await page.getByRole('heading', { name: 'Garden' }).waitFor();
  await page.goBack();
  expect(page.url()).toBe(`${served.address}#/join`);
  await page.getByRole('link', { name: 'Open Boards' }).click();

  const other = await (await openBrowser()).newPage();
  await other.goto(served.address);
  const before = await other.evaluate('history.length');
  await other.evaluate(`location.replace(${JSON.stringify(new URL(link).hash)})`);
  await other.getByRole('heading', { name: /^You’re invited to/ }).waitFor();
  expect(other.url()).toBe(`${served.address}#/join`);
  expect(await other.evaluate('history.length')).toBe(before);
  await signsIn(other, 'ben alone');
  await other.getByRole('button', { name: 'Not yet, remind me' }).click();
  await other.getByRole('button', { name: /^Join/ }).click();
  await other.getByRole('heading', { name: 'Garden' }).waitFor();

  await page.getByRole('button', { name: 'Sign out' }).click();
  await page.getByRole('button', { name: 'Sign out and remove boards' }).click();
  await signsIn(page, 'ann alone');
  await page.getByText('No boards on this device yet.').waitFor();
});

test('a person hands a card to an agent of a room that they have chosen by its link', async () => {
  const keeper = await startRoomKeeper(inject('relay'));
  onTestFinished(keeper.close);
  const { link } = keeper;
  const agent = await startAgent(link);
  onTestFinished(agent.close);
  const page = await (await openBrowser()).newPage();
  await page.goto(served.address);
  await signsIn(page, 'ann asks an agent');
  await page.getByRole('button', { name: 'My key is backed up' }).click();
  await page.getByRole('link', { name: 'Create board' }).click();
  await page.getByLabel('Board name').fill('Garden');
  await page.keyboard.press('Enter');
  await page.getByLabel('Add a card to To do').fill('Sow the beans');
  await page.keyboard.press('Enter');
  await page.getByRole('link', { name: 'Sow the beans' }).click();
  await page.getByRole('button', { name: 'Ask an agent' }).click();
  await page.getByLabel('Chosen room invitation').fill(link);
  await page.getByRole('button', { name: 'Connect to the chosen room' }).click();
  // the members who are there greet a newcomer one by one, each after a moment
  await page.getByText(/^Keeper \(/).waitFor();
  await page.getByLabel('Agent installation').selectOption('Helper');
  await page.getByLabel('Acceptance criteria shared with the room').fill('Two rows');
  await page.getByRole('button', { name: 'Review disclosure' }).click();
  await page.getByText('"criteria": "Two rows"').waitFor();
  // a member who comes now can read along as well
  const other = await startAgent(link);
  onTestFinished(other.close);
  await page.getByText('The room audience changed.').waitFor();
  await page.getByRole('button', { name: 'Review disclosure' }).click();
  await page.getByRole('button', { name: 'Send exactly this disclosure' }).click();
  await page.getByText('Question: How long may it be?').waitFor();

  const [device = ''] = keeper.devicesOf('Plosket');
  expect(await keeper.writtenBy(device)).toContain(KINDS.CHAT);
  await keeper.destroys();
  await expect.poll(() => keeper.writtenBy(device)).toEqual([]);
});

/** A dashboard on this computer, which tells of one agent at work on whichever card it is asked about. */
async function startDashboard(card: () => { readonly boardId: string; readonly cardId: string }) {
  const id = 'a'.repeat(64);
  const server = createServer((_request, response) => {
    const agent = {
      checkoutId: id,
      checkoutName: 'garden',
      agentId: 'robin',
      label: 'Robin',
      task: 'Sows the beans',
      state: 'working',
      active: true,
      branch: 'beans',
      head: null,
      paths: ['south-bed'],
      updatedAt: 1,
      expiresAt: 2,
    };
    const about = { ...card(), observedAt: Date.now(), complete: true, lane: 'working', agents: [agent] };
    response.setHeader('Access-Control-Allow-Origin', '*');
    response.setHeader('Content-Type', 'application/json');
    response.end(JSON.stringify({ format: 'q7v-plosket-observation', version: 1, ...about }));
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/plosket-observation/${id}`;
}

test('the work of an agent on this computer becomes a comment on its card once a person has reviewed it', async () => {
  const browser = await openBrowser();
  const page = await browser.newPage();
  await page.goto(served.address);
  await signsIn(page, 'ann looks at an agent');
  await page.getByRole('button', { name: 'My key is backed up' }).click();
  await page.getByRole('link', { name: 'Create board' }).click();
  await page.getByLabel('Board name').fill('Garden');
  await page.keyboard.press('Enter');
  await page.getByLabel('Add a card to To do').fill('Sow the beans');
  await page.keyboard.press('Enter');
  await page.getByRole('link', { name: 'Sow the beans' }).click();
  const feed = await startDashboard(() => {
    const [, , boardId = '', , cardId = ''] = new URL(page.url()).hash.split('/');
    return { boardId, cardId };
  });
  await page.getByRole('button', { name: 'More card actions' }).click();
  await page.getByText('Q7V activity…').click();
  await page.getByLabel('Read-only Plosket feed').fill(feed);
  await page.getByRole('button', { name: 'Connect to this card’s activity' }).click();
  await page.getByText('Sows the beans').waitFor();
  await page.getByRole('button', { name: 'Review update for comment' }).click();
  await page.getByRole('button', { name: 'Save reviewed update as comment' }).click();
  await page.getByText('Comment saved locally.').waitFor();
});
