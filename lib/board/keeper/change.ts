import { canonicalJson } from '../encoding/canonical-json.ts';

/** What the keeper wants of a new key. Each of them comes with a new link. */
export type KeeperChange =
  /** With `approve`, newcomers have to be approved from then on. */
  | { readonly kind: 'remove'; readonly people: readonly string[]; readonly approve?: true }
  | { readonly kind: 'approval-mode' }
  /** With `security`, the program itself has asked for it. */
  | { readonly kind: 'replace-link'; readonly security?: true };

/** The part of a plan that tells which change it carries out. */
export type PlannedChange = {
  /** People who go now, and those who go with a later key. */
  readonly removed: readonly string[];
  readonly deferred: readonly string[];
  readonly change?: 'approval-mode';
  readonly security?: true;
};

export function keeperChangeOfPlan({ removed, deferred, change, security }: PlannedChange): KeeperChange {
  const people = [...new Set([...removed, ...deferred])].sort();
  const isApproval = change === 'approval-mode';
  if (people.length > 0) return { kind: 'remove', people, ...(isApproval && { approve: true }) };
  if (isApproval) return { kind: 'approval-mode' };
  return { kind: 'replace-link', ...(security && { security }) };
}

export function planOfKeeperChange(change: KeeperChange): PlannedChange {
  const isApproval = change.kind === 'approval-mode' || (change.kind === 'remove' && change.approve);
  return {
    removed: change.kind === 'remove' ? change.people : [],
    deferred: [],
    ...(isApproval && { change: 'approval-mode' }),
    ...(change.kind === 'replace-link' && change.security && { security: true }),
  };
}

export const planMatchesChange = (plan: PlannedChange, change: KeeperChange): boolean =>
  canonicalJson(keeperChangeOfPlan(plan)) === canonicalJson(keeperChangeOfPlan(planOfKeeperChange(change)));
