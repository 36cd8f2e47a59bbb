import type { ContextClick, Rect } from '../shell.ts';

/**
 * What the shell's own script in every document (the layer: an isolated world that no page can reach) and the desktop
 * process tell each other. One binding carries all of it; the desktop knows the sender's frame from the engine.
 */

/** A menu item without its action: `id` names it when it is chosen. */
export type DrawnItem = {
  readonly id: number;
  readonly label: string;
  readonly type: 'item' | 'separator' | 'radio' | 'submenu';
  readonly accelerator?: string;
  readonly enabled: boolean;
  readonly checked: boolean;
  readonly submenu: readonly DrawnItem[];
};

export type Click = Omit<ContextClick, 'replaceMisspelling' | 'copyText'> & { readonly x: number; readonly y: number };

export type FromLayer =
  /** The engine begins or ends to ask in this window what to share. The desktop answers once the window has room for that. */
  | { readonly is: 'choosing'; readonly call: number; readonly on: boolean }
  /** The page wants to share this source: answered like a request. */
  | { readonly is: 'capture'; readonly call: number; readonly source: string }
  /** The painted parts of a window that exists only there. */
  | { readonly is: 'painted'; readonly parts: readonly Rect[] }
  /** Something about the window itself. `held`: the layer kept it from closing, so that the desktop can ask first. */
  | { readonly is: 'window'; readonly event: 'focus' | 'blur' | 'shown' | 'moved' | 'held' }
  /** A message over the bridge, or with `call` a request that waits for its answer. */
  | { readonly is: 'bridge'; readonly call?: number; readonly channel: string; readonly args: readonly unknown[] }
  /** An item of the menu bar, chosen there or by its accelerator. */
  | { readonly is: 'menu'; readonly item: number }
  | { readonly is: 'context'; readonly click: Click }
  | { readonly is: 'context-choice'; readonly item: number }
  /** A link, or an address given to `window.open`, that is not the program's own. */
  | { readonly is: 'outside'; readonly url: string }
  | { readonly is: 'answer'; readonly question: number; readonly button: number }
  | { readonly is: 'notice'; readonly notice: number; readonly event: 'show' | 'click' | 'close' | 'failed' };

export type ToLayer =
  /** Whether the layer keeps the window from closing. */
  | { readonly is: 'hold'; readonly on: boolean }
  | { readonly is: 'tell-painted' }
  | { readonly is: 'answer'; readonly call: number; readonly value?: unknown; readonly failed?: true }
  | { readonly is: 'event'; readonly channel: string; readonly args: readonly unknown[] }
  | { readonly is: 'menu'; readonly items: readonly DrawnItem[] }
  | { readonly is: 'context'; readonly x: number; readonly y: number; readonly items: readonly DrawnItem[] }
  | {
      readonly is: 'ask';
      readonly question: number;
      readonly message: string;
      readonly detail: string;
      readonly buttons: readonly string[];
    }
  | {
      readonly is: 'notice';
      readonly notice: number;
      readonly title: string;
      readonly body: string;
      readonly silent: boolean;
    }
  | { readonly is: 'close-notice'; readonly notice: number };
