import type { IDBPDatabase } from 'idb';
import { ArchiveStorageError, type ArchiveStream } from '../../../lib/chat/archive-port.ts';
import { toHex, utf8 } from '../../../lib/crypto/bytes.ts';
import { firstKeys, keptKeys, makeSealingKey } from '../../../lib/storage/device-key.ts';
import type { ArchiveDatabase, ArchiveKeys } from './archive-database.ts';

/** Null before the first event was kept. */
export const keptArchiveKeys = async (database: ArchiveDatabase): Promise<ArchiveKeys | null> =>
  (await keptKeys<ArchiveKeys>(database as IDBPDatabase)) ?? null;

/** The kept keys, or new ones as long as there is nothing that only lost ones could open. */
export async function archiveKeys(database: ArchiveDatabase): Promise<ArchiveKeys> {
  // records first: another window keeps its keys before anything that needs them
  const [record] = await database.getAllKeys('events', null, 1);
  const kept = await keptArchiveKeys(database);
  if (kept) return kept;
  if (record) throw new ArchiveStorageError('The device key for saved history is unavailable.');
  const name = await crypto.subtle.generateKey({ name: 'HMAC', hash: 'SHA-256' }, false, ['sign']);
  return firstKeys<ArchiveKeys>(database as IDBPDatabase, { seal: await makeSealingKey(), name });
}

export const streamKey = (keys: ArchiveKeys, { kind, d }: ArchiveStream): Promise<string> =>
  digest(keys, `stream\n${kind}\n${d}`);

export const eventKey = (keys: ArchiveKeys, id: string): Promise<string> => digest(keys, `event\n${id}`);

const digest = async (keys: ArchiveKeys, text: string) =>
  toHex(new Uint8Array(await crypto.subtle.sign('HMAC', keys.name, utf8(text))));
