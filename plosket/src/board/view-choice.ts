import { isRecord } from '../../../lib/check.ts';

export const BOARD_VIEWS = ['board', 'table', 'calendar'] as const;
export const CARD_SORTS = ['board', 'title', 'due'] as const;

/** The view in which the person uses a board on this device. */
export type ViewChoice = {
  readonly view: (typeof BOARD_VIEWS)[number];
  readonly sort: (typeof CARD_SORTS)[number];
};

/** Where the choice outlasts the screen. */
export type KeptView = {
  /** The stored choice as it was found, or null. */
  readonly last: unknown;
  keep(choice: ViewChoice): void;
};

export type ChosenView = {
  readonly now: ViewChoice;
  choose(choice: Partial<ViewChoice>): void;
};

export function createViewChoice(kept?: KeptView): ChosenView {
  const { view, sort } = isRecord(kept?.last) ? kept.last : {};
  let now: ViewChoice = { view: oneOf(BOARD_VIEWS, view), sort: oneOf(CARD_SORTS, sort) };
  return {
    get now() {
      return now;
    },
    choose(choice) {
      now = { ...now, ...choice };
      kept?.keep(now);
    },
  };
}

const oneOf = <T extends string>(choices: readonly [T, ...T[]], value: unknown): T =>
  choices.find((choice) => choice === value) ?? choices[0];
