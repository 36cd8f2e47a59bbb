import { hasExactly, isHexKey, isPositiveInteger, isRecord } from '../../../../lib/check.ts';
import { fromUtf8, utf8, wipe } from '../../../../lib/crypto/bytes.ts';
import { isNodeName } from '../../../../lib/device-link/card.ts';
import { isRouteId } from '../../../../lib/device-link/ports.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { createSealedRecordStore, SEAL_BYTES, type SealedRecord } from '../../../../lib/storage/sealed-record-store.ts';

type OfRoom = {
  readonly account: string;
  readonly room: string;
  /** The home server, as addresses of files name it. */
  readonly node: string;
  readonly routeId: string;
  readonly id: string;
};

/** That files of a room may go to its home server. */
export type FilePermission = OfRoom & { readonly until: Seconds };

/** A file that is there, or may be: `uncertain` until the server has said so. */
export type PrivateUpload = OfRoom & {
  readonly hash: string;
  /** Of the envelope. */
  readonly size: number;
  readonly created: number;
  readonly status: 'uncertain' | 'stored' | 'kept';
};

export type JournalDocument = {
  readonly permissions: readonly FilePermission[];
  readonly uploads: readonly PrivateUpload[];
};

/** What this browser knows of a person's files on home servers. Without it, nobody could delete them. */
export type FileJournal = {
  read(): Promise<JournalDocument>;
  /** Nothing else is written in between. What `change` throws leaves everything as it was. */
  change(change: (before: JournalDocument) => JournalDocument): Promise<void>;
};

export const MOST_FILE_BYTES = 67_108_864;
const MOST_BYTES = 524_288;
const MOST_PERMISSIONS = 100;
const MOST_UPLOADS = 1000;
const STATUSES: readonly unknown[] = ['uncertain', 'stored', 'kept'] satisfies PrivateUpload['status'][];
const COMMON = ['account', 'room', 'node', 'routeId', 'id'];

export function createFileJournal(lock: Lock): FileJournal {
  const store = createSealedRecordStore({
    name: 'quendle-private-file-journal-v1',
    purpose: 'quendle.private-file-journal.v1',
    mostBytes: MOST_BYTES + SEAL_BYTES,
    lock,
  });
  return {
    read: () => store.inTurn(read),
    change: (change) =>
      store.inTurn(async (record) => {
        const next = change(await read(record));
        const plain = utf8(JSON.stringify({ version: 1, revision: crypto.randomUUID(), ...next }));
        const isFull = next.uploads.length > MOST_UPLOADS || next.permissions.length > MOST_PERMISSIONS;
        try {
          if (isFull || plain.length > MOST_BYTES) {
            throw new Error('Private file journal is full; nothing was discarded.');
          }
          await record.write(plain);
        } finally {
          wipe(plain);
        }
      }),
  };
}

async function read(record: SealedRecord): Promise<JournalDocument> {
  const plain = await record.read();
  if (!plain) return { permissions: [], uploads: [] };
  try {
    const value = parseJson(fromUtf8(plain));
    const { version, permissions, uploads } = isRecord(value) ? value : {};
    const isSound =
      version === 1 && Array.isArray(permissions) && Array.isArray(uploads) && permissions.every(isPermission);
    if (!isSound || !uploads.every(isUpload)) throw new Error('Private file storage could not be verified.');
    return { permissions, uploads };
  } finally {
    wipe(plain);
  }
}

const isOfRoom = ({ account, room, node, routeId, id }: Readonly<Record<string, unknown>>) =>
  isHexKey(account) && isHexKey(room) && isNodeName(node) && isRouteId(routeId) && typeof id === 'string';

const isPermission = (value: unknown): value is FilePermission =>
  isRecord(value) && hasExactly(value, [...COMMON, 'until']) && isOfRoom(value) && isPositiveInteger(value.until);

function isUpload(value: unknown): value is PrivateUpload {
  if (!isRecord(value) || !hasExactly(value, [...COMMON, 'hash', 'size', 'created', 'status'])) return false;
  const { hash, size, created, status } = value;
  const isSize = isPositiveInteger(size) && size <= MOST_FILE_BYTES;
  return isOfRoom(value) && isHexKey(hash) && isSize && isPositiveInteger(created) && STATUSES.includes(status);
}
