import { createListeners } from '../../../lib/flow/listeners.ts';
import { type Draft, settleDraft } from './settle-draft.ts';

/** A text field of a board, or of one of its cards or columns. */
export type DraftPlace = {
  readonly boardId: string;
  readonly cardId?: string;
  readonly columnId?: string;
  /** What people call it, such as "Description". */
  readonly field: string;
};

/** The words that nobody has stored yet. They outlast their fields, so that no drawing, closing or other window takes them away. */
export type Drafts = {
  at(place: DraftPlace): Draft | null;
  /** With each letter. `stored` is what the board says there now. */
  type(place: DraftPlace, typed: string, stored: string): void;
  /** This text is on the board now. Words that were typed since then stay. */
  stored(place: DraftPlace, text: string): void;
  forget(place: DraftPlace): void;
  /** For a field that is due, while nothing of it is on its way. Words that say nothing new are forgotten. */
  settle(place: DraftPlace, stored: string): ReturnType<typeof settleDraft>;
  /** Oldest first. */
  all(): readonly (DraftPlace & Draft)[];
  /** Some are there, or none any more. */
  onChange(listener: () => void): () => void;
};

const keyOf = ({ boardId, cardId = '', columnId = '', field }: DraftPlace) =>
  JSON.stringify([boardId, cardId, columnId, field]);

export function createDrafts(): Drafts {
  const drafts = new Map<string, DraftPlace & Draft>();
  const listeners = createListeners('boards');

  function put(place: DraftPlace, { base, typed }: Draft): void {
    const before = drafts.size;
    if (typed === base) drafts.delete(keyOf(place));
    else drafts.set(keyOf(place), { ...place, base, typed });
    if (drafts.size === 0 || before === 0) listeners.tell();
  }

  const forget = (place: DraftPlace) => put(place, { base: '', typed: '' });

  return {
    at: (place) => drafts.get(keyOf(place)) ?? null,
    type: (place, typed, stored) => put(place, { base: drafts.get(keyOf(place))?.base ?? stored, typed }),
    stored(place, text) {
      const draft = drafts.get(keyOf(place));
      if (draft) put(place, { base: text, typed: draft.typed });
    },
    forget,
    settle(place, stored) {
      const draft = drafts.get(keyOf(place));
      const next = draft ? settleDraft(draft, stored) : 'nothing';
      if (next === 'nothing') forget(place);
      return next;
    },
    all: () => [...drafts.values()],
    onChange: listeners.add,
  };
}

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** What a text field needs so that its words are a draft. Drawn again, it shows them, or else what is stored. */
export const draftField = (drafts: Drafts, place: DraftPlace, stored = '') => ({
  ref(field: TextField | null) {
    const text = drafts.at(place)?.typed ?? stored;
    // even the same text, written again, would move the selection
    if (field && field.value !== text) field.value = text;
  },
  onInput: ({ currentTarget }: { readonly currentTarget: TextField }) =>
    drafts.type(place, currentTarget.value, stored),
});
