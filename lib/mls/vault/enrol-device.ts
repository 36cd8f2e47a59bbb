import { wipe } from '../../crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { EventSigner, NostrEvent } from '../../nostr/event.ts';
import { issuePersonCredential } from '../../room/credentials/person-credential.ts';
import { checkPersonCredential } from '../formats/person-credential.ts';
import type { VaultAccess, VaultContext } from './record-access.ts';
import {
  type DeviceCustody,
  MOST_RETIRED,
  MOST_REVOKED,
  type TypedVaultRecord,
  type VaultDevice,
} from './vault-record.ts';
import { granted, refusalForFormatError, refused, type VaultResult } from './vault-result.ts';

type EnrolOptions = {
  /** Whether to give up the present device. Groups take the new one for a stranger's. */
  readonly replace?: boolean | undefined;
  /** The device that the person has seen and wants replaced. */
  readonly expectedDevice?: string | undefined;
};

export interface Enrolment {
  /** Makes this browser's device, for which the person vouches with their signer. */
  enrol(context: VaultContext, identity: EventSigner, options?: EnrolOptions): Promise<VaultResult<VaultDevice>>;
  /** Has the person vouch for the same device again: their word holds for 30 days at most. Everything else stays. */
  renew(context: VaultContext, identity: EventSigner): Promise<VaultResult<VaultDevice>>;
}

type Vouched = Pick<DeviceCustody, 'credential' | 'credentialId' | 'credentialExpiresAt'>;

export function createEnrolment(access: VaultAccess, now: () => number): Enrolment {
  async function vouch(
    { persona, current }: VaultContext,
    identity: EventSigner,
    devicePubkey: string,
  ): Promise<VaultResult<Vouched>> {
    let credential: NostrEvent;
    try {
      credential = await issuePersonCredential({ identity, devicePubkey, now: now() });
    } catch {
      return refused('denied');
    }
    if (!current()) return refused('stale');
    try {
      const { id, expiresAt } = checkPersonCredential(credential, { now: now(), identity: persona, revoked: [] });
      return granted({ credential, credentialId: id, credentialExpiresAt: expiresAt });
    } catch (error) {
      return refused(refusalForFormatError(error));
    }
  }

  return {
    async enrol(context, identity, { replace = false, expectedDevice } = {}) {
      const { persona } = context;
      if (identity.pubkey !== persona) return refused('unauthorised');
      const seen = await access.transact(context, (record) =>
        record && !replace ? refused('unauthorised') : granted(record?.device.device ?? null),
      );
      if (!seen.ok) return seen;
      if (replace && expectedDevice !== undefined && expectedDevice !== seen.value) return refused('stale');

      const secretKey = newSecretKey();
      try {
        const device = publicKeyOf(secretKey);
        const vouched = await vouch(context, identity, device);
        if (!vouched.ok) return vouched;
        const renewed = replace ? access.renew(context) : context;
        if (!renewed) return refused('stale');
        return await access.transact(renewed, async (record, { installation, write }) => {
          if ((record?.device.device ?? null) !== seen.value) return refused('stale');
          const before = record ? withoutDevice(record) : NOTHING_BEFORE;
          if (before.retired.length > MOST_RETIRED || before.revoked.length > MOST_REVOKED) return refused('busy');
          const custody = { persona, secretKey, device, ...vouched.value };
          await write({
            version: 1,
            persona,
            installation,
            device: custody,
            policy: { approved: [], revoked: before.revoked },
            journal: before.journal,
            retired: before.retired,
            migrated: before.migrated,
          });
          return granted(viewOf(custody));
        });
      } finally {
        wipe(secretKey);
      }
    },

    async renew(context, identity) {
      if (identity.pubkey !== context.persona) return refused('unauthorised');
      // a credential that has run out is renewed as well
      const seen = await access.transact(context, (record) => renewable(record));
      if (!seen.ok) return seen;
      const vouched = await vouch(context, identity, seen.value.device);
      if (!vouched.ok) return vouched;
      // another window may still show the credential before, and the person may be about to revoke the device by it
      const renewed = access.renew(context);
      if (!renewed) return refused('stale');
      return access.transact(renewed, async (record, { write }) => {
        const still = renewable(record);
        if (!record || !still.ok) return still;
        if (still.value.credentialId !== seen.value.credentialId) return refused('stale');
        const custody = { ...record.device, ...vouched.value };
        await write({ ...record, device: custody });
        return granted(viewOf(custody));
      });
    },
  };
}

const NOTHING_BEFORE = { revoked: [], journal: [], retired: [], migrated: false } as const;

/** What a new device takes over. The one before can never come back. */
const withoutDevice = ({ device, policy, journal, retired, migrated }: TypedVaultRecord) => ({
  revoked: [...new Set([...policy.revoked, device.credentialId])],
  journal,
  retired: [...retired, device.device],
  migrated,
});

function renewable(record: TypedVaultRecord | null): VaultResult<VaultDevice> {
  if (!record) return refused('unauthorised');
  const { device, policy } = record;
  return policy.revoked.includes(device.credentialId) ? refused('revoked') : granted(viewOf(device));
}

export const viewOf = ({ persona, device, credentialId, credentialExpiresAt }: VaultDevice): VaultDevice => ({
  persona,
  device,
  credentialId,
  credentialExpiresAt,
});
