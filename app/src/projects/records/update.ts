import { hasExactly, isHexKey, isRecord } from '../../../../lib/check.ts';
import { utf8 } from '../../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { PROJECT_LABEL } from '../../../../lib/gift-wrap/layers.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { signExactly } from '../../../../lib/nostr/sign-exactly.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { isProjectDefinition, isProjectRevision, isRequestId, type ProjectDefinition } from './definition.ts';
import { isSoundRecord, PROJECT_RECORD_KIND, type ProjectIdentity } from './signed-record.ts';

/** One step in a project's history. Each travels sealed for one reader, and is never published as it is. */
export type ProjectUpdate = {
  readonly v: 1;
  readonly project: string;
  readonly revision: number;
  /** The signer's own name for this change. */
  readonly request: string;
  /** The updates that it replaces. */
  readonly parents: readonly string[];
} & (
  | { readonly op: 'snapshot'; readonly definition: ProjectDefinition }
  /** The owner has taken a member out. */
  | { readonly op: 'withdraw'; readonly recipient: string }
  /** A member tells their own devices whether they take part. */
  | {
      readonly op: 'follow';
      readonly owner: string;
      readonly joined: boolean;
      /** The epoch at which the owner had added them. */
      readonly membership: number;
      /** The snapshot that they looked at. */
      readonly invitation: string;
    }
);

const LONGEST_UPDATE_BYTES = 32_768;
const MOST_PARENTS = 8;
const COMMON = ['v', 'op', 'project', 'revision', 'request', 'parents'];

const isSmall = (content: string) =>
  content.length <= LONGEST_UPDATE_BYTES && utf8(content).length <= LONGEST_UPDATE_BYTES;

export function parseProjectUpdate(content: string, signer: string): ProjectUpdate | null {
  const value = isHexKey(signer) && isSmall(content) ? parseJson(content) : null;
  if (!isRecord(value) || value.v !== 1 || !isHexKey(value.project) || !isRequestId(value.request)) return null;
  const { revision, parents } = value;
  if (!isProjectRevision(revision) || !isParents(parents) || (revision === 1) !== (parents.length === 0)) return null;
  return isOperation(value, revision, signer) ? (value as ProjectUpdate) : null;
}

const isParents = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.length <= MOST_PARENTS && value.every(isHexKey) && new Set(value).size === value.length;

function isOperation(value: Readonly<Record<string, unknown>>, revision: number, signer: string): boolean {
  const has = (...names: readonly string[]) => hasExactly(value, [...COMMON, ...names]);
  const { op, definition, recipient, owner, joined, membership, invitation } = value;
  if (op === 'snapshot') {
    if (!has('definition') || !isProjectDefinition(definition, signer)) return false;
    const { authorityRevision, members } = definition;
    return [authorityRevision, ...members.map(({ epoch }) => epoch)].every((each) => each <= revision);
  }
  if (op === 'withdraw') return has('recipient') && isHexKey(recipient) && recipient !== signer;
  const isFollow = op === 'follow' && has('owner', 'joined', 'membership', 'invitation');
  return (
    isFollow && isHexKey(owner) && typeof joined === 'boolean' && isProjectRevision(membership) && isHexKey(invitation)
  );
}

const tagsOf = (project: string) => [
  ['d', project],
  ['l', PROJECT_LABEL],
];

/** Reads a step that has arrived. The date is the caller's to judge: a kept step may be from a clock that was ahead. */
export function readProjectUpdate(event: NostrEvent): ProjectUpdate | null {
  const update = parseProjectUpdate(event.content, event.pubkey);
  return update && isSoundRecord(event, tagsOf(update.project)) ? update : null;
}

/** Whether an update by this signer is for this person. */
export function isAddressedTo(update: ProjectUpdate, signer: string, person: string): boolean {
  if (update.op === 'snapshot') return update.definition.members.some(({ pubkey }) => pubkey === person);
  return update.op === 'withdraw' ? update.recipient === person : signer === person;
}

/** Throws the sentence for the person. */
export async function signProjectUpdate(
  identity: ProjectIdentity,
  update: ProjectUpdate,
  now: Seconds,
): Promise<NostrEvent> {
  const content = JSON.stringify(update);
  if (!isSmall(content)) throw new Error('The project exceeds the shared directory size limit');
  if (!parseProjectUpdate(content, identity.pubkey)) throw new Error('Invalid shared project update');
  const asked = { kind: PROJECT_RECORD_KIND, created_at: now, tags: tagsOf(update.project), content };
  return signExactly(identity, asked, 'The signer changed or refused the project update');
}
