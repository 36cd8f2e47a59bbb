import { useEffect, useRef, useState } from 'preact/hooks';
import { createTurns } from '../../../../lib/flow/turns.ts';
import { type DraftPlace, draftField } from '../drafts.ts';
import type { BoardPage } from '../page.ts';
import { refusalText } from '../refusals.ts';
import { settleDraft } from '../settle-draft.ts';

const PAUSE_MS = 400;

type TextField = HTMLInputElement | HTMLTextAreaElement;

export type DraftFieldNeeds = {
  readonly page: Pick<BoardPage, 'drafts' | 'options'>;
  readonly place: DraftPlace;
  readonly stored: string;
  /** Until this is true, the text waits in its field. */
  readonly mayWrite: boolean;
  /** Rejects when the text is not kept. `isFirst` until a text has been kept since the person came to the field. */
  send(text: string, isFirst: boolean): Promise<unknown>;
  /** Spaces around it say nothing. */
  readonly isTrimmed?: boolean;
  /** What is said of an empty text, which is not sent then. */
  readonly missing?: string;
  /** Whether the text is sent only when the field is left. */
  readonly waitsForLeave?: boolean;
  /** Whether the text is sent whatever others have written there meanwhile. */
  readonly alwaysWins?: boolean;
};

/** A field that stores its text by itself: after a pause in typing, and when it is left. */
export function useDraftField(needs: DraftFieldNeeds) {
  const latest = useRef(needs);
  latest.current = needs;
  const [, drawAgain] = useState({});
  const [writer] = useState(() =>
    createWriter(
      () => latest.current,
      () => drawAgain({}),
    ),
  );
  const { page, place, stored, mayWrite, waitsForLeave = false, alwaysWins = false } = needs;
  useEffect(() => writer.leave, [writer]);
  useEffect(() => {
    // words from before, that could not be stored then
    if (mayWrite && !waitsForLeave) writer.settle(false);
  }, [writer, mayWrite, waitsForLeave]);
  const draft = page.drafts.at(place);
  const { ref, onInput } = draftField(page.drafts, place, stored);
  return {
    field: {
      ref(field: TextField | null) {
        writer.field = field;
        ref(field);
      },
      onInput(event: InputEvent & { readonly currentTarget: TextField }) {
        onInput(event);
        writer.typed(event.isComposing);
      },
      onCompositionEnd: () => writer.typed(false),
      onBlur: writer.leave,
      'aria-invalid': writer.problem !== '',
    },
    problem: writer.problem,
    typed: draft?.typed ?? null,
    /** Another member has written there since the person began. Nothing is sent until the person has chosen. */
    isReplaced: draft !== null && !alwaysWins && !writer.isSending && settleDraft(draft, stored) === 'ask',
    save: writer.leave,
    useMine: writer.useMine,
    dismiss: writer.dismiss,
  };
}

function createWriter(needs: () => DraftFieldNeeds, draw: () => void) {
  let stopWaiting = () => {};
  let isFirst = true;
  const inTurn = createTurns();

  /** Settles the drafts one after the other: a field that goes away is left in the midst of a drawing. */
  function settle(isLeft: boolean): void {
    stopWaiting();
    void inTurn(async () => {
      await settleNow(isLeft);
      isFirst ||= isLeft;
    });
  }

  async function settleNow(isLeft: boolean): Promise<void> {
    const { page, place, stored, mayWrite, send, isTrimmed, missing, alwaysWins } = needs();
    const { drafts } = page;
    const draft = drafts.at(place);
    if (!draft || !mayWrite) return;
    const text = isTrimmed ? draft.typed.trim() : draft.typed;
    if (missing && !text) {
      if (!isLeft) return;
      writer.problem = missing;
      drafts.forget(place);
      draw();
      return;
    }
    const next = settleDraft({ base: draft.base, typed: text }, stored);
    const isDue = next === 'send' || (next === 'ask' && alwaysWins);
    if (isDue) {
      writer.isSending = true;
      try {
        await send(text, isFirst);
        isFirst = false;
        drafts.stored(place, text);
        writer.problem = '';
      } catch (error) {
        writer.problem = refusalText(error);
      }
      writer.isSending = false;
    }
    const isKept = next === 'nothing' || (isDue && writer.problem === '');
    // during typing, a space at the end is the beginning of the next word
    if (isKept && isLeft && drafts.at(place)?.typed === draft.typed) drafts.forget(place);
    draw();
  }

  const writer = {
    field: null as TextField | null,
    problem: '',
    isSending: false,
    settle,
    typed(isComposing: boolean) {
      stopWaiting();
      writer.problem = '';
      const { page, waitsForLeave } = needs();
      // half a word that is written in steps is nothing to send
      if (!isComposing && !waitsForLeave) stopWaiting = page.options.clock.later(() => settle(false), PAUSE_MS);
      draw();
    },
    leave: () => settle(true),
    useMine() {
      const { page, place, stored } = needs();
      // the person has read the other text, and writes over it
      page.drafts.stored(place, stored);
      settle(true);
      writer.field?.focus();
    },
    dismiss() {
      const { page, place } = needs();
      page.drafts.forget(place);
      draw();
      writer.field?.focus();
    },
  };
  return writer;
}
