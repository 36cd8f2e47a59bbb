import type { Person } from '../account/person.ts';
import { readNodePairing } from '../records/node-pairing.ts';

export const NOT_PAIRED = 'Pair your node under Settings → Calls → Your Quendle node first.';

/** Whether the person has a home node, and could sign for it now. */
export const ownsNode = ({ account, records }: Pick<Person, 'account' | 'records'>): boolean =>
  account.current !== null && readNodePairing(records, account.current.pubkey) !== null;
