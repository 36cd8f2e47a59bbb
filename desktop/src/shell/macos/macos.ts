import { NO_SERVICES } from '../no-services.ts';
import { noticeSleep } from '../notice-sleep.ts';
import type { System } from '../shell.ts';
import { startDetached } from '../start-detached.ts';
import { createKeychain } from './keychain.ts';

/** The sentence is handed over as an argument: it never becomes part of the script. */
const ALERT = `on run {sentence}
display alert "Quendle could not open" message sentence as critical
end run`;

export const createMacos = (start = startDetached): System => ({
  ...NO_SERVICES,
  power: (sleep, wake) => noticeSleep(sleep, wake),
  keys: createKeychain(),
  openOutside: async (url) => URL.canParse(url) && start('/usr/bin/open', [new URL(url).href]),
  // links arrive there as system events, which only a native program hears
  async claimScheme() {},
  async sayFailure(sentence) {
    await start('/usr/bin/osascript', ['-e', ALERT, sentence]);
  },
});
