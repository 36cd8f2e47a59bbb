import { type BrowserContext, chromium, type Page } from 'playwright';
import { afterAll, expect, inject, onTestFinished, test } from 'vitest';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { fromHex } from '../lib/crypto/bytes.ts';
import { signEvent } from '../lib/nostr/event.ts';
import { startBoardsPage } from '../testing/boards-page.ts';
import { PATIENCE_MS } from '../testing/patience.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';
import { startWebPages } from '../testing/web-pages.ts';

/** In a browser, a signer may take the page's place and send the person back. */

const PERSON_KEY = `${'0'.repeat(63)}1`;
const SIGNER = 'https://signer.example';

const relay = await startPublicRelay();
afterAll(relay.close);
const served = await startWebPages({ relays: [relay.url], fileServers: [inject('files')] });
afterAll(served.close);
const boards = await startBoardsPage({ relays: [relay.url], fileServers: [inject('files')] });
afterAll(boards.close);
const engine = await chromium.launch({
  executablePath: findBrowser() ?? 'chromium',
  args: ['--ignore-certificate-errors'],
});
afterAll(() => engine.close());

/** The signer's page: it signs what it is asked for, and leads back with it. */
async function serveSigner(browser: BrowserContext, bunker: string): Promise<void> {
  await browser.route(`${SIGNER}/**`, async (route) => {
    const asked = new URL(route.request().url()).searchParams;
    const [challenge = '', origin = '', t = '', callback = ''] = ['challenge', 'origin', 't', 'callback'].map(
      (name) => asked.get(name) ?? '',
    );
    const tags = [
      ['challenge', challenge],
      ['origin', origin],
    ];
    const proof = signEvent({ kind: 21236, created_at: Number(t), tags, content: '' }, fromHex(PERSON_KEY));
    const answer = new URLSearchParams({ pubkey: proof.pubkey, signature: proof.sig, eventId: proof.id, t, bunker });
    const back = JSON.stringify(`${callback}?${answer}`);
    await route.fulfill({ contentType: 'text/html', body: `<script>location.replace(${back})</script>` });
  });
}

/** Leaves the page for the signer. `ask` is the button that loads the sign-in. */
async function leave(address: string, ask: string): Promise<{ page: Page; signer: RemoteSigner }> {
  const signer = await new RemoteSigner({ relays: [relay.url], personKey: PERSON_KEY }).start();
  onTestFinished(() => signer.close());
  const browser = await engine.newContext({ ignoreHTTPSErrors: true });
  browser.setDefaultTimeout(PATIENCE_MS);
  onTestFinished(() => browser.close());
  await serveSigner(browser, signer.link);

  const page = await browser.newPage();
  await page.goto(address);
  await page.getByRole('button', { name: ask, exact: true }).first().click();
  // what the sign-in puts on the page, for scripts that are no part of it
  await expect.poll(() => page.evaluate('typeof Obrin')).toBe('object');
  expect(await page.evaluate('Obrin.HEADLESS_PROVIDER_EFFECT_BOUNDARY')).toBe(1);
  await page.evaluate(`void Obrin.login({ appName: 'Quendle', mode: 'redirect', obrinAppOrigin: '${SIGNER}' })`);
  return { page, signer };
}

test('the person comes back signed in, to an address that says nothing of it', async () => {
  const { page, signer } = await leave(served.address, 'Sign in');
  await page.getByText('Signed in.').waitFor();
  expect(page.url()).toBe(served.address);

  // the next start finds no answer, and asks the signer itself
  const asked = signer.asked.length;
  await page.reload();
  await expect.poll(() => signer.asked.slice(asked)).toContain('get_public_key');
  expect(await page.getByText('Sign-in did not complete.').count()).toBe(0);
});

test('the person comes back signed in to the boards page as well', async () => {
  const { page } = await leave(boards.address, 'Sign in to start');
  await page.getByRole('button', { name: 'My key is backed up' }).waitFor();
  expect(page.url()).toBe(boards.address);
});
