import type { Owner } from '../../../lib/flow/attempt.ts';
import type { EnrolmentStatus } from '../../../lib/mls/custody/enrolment.ts';
import type { ConfirmedState } from '../../../lib/mls/custody/types.ts';
import type { VaultOverview } from '../../../lib/mls/vault/vault.ts';
import type { SigningScope } from '../../../lib/mls/vault/vault-record.ts';
import { refused, type VaultResult } from '../../../lib/mls/vault/vault-result.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';
import type { WindowCustody } from './window-custody.ts';

/** How things stand after an operation. */
export type MlsAccountView = {
  readonly enrolment: EnrolmentStatus;
  /** What the witness says, if it was asked. */
  readonly check?: ConfirmedState<void>;
  /** The device, if it was looked at. */
  readonly vault?: VaultResult<VaultOverview | null>;
};

/** What a person can do with their keys for private groups, as long as the dialog for that is open. */
export interface MlsAccount {
  readonly persona: string;
  state(): Promise<MlsAccountView>;
  prepare(): Promise<MlsAccountView>;
  pair(code: string, relayUrls: readonly string[]): Promise<MlsAccountView>;
  genesis(): Promise<MlsAccountView>;
  check(): Promise<MlsAccountView>;
  /** Destroys the keys, if they are still those of this installation. */
  clear(installation: string): Promise<MlsAccountView>;
  /** The keeper says that they have retired this subject. */
  confirmRetired(subject: string): Promise<MlsAccountView>;
  vaultState(): Promise<MlsAccountView>;
  /** `replaced` is the device that the person sees and gives up. */
  enrolDevice(replaced?: string): Promise<VaultResult<unknown>>;
  renewDevice(): Promise<VaultResult<unknown>>;
  /** Takes over the device of an early preview, which then signs nowhere else. */
  migrateDevice(): Promise<VaultResult<unknown>>;
  revokeCredential(credentialId: string): Promise<VaultResult<unknown>>;
  approveScope(scope: SigningScope): Promise<VaultResult<unknown>>;
  withdraw(scope: SigningScope): Promise<VaultResult<unknown>>;
}

/** Its message is shown as it is. */
export class Refusal extends Error {}

type MlsAccountNeeds = {
  readonly custody: WindowCustody;
  readonly signer: EventSigner;
  /** The page's origin: for whom is signed. */
  readonly principal: string;
  readonly owner: Owner;
};

export function createMlsAccount({ custody, signer, principal, owner }: MlsAccountNeeds): MlsAccount {
  const { enrolment, coordinator, vault, legacy, tellOthers } = custody;
  const persona = signer.pubkey;
  const current = () => owner.current();
  const context = () => vault.context(principal, persona, owner);
  const status = () => enrolment.status(persona, current);

  /** Other windows close their dialog, also when it failed: something may be saved all the same. */
  const changing = <T>(work: Promise<T>): Promise<T> => work.finally(tellOthers);

  const step = async (work: Promise<EnrolmentStatus>): Promise<MlsAccountView> => ({ enrolment: await changing(work) });

  return {
    persona,
    state: async () => ({ enrolment: await status() }),
    prepare: () => step(enrolment.prepare(persona, current)),
    pair: (code, relayUrls) => step(enrolment.pair(persona, current, { code, relayUrls })),
    genesis: () => step(enrolment.genesis(persona, current)),

    async check() {
      const before = await status();
      const check = await changing(coordinator.status(persona, current));
      const after = await status();
      // another window may have begun afresh meanwhile
      const isOfThis = before.state === 'genesis' && after.state === 'genesis' && before.subject === after.subject;
      return check.state === 'active' && !isOfThis ? { enrolment: after } : { enrolment: after, check };
    },

    async clear(installation) {
      const check = await changing(vault.clear(context(), installation));
      return { enrolment: await status(), check };
    },

    async confirmRetired(subject) {
      if (!(await changing(coordinator.keeperConfirmsRetired(persona, subject, current)))) {
        throw new Refusal(
          'Retirement could not be confirmed. Check the exact subject and any retained retirement duty.',
        );
      }
      return { enrolment: await status() };
    },

    async vaultState() {
      const seen = await vault.overview(context());
      const after = await status();
      if (!seen.ok || after.state === 'genesis') return { enrolment: after, vault: seen };
      return { enrolment: after, vault: refused(after.state === 'fenced' ? 'restore-fenced' : 'stale') };
    },

    enrolDevice: (replaced) =>
      changing(vault.enrol(context(), signer, { replace: replaced !== undefined, expectedDevice: replaced })),
    renewDevice: () => changing(vault.renew(context(), signer)),
    migrateDevice: () =>
      changing(vault.migrate(context(), legacy)).catch((error: unknown) => {
        console.warn('Private groups: the device of a preview could not be taken over:', error);
        return refused('restore-fenced');
      }),
    revokeCredential: (credentialId) => changing(vault.revokeCredential(context(), credentialId)),
    approveScope: (scope) => changing(vault.approve(context(), scope)),
    withdraw: (scope) => changing(vault.withdraw(context(), scope)),
  };
}
