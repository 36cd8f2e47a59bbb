import { assignmentId, parseAssignmentEvent } from '../lib/assignments/assignment-event.ts';
import type { KnownStep } from '../lib/assignments/fold.ts';
import { createKnownAssignments } from '../lib/assignments/known-assignments.ts';
import type { AssignmentOperation, AssignmentStep } from '../lib/assignments/step.ts';
import { publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { signEvent } from '../lib/nostr/event.ts';
import { deriveRoom } from '../lib/room/room-keys.ts';

const { roomId } = deriveRoom(new Uint8Array(32));
const person = new Uint8Array(32).fill(1);
const pubkey = publicKeyOf(person);
const executor = 'executor-0000000001';
/** Of one task. People have many small ones. */
const STEPS = 10;

/** Gives what lets the next step of a room arrive, and says how many milliseconds that took. */
function openRoom(count: number): () => number {
  const known = createKnownAssignments(roomId, () => false);
  let previous: string | null = null;
  let assignment = '';
  let made = 0;

  function next() {
    const request = `request-${String(made).padStart(10, '0')}`;
    const place = made++ % STEPS;
    if (place === 0) [previous, assignment] = [null, assignmentId(pubkey, request)];
    const operation: AssignmentOperation =
      place === 0
        ? { op: 'create', objective: 'Sow the beans', criteria: 'Two rows', owner: pubkey }
        : place === 1
          ? { op: 'claim', executor, next: 'Fetch the rake' }
          : { op: 'progress', executor, text: `Row ${place}`, next: 'The next one' };
    const step: AssignmentStep = { v: 1, assignment, request, previous, operation };
    const tags = [
      ['d', 'quendle/assignment/v1'],
      ['room', roomId],
    ];
    const event = signEvent({ kind: 1464, created_at: made, tags, content: JSON.stringify(step) }, person);
    previous = event.id;
    return { event, step };
  }

  const kept: readonly KnownStep[] = Array.from({ length: count }, () => ({ ...next(), isLate: false }));
  known.add(kept);
  return () => {
    const { event } = next();
    const begin = performance.now();
    const step = parseAssignmentEvent(event, roomId);
    if (!step) throw new Error('A step was refused');
    known.add([{ event, step, isLate: false }]);
    if (known.all().length === 0) throw new Error('A task is missing');
    return performance.now() - begin;
  };
}

const rooms = new Map<number, () => number>();

/** One more step arrives in a room with so many. */
function redraw(count: number): number {
  const arrive = rooms.get(count) ?? openRoom(count);
  rooms.set(count, arrive);
  return arrive();
}

Object.assign(globalThis, { redraw });
