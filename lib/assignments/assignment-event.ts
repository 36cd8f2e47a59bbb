import { isHexKey } from '../check.ts';
import { toHex, utf8 } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import type { Seconds } from '../flow/clock.ts';
import { type EventSigner, isSameTags, type NostrEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import { signAsAccount } from '../nostr/sign-exactly.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';
import { type AssignmentStep, readStep } from './step.ts';

/* Tasks that people and agents give each other in a room. Each step of a task is an event that the person signs, unlike messages, and travels sealed in the room's own channel for assignments. */

const PROTOCOL = 'quendle/assignment/v1';
/** Call bells have the same kind. The tags distinguish them. */
const KIND = ROOM_EVENT_KINDS.CALL_BELL;
const LONGEST_CONTENT = 16_384;
const CHANGED = 'The signer changed or refused the assignment.';

/** The same request of the same person is the same assignment, however often it arrives. */
export const assignmentId = (creator: string, request: string): string =>
  toHex(sha256(`${PROTOCOL}:${creator}:${request}`));

const tagsOf = (roomId: string) => [
  ['d', PROTOCOL],
  ['room', roomId],
];

/** Null for an event that is no step of this room's assignments. Any date will do: it only tells people when the step was made. */
export function parseAssignmentEvent(event: NostrEvent, roomId: string): AssignmentStep | null {
  const { kind, tags, content, pubkey } = event;
  if (!isHexKey(roomId) || kind !== KIND || !isSameTags(tags, tagsOf(roomId))) return null;
  const step = utf8(content).length <= LONGEST_CONTENT ? readStep(content) : null;
  if (!step || (step.previous === null && step.assignment !== assignmentId(pubkey, step.request))) return null;
  // the signature takes longest to check, so it comes last
  return verifyEventUncached(event) ? step : null;
}

export async function signAssignmentEvent(
  signer: EventSigner,
  roomId: string,
  step: AssignmentStep,
  now: Seconds,
): Promise<NostrEvent> {
  const content = JSON.stringify(step);
  const asked = { kind: KIND, created_at: now, tags: tagsOf(roomId), content };
  const event = await signAsAccount(signer, asked, CHANGED);
  if (!parseAssignmentEvent(event, roomId)) throw new Error(CHANGED);
  return event;
}
