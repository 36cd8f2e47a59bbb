import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { cleanText } from '../../../obrin-login/src/clean-text.ts';
import type { Signer } from '../../../obrin-login/src/signer.ts';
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

const SCOPES: Readonly<Record<ProposedChange['action'], Scope>> = {
  'add-ken': 'obrin.contacts.propose:add-ken',
  'rename-app-label': 'obrin.contacts.propose:rename-app-label',
};
const BATCH = 30_078;
const MOST_PROPOSALS = 50;
const LONGEST_NAME = 100;

export type ProposalsNeeds = {
  readonly pairing: ContactsPairing;
  readonly signer: Pick<Signer, 'pubkey' | 'nip44' | 'signEvent'>;
  readonly now: Seconds;
};

/** Seals the changes for the application that has granted them. It may be published to the relay of the grant, and to no other. */
export async function writeProposals(
  changes: readonly ProposedChange[],
  { pairing, signer, now }: ProposalsNeeds,
): Promise<NostrEvent> {
  const { grantId, railPubkey, scopes } = pairing;
  if (changes.length === 0) throw new Error('obrin-contacts: a proposal batch must not be empty');
  if (changes.length > MOST_PROPOSALS) throw new Error('obrin-contacts: at most 50 proposals per batch');
  if (!changes.every(({ action }) => scopes.includes(SCOPES[action]))) {
    throw new Error('obrin-contacts: this change was not granted');
  }
  if (!signer.nip44) throw new Error('obrin-contacts: the signer cannot seal it');
  const proposals = changes.map(({ action, value }) => {
    const operationId = toHex(randomBytes(16));
    return { v: 1, grantId, operationId, action, value, createdAt: now };
  });
  const text = JSON.stringify({ v: 1, proposals });
  // whoever reads it would change or drop the rest
  if (JSON.stringify({ v: 1, proposals: readProposals(text) }) !== text) {
    throw new Error('obrin-contacts: proposal batch would be rewritten in transit');
  }
  return signer.signEvent({
    kind: BATCH,
    created_at: now,
    tags: [['d', proposalTag(grantId, signer.pubkey)]],
    content: await signer.nip44.encrypt(railPubkey, text),
  });
}

/** Those among them that are sound, as the application reads them. */
export function readProposals(text: string): readonly Proposal[] {
  const batch = parseJson(text);
  const proposals: readonly unknown[] =
    isRecord(batch) && batch.v === 1 && Array.isArray(batch.proposals) ? batch.proposals : [];
  return proposals.flatMap((each) => readProposal(each) ?? []).slice(0, MOST_PROPOSALS);
}

function readProposal(value: unknown): Proposal | null {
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
