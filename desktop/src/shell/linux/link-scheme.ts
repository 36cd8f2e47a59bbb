import { startDetached } from '../start-detached.ts';
import { DESKTOP_ENTRY } from './desktop-entry.ts';

const FAILS_WITHIN = 5000;

/** Makes this program the one that opens links of a scheme. The program works without it, so a failure is only logged. */
export async function claimScheme(scheme: string, start = startDetached): Promise<void> {
  const claimed = await start('xdg-mime', ['default', DESKTOP_ENTRY, `x-scheme-handler/${scheme}`], FAILS_WITHIN);
  if (!claimed) console.error(`Links: the system does not open ${scheme}: links with this program`);
}
