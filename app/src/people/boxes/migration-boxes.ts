import { isHexKey } from '../../../../lib/check.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { BoxClaim } from './claim.ts';

/** A box whose own statement and whose keeper's claim hold at this moment. */
export type ProvedBox = {
  readonly node: string;
  /** The contact on whose card the box stands. */
  readonly contact: string;
  readonly claim: Pick<BoxClaim, 'master' | 'stash'>;
  readonly validUntil: Seconds;
};

/** A box that says it keeps things for the account. */
export type MigrationBox = Pick<ProvedBox, 'node' | 'contact' | 'validUntil'> & {
  readonly authority: 'master' | 'stash';
  /** The account itself has signed that. Any other person can name the box in a claim, and would get what is sent there. */
  readonly isOwn: boolean;
};

export function migrationBoxes(account: string, proved: readonly ProvedBox[]): readonly MigrationBox[] {
  if (!isHexKey(account)) return [];
  return proved
    .filter(({ claim }) => claim.master === account || claim.stash === account)
    .map(({ node, contact, claim, validUntil }) => {
      const isMaster = claim.master === account;
      const authority = isMaster ? ('master' as const) : ('stash' as const);
      return { node, contact, validUntil, authority, isOwn: isMaster || contact === account };
    })
    .sort((a, b) => (a.node < b.node ? -1 : 1));
}
