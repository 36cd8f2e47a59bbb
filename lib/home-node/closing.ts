/*
 * Ends a room on a home node: signs the events for it, stores them, sends them to the node and
 * reads how far the node has come. Signing happens once, in `prepareNodeClosure`, and the result
 * is staged as a record that can be read back and checked. `runNodeClosure` checks that record,
 * stores it, posts it and forgets the room only after an acceptable answer. Later questions need
 * just the small `NodeOperation` reference and the owner's signer.
 */
import { hasExactly, isRecord, isWholeNumber } from '../check.ts';
import { randomBytes, toHex, utf8, wipe } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import { nowSeconds, type Seconds } from '../flow/clock.ts';
import { createNodeReset } from '../node-grants/sign-access.ts';
import { type EventSigner, type NostrEvent, readEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { encodeRekeyEvent, generateEpochSecret } from '../room/epochs/rekey-writer.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveEpoch, deriveRoom, MAX_EPOCH } from '../room/room-keys.ts';
import {
  createNodeClosure,
  createNodeRetirement,
  type NodeCloseReceipt,
  verifyNodeCloseReceipt,
  verifyNodeClosure,
} from './closure.ts';
import { currentNodeDescriptor, type NodeRoomDescriptor, verifyNodeRoomDescriptor } from './descriptor.ts';
import { readRoomAccess, serverOf } from './member-grant.ts';
import { AHEAD_SECONDS, isOperation, MONTH_SECONDS, readSeconds, soleTag } from './node-event.ts';
import { checkNodePairing, type NodePairing } from './pairing.ts';
import { NodeRequestError, sound } from './request-error.ts';
import { mustBeAllowed, type NodeAnswer, type NodeRequestNeeds, nodeRequest } from './signed-request.ts';

/**
 * A room ends with signed events of its authority, which the node passes on and then obeys. They are stored here before they
 * are sent: when the answer is lost, the same events are sent again.
 */
export type CloseInstruction = {
  /**
   * Joins the parts of one ending. The signed closure, the stored reference, the node's answers
   * and its receipt must all carry this value, or the readers refuse them.
   */
  readonly operation: string;
  /** The node passes them on to members until this time. */
  readonly deadline: Seconds;
  readonly reset: NostrEvent;
  readonly closure: NostrEvent;
  /** For the members: one event for holders of the room's first key, one for holders of its present one. */
  readonly events: readonly NostrEvent[];
  /** Whether the events tell the members' devices to delete the room. The node learns neither this nor the notices. */
  readonly destruct: boolean;
  /** For the relays on which the room was before it moved to the node. */
  readonly notices: readonly NostrEvent[];
};

/** With this, the node can be asked later how far it has come. */
export type NodeOperation = { readonly v: 1; readonly node: NodePairing; readonly operation: string };

/**
 * Holds signed events and no keys, so a repeated attempt needs a signer only for the request
 * itself.
 */
export type StagedNodeClosure = {
  readonly v: 1;
  readonly reference: NodeOperation;
  readonly descriptor: NostrEvent;
  readonly instruction: CloseInstruction;
};

const PHASES = ['publishing', 'draining', 'teardown', 'erasing'] as const;
export type CloseProgress =
  { readonly phase: (typeof PHASES)[number] } | { readonly phase: 'done'; readonly receipt: NodeCloseReceipt };

/**
 * Both methods are synchronous, and a return counts as done: `runNodeClosure` sends the request as
 * soon as `stage` returns. A throw from either reaches the caller as an `unavailable` error.
 */
export type ClosureStore = {
  stage(closure: StagedNodeClosure): void;
  forgetRoom(reference: NodeOperation): void;
};

/**
 * This is the time given to the node when a closure is prepared. `LONGEST_DRAIN_SECONDS` is the
 * wider limit that applies when an instruction is read.
 */
const DRAIN_SECONDS = 5;
const LONGEST_DRAIN_SECONDS = 120;
const LONGEST_EVENT = 262_144;

export type NewNodeClosure = {
  readonly node: NodeRoomDescriptor;
  readonly authoritySk: Uint8Array;
  readonly roomSecret: Uint8Array;
  /** The room's present epoch. */
  readonly current: { readonly epoch: number; readonly secret: Uint8Array };
  /** The members' devices delete the room. */
  readonly destruct: boolean;
  readonly now: Seconds;
  /** When the last grant was made. The reset must not be earlier. */
  readonly resetFloor: number;
  readonly notices: readonly NostrEvent[];
};

export function prepareNodeClosure(terms: NewNodeClosure): CloseInstruction {
  const { authoritySk, roomSecret, current, destruct, now, resetFloor, notices } = terms;
  // The descriptor is verified again from its event, against the public key of `authoritySk`, so
  // the key of another room gets no further.
  const node = sound(verifyNodeRoomDescriptor(terms.node.event, now, publicKeyOf(authoritySk)));
  // The reset takes the later of the two times. With `now` at 1000 and a last grant at 1010 it is
  // dated 1010. The check below fails when that lies more than `AHEAD_SECONDS` in the future.
  const resetAt = Math.max(now, resetFloor);
  const { roomId, roomKey } = deriveRoom(roomSecret);
  wipe(roomKey);
  // The room must also have an epoch left, because the rekey moves it to `current.epoch + 1`.
  sound(roomId === node.room && resetAt <= now + AHEAD_SECONDS && current.epoch < MAX_EPOCH);
  const end = Math.min(now + MONTH_SECONDS, node.endsAt ?? Number.POSITIVE_INFINITY);
  const operation = toHex(randomBytes(16));
  const { key } = deriveEpoch(current);
  // The closing rekey goes, for example, from epoch 4 to epoch 5, but its list of recipients is
  // empty. The new secret is therefore kept nowhere here and is wiped together with the present
  // key once the event is encoded.
  const next = { epoch: current.epoch + 1, secret: generateEpochSecret() };
  const rekey = encodeRekeyEvent({
    roomId,
    authoritySk,
    current: { epoch: current.epoch, key },
    next,
    recipients: [],
    removed: [],
    members: [],
    closed: true,
    destruct,
    commit: true,
    now,
    expiresAt: end,
  });
  for (const secret of [key, next.secret]) wipe(secret);
  // The deadline must lie before the events expire, as `isNotice` demands, hence `end - 1`. With
  // `now` at 1000 it is normally 1005, but in a room that ends at 1003 it is 1002.
  return {
    operation,
    deadline: Math.min(now + DRAIN_SECONDS, end - 1),
    reset: createNodeReset({ roomId, server: serverOf(node), createdAt: resetAt }, authoritySk),
    closure: createNodeClosure({ node, authoritySk, operation, now }),
    events: [createNodeRetirement({ node, authoritySk, roomSecret, operation, now }), rekey],
    destruct,
    notices,
  };
}

export function stageNodeClosure(
  pairing: NodePairing,
  node: NodeRoomDescriptor,
  instruction: CloseInstruction,
  now: Seconds,
): StagedNodeClosure {
  const { origin, serviceKey, owner } = pairing;
  // The pairing is copied field by field, so nothing else that the object may carry gets into the
  // stored record.
  const reference = { v: 1, node: { v: 1, origin, serviceKey, owner }, operation: instruction.operation } as const;
  // A new closure goes through the reader for stored ones, so a record that could not be read back
  // fails now and not at a later attempt.
  return sound(readStagedClosure({ v: 1, reference, descriptor: node.event, instruction }, now));
}

/** Reads a stored closure and checks it again, because a damaged one must not end a room. */
export function readStagedClosure(value: unknown, now: Seconds): StagedNodeClosure | null {
  if (!isRecord(value) || value.v !== 1 || !isRecord(value.instruction)) return null;
  const reference = readNodeOperation(value.reference);
  const descriptor = readEvent(value.descriptor);
  // The descriptor is tested at a time no later than its creation, so a room that has ended since
  // does not fail at this step. `readInstruction` tests it at the real `now`.
  const node = descriptor && verifyNodeRoomDescriptor(descriptor, Math.min(now, descriptor.created_at));
  if (!reference || !node) return null;
  // The reference supplies the key against which the receipt is checked, so it must name the same
  // node as the signed descriptor.
  if (reference.node.origin !== node.origin || reference.node.serviceKey !== node.serviceKey) return null;
  const instruction = readInstruction(value.instruction, node, now);
  return instruction?.operation === reference.operation
    ? { v: 1, reference, descriptor: node.event, instruction }
    : null;
}

export function readNodeOperation(value: unknown): NodeOperation | null {
  if (!isRecord(value) || !hasExactly(value, ['v', 'node', 'operation']) || value.v !== 1) return null;
  const node = checkNodePairing(value.node);
  return node && isOperation(value.operation) ? { v: 1, node, operation: value.operation } : null;
}

/** `authority` signs with the room's key. */
export async function runNodeClosure(
  needs: NodeRequestNeeds,
  staged: StagedNodeClosure,
  authority: EventSigner,
  store: ClosureStore,
): Promise<CloseProgress> {
  const { reference, descriptor, instruction } = sound(readStagedClosure(staged, nowSeconds(needs.clock)));
  // The signer must hold the key that the descriptor names. This is settled before anything is
  // stored or sent.
  const node = sound(verifyNodeRoomDescriptor(descriptor, descriptor.created_at, authority.pubkey));
  mustBeAllowed(needs);
  orUnavailable(() => store.stage(staged));
  const { operation, deadline, reset, closure, events } = instruction;
  // The body is listed field by field because spreading the instruction would also send `destruct`
  // and `notices`.
  const body = { room: node.room, operation, deadline, reset, closure, events };
  const answer = await nodeRequest(needs, node.origin, '/node/v1/close', body, authority);
  const progress = readProgress(answer, reference, nowSeconds(needs.clock));
  // This must stay behind `readProgress`. If the answer is lost or unacceptable, an error leaves
  // the function earlier and the staged closure remains for another attempt.
  orUnavailable(() => store.forgetRoom(reference));
  return progress;
}

/** Asks the node how far it has come, for its owner. */
export async function nodeOperationStatus(
  needs: NodeRequestNeeds,
  reference: NodeOperation,
  owner: EventSigner,
): Promise<CloseProgress> {
  const { origin } = sound(checkNodePairing(reference.node, owner.pubkey));
  const { operation } = reference;
  const answer = await nodeRequest(needs, origin, '/node/v1/operation', { operation }, owner);
  return readProgress(answer, reference, nowSeconds(needs.clock));
}

/**
 * An answer about another operation or with an unknown phase fails in `sound`. The phase `done` is
 * not taken on the node's word alone: it needs a receipt signed with the service key in the
 * reference.
 */
function readProgress(answer: NodeAnswer, { node, operation }: NodeOperation, now: Seconds): CloseProgress {
  const { phase, result } = answer;
  sound(answer.operation === operation);
  if (phase !== 'done') return { phase: sound(PHASES.find((each) => each === phase)) };
  const receipt = isRecord(result) && verifyNodeCloseReceipt(result.receipt, node.serviceKey, operation, now);
  return { phase, receipt: sound(receipt) };
}

function readInstruction(
  { operation, deadline, reset, closure, events, destruct, notices }: Readonly<Record<string, unknown>>,
  node: NodeRoomDescriptor,
  now: Seconds,
): CloseInstruction | null {
  const proof = currentNodeDescriptor(node, now) && verifyNodeClosure(closure, node, now);
  const ending = readRoomAccess(reset, node, now);
  // The separate test for `proof` matters when the instruction has no operation either, since both
  // sides of the comparison are then undefined and equal.
  if (proof?.operation !== operation || !proof || ending?.type !== 'reset') return null;
  const { createdAt } = proof;
  // Both ends are included: for a closure made at 1000, deadlines from 1000 to 1120 are accepted.
  if (!isWholeNumber(deadline) || deadline < createdAt || deadline > createdAt + LONGEST_DRAIN_SECONDS) return null;
  const told = Array.isArray(events) ? events.map(readEvent) : [];
  const isTold = (kind: number) =>
    told.some((event) => event?.kind === kind && isNotice(event, node, deadline, createdAt + MONTH_SECONDS));
  // Two entries that satisfy two different kinds mean exactly one of each. A malformed entry
  // becomes null and satisfies neither, so it fails here, and the cast below holds.
  if (told.length !== 2 || !isTold(KINDS.INVITATION_RETIREMENT) || !isTold(KINDS.ROOM_REKEY)) return null;
  // `destruct` is on only for a literal true. Malformed notices are dropped one by one and do not
  // make the closure unreadable.
  return {
    operation: proof.operation,
    deadline,
    reset: ending.event,
    closure: closure as NostrEvent,
    events: told as readonly NostrEvent[],
    destruct: destruct === true,
    notices: Array.isArray(notices) ? notices.flatMap((notice) => readEvent(notice) ?? []) : [],
  };
}

/**
 * An event must outlive the deadline until which the node passes it on. With a deadline of 1005,
 * an expiry of 1005 is refused and 1006 accepted. The size limit counts UTF-8 bytes of the JSON
 * text, and the signature is checked last, after the cheaper tests.
 */
function isNotice(event: NostrEvent, { authority }: NodeRoomDescriptor, after: Seconds, latest: Seconds): boolean {
  const end = readSeconds(soleTag(event, 'expiration'));
  const isTimely = end !== null && end > after && end <= latest;
  const isShort = utf8(JSON.stringify(event)).length <= LONGEST_EVENT;
  return event.pubkey === authority && isTimely && isShort && verifyEventUncached(event);
}

function orUnavailable(keep: () => void): void {
  try {
    keep();
  } catch (error) {
    console.warn('The end of a room on a home node could not be noted:', error);
    throw new NodeRequestError('unavailable');
  }
}
