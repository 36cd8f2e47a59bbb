/*
 * Lets the real removals code run over a single given turn, with no server or group engine behind
 * it. The coordinator, rooms and custody carry just the few members set here, and the casts hide
 * the rest from the type checker.
 */
import type { PersonaCoordinator, PersonaTransaction } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import type { MlsRoomDriver } from '../rooms/driver.ts';
import type { MlsRoomRecord } from '../rooms/room-record.ts';
import type { RoomCustody } from '../rooms/types.ts';
import { createRemovals } from './removals.ts';
import { id, node, T } from './revocation-fixture.ts';

const binding = { credentialId: id(1), device: id(2), homeBox: node, installation: id(3), rendezvousKey: id(4) };

/** The record of a group without admins or a keeper. */
export const plainRecord: MlsRoomRecord = {
  version: 1,
  session: id(41),
  generation: '9',
  name: 'Garden',
  binding,
  history: [],
};

/** A person's group with these members, and no witness. */
export function createOfflineGroup(turn: PersonaTransaction, persona: string, members: readonly GroupMember[]) {
  // Runs the work directly on the shared turn. The persona and any check passed as a third
  // argument are ignored, and what the work wrote before throwing is not undone here.
  const transact = async <Result>(_persona: string, work: (turn: PersonaTransaction) => Promise<Result>) =>
    ({ state: 'active', value: await work(turn), marks: new Map() }) as const;
  const coordinator = { transact } as unknown as PersonaCoordinator;
  const view = { members, phase: { type: 'Active' } };
  // Answers with the same view for any session asked about.
  const rooms = { read: async () => ({ state: 'active', value: view }) } as unknown as MlsRoomDriver;
  const current = () => true;
  const custody = { vault: { persona, current }, current } as unknown as RoomCustody;
  return { coordinator, rooms, custody, removals: createRemovals({ coordinator, rooms, now: () => T }) };
}
