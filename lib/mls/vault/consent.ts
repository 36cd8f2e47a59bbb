import { isHexKey } from '../../check.ts';
import { type VaultAccess, type VaultContext, withUsableDevice } from './record-access.ts';
import {
  type ConsentPolicy,
  isSameScope,
  isSigningScope,
  MOST_APPROVED,
  MOST_REVOKED,
  type SigningScope,
} from './vault-record.ts';
import { granted, refused, type VaultResult } from './vault-result.ts';

/** Asks the person. Every answer but "approve" is a refusal. */
export type AskConsent = (scope: SigningScope) => Promise<'approve' | 'deny'>;

/** The permissions that let this browser's device sign without another question to the person. */
export interface Consent {
  approve(context: VaultContext, scope: SigningScope): Promise<VaultResult<void>>;
  /** Takes a permission back. Signatures that were made under it and not used yet end too, in every window. */
  withdraw(context: VaultContext, scope: SigningScope): Promise<VaultResult<void>>;
  /** Revokes a credential for good: its device signs nothing more. */
  revokeCredential(context: VaultContext, credentialId: string): Promise<VaultResult<void>>;
}

export function createConsent(access: VaultAccess, now: () => number): Consent {
  return {
    async approve(context, given) {
      const scope = readScope(given, context);
      if (!scope) return refused('malformed');
      return access.transact(
        context,
        withUsableDevice(now, async (record, _at, turn) => {
          const { device, policy } = record;
          if (scope.device !== device.device) return refused('unauthorised');
          if (isApproved(policy, scope)) return granted(undefined);
          if (policy.approved.length >= MOST_APPROVED) return refused('busy');
          await turn.write({ ...record, policy: { ...policy, approved: [...policy.approved, scope] } });
          return granted(undefined);
        }),
      );
    },

    async withdraw(context, given) {
      const scope = readScope(given, context);
      if (!scope) return refused('malformed');
      const renewed = access.renew(context);
      if (!renewed) return refused('stale');
      return access.transact(renewed, async (record, turn) => {
        if (!record) return refused('unauthorised');
        const { policy } = record;
        const approved = policy.approved.filter((each) => !isSameScope(each, scope));
        await turn.write({ ...record, policy: { ...policy, approved } });
        return granted(undefined);
      });
    },

    async revokeCredential(context, credentialId) {
      if (!isHexKey(credentialId)) return refused('malformed');
      const renewed = access.renew(context);
      if (!renewed) return refused('stale');
      return access.transact(renewed, async (record, turn) => {
        if (!record) return refused('unauthorised');
        const { policy } = record;
        if (policy.revoked.includes(credentialId)) return granted(undefined);
        if (policy.revoked.length >= MOST_REVOKED) return refused('busy');
        await turn.write({ ...record, policy: { ...policy, revoked: [...policy.revoked, credentialId] } });
        return granted(undefined);
      });
    },
  };
}

/** Gives a copy: the caller may change its own while the witness is asked. */
function readScope(value: SigningScope, context: VaultContext): SigningScope | null {
  if (!isSigningScope(value)) return null;
  const { principal, persona, device, homeBox, method } = value;
  if (principal !== context.principal || persona !== context.persona) return null;
  return { principal, persona, device, homeBox, method };
}

export const isApproved = ({ approved }: ConsentPolicy, scope: SigningScope): boolean =>
  approved.some((each) => isSameScope(each, scope));

/** Whether the person approves. A question that fails counts as a refusal. */
export async function isConsented<About extends object>(
  ask: (about: About) => Promise<'approve' | 'deny'>,
  about: About,
): Promise<boolean> {
  try {
    return (await ask({ ...about })) === 'approve';
  } catch {
    return false;
  }
}
