// before anything else, so that nobody has time to look
import './hide-arguments.mjs';

import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import { isRecord } from '../../lib/check.ts';
import { ORIGIN } from '../../lib/config/endpoints.ts';
import { readLocalServices } from './local-services.ts';
import { logFailure } from './log-failure.ts';
import { profileFolder } from './profile-folder.ts';
import { createChromiumShell } from './shell/chromium/chromium-shell.ts';
import { startDesktop } from './start-desktop.ts';

/** The folder of the built program: `desktop/main.js`, which this file becomes, lies in it. */
const folder = resolve(import.meta.dirname, '..');

async function main(): Promise<void> {
  const { env, platform } = process;
  const args = process.argv.slice(2);
  const about: unknown = JSON.parse(await readFile(resolve(folder, 'package.json'), 'utf8'));
  const { version, packaged } = isRecord(about) ? about : {};
  const development = packaged !== true;
  const testProfile = development ? env.QUENDLE_DESKTOP_TEST_PROFILE : undefined;
  const automated = testProfile !== undefined;
  const profile = testProfile ?? profileFolder({ args, env, platform, home: homedir() });
  const services =
    development && env.QUENDLE_DESKTOP_SERVICES ? await readLocalServices(env.QUENDLE_DESKTOP_SERVICES) : undefined;

  const shell = createChromiumShell({
    platform,
    profile,
    origin: ORIGIN,
    scriptsFolder: resolve(folder, 'desktop', 'page'),
    headless: automated,
    grantLocalNetwork: automated || services !== undefined,
    ...(services && { trustedCertificate: services.certificate }),
  });
  const started = await startDesktop({
    shell,
    version: String(version),
    folder,
    profile,
    args,
    environment: env.XDG_CURRENT_DESKTOP,
    failed,
    claimsLinks: !development,
    endpoints: services?.endpoints,
    automated,
  });
  if (!started) return shell.quit();
  // Whoever started this process with a channel to it learns that the window is open.
  process.send?.('open');
}

function failed(error: unknown): void {
  logFailure('Desktop startup failed', error);
  process.exit(1);
}

// A message that the engine did not take is no reason to close the window over somebody's draft.
process.on('unhandledRejection', (error) => logFailure('Desktop', error));
main().catch(failed);
