import type { Owner } from '../../../lib/flow/attempt.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { EnrolmentStatus } from '../../../lib/mls/custody/enrolment.ts';
import type { ConfirmedState } from '../../../lib/mls/custody/types.ts';
import { createRevocationOutbox } from '../../../lib/mls/revocation/outbox.ts';
import type { RevocationRecordView } from '../../../lib/mls/revocation/request-attempts.ts';
import type { VaultOverview } from '../../../lib/mls/vault/vault.ts';
import type { SigningScope } from '../../../lib/mls/vault/vault-record.ts';
import { refused, type VaultResult } from '../../../lib/mls/vault/vault-result.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';
import type { RetainedRequests } from './lost-devices/lost-devices-texts.ts';
import type { RequestWay } from './lost-devices/request-way.ts';
import type { WindowCustody } from './window-custody.ts';

/** How things stand after an operation. */
export type MlsAccountView = {
  readonly enrolment: EnrolmentStatus;
  /** What the witness says, if it was asked. */
  readonly check?: ConfirmedState<void>;
  /** The device, if it was looked at. */
  readonly vault?: VaultResult<VaultOverview | null>;
  /** The person's lost devices, if they were looked at, and why the last request about one may not have gone out. */
  readonly revocations?: RetainedRequests;
  readonly revocationError?: string;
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
  readonly canSendRevocation: boolean;
  revocationRecords(): Promise<MlsAccountView>;
  /** Asks the keeper to take out a lost device. A request that was made since the person has looked is not made again. */
  sendRevocation(seen: Pick<RevocationRecordView, 'operation' | 'requestRevision'>): Promise<MlsAccountView>;
}

/** Its message is shown as it is. */
export class Refusal extends Error {}

type MlsAccountNeeds = {
  readonly custody: WindowCustody;
  readonly signer: EventSigner;
  /** The page's origin: for whom is signed. */
  readonly principal: string;
  readonly owner: Owner;
  readonly requestWay: RequestWay;
  readonly lock: Lock;
  readonly now: () => Seconds;
};

export function createMlsAccount(needs: MlsAccountNeeds): MlsAccount {
  const { custody, signer, principal, owner, requestWay, lock, now } = needs;
  const { enrolment, coordinator, vault, legacy, tellOthers } = custody;
  const persona = signer.pubkey;
  const current = () => owner.current();
  const context = () => vault.context(principal, persona, owner);
  const status = () => enrolment.status(persona, current);
  const requests = createRevocationOutbox({ coordinator, context: { persona, current }, lock, now });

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

    get canSendRevocation() {
      return requestWay.isPossible;
    },
    async revocationRecords() {
      const revocations = await requests.records();
      return { enrolment: await status(), revocations };
    },
    async sendRevocation({ operation, requestRevision }) {
      const send = async () => {
        const way = requestWay.open();
        return requestRevision === 0 ? requests.send(operation, way) : requests.retry(operation, requestRevision, way);
      };
      const sent = await changing(send()).catch((error: unknown) => {
        console.warn('Private groups: a request about a lost device may not have gone out:', error);
        return { state: 'failed', revocationError: messageOf(error) } as const;
      });
      if (sent.state === 'pending' || sent.state === 'fenced') return { enrolment: await status(), revocations: sent };
      const revocations = await requests.records();
      const { revocationError } = sent.state === 'failed' ? sent : {};
      return { enrolment: await status(), revocations, ...(revocationError && { revocationError }) };
    },
  };
}
