import { canonicalJson } from '../encoding/canonical-json.ts';

/** The changes of key that a keeper can ask for. Each of them brings a new link. */
export type KeeperChange =
  /** With `approve`, the keeper approves newcomers from then on. */
  | { readonly kind: 'remove'; readonly people: readonly string[]; readonly approve?: true }
  | { readonly kind: 'approval-mode' }
  /** With `security`, the program itself has asked for the change. */
  | { readonly kind: 'replace-link'; readonly security?: true };

/** The part of a plan that tells which change it carries out. */
export type PlannedChange = {
  /** The people who are removed now, and those who are removed with a later key. */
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
