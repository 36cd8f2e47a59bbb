import { isRecord } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { BoardIdentity, BoardPageOptions } from './options.ts';

export const BOARD_VIEWS = ['board', 'table', 'calendar'] as const;
export const CARD_SORTS = ['board', 'title', 'due'] as const;

/** How somebody looks at a board on this device. */
export type ViewChoice = {
  readonly view: (typeof BOARD_VIEWS)[number];
  readonly sort: (typeof CARD_SORTS)[number];
};

export type ChosenView = {
  readonly now: ViewChoice;
  choose(choice: Partial<ViewChoice>): void;
};

/** Without a device that is known, or where nothing can be kept, the choice lasts as long as the screen. */
export function createViewChoice(
  boardId: string,
  { personPubkey, devicePubkey }: BoardIdentity,
  store: BoardPageOptions['store'],
): ChosenView {
  const name = devicePubkey && `plosket-view-v1/${personPubkey}/${devicePubkey}/${boardId}`;
  const kept = name && store ? store : null;
  let now = readChoice(kept, `${name}`);

  return {
    get now() {
      return now;
    },
    choose(choice) {
      now = { ...now, ...choice };
      try {
        kept?.set(`${name}`, JSON.stringify(now));
      } catch (error) {
        console.warn('boards: a view is not remembered:', error);
      }
    },
  };
}

function readChoice(store: BoardPageOptions['store'] | null, name: string): ViewChoice {
  let kept: unknown = null;
  try {
    kept = parseJson(store?.get(name) ?? '');
  } catch (error) {
    console.warn('boards: a view cannot be read:', error);
  }
  const { view, sort } = isRecord(kept) ? kept : {};
  return { view: oneOf(BOARD_VIEWS, view), sort: oneOf(CARD_SORTS, sort) };
}

const oneOf = <T extends string>(choices: readonly [T, ...T[]], value: unknown): T =>
  choices.find((choice) => choice === value) ?? choices[0];
