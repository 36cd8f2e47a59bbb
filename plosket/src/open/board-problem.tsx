/*
 * Keeps the wording for boards that cannot be shown, and draws one such problem as a whole screen
 * with a link to the start page. A board that is missing gets a fixed title; the other problems
 * carry the name they are given.
 */
import type { PersonBoards } from '../boards/person-boards.ts';

/**
 * When isWaiting is left out, the text counts as an alert, which screen readers announce at once.
 * A waiting problem is a status and is announced more quietly.
 */
export type Problem = { readonly title: string; readonly text: string; readonly isWaiting?: boolean };

export const NEEDS_SPACE =
  'This device has no space left, so this board can’t be opened yet. Nothing on it is lost. Make space on the disk, and it opens by itself.';

export const NOT_HERE: Problem = {
  title: 'Board not on this device',
  text: 'This board is not on this device. Ask someone in the board for an invite link.',
};

export const notOpened = (name: string): Problem => ({
  title: name,
  text: 'This board couldn’t be opened on this device.',
});

export const noSpace = (name: string): Problem => ({
  title: name,
  text: NEEDS_SPACE,
});

/**
 * The one problem here that is marked as waiting, since it may pass without a new attempt.
 */
export const stillOpening = (name: string): Problem => ({
  title: name,
  text: 'Still opening. If this board is open in another tab or window, close it there.',
  isWaiting: true,
});

/** Shows a problem in place of a board. */
export const BoardProblem = ({ title, text, isWaiting = false }: Problem) => (
  <section class="door">
    <div class="door-card">
      <h1 tabIndex={-1} aria-describedby="screen-explanation">
        {title}
      </h1>
      <p id="screen-explanation" role={isWaiting ? 'status' : 'alert'}>
        {text}
      </p>
      <a class="button primary" href="#/">
        Open Boards
      </a>
    </div>
  </section>
);

/**
 * The view draws the problem it was called with, so showing a different one takes another call.
 */
export const showBoardProblem = (boards: PersonBoards, problem: Problem): void =>
  void boards.show({ title: problem.title, view: () => <BoardProblem {...problem} /> });
