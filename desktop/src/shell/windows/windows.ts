import type { InstalledCopy } from '../../installed-copy.ts';
import { POWERSHELL, windowsProgram } from '../../windows-program.ts';
import { NO_SERVICES } from '../no-services.ts';
import { noticeSleep } from '../notice-sleep.ts';
import type { System } from '../shell.ts';
import { startDetached } from '../start-detached.ts';
import { createDataProtection } from './data-protection.ts';

/** `reg` reports within this time that it failed. */
const FAILS_WITHIN = 5000;

/** The sentence is read from the environment: it never becomes part of the script. */
const MESSAGE_BOX = `Add-Type -AssemblyName System.Windows.Forms
[void][System.Windows.Forms.MessageBox]::Show($env:QUENDLE_SENTENCE, 'Quendle could not open')`;

export const createWindows = (installed: InstalledCopy | undefined, start = startDetached): System => ({
  ...NO_SERVICES,
  power: (sleep, wake) => noticeSleep(sleep, wake),
  keys: createDataProtection(),
  // no shell in between, where an `&` in an address would begin a command
  openOutside: async (url) =>
    URL.canParse(url) && start(windowsProgram('rundll32.exe'), ['url.dll,FileProtocolHandler', new URL(url).href]),
  async claimScheme(scheme) {
    if (!installed) return;
    const key = `HKCU\\Software\\Classes\\${scheme}`;
    const values = [
      [key, '/ve', '/d', 'URL:Quendle'],
      [key, '/v', 'URL Protocol', '/d', ''],
      [`${key}\\shell\\open\\command`, '/ve', '/d', `"${installed.program}" "%1"`],
    ];
    const set = values.map((value) => start(windowsProgram('reg.exe'), ['add', ...value, '/f'], FAILS_WITHIN));
    if ((await Promise.all(set)).includes(false)) {
      console.error(`Links: the system does not open ${scheme}: links with this program`);
    }
  },
  async sayFailure(sentence) {
    process.env.QUENDLE_SENTENCE = sentence;
    await start(windowsProgram(POWERSHELL), ['-NoProfile', '-NonInteractive', '-Command', MESSAGE_BOX]);
  },
});
