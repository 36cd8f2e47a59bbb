import { type Clock, pause } from '../../lib/flow/clock.ts';
import { type ExtensionHost, hasNip07 } from './nip07-signer.ts';

/** Extensions put themselves on the page at a time of their own. */
const PATIENCE_MS = 3000;
const LOOK_MS = 100;

export async function awaitExtension(host: ExtensionHost, clock: Clock): Promise<void> {
  const latest = clock.steadyMs() + PATIENCE_MS;
  while (!hasNip07(host) && clock.steadyMs() < latest) await pause(clock, LOOK_MS);
}
