import { type Drafts, draftField } from '../board/drafts.ts';
import type { AgentDesk, Audience } from './desk.ts';
import type { KeptWork } from './kept-work.ts';

/** What each part of the sheet works with. */
export type AgentSheetProps = {
  readonly desk: AgentDesk;
  /** The board stands in the chat page, which lends the room. */
  readonly isHosted: boolean;
  readonly kept: KeptWork;
  readonly audience: Audience;
  see(audience: Audience): void;
  /** Nothing else can be asked for now. */
  readonly isBusy: boolean;
  /** The person's unsent text, which stays whatever is drawn anew. */
  words(field: string, stored?: string): Words;
  say(text: string): void;
  /** Runs it and says how it went. Tells whether it was done. */
  request(work: () => Promise<unknown>): Promise<boolean>;
};

export type Words = {
  readonly text: string;
  /** The properties of the text field. */
  readonly field: ReturnType<typeof draftField>;
  forget(): void;
};

export type CardWords = {
  readonly words: AgentSheetProps['words'];
  /** Forgets all text of the sheet. Otherwise the page would not let the person go, for text that they no longer see. */
  forgetAll(): void;
};

export function createCardWords(drafts: Drafts, { session: { boardId }, cardId }: AgentDesk): CardWords {
  const fields = new Set<string>();
  return {
    words(field, stored = '') {
      const place = { boardId, cardId, field };
      fields.add(field);
      return {
        get text() {
          return drafts.at(place)?.typed ?? stored;
        },
        field: draftField(drafts, place, stored),
        forget: () => drafts.forget(place),
      };
    },
    forgetAll() {
      for (const field of fields) drafts.forget({ boardId, cardId, field });
    },
  };
}
