import type { PersonaTransaction } from '../custody/types.ts';
import type { NewSession } from '../engine/types.ts';
import type { VaultDevice } from '../vault/vault-record.ts';
import { ensureAnchor } from './local-anchor.ts';
import { type RoomCall, type RoomCalls, withValue } from './room-calls.ts';
import { MlsRoomError } from './room-error.ts';
import { addMlsRoom } from './room-list.ts';
import type { MlsRoomRecord, RoomInvitation } from './room-record.ts';
import type { DriverOutcome, StepReport } from './types.ts';

type NewRoom = {
  readonly name: string;
  readonly device: VaultDevice;
  readonly homeBox: string;
  /** Null for a guest, until the Welcome has come. */
  readonly installation: string | null;
  readonly invitation: Omit<RoomInvitation, 'hostInstallation' | 'localAnchor'>;
  readonly join?: NonNullable<MlsRoomRecord['join']>;
};

/** Stores a session that has just begun, and the group's record with it. `check` may still refuse it. */
export async function adoptRoom(
  rooms: RoomCalls,
  call: RoomCall,
  made: NewSession,
  { name, device: { device, credentialId }, homeBox, installation, invitation, join }: NewRoom,
  check: (turn: PersonaTransaction) => Promise<void> = async () => {},
): Promise<DriverOutcome<StepReport>> {
  const { id: session, generation } = made.session;
  const localAnchor = ensureAnchor(rooms.storage);
  if (!localAnchor) throw new MlsRoomError('local-state-loss');
  const { rendezvousKey } = call.custody;

  const result = await rooms.table.adopt(call, made, async (_session, turn) => {
    await rooms.mustBeRoomDevice(call, turn, { device, credentialId, homeBox });
    await check(turn);
    const { installation: hostInstallation } = turn;
    await addMlsRoom(turn, {
      version: 1,
      session,
      generation: String(generation),
      name,
      binding: { device, credentialId, rendezvousKey, homeBox, installation },
      history: [],
      profile: 'InvitationAdmins2',
      invitation: { ...invitation, hostInstallation, localAnchor },
      ...(join && { join }),
    });
  });
  return withValue(result, ({ events, outbound }) => ({ session, generation, events, outbound }));
}
