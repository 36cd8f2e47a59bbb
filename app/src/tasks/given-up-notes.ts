import type { OwnAssignmentLog } from '../../../lib/assignments/assignment-log.ts';
import { noteIn } from './card-actions.ts';
import { noteKey, type RoomDrafts } from './kept-drafts.ts';

type GivenUpSteps = Pick<OwnAssignmentLog, 'givenUp' | 'letGo'>;

/**
 * The words of a step that never reached the room become a note of its task. The log keeps the step until that note is gone, so the
 * words outlast the window.
 */
export function takeGivenUpNotes(log: GivenUpSteps, { notes, givenUp }: RoomDrafts): void {
  const steps = log.givenUp();
  for (const [key, { eventId, text }] of givenUp) {
    if (steps.some(({ event }) => event.id === eventId)) continue;
    // the room had the step after all
    givenUp.delete(key);
    if (notes.get(key) === text) notes.delete(key);
  }
  for (const { event, step } of steps) {
    const note = noteIn(step.operation);
    if (!note) {
      letGo(log, event.id);
      continue;
    }
    const key = noteKey(step.assignment, note.label);
    // a note that the person is writing comes first
    if (notes.has(key)) continue;
    notes.set(key, note.text);
    givenUp.set(key, { eventId: event.id, text: note.text });
  }
}

export function dropNote(log: GivenUpSteps, { notes, givenUp }: RoomDrafts, key: string): void {
  const step = givenUp.get(key);
  notes.delete(key);
  givenUp.delete(key);
  if (step) letGo(log, step.eventId);
}

function letGo(log: GivenUpSteps, eventId: string): void {
  log.letGo(eventId).catch((error) => console.warn('A step that was given up stays on this device:', error));
}
