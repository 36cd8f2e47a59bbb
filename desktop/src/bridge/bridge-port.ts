import type { Off } from '../shell/shell.ts';

/** The shell gives this to a page's preload script: channels to the desktop process, and the switches of this window. */
export interface BridgePort {
  readonly platform: string;
  readonly switches: readonly string[];
  /** Rejects when the desktop's handler failed. Values travel as JSON; byte arrays inside them arrive as byte arrays. */
  request(channel: string, ...args: readonly unknown[]): Promise<unknown>;
  send(channel: string, ...args: readonly unknown[]): void;
  on(channel: string, listener: (...args: unknown[]) => void): Off;
}

/** The switches of a window, each written as `<switch>=<value>`. */
export const SHARE_AREA_SWITCH = '--quendle-share-area';
export const TITLE_BAR_SWITCH = '--quendle-title-bar';
