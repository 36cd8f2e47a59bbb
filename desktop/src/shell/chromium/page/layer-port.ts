import type { FromLayer, ToLayer } from '../layer-messages.ts';

/** By this port the parts of the layer speak with the desktop process. Each document has one, made before those parts. */
export interface LayerPort {
  send(message: FromLayer): void;
  on<K extends ToLayer['is']>(is: K, listener: (message: Extract<ToLayer, { is: K }>) => void): void;
  /** False in frames and in windows that the page writes: there only links, accelerators and context menus count. */
  readonly main: boolean;
  readonly platform: string;
}
