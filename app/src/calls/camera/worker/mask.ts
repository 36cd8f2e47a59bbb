import type { Size } from '../canvas-probe.ts';

/** How surely each cell shows the person: from 0 to 1, row after row. */
export type Mask = Size & { readonly data: Float32Array };
