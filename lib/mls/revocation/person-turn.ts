/*
 * Wraps a transaction so that callers get an outcome instead of two kinds of expected error. Room
 * errors keep their own reason and a full journal gets a fixed one; other errors are thrown on.
 */
import type { PersonaCoordinator, PersonaTransaction } from '../custody/types.ts';
import { MlsRoomError } from '../rooms/room-error.ts';
import type { DriverOutcome, RoomCustody } from '../rooms/types.ts';
import { RevocationJournalFullError } from './observations.ts';

/** Runs a turn over the person's records, and says how it ended. */
export async function inPersonTurn<T>(
  coordinator: PersonaCoordinator,
  { vault, current }: RoomCustody,
  work: (turn: PersonaTransaction) => Promise<T>,
): Promise<DriverOutcome<T>> {
  try {
    // Both checks must hold, so the end of either the custody or its vault counts.
    const result = await coordinator.transact(vault.persona, work, () => current() && vault.current());
    return result.state === 'active' ? { state: 'active', value: result.value } : result;
  } catch (error) {
    if (error instanceof MlsRoomError) return { state: 'refused', reason: error.reason };
    if (error instanceof RevocationJournalFullError) return { state: 'refused', reason: 'revocation-outbox-full' };
    throw error;
  }
}
