import type { PersonaView } from '../custody/types.ts';
import { readMembershipJournal } from './membership-journal.ts';
import { decodeRemoval } from './removal.ts';

/**
 * Whether a stranger may still read a group with a lost device. The device counts as out only when the commit that removes it is
 * confirmed: before that, the commit may lose against another member's.
 */
export async function hasCompromisedDevice(view: PersonaView, session: string): Promise<boolean> {
  const { removals } = await readMembershipJournal(view);
  return removals.some(
    (entry) => entry.session === session && entry.compromised && decodeRemoval(entry).mls !== 'Committed',
  );
}
