import { isHexKey } from '../../check.ts';
import type { Owner } from '../../flow/attempt.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { ConfirmedState, PersonaView } from '../custody/types.ts';
import { checkPersonCredential } from '../formats/person-credential.ts';
import { type Consent, createConsent, isApproved } from './consent.ts';
import { createEnrolment, type Enrolment, viewOf } from './enrol-device.ts';
import { createMigration, type Migration } from './migrate-device.ts';
import {
  createRecordAccess,
  type VaultContext,
  type VaultNeeds,
  withRecord,
  withUsableDevice,
} from './record-access.ts';
import { type BoxRequestSigning, createBoxRequestSigning } from './sign-box-request.ts';
import { createLeafBindingSigning, type LeafBindingSigning } from './sign-leaf-binding.ts';
import type { SigningScope, VaultDevice } from './vault-record.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

export type VaultOverview = {
  readonly device: VaultDevice;
  readonly approved: readonly SigningScope[];
  readonly revoked: boolean;
  /** Whether other members take the person's credential for the device at this time: a wrong clock may have made it for later. */
  readonly isValidNow: boolean;
};

/** The device that `checkRoomDevice` looks for, and the home box for which it must be allowed to sign. */
export type RoomDevice = Pick<VaultDevice, 'device' | 'credentialId'> & { readonly homeBox?: string | undefined };

/**
 * Signs for a person in private groups. The key of this browser's device never leaves it, and every change counts only when the
 * person's witness has confirmed it: so no old copy of this browser can sign.
 */
export interface CoordinatedVault extends Enrolment, Migration, Consent, LeafBindingSigning, BoxRequestSigning {
  context(principal: string, persona: string, owner: Owner): VaultContext;
  /** Null when there is no device. */
  overview(context: VaultContext): Promise<VaultResult<VaultOverview | null>>;
  credential(context: VaultContext): Promise<VaultResult<{ device: VaultDevice; credential: NostrEvent }>>;
  /** Whether a group's device is still the one that signs here. For callers that hold a turn of the persona. */
  checkRoomDevice(turn: PersonaView, context: VaultContext, expected: RoomDevice): Promise<VaultResult<void>>;
  /** Destroys all that the persona has in this browser, if it is still this installation. */
  clear(context: VaultContext, installation: string): Promise<ConfirmedState<never>>;
}

export function createCoordinatedVault({ coordinator, now, signal }: VaultNeeds): CoordinatedVault {
  const access = createRecordAccess({ coordinator, signal });
  const { enrol, renew } = createEnrolment(access, now);
  const { migrate } = createMigration(access);
  const { approve, withdraw, revokeCredential } = createConsent(access, now);
  const { signLeafBindingV1, acceptSignReply } = createLeafBindingSigning(access, now);
  const { signBoxRequestV1, acceptBoxReply } = createBoxRequestSigning(access, approve, now);

  return {
    context: access.context,
    enrol,
    renew,
    migrate,
    approve,
    withdraw,
    revokeCredential,
    signLeafBindingV1,
    acceptSignReply,
    signBoxRequestV1,
    acceptBoxReply,

    overview: (context) =>
      access.transact(context, (record) => {
        if (!record) return granted(null);
        const { device, policy } = record;
        return granted({
          device: viewOf(device),
          approved: policy.approved.filter(({ principal }) => principal === context.principal),
          revoked: policy.revoked.includes(device.credentialId),
          isValidNow: isValidAt(device.credential, now()),
        });
      }),

    credential: (context) =>
      access.transact(
        context,
        withUsableDevice(now, ({ device }) => granted({ device: viewOf(device), credential: device.credential })),
      ),

    async checkRoomDevice(turn, context, { device, credentialId, homeBox }) {
      const { principal, persona } = context;
      if (!context.current()) return refused('stale');
      const check = withUsableDevice<null, void>(now, (record) => {
        const { device: own, policy } = record;
        if (own.device !== device) return refused('stale');
        // the person vouches for the same device again and again, and a group may still have an earlier credential
        if (policy.revoked.includes(credentialId)) return refused('revoked');
        if (homeBox === undefined) return granted(undefined);
        const scope = { principal, persona, device, homeBox, method: 'signLeafBindingV1/1' } as const;
        return isApproved(policy, scope) ? granted(undefined) : refused('unauthorised');
      });
      const checked = await withRecord(turn, persona, (record) => check(record, null));
      return context.current() ? checked : refused('stale');
    },

    async clear(context, installation) {
      if (!isHexKey(installation)) throw new Error('Reopen the installation before clearing it.');
      const renewed = access.renew(context);
      if (!renewed) return { state: 'pending', reason: 'stale', refused: false };
      return coordinator.clear(context.persona, renewed.current, installation);
    },
  };
}

function isValidAt(credential: NostrEvent, now: number): boolean {
  try {
    checkPersonCredential(credential, { now, revoked: [] });
    return true;
  } catch {
    return false;
  }
}
