import { createListeners } from '../../../lib/flow/listeners.ts';
import { type Draft, settleDraft } from './settle-draft.ts';

/** A text field of a board, or of one of its cards or columns. */
export type DraftPlace = {
  readonly boardId: string;
  readonly cardId?: string;
  readonly columnId?: string;
  /** The field's name for people, such as "Description". */
  readonly field: string;
};

export type PlacedDraft = DraftPlace & Draft;

/** Typed text that is not stored yet. It outlasts its fields, so that no drawing, closing or other window takes it away. */
export type Drafts = {
  at(place: DraftPlace): PlacedDraft | null;
  /** Notes what the person has typed, after each letter. `stored` is the text on the board now. */
  type(place: DraftPlace, typed: string, stored: string): void;
  /** Notes that this text is on the board now. What was typed since then stays. */
  stored(place: DraftPlace, text: string): void;
  forget(place: DraftPlace): void;
  /** Decides what to do with a draft whose time has come, while none of it is being stored. A draft that says nothing new is forgotten. */
  settle(place: DraftPlace, stored: string): ReturnType<typeof settleDraft>;
  /** All drafts, the oldest first. */
  all(): readonly PlacedDraft[];
  /** Takes in drafts from before this page, where nothing has been typed since. */
  bring(earlier: readonly PlacedDraft[]): void;
  /** Leaves a draft to another window, which has it too. No listener hears of it. */
  handOver(place: DraftPlace): void;
  /** Calls the listener with the place of each draft that comes, changes or goes. */
  onChange(listener: (place: DraftPlace) => void): () => void;
};

const keyOf = ({ boardId, cardId = '', columnId = '', field }: DraftPlace) =>
  JSON.stringify([boardId, cardId, columnId, field]);

export function createDrafts(): Drafts {
  const drafts = new Map<string, PlacedDraft>();
  const listeners = createListeners<[DraftPlace]>('boards');

  function put(place: DraftPlace, { base, typed }: Draft): void {
    const key = keyOf(place);
    const before = drafts.get(key);
    if ((before?.typed ?? base) === typed && (before?.base ?? base) === base) return;
    if (typed === base) drafts.delete(key);
    else drafts.set(key, { ...place, base, typed });
    listeners.tell(place);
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
    bring(earlier) {
      for (const draft of earlier) if (!drafts.has(keyOf(draft))) drafts.set(keyOf(draft), draft);
    },
    handOver: (place) => void drafts.delete(keyOf(place)),
    onChange: listeners.add,
  };
}

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** Connects a text field with its draft. When the field is drawn again, it shows the draft, or else the stored text. */
export const draftField = (drafts: Drafts, place: DraftPlace, stored = '') => ({
  ref(field: TextField | null) {
    const text = drafts.at(place)?.typed ?? stored;
    // writing even the same text again would move the selection
    if (field && field.value !== text) field.value = text;
  },
  onInput: ({ currentTarget }: { readonly currentTarget: TextField }) =>
    drafts.type(place, currentTarget.value, stored),
});
