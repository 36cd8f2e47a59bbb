import { isHexKey } from '../../check.ts';
import { toBase64 } from '../../crypto/bytes.ts';
import type { Lock } from '../../flow/lock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { profileMatchesBuild } from '../build-profile.ts';
import {
  InvalidVaultError,
  type PersonaCoordinator,
  type PersonaTransaction,
  type PersonaView,
} from '../custody/types.ts';
import { Ended, pending } from '../custody/witnessed-coordinator.ts';
import type { Capability, EngineError, GroupEngine, MlsSession, SignRequest, Step } from '../engine/types.ts';
import type { AskConsent } from '../vault/consent.ts';
import type { CoordinatedVault, RoomDevice } from '../vault/vault.ts';
import type { VaultDevice } from '../vault/vault-record.ts';
import type { VaultResult } from '../vault/vault-result.ts';
import { noteFormerMembers } from './former-members.ts';
import { type AnchorStorage, restartClassOf } from './local-anchor.ts';
import { followAdds } from './pending-adds.ts';
import { MlsRoomError, mustHold } from './room-error.ts';
import { readMlsRoom, writeMlsRoom } from './room-list.ts';
import { type MlsRoomRecord, withoutPackages } from './room-record.ts';
import { createMlsSessionTable, type MlsSessionTable, type TableOwner } from './session-table.ts';
import type { InvitationSigning } from './sign-invitation.ts';
import type { DriverOutcome, RoomCustody, RoomRefusal, StepReport } from './types.ts';

export type DriverNeeds = {
  readonly coordinator: PersonaCoordinator;
  readonly vault: CoordinatedVault;
  readonly invitationSigning: InvitationSigning;
  readonly engine: () => Promise<GroupEngine>;
  /** Whether a stranger may still read the group with a lost device of one of its members. */
  readonly hasCompromisedDevice: (view: PersonaView, persona: string, room: OpenRoom) => Promise<boolean>;
  /** Says why a device may not be let into any group. */
  readonly lostDeviceRefusal: (
    view: PersonaView,
    persona: string,
    newcomer: Capability['info'],
  ) => Promise<RoomRefusal | null>;
  readonly lock: Lock;
  /** The storage of this device alone. It is never copied with a person's records. */
  readonly storage: AnchorStorage;
  /** Whole seconds. */
  readonly now: () => number;
};

/** One call of the driver, with the person for whom it acts. */
export type RoomCall = TableOwner & { readonly custody: RoomCustody };

/** A group as it is stored. */
export type OpenRoom = {
  readonly session: MlsSession;
  readonly record: MlsRoomRecord;
};

export type RoomStep<S extends Step> = {
  take(room: OpenRoom, view: PersonaView): Promise<S>;
  /** Changes the record after the step, beyond the changes that follow from every step. */
  keep?(record: MlsRoomRecord, session: MlsSession, step: S): MlsRoomRecord;
  /** Stores what else follows from the step. */
  keepBeside?(turn: PersonaTransaction, step: S): Promise<void>;
  /** The envelope that the step has read. */
  readonly envelope?: Uint8Array;
  /** The home server for which the device must be allowed to sign. */
  readonly homeBox?: string;
};

/** The functions that the driver's calls have in common. */
export interface RoomCalls extends DriverNeeds {
  readonly table: MlsSessionTable;
  /** Runs a call, and says how it ended. It counts for nothing from `until` on, in whole seconds. */
  call<T>(
    custody: RoomCustody,
    work: (call: RoomCall) => Promise<DriverOutcome<T>>,
    until?: number,
  ): Promise<DriverOutcome<T>>;
  /** Every call that is under way ends as "stale". */
  invalidate(): void;
  look<T>(
    call: RoomCall,
    session: string,
    work: (room: OpenRoom, view: PersonaView) => Promise<T> | T,
  ): Promise<DriverOutcome<T>>;
  step<S extends Step>(
    call: RoomCall,
    session: string,
    step: RoomStep<S>,
  ): Promise<DriverOutcome<StepReport & { readonly step: S }>>;
  /** The device of this person, which may sign at this time. */
  device(call: RoomCall): Promise<{ readonly device: VaultDevice; readonly credential: NostrEvent }>;
  mustBeRoomDevice(call: RoomCall, view: PersonaView, expected: RoomDevice): Promise<void>;
  /** Has the device sign the binding for its leaf. */
  signLeaf(call: RoomCall, request: SignRequest, approve: AskConsent): Promise<string>;
}

export function createRoomCalls(needs: DriverNeeds): RoomCalls {
  const { coordinator, vault, invitationSigning, engine, hasCompromisedDevice, lostDeviceRefusal, storage, now } =
    needs;
  let generation = 0;

  const table = createMlsSessionTable({
    coordinator,
    async open(id, { snapshot, generation }, view) {
      const record = await readMlsRoom(view, id);
      mustHold(profileMatchesBuild(record), 'experimental-disabled');
      const restart = restartClassOf(record, view.installation, storage);
      return (await engine()).openAdminInvitationSession(id, snapshot, generation, restart);
    },
  });

  async function openRoom(session: MlsSession, view: PersonaView): Promise<OpenRoom> {
    const record = await readMlsRoom(view, session.id);
    const { homeBox, installation } = record.binding;
    const isBound =
      BigInt(record.generation) === session.generation &&
      session.installation === installation &&
      (installation === null || session.homeBox === homeBox);
    if (!isBound) throw new InvalidVaultError('Room and session binding differ');
    return { session, record };
  }

  async function mustBeRoomDevice({ custody, current }: RoomCall, view: PersonaView, expected: RoomDevice) {
    const checked = await vault.checkRoomDevice(view, custody.vault, expected);
    if (!current()) throw pending('stale');
    mustHold(checked.ok || checked.refusal !== 'stale', 'stale-device');
    granted(checked);
  }

  return {
    coordinator,
    vault,
    invitationSigning,
    engine,
    hasCompromisedDevice,
    lostDeviceRefusal,
    lock: needs.lock,
    storage,
    now,
    table,
    mustBeRoomDevice,

    async call(custody, work, until = Number.POSITIVE_INFINITY) {
      const begun = generation;
      const { persona } = custody.vault;
      const current = () => generation === begun && custody.current() && custody.vault.current() && now() < until;
      try {
        mustHold(isHexKey(custody.rendezvousKey), 'malformed');
        if (!current()) throw pending('stale');
        await engine(); // the engine is loaded before the turn, so that no other turn has to wait for it
        const outcome = await work({ persona, current, custody });
        return current() ? outcome : pending('stale').state;
      } catch (error) {
        if (error instanceof MlsRoomError) return { state: 'refused', reason: error.reason };
        if (error instanceof Ended) return error.state;
        if (isEngineError(error)) return { state: 'refused', reason: `engine:${error.code}` };
        throw error;
      }
    },

    invalidate() {
      generation += 1;
      coordinator.invalidate();
    },

    look: (call, id, work) => table.read(call, id, async (session, view) => work(await openRoom(session, view), view)),

    async step(call, id, { take, keep = (record) => record, keepBeside, envelope = null, homeBox }) {
      let generation = 0n;
      let room: OpenRoom | null = null;
      const result = await table.step(call, id, {
        async take(session, turn) {
          room = await openRoom(session, turn);
          const { device, credentialId, rendezvousKey } = room.record.binding;
          mustHold(rendezvousKey === call.custody.rendezvousKey, 'stale-device');
          await mustBeRoomDevice(call, turn, { device, credentialId, homeBox });
          return take(room, turn);
        },
        async keep(session, turn, step) {
          generation = session.generation;
          if (!room) return;
          const record = keep(followStep(room.record, session, step, envelope), session, step);
          await writeMlsRoom(turn, record);
          await noteFormerMembers(turn, record, step.events);
          await keepBeside?.(turn, step);
        },
      });
      if (result.state !== 'active') return result;
      const { value: step } = result;
      const { events, outbound } = step;
      return { state: 'active', value: { session: id, generation, events, outbound, step } };
    },

    device: async ({ custody }) => granted(await vault.credential(custody.vault)),

    async signLeaf({ custody }, { operation, body, digest, expiresAt }, approve) {
      const request = { v: 1, operation, body: toBase64(body), digest, expires_at: expiresAt } as const;
      const reply = granted(await vault.signLeafBindingV1(custody.vault, request, approve));
      return granted(vault.acceptSignReply(request, reply)).signature;
    },
  };
}

export function granted<T>(result: VaultResult<T>): T {
  if (!result.ok) throw new MlsRoomError(result.refusal);
  return result.value;
}

/** Whether this is an error of the engine. It comes from another module, so it is told apart by its shape. */
const isEngineError = (error: unknown): error is EngineError =>
  error instanceof Error && (error as Partial<EngineError>).kind === 'engine';

/** The changes of a record that follow from every step. */
function followStep(
  record: MlsRoomRecord,
  session: MlsSession,
  step: Step,
  envelope: Uint8Array | null,
): MlsRoomRecord {
  const { events } = step;
  const { pendingAdds, packages, invitation } = record;
  const gone = events.flatMap((event) => {
    if (event.type === 'MemberRemoved') return [event.leafId];
    return event.type === 'CommitDropped' ? event.leafIds : [];
  });
  const { packages: left } = withoutPackages(record, ({ leafId }) => gone.includes(leafId));
  const adminSetCommitment =
    session.phase.type === 'Active' ? session.getCurrentAdminRolesV1().adminSetCommitment : null;
  return {
    ...record,
    generation: String(session.generation),
    ...(packages && left && { packages: left }),
    ...(pendingAdds && { pendingAdds: followAdds(pendingAdds, step, session, envelope) }),
    ...(invitation && adminSetCommitment && { invitation: { ...invitation, adminSetCommitment } }),
  };
}

/** Gives the same outcome, with another form of its value. */
export const withValue = <T, R>(outcome: DriverOutcome<T>, read: (value: T) => R): DriverOutcome<R> =>
  outcome.state === 'active' ? { state: 'active', value: read(outcome.value) } : outcome;
