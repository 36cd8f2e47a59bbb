import { untilAborted } from '../../../lib/flow/until-aborted.ts';
import type { PoolView } from '../relays/pool-view.ts';

const LONGEST_WAIT_MS = 10_000;
const NONE_CHOSEN = 'Choose a read/write relay in relay settings first.';

/** Gives the first of the relays that answers, in their order: all are asked at once. Null when none does. */
export async function findRelay(
  relays: readonly string[],
  openPool: (relays: readonly string[]) => Pick<PoolView, 'query' | 'close'>,
  signal: AbortSignal,
): Promise<string | null> {
  if (relays.length === 0) throw new Error(NONE_CHOSEN);
  const pool = openPool(relays);
  try {
    const answers = relays.map((url) =>
      pool.query(url, [{ kinds: [0], limit: 1 }], LONGEST_WAIT_MS, 1).then(
        ({ complete }) => complete,
        () => false,
      ),
    );
    for (const [index, answer] of answers.entries()) {
      if (await untilAborted(answer, signal)) return relays[index] ?? null;
    }
    return null;
  } finally {
    pool.close();
  }
}
