import type { BoardOnScreen, ServedHere } from '../boards/board-on-screen.ts';
import type { PeopleModel } from './change-model.ts';
import type { Question } from './people-words.ts';

/** The pages of the sheet about people, which follow each other in it. */
export type PageName = 'people' | 'name' | 'invite' | 'relays' | 'list-server';

/** What each page of the sheet works with. */
export type PeoplePages = {
  readonly board: BoardOnScreen;
  readonly own: ServedHere;
  readonly model: PeopleModel;
  readonly isBusy: boolean;
  /** `focus` selects what gets the focus there. */
  go(page: PageName, focus?: string): void;
  /** Asks a question on a page of its own. */
  ask(question: Question, run: () => void): void;
  /** Runs one action at a time, and shows the text that it gives below. */
  act(work: () => Promise<string>): void;
};

export type PageProps = { readonly pages: PeoplePages };
