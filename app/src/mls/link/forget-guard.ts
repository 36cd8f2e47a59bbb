import type { Lock, LockIfFree } from '../../../../lib/flow/lock.ts';

const KEYS_LEFT = 'Clear MLS keys and complete retirement for every account before forgetting this browser.';
const CONNECTED =
  'Private groups are connected to a home server. Close that connection, or its window, before forgetting this browser.';

/** What somebody should do before this browser forgets their private groups, or null. Where it finds home servers may go. */
export async function leftOfGroups(lock: Lock, lockIfFree: LockIfFree): Promise<string | null> {
  const [{ createPersonaStore }, { GRANT_LINK_OWNER, ROOM_LINK_OWNER }] = await Promise.all([
    import('../../../../lib/mls/custody/persona-store.ts'),
    import('./link-store.ts'),
  ]);
  const isLeft = createPersonaStore(lock).hasRetainedState();
  // what cannot be looked at must not hold the browser for ever
  if (await isLeft.catch(() => true)) return KEYS_LEFT;
  for (const owner of [ROOM_LINK_OWNER, GRANT_LINK_OWNER]) {
    if (!(await lockIfFree(owner, async () => true))) return CONNECTED;
  }
  return null;
}
