import type { BoardCounters } from '../store/board-rows.ts';
import { type KeeperChange, type PlannedChange, planMatchesChange, planOfKeeperChange } from './change.ts';
import { KeeperRekeyRefusal } from './refusal.ts';

/** What of a prepared change of key tells whose place it takes. */
export type HeldIntent = {
  /** The epoch into which it leads. */
  readonly epoch: number;
  readonly intentId: string;
  readonly plan: PlannedChange;
};

/** Gives the change that is prepared already, or null when it can be prepared now. */
export function checkKeeperRekeyHold<Intent extends HeldIntent>(
  intent: Intent | undefined,
  { keeperRekeyHold: hold, currentEpoch }: Pick<BoardCounters, 'keeperRekeyHold' | 'currentEpoch'>,
  change: KeeperChange,
): Intent | null {
  if (!intent && !hold) return null;
  if (!intent && hold?.intentId === null && hold.epoch === currentEpoch + 1) {
    if (!hold.change) throw inFlight('removal pending with no recorded change; cancel it');
    if (planMatchesChange(planOfKeeperChange(hold.change as KeeperChange), change)) return null;
    throw inFlight();
  }
  const isHeld = intent && hold?.epoch === intent.epoch && hold.intentId === intent.intentId;
  if (!isHeld) throw inFlight('a different rekey is held');
  if (!planMatchesChange(intent.plan, change)) throw inFlight();
  return intent;
}

type Sent = {
  readonly possiblyPublishedTo: readonly unknown[];
  readonly returnedBy: readonly unknown[];
  readonly refusedBy: readonly unknown[];
};

/** Whether the change can still be taken back. Its record goes out first, and no device can read that without the new key. */
export const isUnsentKeeperRekeyIntent = ({
  phase,
  publication,
}: {
  readonly phase: string;
  readonly publication?: { readonly rekey: Sent | undefined } | undefined;
}): boolean =>
  (phase === 'built' || phase === 'publishing') &&
  Object.values(publication?.rekey ?? {}).every((relays) => relays.length === 0);

const inFlight = (detail?: string) => new KeeperRekeyRefusal('rekey-in-flight', detail);
