import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { UnsignedEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { cleanText } from '../../../obrin-login/src/clean-text.ts';
import { type ContactsPairing, isShortHex, proposalTag } from './pairing.ts';
import type { Scope } from './scopes.ts';

/** What this program would like to change in the person's contacts. Their application decides. */
export type ProposedChange =
  | { readonly action: 'add-ken'; readonly value: { readonly pubkey: string; readonly displayName: string } }
  | {
      readonly action: 'rename-app-label';
      /** `updatedAt` in milliseconds. */
      readonly value: { readonly contactId: string; readonly label: string; readonly updatedAt: number };
    };

export type Proposal = ProposedChange & {
  readonly v: 1;
  readonly grantId: string;
  readonly operationId: string;
  readonly createdAt: Seconds;
};

/** The permission that each change needs. */
export const SCOPE_OF: Readonly<Record<ProposedChange['action'], Scope>> = {
  'add-ken': 'obrin.contacts.propose:add-ken',
  'rename-app-label': 'obrin.contacts.propose:rename-app-label',
};
const BATCH = 30_078;
export const MOST_PROPOSALS = 50;
const LONGEST_NAME = 100;

export type BatchNeeds = {
  readonly account: string;
  readonly pairing: ContactsPairing;
  readonly createdAt: Seconds;
  /** Asks the account's signer. */
  encrypt(peer: string, text: string): Promise<string>;
};

/**
 * Seals the proposals for the application that has granted them. The event takes the place of the one before. It may be published to
 * the relay of the grant, and to no other.
 */
export async function writeBatch(
  proposals: readonly Proposal[],
  { account, pairing, createdAt, encrypt }: BatchNeeds,
): Promise<UnsignedEvent> {
  const { grantId, railPubkey } = pairing;
  if (proposals.length === 0) throw new Error('obrin-contacts: a proposal batch must not be empty');
  if (proposals.length > MOST_PROPOSALS) throw new Error('obrin-contacts: at most 50 proposals per batch');
  const text = JSON.stringify({ v: 1, proposals });
  // the application would change or drop the rest
  if (JSON.stringify({ v: 1, proposals: readProposals(text) }) !== text) {
    throw new Error('obrin-contacts: proposal batch would be rewritten in transit');
  }
  return {
    kind: BATCH,
    created_at: createdAt,
    tags: [['d', proposalTag(grantId, account)]],
    content: await encrypt(railPubkey, text),
  };
}

/** Those among them that are sound, as the application reads them. */
export function readProposals(text: string): readonly Proposal[] {
  const batch = parseJson(text);
  const proposals: readonly unknown[] =
    isRecord(batch) && batch.v === 1 && Array.isArray(batch.proposals) ? batch.proposals : [];
  return proposals.flatMap((each) => readProposal(each) ?? []).slice(0, MOST_PROPOSALS);
}

export function readProposal(value: unknown): Proposal | null {
  if (!isRecord(value) || value.v !== 1 || !isRecord(value.value)) return null;
  const { grantId, operationId, createdAt } = value;
  const change = readChange(value.action, value.value);
  if (!change || !isShortHex(grantId) || !isShortHex(operationId) || !isTime(createdAt)) return null;
  // in the order in which it is written
  return { v: 1, grantId, operationId, ...change, createdAt };
}

function readChange(action: unknown, value: Readonly<Record<string, unknown>>): ProposedChange | null {
  const { pubkey, contactId, updatedAt } = value;
  if (action === 'add-ken') {
    const displayName = nameOf(value.displayName);
    return isHexKey(pubkey) && displayName ? { action, value: { pubkey, displayName } } : null;
  }
  if (action !== 'rename-app-label') return null;
  const label = nameOf(value.label);
  return isShortHex(contactId) && label && isTime(updatedAt)
    ? { action, value: { contactId, label, updatedAt } }
    : null;
}

/** Cut between letters, also where the engine counts one as two. */
const nameOf = (value: unknown): string =>
  [...cleanText(value, Number.POSITIVE_INFINITY)].slice(0, LONGEST_NAME).join('');

const isTime = (value: unknown): value is number => isWholeNumber(value) && value >= 0;
