import type { Shell } from './shell.ts';

/** Stands for services of the system that the program does not use there yet. */
export const NO_SERVICES: Pick<Shell, 'keepAwake' | 'badge'> = {
  keepAwake: () => () => {},
  badge() {},
};
