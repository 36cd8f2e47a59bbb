import type { BoardOnScreen, ServedHere } from '../boards/board-on-screen.ts';
import type { PeopleModel } from './change-model.ts';
import type { Question } from './people-words.ts';

/** One after the other in the same sheet. */
export type PageName = 'people' | 'name' | 'invite' | 'relays' | 'list-server';

/** What each page of the sheet works with. */
export type PeoplePages = {
  readonly board: BoardOnScreen;
  readonly own: ServedHere;
  readonly model: PeopleModel;
  readonly isBusy: boolean;
  /** `focus` selects what gets the focus there. */
  go(page: PageName, focus?: string): void;
  /** On a page of its own. */
  ask(question: Question, run: () => void): void;
  /** One thing at a time. What it gives is said below. */
  act(work: () => Promise<string>): void;
};

export type PageProps = { readonly pages: PeoplePages };
