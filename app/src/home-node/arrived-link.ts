import { PAIRING_FRAGMENT } from '../../../lib/home-node/link.ts';

/** A link with which somebody came here to pair their node, until the page for that has it. It is kept nowhere else. */
export type ArrivedNodeLink = {
  /** False for any other link. */
  put(link: string): boolean;
  /** Gives it once. */
  take(): string | null;
};

export function createArrivedNodeLink(): ArrivedNodeLink {
  let arrived: string | null = null;
  return {
    put(link) {
      const isPairing = URL.parse(link)?.hash.startsWith(PAIRING_FRAGMENT) === true;
      if (isPairing) arrived = link;
      return isPairing;
    },
    take() {
      const link = arrived;
      arrived = null;
      return link;
    },
  };
}
