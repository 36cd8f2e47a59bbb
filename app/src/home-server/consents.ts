import { fromUtf8, toHex, utf8, wipe } from '../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../lib/crypto/hash.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import { createSealedRecordStore, SEAL_BYTES, type SealedRecord } from '../../../lib/storage/sealed-record-store.ts';
import { checkRoomPermission, keyOf, type RoomPermission } from './permission.ts';
import { NO_ROUTES, ROUTES_DATABASE, type SavedRoutes, UNREADABLE } from './saved-routes.ts';

/** Which rooms go over a relay of the person's own. All windows share it. */
export type Consents = {
  /** Never fails. */
  read(): Promise<SavedRoutes>;
  /** In place of the one for the same account and room. */
  put(permission: RoomPermission): Promise<void>;
};

type ConsentMarks = { wasUsed(): Promise<boolean>; noteUse(): Promise<void> };

const MOST_PERMISSIONS = 100;
const MOST_BYTES = 524_288;

/** `marks` remember that there is a list: without one, nobody has to care whether it can be read. */
export function createConsents(lock: Lock, marks: ConsentMarks): Consents {
  const store = createSealedRecordStore({
    name: ROUTES_DATABASE,
    purpose: 'quendle.browser-room-consent.v1',
    mostBytes: MOST_BYTES + SEAL_BYTES,
    lock,
  });
  /** Signatures take their time, and are not checked again in what is the same. */
  let known = NO_ROUTES;

  async function read(record: SealedRecord): Promise<SavedRoutes> {
    const plain = await record.read().catch((cause: unknown) => {
      throw new Error('Yarnel room permissions could not be opened.', { cause });
    });
    if (!plain) return NO_ROUTES;
    try {
      const text = fromUtf8(plain);
      const revision = toHex(sha256(text));
      if (revision !== known.revision) known = { revision, permissions: readList(text) };
      return known;
    } finally {
      wipe(plain);
    }
  }

  return {
    read: () =>
      store.inTurn(read).catch(async (error: unknown) => {
        if (!(await marks.wasUsed())) return NO_ROUTES;
        return { revision: UNREADABLE, permissions: [], problem: messageOf(error) };
      }),
    put: (permission) =>
      store.inTurn(async (record) => {
        const checked = checkRoomPermission(permission);
        await marks.noteUse();
        const { permissions } = await read(record);
        const others = permissions.filter((each) => keyOf(each) !== keyOf(checked) && each.phase !== 'retired');
        if (others.length >= MOST_PERMISSIONS) throw new Error('Too many saved Yarnel room permissions.');
        const plain = utf8(JSON.stringify([...others, checked]));
        try {
          if (plain.length > MOST_BYTES) throw new Error('Yarnel room permissions are full.');
          await record.write(plain);
        } finally {
          wipe(plain);
        }
      }),
  };
}

function readList(text: string): readonly RoomPermission[] {
  const list = parseJson(text);
  const permissions = Array.isArray(list) && list.length <= MOST_PERMISSIONS ? list.map(checkRoomPermission) : null;
  if (!permissions || new Set(permissions.map(keyOf)).size < permissions.length) {
    throw new Error('Invalid Yarnel room permissions.');
  }
  return permissions;
}
