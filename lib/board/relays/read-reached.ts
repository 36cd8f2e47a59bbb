import { type Clock, every } from '../../flow/clock.ts';
import type { RelayBackoff } from '../../nostr/relay-backoff.ts';
import type { BoardRelay } from './relay-list.ts';

type ReachNeeds = {
  readonly clock: Clock;
  readonly backoff: Pick<RelayBackoff, 'failing' | 'failed'>;
  /** A relay that says nothing for so long is not available. */
  readonly timeoutMs: number;
};

/** A relay to which no connection stands so long after the first one has answered is out of reach. */
const REACHED_WITHIN_MS = 2_000;
const LOOK_MS = 100;

/**
 * Reads from all relays, and waits for none that is out of reach, once another one has answered: one that only accepts connections must not
 * keep slower ones from being heard. A relay that is left out counts as failing until it answers, so the next questions of a person who joins
 * a board do not wait for it either. Gives for each relay whether it gave all it holds.
 */
export function readReached(
  relays: readonly BoardRelay[],
  read: (relay: BoardRelay) => Promise<boolean>,
  { clock, backoff, timeoutMs }: ReachNeeds,
): Promise<readonly boolean[]> {
  const begunAt = clock.steadyMs();
  let answeredAt: number | null = null;
  const whole = new Set<BoardRelay>();
  const open = new Set(relays);
  const isReached = ({ pool, url }: BoardRelay) => pool.connected && !backoff.failing(url);

  /** Whether all that can be waited for has come. */
  function isOver(): boolean {
    const now = clock.steadyMs();
    if (whole.size > 0) answeredAt ??= now;
    if (answeredAt === null) return open.size === 0;
    const isLate = now - answeredAt >= REACHED_WITHIN_MS;
    for (const relay of open) {
      const isFailing = backoff.failing(relay.url);
      if (isReached(relay) || !(isFailing || isLate)) continue;
      if (!isFailing) backoff.failed(relay.url);
      open.delete(relay);
    }
    return open.size === 0;
  }

  return new Promise((resolve, reject) => {
    const look = () => {
      if (!isOver()) return;
      stop();
      resolve(relays.map((relay) => whole.has(relay)));
    };
    const stop = every(clock, LOOK_MS, look);
    for (const relay of relays) {
      read(relay).then(
        (isWhole) => {
          if (!open.delete(relay)) return;
          if (isWhole) whole.add(relay);
          else if (clock.steadyMs() - begunAt >= timeoutMs) backoff.failed(relay.url);
          look();
        },
        (error) => {
          stop();
          reject(error);
        },
      );
    }
  });
}
