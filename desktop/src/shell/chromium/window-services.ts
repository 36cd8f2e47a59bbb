import { logFailure } from '../../log-failure.ts';
import type { MainRules, MenuItem } from '../shell.ts';
import type { FromLayer } from './layer-messages.ts';
import { type DrawnMenu, drawMenu } from './menu-items.ts';
import type { Layer, Page, Receivers } from './page.ts';

type Message<Is extends FromLayer['is']> = Extract<FromLayer, { is: Is }>;

export type WindowServiceNeeds = {
  readonly page: Page;
  readonly mainWindow: boolean;
  readonly platform: string;
  readonly rules: Pick<MainRules, 'call' | 'capture' | 'contextMenu' | 'outside'>;
  /** Carries out an item of a menu for this window. */
  run(item: MenuItem, page: Page): void;
  /** The item of the menu bar with this id. */
  menuItem(id: number): MenuItem | undefined;
  /** The engine asks within this window what to share. */
  choosing?(on: boolean): Promise<void>;
};

/** Answers the requests of the layer in every window of the program. */
export function createWindowServices({
  page,
  mainWindow,
  platform,
  rules,
  run,
  menuItem,
  choosing,
}: WindowServiceNeeds) {
  let shown: DrawnMenu | undefined;

  async function answer(call: number, layer: Layer, give: () => unknown): Promise<void> {
    let value: unknown;
    try {
      value = await give();
    } catch (error) {
      logFailure('Bridge', error);
      return page.send({ is: 'answer', call, failed: true }, layer);
    }
    return page.send({ is: 'answer', call, value }, layer);
  }

  return {
    async bridge({ call, channel, args }: Message<'bridge'>, layer: Layer) {
      const sender = { mainWindow, mainFrame: layer.frame === page.id, url: page.url };
      const handle = () => rules.call(channel, args, sender);
      if (call === undefined) await handle();
      else await answer(call, layer, handle);
    },
    choosing: ({ call, on }: Message<'choosing'>, layer: Layer) => answer(call, layer, () => choosing?.(on)),
    capture: ({ call, source }: Message<'capture'>, layer: Layer) =>
      answer(call, layer, () => rules.capture({ id: source }, mainWindow ? 'main' : 'area')),
    async context({ click }: Message<'context'>, layer: Layer) {
      const { x, y, ...rest } = click;
      const items = rules.contextMenu({
        ...rest,
        replaceMisspelling() {}, // no word is ever reported as misspelt
        copyText: (text) => void page.copy(text, layer),
      });
      shown = drawMenu(items, platform);
      await page.send({ is: 'context', x, y, items: shown.drawn }, layer);
    },
    'context-choice'({ item }: Message<'context-choice'>) {
      const chosen = shown?.choose(item);
      if (chosen) run(chosen, page);
    },
    menu({ item }: Message<'menu'>) {
      const chosen = menuItem(item);
      if (chosen) run(chosen, page);
    },
    outside: ({ url }: Message<'outside'>) => rules.outside(url),
  } satisfies Receivers;
}
