import { chromium, type Page } from 'playwright';
import { findBrowser } from '../desktop/src/shell/find-browser.mjs';
import { PATIENCE_MS } from './patience.ts';
import { startWebPages } from './web-pages.ts';

/** People with this script find no way to each other but over relays: their descriptions bear a mark by which they know each other. */
const APART = `{
  const MARK = 'a=x-apart:1\\r\\n';
  const { prototype } = RTCPeerConnection;
  const { get } = Object.getOwnPropertyDescriptor(prototype, 'localDescription');
  const { setRemoteDescription, addIceCandidate } = prototype;
  Object.defineProperty(prototype, 'localDescription', {
    get() {
      const described = get.call(this);
      return described && { type: described.type, sdp: described.sdp + MARK };
    },
  });
  prototype.setRemoteDescription = function ({ type, sdp }) {
    this.isApart = sdp.includes(MARK);
    const seen = this.isApart ? sdp.replace(/a=candidate:(?!.* typ relay).*\\r\\n/g, '') : sdp;
    return setRemoteDescription.call(this, { type, sdp: seen });
  };
  prototype.addIceCandidate = async function (found) {
    if (!this.isApart || / typ relay/.test(found?.candidate)) await addIceCandidate.call(this, found);
  };
}`;

/** The device has an address of its own, as a computer in a data centre does. */
const REACHABLE = `{
  const { get } = Object.getOwnPropertyDescriptor(RTCIceCandidate.prototype, 'candidate');
  Object.defineProperty(RTCIceCandidate.prototype, 'candidate', {
    get() {
      return get.call(this).replace(/ (\\d+\\.){3}\\d+ /, ' 203.0.113.5 ');
    },
  });
}`;

type Servers = { readonly relay: string; readonly files: string };

/**
 * Ann and Ben cannot reach each other on a call, and Cem can help them. The engine hides the addresses of the desktop program, so
 * they use browsers.
 */
export async function startPeopleApart({ relay, files }: Servers) {
  const pages = await startWebPages({ relays: [relay], fileServers: [files], assist: true });
  const engine = await chromium.launch({
    executablePath: findBrowser() ?? 'chromium',
    args: [
      '--ignore-certificate-errors',
      '--use-fake-ui-for-media-stream',
      '--use-fake-device-for-media-stream',
      '--allow-loopback-in-peer-connection',
    ],
  });
  async function open(world: string): Promise<Page> {
    const browser = await engine.newContext({ ignoreHTTPSErrors: true });
    browser.setDefaultTimeout(PATIENCE_MS);
    await browser.addInitScript(world);
    const page = await browser.newPage();
    await page.goto(pages.address);
    return page;
  }
  const [ann, ben, cem] = await Promise.all([open(APART), open(APART), open(REACHABLE)]);
  return {
    ann,
    ben,
    cem,
    /** All three, in a room that Ann starts. */
    async meet(): Promise<void> {
      await press(ann, 'Start a room');
      await ann.getByLabel('Your name').fill('Ann');
      await press(ann, 'Start a room');
      await press(ann, 'Invite');
      const { hash } = new URL(await ann.locator('#shareUrl').inputValue());
      await press(ann, 'Close');
      for (const [page, name] of [
        [ben, 'Ben'],
        [cem, 'Cem'],
      ] as const) {
        await page.goto('about:blank');
        await page.goto(pages.address + hash);
        await page.getByLabel('Your name').fill(name);
        await press(page, 'Join');
      }
      await ann.getByText('3 here').first().waitFor();
    },
    async close(): Promise<void> {
      await engine.close();
      await pages.close();
    },
  };
}

/** Presses a button, in the dialog that is open if there is one. */
export const press = (page: Page, name: string): Promise<void> =>
  page.getByRole('button', { name, exact: true }).last().click();

/** Lets this device pass on the calls of others. */
export async function offerHelp(page: Page): Promise<void> {
  await press(page, 'Room info');
  await page.getByRole('switch', { name: 'Help other people connect' }).check();
}
