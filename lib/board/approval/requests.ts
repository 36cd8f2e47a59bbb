import type { NostrEvent } from '../../nostr/event.ts';
import { deriveInvitationId, type EpochInvitation, parseEpochInvitationLink } from '../../session/kit.ts';
import type { KeeperTurn } from '../keeper/keeper-turn.ts';
import { withdrawAdmission } from '../keeper/membership-change.ts';
import { readRevokedDevices, withRevoked } from '../keeper/revoked-devices.ts';
import { verifyPersonCredential } from '../keys/person-credential.ts';
import { readJustRemoved } from '../people/just-removed.ts';
import { MOST_MEMBERS } from '../record/check-record.ts';
import type { DeviceRow } from '../store/row-types.ts';
import { type ApprovalRequest, decodeApprovalRequest } from '../wire/approval-messages.ts';

/** A person who asks to come onto the board, with one of their devices. Dates are whole seconds. */
export type JoinRequest = Asker & {
  /** The id of the link by which the person asks. */
  readonly invitationId: string;
  /** What came from them last. It is signed anew each time. */
  readonly event: NostrEvent;
  readonly decision:
    | 'waiting'
    /** The keeper lets them in, and the board's record does not list them yet. */
    | 'approving'
    | 'approved'
    | 'declined'
    /** The person has taken the request back. */
    | 'cancelled';
  readonly changedAt: number;
  /** When they could first hear that they were declined. */
  readonly toldAt?: number;
};

export type Asker = { readonly person: string; readonly device: string };

/** What can be said to them at once. Null while the keeper has not decided, or the board does not know them yet. */
export type Verdict = 'approved' | 'declined' | null;

const MOST_REQUESTS = 256;
/** An asker who is there asks again every twenty seconds. */
const SILENT_SECONDS = 120;
/** How long a refusal is repeated to an asker who did not hear it. After that, a request is a new question. */
const DECLINED_SECONDS = 600;

const NOT_WAITING = 'This request is no longer waiting';
const HAS_ACCESS = 'This request already received access; remove the person to end it';

const rowsOf = (boardId: string) => `keeper:request:${boardId}:`;
const rowId = (boardId: string, { person, device }: Asker) => `${rowsOf(boardId)}${person}:${device}`;

/** Null when everyone with the link may join. */
export const requestInvitation = ({ current: { body } }: Pick<KeeperTurn, 'current'>): EpochInvitation | null =>
  body.mode === 'approve' ? parseEpochInvitationLink(body.invite).invitation : null;

/**
 * All requests that still count, as the board's record has it now: another device of the keeper may have let an asker in, and an asker with
 * an ended link reads that on the relays.
 */
export async function readRequests(turn: KeeperTurn): Promise<readonly JoinRequest[]> {
  const { rows, activity } = turn;
  const invitation = requestInvitation(turn);
  const invitationId = invitation && deriveInvitationId(invitation);
  const kept: JoinRequest[] = [];
  for (const row of await rows.device.startingWith(rowsOf(activity.boardId))) {
    const request = row.request as JoinRequest;
    if (request.invitationId !== invitationId) await rows.device.delete(row.id);
    else kept.push(await settle(turn, request));
  }
  return kept;
}

async function settle(turn: KeeperTurn, request: JoinRequest): Promise<JoinRequest> {
  const { decision } = request;
  const isWanted = decision === 'waiting' || decision === 'approving';
  if (isWanted && isListed(turn, request)) return write(turn, request, { decision: 'approved' });
  // the person was removed since
  if (decision === 'approved' && !isListed(turn, request)) return write(turn, request, { decision: 'declined' });
  return request;
}

/** Notes a request to join, or that its asker has taken it back. Gives what the asker is told now. */
export async function hearRequest(turn: KeeperTurn, asked: ApprovalRequest): Promise<Verdict> {
  const { now } = turn;
  const { event, person, device, cancel } = asked;
  const invitation = requestInvitation(turn);
  if (!invitation) return null;
  const all = await readRequests(turn);
  const known = all.find((each) => each.person === person && each.device === device);
  // relays may give them in another order
  if (known && event.created_at < known.event.created_at) return null;
  const next = { person, device, invitationId: deriveInvitationId(invitation), event };
  if (cancel) {
    if (known?.decision === 'approved') return null;
    if (known?.decision === 'approving') await withdrawAdmission(turn);
    if (known || (await makeRoom(turn, all))) await write(turn, next, { decision: 'cancelled' });
    return null;
  }
  if (known?.decision === 'cancelled' && event.created_at === known.event.created_at) return null;
  if (isListed(turn, asked)) {
    if (known || (await makeRoom(turn, all))) await write(turn, next, { decision: 'approved' });
    return (await isRevoked(turn, asked)) ? 'declined' : 'approved';
  }
  if (known?.decision === 'declined' && now - (known.toldAt ?? now) < DECLINED_SECONDS) {
    await write(turn, { ...known, event, toldAt: known.toldAt ?? now });
    return 'declined';
  }
  if (known?.decision === 'waiting' || known?.decision === 'approving') {
    await write(turn, { ...known, event });
    return null;
  }
  if (!known && !(await makeRoom(turn, all))) return null;
  if (!known && (await isJustRemoved(turn, person))) {
    // another device of the keeper had let the person in
    await write(turn, { ...next, decision: 'declined', changedAt: now, toldAt: now });
    return 'declined';
  }
  await write(turn, next, { decision: 'waiting' });
  return null;
}

/** Throws the sentence for the keeper when that can't be any more. */
export async function approveRequest(turn: KeeperTurn, asker: Asker): Promise<void> {
  const all = await readRequests(turn);
  const request = findRequest(all, asker);
  if (request.decision === 'approving' || request.decision === 'approved') return;
  if (request.decision !== 'waiting') throw new Error(NOT_WAITING);
  const problem = await whyNotAdmissible(turn, request);
  if (problem) throw new Error(problem);
  const { members } = turn.current.body;
  const coming = all.filter(({ decision }) => decision === 'approving').map(({ person }) => person);
  if (new Set([...members.map(({ p }) => p), ...coming, asker.person]).size > MOST_MEMBERS) {
    throw new Error('This board is full');
  }
  await write(turn, request, { decision: 'approving' });
}

export async function declineRequest(turn: KeeperTurn, asker: Asker): Promise<JoinRequest> {
  const request = findRequest(await readRequests(turn), asker);
  const { decision } = request;
  if (decision === 'declined') return request;
  const isLetIn = decision === 'approved' || (decision === 'approving' && !(await withdrawAdmission(turn)));
  if (isLetIn) throw new Error(HAS_ACCESS);
  if (decision === 'cancelled') throw new Error(NOT_WAITING);
  return write(turn, request, { decision: 'declined' });
}

/** The askers who were let in and can be listed now. The others have to ask once more with what they lack. */
export async function readAdmitted(turn: KeeperTurn): Promise<readonly string[]> {
  const admitted = new Set<string>();
  for (const request of await readRequests(turn)) {
    const isDue = request.decision === 'approving' && (await whyNotAdmissible(turn, request)) === null;
    if (isDue) admitted.add(request.person);
  }
  return [...admitted];
}

function findRequest(all: readonly JoinRequest[], { person, device }: Asker): JoinRequest {
  const found = all.find((each) => each.person === person && each.device === device);
  if (!found) throw new Error('This request is absent');
  return found;
}

async function whyNotAdmissible(turn: KeeperTurn, { event, person, device }: JoinRequest): Promise<string | null> {
  const { now } = turn;
  const invitation = requestInvitation(turn);
  const asked = invitation && decodeApprovalRequest(event, invitation, now);
  const checked = asked && verifyPersonCredential(asked.credential, { identity: person, now });
  if (!checked?.ok || checked.device !== device) return 'Request is invalid or its device approval expired';
  if (await isRevoked(turn, { person, device })) return 'This device was revoked';
  return (await isJustRemoved(turn, person)) ? 'This person was removed' : null;
}

async function isJustRemoved({ rows, activity, keeper }: KeeperTurn, person: string): Promise<boolean> {
  const removed = await readJustRemoved(rows, activity.epoch, keeper);
  return removed?.includes(person) ?? false;
}

async function isRevoked({ rows, activity }: KeeperTurn, { person, device }: Asker): Promise<boolean> {
  const { boardId, epoch } = activity;
  const known = await rows.get('registry', person, device);
  const revoked = await readRevokedDevices(rows, boardId, epoch);
  const [entry] = withRevoked([{ participant: person, device, revoked: known?.revoked === true }], revoked);
  return entry?.revoked === true;
}

/**
 * False when no request can give way. Anyone with the link can ask in the name of as many people as they like, so those who have stopped
 * asking make room: a person who still wants to come in asks again.
 */
async function makeRoom(turn: KeeperTurn, all: readonly JoinRequest[]): Promise<boolean> {
  if (all.length < MOST_REQUESTS) return true;
  const mayGo = ({ decision, event }: JoinRequest) =>
    decision === 'waiting' ? turn.now - event.created_at > SILENT_SECONDS : decision !== 'approving';
  const rank = ({ decision }: JoinRequest) => (decision === 'waiting' ? 1 : 0);
  const [first] = all.filter(mayGo).sort((a, b) => rank(a) - rank(b) || a.event.created_at - b.event.created_at);
  if (!first) return false;
  await turn.rows.device.delete(rowId(turn.activity.boardId, first));
  return true;
}

const isListed = ({ current }: KeeperTurn, { person }: Pick<Asker, 'person'>): boolean =>
  current.body.members.some(({ p }) => p === person);

async function write(
  { rows, activity: { boardId }, now }: KeeperTurn,
  request: Omit<JoinRequest, 'decision' | 'changedAt'> & Partial<JoinRequest>,
  change?: Pick<JoinRequest, 'decision'>,
): Promise<JoinRequest> {
  const { toldAt: _toldAt, ...rest } = request;
  const next = (change ? { ...rest, ...change, changedAt: now } : request) as JoinRequest;
  await rows.device.put({ id: rowId(boardId, request), boardId, request: next } satisfies DeviceRow);
  return next;
}
