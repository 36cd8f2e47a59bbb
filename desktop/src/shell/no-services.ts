import type { Shell } from './shell.ts';

/** Of systems on which the program does not speak with these yet. */
export const NO_SERVICES: Pick<Shell, 'keepAwake' | 'badge'> = {
  keepAwake: () => () => {},
  badge() {},
};
