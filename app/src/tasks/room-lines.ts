import { needsPerson } from '../../../lib/assignments/attention.ts';
import type { AssignmentsView } from '../../../lib/assignments/settle-send.ts';

/** Something about the tasks of a room that stands above its conversation. */
export type RoomLine = {
  readonly about: 'due' | 'words' | 'offers' | 'unsent';
  readonly text: string;
};

const WORDS = 'An assignment changed before your update reached the room. Your words are kept as a note.';
const OFFERS = 'An update from a card has not been sent. Look at the card again before it goes out.';
const UNSENT = 'An assignment update has not reached a relay yet. It is sent again by itself.';

/** `hasWords`: the person has notes that come from steps which never reached the room. */
export function roomLines(view: AssignmentsView | null, me: string, hasWords: boolean): readonly RoomLine[] {
  const { isReady = false, assignments = [], unsent = [] } = view ?? {};
  const due = isReady ? assignments.filter((assignment) => needsPerson(assignment, me)).length : 0;
  const dueText = `${due} ${due === 1 ? 'assignment needs' : 'assignments need'} your attention`;
  const lines: readonly (RoomLine & { readonly isThere: boolean })[] = [
    { about: 'due', text: dueText, isThere: due > 0 },
    { about: 'words', text: WORDS, isThere: hasWords },
    { about: 'offers', text: OFFERS, isThere: unsent.some(({ review }) => review === 'again') },
    { about: 'unsent', text: UNSENT, isThere: unsent.some(({ hasFailed }) => hasFailed) },
  ];
  return lines.filter(({ isThere }) => isThere);
}
