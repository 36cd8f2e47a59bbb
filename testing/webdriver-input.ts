import type { Seat } from './person.ts';

/** Mouse and keyboard as both WebDriver protocols take them: the one of single requests, and BiDi. */

type KeyAction = { readonly type: 'keyDown' | 'keyUp'; readonly value: string };
type PointerAction =
  | { readonly type: 'pointerMove'; readonly x: number; readonly y: number }
  | { readonly type: 'pointerDown' | 'pointerUp'; readonly button: number };
export type InputSource =
  | { readonly type: 'key'; readonly id: string; readonly actions: readonly KeyAction[] }
  | {
      readonly type: 'pointer';
      readonly id: string;
      readonly parameters: { readonly pointerType: 'mouse' };
      readonly actions: readonly PointerAction[];
    };

const KEYS: Readonly<Record<string, string>> = { Enter: '\uE007', Escape: '\uE00C', Tab: '\uE004' };
/** Alt, Control, Meta and Shift, by their bits. */
const MODIFIERS = ['\uE00A', '\uE009', '\uE03D', '\uE008'];

const keys = (actions: readonly KeyAction[]): InputSource => ({ type: 'key', id: 'keyboard', actions });
const stroke = (value: string): readonly KeyAction[] => [
  { type: 'keyDown', value },
  { type: 'keyUp', value },
];

export const inputOver = (
  perform: (source: InputSource) => Promise<unknown>,
): Pick<Seat, 'click' | 'press' | 'type'> => ({
  async click({ x, y }) {
    await perform({
      type: 'pointer',
      id: 'mouse',
      parameters: { pointerType: 'mouse' },
      actions: [
        { type: 'pointerMove', x: Math.round(x), y: Math.round(y) },
        { type: 'pointerDown', button: 0 },
        { type: 'pointerUp', button: 0 },
      ],
    });
  },
  async press(key, modifiers = 0) {
    const held = MODIFIERS.filter((_, bit) => modifiers & (1 << bit));
    const down = held.map((value) => ({ type: 'keyDown', value }) as const);
    const up = held.map((value) => ({ type: 'keyUp', value }) as const);
    await perform(keys([...down, ...stroke(KEYS[key] ?? key), ...up]));
  },
  async type(text) {
    await perform(keys([...text].flatMap(stroke)));
  },
});

/** What a script has to be so that its result comes back in one piece, whichever engine runs it. */
export const asJson = (expression: string): string => `(async () => JSON.stringify(await (${expression})))()`;
export const fromJson = (json: string | undefined) => (json === undefined ? undefined : JSON.parse(json));
