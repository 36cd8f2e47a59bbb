import { runAttempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import { authoriseDevice, readPersonCredential } from '../keys/authorise-device.ts';
import type { BoardSession } from '../ports.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { Duty, DutyResult } from './duties.ts';
import type { SignerAsks } from './signer-asks.ts';
import { type SignerTrouble, signerTrouble } from './signer-trouble.ts';

type ApprovalNeeds = {
  readonly session: BoardSession;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly signer: Pick<SignerAsks, 'mayAsk' | 'person'>;
  /** Without an approval, edits wait. What is left out stays as it was. */
  show(news: { readonly needsApproval?: boolean; readonly signerTrouble?: SignerTrouble | null }): void;
  /** Called when edits can leave again. */
  approved(): void;
};

const LOOK_AGAIN_MS = 60_000;
const DAY_MS = 24 * 60 * 60 * 1000;

/** Has the person vouch for this device once more before their word for it runs out. */
export const createApprovalDuty = (needs: ApprovalNeeds): Duty => ({
  name: 'device approval',
  needs: ['online'],
  // the person may take hours to answer
  lane: 'signer',
  async run(): Promise<DutyResult> {
    const { session, database, clock, lock, signer, show, approved } = needs;
    const { person } = signer;
    const kept = await readPersonCredential(database, person.pubkey, session.device, nowSeconds(clock));
    show({ needsApproval: kept === null });
    if (kept && !kept.renewalDue) return { again: DAY_MS };
    if (!signer.mayAsk()) return { again: LOOK_AGAIN_MS };
    show({ signerTrouble: null });
    try {
      const next = await runAttempt(person, (attempt) =>
        authoriseDevice(attempt, { database, person, clock, lock, renew: true }),
      );
      if (next) {
        show({ needsApproval: false });
        approved();
      }
    } catch (error) {
      show({ signerTrouble: signerTrouble(error) });
      if (session.current()) console.warn('boards: this device is not approved anew:', error);
    }
    // as long as the earlier credential holds, once a day is enough
    return { again: kept ? DAY_MS : LOOK_AGAIN_MS };
  },
});
