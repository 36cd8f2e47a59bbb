import type { OperationOf } from '../../../../lib/chat/control-message.ts';
import { wipe } from '../../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { nodeHostOf } from '../../../../lib/room/invitations/relay-and-storage-lists.ts';
import { formatDate } from '../../../../lib/ui/dates.ts';
import { createGroupStorage, type StorageTrouble } from '../../files/group-storage/group-storage.ts';
import { GROUP_STORAGE_NOTICES } from '../../files/group-storage/group-storage-error.ts';
import { openStorageGrants, saveStorageGrants } from '../../files/group-storage/group-storage-grants.ts';
import type { RoomStorage } from '../../files/group-storage/room-storage.ts';
import {
  isUsableStorageNode,
  mergeStorageNodeList,
  readRoomStorageNodes,
  saveRoomStorageNodes,
  signedStorageNodeList,
} from '../../files/group-storage/storage-node-list.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { roomDeviceKey } from '../../records/device-records.ts';
import type { ControlReaders } from '../control/read-control.ts';
import type { SayToRoom } from './say-to-room.ts';

export type FollowedStorage = RoomStorage & {
  /** As everybody can check it. Null while there is none. */
  readonly list: OperationOf<'storage'> | null;
  readonly readers: ControlReaders;
};

export type RoomStorageNeeds = { readonly authority: string; readonly sayToRoom: SayToRoom };

const SAVE_AFTER_MS = 250;
const CHECK_AFTER_MS = 30_000;
/** Whoever keeps the room may be away for days, and answers when they are back. */
const ASK_AGAIN_AFTER_MS = 600_000;
const SOON_OVER_SECONDS = 7 * 24 * 60 * 60;

/** Lets this device use the computers on which the group keeps its files, for as long as the room is open. */
export function startRoomStorage(room: OpenRoom, { authority, sayToRoom }: RoomStorageNeeds): FollowedStorage {
  const { session, person, page, say, signal } = room;
  const { clock, random, window } = page;
  const { records } = person;
  const { roomId } = session;
  const deviceSk = roomDeviceKey(records, roomId, nowSeconds(clock), session.device);
  room.onClose(() => wipe(deviceSk));
  const grants = openStorageGrants(records, { authority, roomId, device: publicKeyOf(deviceSk) });
  const changes = createListeners('room storage');
  let list = readRoomStorageNodes(records, roomId);
  let askedAt: number | null = null;
  let isLockedOutTold = false;
  let isEndTold = false;
  let stopSaving = () => {};
  let stopCheck = () => {};
  room.onClose(() => stopSaving());
  room.onClose(() => stopCheck());

  /** What the room says is heard again on the next visit, so a failure costs nothing. */
  function save(write: () => void): void {
    try {
      write();
    } catch (error) {
      console.warn('What the room says of its storage could not be kept:', error);
    }
  }

  /** They come several at a time. */
  function saveGrantsSoon(): void {
    stopSaving();
    stopSaving = clock.later(() => save(() => saveStorageGrants(records, roomId, grants)), SAVE_AFTER_MS);
  }

  function askForGrant(): void {
    const now = clock.steadyMs();
    if (askedAt !== null && now - askedAt < ASK_AGAIN_AFTER_MS) return;
    askedAt = now;
    sayToRoom({ op: 'storage-grant?' }).catch((error) => console.warn('The keeper could not be asked:', error));
  }

  function onTrouble(trouble: StorageTrouble): void {
    if (trouble === 'no-grant') {
      askForGrant();
      return;
    }
    const isKnown = trouble === 'locked-out' && isLockedOutTold;
    isLockedOutTold ||= trouble === 'locked-out';
    if (!isKnown) say({ kind: 'problem', text: GROUP_STORAGE_NOTICES[trouble] });
  }

  /** Before somebody needs it: the keeper may not be there then. */
  function check(): void {
    const now = nowSeconds(clock);
    const hosts = (list?.nodes ?? []).filter(isUsableStorageNode).map((base) => nodeHostOf(base) ?? '');
    const ends = hosts.flatMap((host) => grants.grantsFor(host, now).map(({ expiration }) => expiration));
    const last = Math.max(...ends);
    if (hosts.length > 0 && ends.length === 0) askForGrant();
    else if (last > now && last - now <= SOON_OVER_SECONDS && !isEndTold) {
      isEndTold = true;
      say({ kind: 'problem', text: keeperAway(last) });
    }
  }

  function checkLater(): void {
    stopCheck();
    stopCheck = clock.later(check, CHECK_AFTER_MS * (1 + random()));
  }

  checkLater();
  return {
    get nodes() {
      return list?.nodes ?? null;
    },
    get list() {
      if (!list?.sig) return null;
      const { nodes, version, sig } = list;
      return { op: 'storage', nodes, version, sig } as const;
    },
    group: createGroupStorage({
      grants,
      deviceSk,
      clock,
      signal,
      onTrouble,
      nodes: () => list?.nodes ?? [],
      fetch: (...request) => window.fetch(...request),
      uptimeMs: () => window.performance.now(),
      onAcknowledged: saveGrantsSoon,
    }),
    onChange: changes.add,
    readers: {
      storage(operation) {
        const signed = signedStorageNodeList(operation, roomId, authority);
        const next = signed && mergeStorageNodeList(list, signed);
        if (!next) return;
        list = next;
        save(() => saveRoomStorageNodes(records, roomId, next));
        checkLater();
        changes.tell();
      },
      'storage-grant'({ event }) {
        if (!grants.offer(event, nowSeconds(clock))) return;
        isLockedOutTold = false;
        saveGrantsSoon();
        changes.tell();
      },
    },
  };
}

function keeperAway(until: Seconds): string {
  return `The group’s keeper has not been online for a while. Group files stop working on ${formatDate(until)} unless it comes back.`;
}
