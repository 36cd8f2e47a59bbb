/*
 * Turns an untrusted value into a `BoxClaim`, or throws a short reason. The signature and sizes
 * are checked first by `checkedEvent`, then the single tags, and last how the listed keys fit
 * together and fit the signer. The checker catches what is thrown and ignores such a claim.
 */
import { isHexKey } from '../../../../lib/check.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { AHEAD_SECONDS, checkedEvent, isLongerThan, onlyValue, tagAtMostOnce } from './signed-event.ts';

/** Whose a machine is, as its keeper says. */
export type BoxClaim = {
  readonly id: string;
  /** The machine's key. */
  readonly node: string;
  /** The keeper's. */
  readonly master: string;
  /** The key under which the keeper lays things by there. */
  readonly stash: string | null;
  /**
   * Decides between two claims of one keeper, in whole seconds, so ties are possible.
   */
  readonly createdAt: Seconds;
  readonly isRetired: boolean;
};

export const CLAIM_KIND = 30_640;
/**
 * A closed list: a claim with a tag of any other name is refused as a whole.
 */
const TAGS: readonly (string | undefined)[] = ['d', 'p', 'role', 'status', 'region', 'name', 'alt'];
const KEY_ROLES: readonly (string | undefined)[] = ['node', 'master', 'stash', 'persona'];
/**
 * Counted in UTF-8 bytes, not characters.
 */
const LONGEST = { region: 64, name: 32 } as const;

/** Throws what is wrong with it. */
export function readBoxClaim(value: unknown, now: Seconds): BoxClaim {
  const event = checkedEvent(value, CLAIM_KIND);
  const node = onlyValue(event, 'd');
  if (!isHexKey(node)) throw new Error('claim node');
  // A time slightly ahead is allowed for clocks that differ. There is no limit to the past, so a
  // claim doesn't age.
  if (event.content !== '' || event.created_at > now + AHEAD_SECONDS) throw new Error('claim content or time');
  if (!['phone', 'box'].includes(onlyValue(event, 'role'))) throw new Error('role value');
  const status = onlyValue(event, 'status');
  if (status !== 'active' && status !== 'retired') throw new Error('status value');
  if (event.tags.some(([name]) => !TAGS.includes(name))) throw new Error('unknown claim tag');
  for (const [name, most] of Object.entries(LONGEST)) {
    // An absent tag reads as empty text and passes.
    const [text = ''] = tagAtMostOnce(event, name) ?? [];
    if (isLongerThan(text, most)) throw new Error(`claim ${name} too long`);
  }

  const keys = event.tags.filter(([name]) => name === 'p');
  // Four entries are required: the tag name, the key, one that isn't looked at, and the role.
  if (!keys.every((tag) => tag.length === 4 && isHexKey(tag[1]) && KEY_ROLES.includes(tag[3])))
    throw new Error('claim keys');
  // One key can't hold two roles, so a machine can't be its own keeper or stash.
  if (new Set(keys.map(([, key]) => key)).size < keys.length) throw new Error('duplicate claim key');
  const withRole = (role: string) => keys.flatMap(([, key, , its]) => (its === role ? (key ?? []) : []));
  const [nodes, masters, stashes] = ['node', 'master', 'stash'].map(withRole) as [string[], string[], string[]];
  if (nodes.length !== 1) throw new Error('claim node key');
  if (masters.length !== 1) throw new Error('claim master key');
  // The node key must repeat the `d` tag and the master key must be the signer's. Nobody can
  // thereby name another person as keeper.
  if (nodes[0] !== node || masters[0] !== event.pubkey) throw new Error('claim key binding');
  const isRetired = status === 'retired';
  // An active claim needs exactly one stash; a retired one may list neither stash nor persona. So
  // `stash` below is null just for retired claims.
  const isWhole = isRetired ? stashes.length + withRole('persona').length === 0 : stashes.length === 1;
  if (!isWhole) throw new Error('claim stash or retirement');
  return {
    id: event.id,
    node,
    master: event.pubkey,
    createdAt: event.created_at,
    isRetired,
    stash: stashes[0] ?? null,
  };
}
