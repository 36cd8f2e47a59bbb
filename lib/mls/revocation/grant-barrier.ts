import { isSameBytes, randomBytes, toHex } from '../../crypto/bytes.ts';
import type { Owner } from '../../flow/attempt.ts';
import type { Lock } from '../../flow/lock.ts';
import { ensure } from './ensure.ts';
import { DAMAGED, encodeCustody, type GrantCustody } from './grant-custody.ts';
import type { SavedQmlsGrant } from './grant-record.ts';
import { GRANTS_DATABASE, type GrantStore } from './grant-store.ts';

/**
 * Puts a barrier between the grants and older programs, which know nothing of grants for storage alone and would give a device both
 * kinds. It is raised once for a browser. "blocked": an older program is open, and has to be closed first.
 */
export async function raiseGrantBarrier(store: GrantStore, lock: Lock, owner: Owner): Promise<'ready' | 'blocked'> {
  if (store.isBlocked) return 'blocked';
  return lock(`${GRANTS_DATABASE}:migration-v2`, async () => {
    const custody = await store.inTurn(owner, async (record) => {
      const found = await record.read();
      if (found.phase !== 'open') return found;
      const fenced: GrantCustody = { ...found, phase: 'fenced', fence: toHex(randomBytes(32)) };
      await record.write(fenced);
      return fenced;
    });
    if (custody.phase === 'ready') return 'ready';
    // an older program may be about to publish one of these
    return holdingAll(lock, custody.records.map(lockOf), async () => {
      if ((await store.shutOut(owner)) === 'blocked') return 'blocked';
      await store.inTurn(owner, async (record) => {
        const fenced = await record.read();
        ensure(isSameBytes(encodeCustody(fenced), encodeCustody(custody)), DAMAGED);
        await record.write({ ...fenced, phase: 'ready' });
      });
      return 'ready';
    });
  });
}

const lockOf = ({ node, device }: SavedQmlsGrant): string => `quendle.qmls-grant.${node}.${device}`;

function holdingAll<T>(lock: Lock, names: readonly string[], work: () => Promise<T>): Promise<T> {
  const [first, ...others] = names;
  return first === undefined ? work() : lock(first, () => holdingAll(lock, others, work));
}
