import { mkdtemp, rm } from 'node:fs/promises';
import { networkInterfaces, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findBrowser } from '../find-browser.mjs';
import { launchEngine } from './launch.ts';
import { confirmHiddenAddresses } from './local-addresses.ts';

async function check(extraFlags: readonly string[]): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-addresses-'));
  const engine = await launchEngine({
    program: findBrowser() ?? 'chromium',
    folder,
    origin: 'https://app.example',
    title: 'Quendle',
    bounds: {},
    maximized: false,
    headless: true,
    extraFlags,
  });
  try {
    const { browser } = engine.connection;
    const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' });
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    await confirmHiddenAddresses({ session: engine.connection.session(sessionId), closed: false });
  } finally {
    await engine.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

const hasNetwork = Object.values(networkInterfaces()).some((addresses) => addresses?.some((each) => !each.internal));

test('calls hide the addresses of the local network', () => check([]));

test.runIf(hasNetwork)('an engine that shows those addresses is found out', async () => {
  const shown = check(['--webrtc-ip-handling-policy=default']);
  await expect(shown).rejects.toThrow('Desktop could not hide local network addresses from calls');
});
