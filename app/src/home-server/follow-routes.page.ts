import { deleteDB } from 'idb';
import { beforeEach, expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds, systemClock } from '../../../lib/flow/clock.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { followRoutes } from './follow-routes.ts';
import { mayHaveRoutes, NO_ROUTES, ROUTES_DATABASE } from './saved-routes.ts';
import { BOX, deviceSk, ROOM, signer } from './windows-fixture.ts';

beforeEach(() => deleteDB(ROUTES_DATABASE));

test('a person who has no room of this kind waits for no record, and leaves no database behind', async () => {
  const { barrier } = await followRoutes(window, new Promise(() => {}));
  expect([barrier.lists, await mayHaveRoutes()]).toEqual([[NO_ROUTES], false]);
});

test('the first room that a person takes from public relays is known to all windows, and to the next start', async () => {
  const storage = Promise.resolve(createMemoryStore());
  const [first, second] = [await followRoutes(window, storage), await followRoutes(window, storage)];
  const permission = {
    account: signer.pubkey,
    room: ROOM,
    device: publicKeyOf(deviceSk),
    box: BOX,
    scopes: [ROOM],
    aliases: [],
    phase: 'installing',
    grants: [],
    expires: nowSeconds(systemClock) + 60,
  } as const;
  await first.consents.put(permission);
  await first.barrier.settle();
  const next = await followRoutes(window, storage);
  for (const { barrier } of [first, second, next]) expect(barrier.lists).toMatchObject([{ permissions: [permission] }]);
});
