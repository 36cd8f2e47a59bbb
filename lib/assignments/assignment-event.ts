import { toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';

/**
 * Work that people and agents hand each other in a room. Each step of it is an event that the person signs, unlike messages,
 * and travels sealed in the room's own channel for assignments.
 */
export const ASSIGNMENTS_CHANNEL = 'assignments';

const PROTOCOL = 'quendle/assignment/v1';
/** Call bells have the same kind. The tags tell them apart. */
const KIND = ROOM_EVENT_KINDS.CALL_BELL;

/** The same request of the same person is the same assignment, however often it arrives. */
export const assignmentId = (creator: string, request: string): string =>
  toHex(sha256(`${PROTOCOL}:${creator}:${request}`));

export type AssignmentSigning<Step> = {
  readonly signer: EventSigner;
  readonly roomId: string;
  readonly step: Step;
  /** Whole seconds. */
  readonly now: number;
  /** Reads an assignment event as everybody else in the room will. Null when they would drop it. */
  readonly read: (event: NostrEvent, roomId: string) => Step | null;
};

export async function signAssignmentEvent<Step>(signing: AssignmentSigning<Step>): Promise<NostrEvent> {
  const { signer, roomId, step, now, read } = signing;
  const tags = [
    ['d', PROTOCOL],
    ['room', roomId],
  ];
  const content = JSON.stringify(step);
  const event = await signer.signEvent({ kind: KIND, created_at: now, tags, content });
  if (event.pubkey !== signer.pubkey || event.content !== content || !read(event, roomId)) {
    throw new Error('The signer changed or refused the assignment.');
  }
  return event;
}

/** What of an assignment says whether somebody has to act. */
type AskingAssignment = { readonly status: string; readonly objective: string; readonly question?: string | undefined };

const PROMPTS = new Map<string, (assignment: AskingAssignment) => string>([
  ['blocked', ({ question = '' }) => `Answer: ${question}`],
  ['review', ({ objective }) => `Review: ${objective}`],
  ['stopped', ({ objective }) => `Choose the next owner: ${objective}`],
  ['conflicted', ({ objective }) => `Resolve conflicting updates: ${objective}`],
]);

/** The line that asks somebody to act, or null while nobody has to. */
export const assignmentPrompt = (assignment: AskingAssignment): string | null =>
  PROMPTS.get(assignment.status)?.(assignment) ?? null;
