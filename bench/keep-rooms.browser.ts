/*
 * Writes into the page's own storage what a person has after being in a room, without joining it.
 * `keepRoom` is put on the global object and called from outside the page, once for each room; the
 * calls share the opened stores and one archive. It saves the name, the keys and the credential
 * first, then the marks on the saved room, and last the events.
 */
import { createStoredStreams } from '../app/src/archive/archive-store.ts';
import { createRoomArchives } from '../app/src/archive/archive-streams.ts';
import { createRoomArchive } from '../app/src/archive/room-archive.ts';
import { keepOwnCredential, roomDeviceKey } from '../app/src/records/device-records.ts';
import { mayGo } from '../app/src/records/making-space.ts';
import { participantKey } from '../app/src/records/participant-key.ts';
import { savePersonName } from '../app/src/records/person-name.ts';
import { markRoomJoined, markRoomRead, rememberRoom, setRoomKept } from '../app/src/records/saved-rooms.ts';
import { createDeviceStore, createSharedStore } from '../app/src/records/stores.ts';
import { publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import { createDeviceCredential } from '../lib/room/credentials/device-credential.ts';
import { generateDeviceKeys, localIdentity } from '../lib/room/credentials/local-identity.ts';
import { CREDENTIAL_LIFE_SECONDS } from '../lib/session/credential-issue.ts';
import { openPageStores } from '../lib/storage/page-stores.ts';
import type { RoomToKeep } from './keep-rooms.ts';

const stores = openPageStores({ mayGo, isFirst: async () => true });
const archive = createRoomArchive({
  streams: createStoredStreams(),
  clock: systemClock,
  onStorageFailure() {
    throw new Error('The archive failed');
  },
});

/** As the program leaves a room in which somebody was. */
async function keepRoom({ roomId, link, events, read }: RoomToKeep): Promise<void> {
  const { device: storage, problem } = await stores;
  if (problem) throw new Error(problem.text);
  const records = createSharedStore(storage);
  const now = nowSeconds(systemClock);
  savePersonName(records, null, 'Ada');
  const identity = localIdentity(participantKey(records, null, now));
  const devicePubkey = publicKeyOf(roomDeviceKey(records, roomId, now));
  // The credential carries the public half of this pair and the secret half is stored with it, so
  // both have to come from the same call.
  const { secretKey: sealSk, pubkey: seal } = generateDeviceKeys();
  const terms = { identity, devicePubkey, roomId, now, expiresAt: now + CREDENTIAL_LIFE_SECONDS, seal };
  keepOwnCredential(records, roomId, await createDeviceCredential(terms), sealSk);
  rememberRoom(records, { roomId, link, openedAt: now });
  setRoomKept(records, roomId, true);
  markRoomJoined(records, roomId, now, identity.pubkey);
  // With `read` 3 the mark is the time of `events[2]`, the third oldest; with 0 there is no such
  // event and the mark is 0.
  markRoomRead(records, roomId, events[read - 1]?.created_at ?? 0);
  const kept = createRoomArchives(archive, createDeviceStore(storage), systemClock).of(roomId, records);
  for (const event of events) kept.keep(event);
  // `keep` is not awaited, so this waits for what it left to be written; the program may be closed
  // as soon as the last call returns.
  await archive.flushed();
}

Object.assign(globalThis, { keepRoom });
