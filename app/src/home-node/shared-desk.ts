import type { Desk } from '../../../lib/session/keeper/desk.ts';

/** A desk at which more is done for the room than to hand out its keys. */
export type SharedDesk = Desk & {
  /** `begin` is called whenever this window sits there, and gives what ends that. */
  whileSitting(begin: () => () => void): void;
};

/** Whoever loses the desk loses all duties at once: two windows would each keep a ledger of their own. */
export function shareDesk(desk: Desk): SharedDesk {
  const duties: (() => () => void)[] = [];
  let endings: (() => void)[] | null = null;

  return {
    take: (begin) =>
      desk.take(() => {
        // keys first: whoever is let in asks for one
        endings = [begin(), ...duties.map((each) => each())];
        return () => {
          const ended = endings ?? [];
          endings = null;
          for (const end of ended.toReversed()) end();
        };
      }),
    whileSitting(begin) {
      duties.push(begin);
      endings?.push(begin());
    },
  };
}
