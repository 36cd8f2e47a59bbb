import type { Shell } from './shell.ts';

/** Of systems on which the program does not speak with these yet. */
export const NO_SERVICES: Pick<Shell, 'power' | 'keepAwake' | 'badge' | 'keys'> = {
  power: () => () => {},
  keepAwake: () => () => {},
  badge() {},
  keys: {
    available: async () => false,
    seal: () => Promise.reject(new Error('There is no storage for secrets')),
    unseal: () => Promise.reject(new Error('There is no storage for secrets')),
  },
};
