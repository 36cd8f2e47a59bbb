/*
 * Gives the content of a message box about the program: the version goes into its heading, the
 * longer text is fixed, and one button leaves nothing to choose.
 */
import type { Question } from './shell/shell.ts';

export const aboutBox = (version: string): Question => ({
  message: `Quendle desktop ${version}`,
  detail:
    'Desktop preview. Signed Mac updates download quietly and wait for you to approve a safe restart. On Debian and Ubuntu, updates arrive with your system updates and wait for the same restart; other copies fetch signed updates and wait for the same restart. Sign in here using your Nostr account or remote signer; browser extensions are not available. Calls, messages and room sync use the same Quendle protocol.',
  buttons: ['OK'],
});
