import { isHexKey, isPositiveInteger, isRecord, isWholeNumber } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';
import type { AttachmentReference } from '../view.ts';

/** What is known of a sealed file before it lies anywhere. */
export type SealedFile = Omit<AttachmentReference, 'id' | 'servers' | 'addedAt'>;

const MOST_FILE_BYTES = 256 * 2 ** 20;
const MOST_SEALED_BYTES = 260 * 2 ** 20;
const MOST_TEXT_BYTES = 4096;
const MOST_ID_BYTES = 128;
const MOST_SERVERS = 8;
const MOST_SERVER_BYTES = 100;

const FIELDS = ['id', 'hash', 'key', 'name', 'type', 'size', 'encryptedSize', 'servers', 'addedAt'] as const;

export function checkAttachmentReference(reference: unknown): asserts reference is SealedFile {
  if (!isSealedFile(reference)) throw new Error('Invalid attachment reference');
}

/** Fields that others may have added do not matter. */
export function isAttachmentReference(value: unknown, id?: string): value is AttachmentReference {
  if (!isSealedFile(value) || !FIELDS.every((field) => Object.hasOwn(value, field))) return false;
  const { id: own, servers, addedAt } = value as Readonly<Record<string, unknown>>;
  if (!isShortText(own, MOST_ID_BYTES) || !own || own === '__proto__' || own !== (id ?? own)) return false;
  return isWholeNumber(addedAt) && addedAt >= 0 && isServerList(servers);
}

/** A copy with only the known fields, so that nothing else enters the board. */
export const copyReference = (reference: AttachmentReference): AttachmentReference => ({
  id: reference.id,
  hash: reference.hash,
  key: reference.key,
  name: reference.name,
  type: reference.type,
  size: reference.size,
  encryptedSize: reference.encryptedSize,
  servers: Array.from(reference.servers),
  addedAt: reference.addedAt,
});

export function isSealedFile(value: unknown): value is SealedFile {
  if (!isRecord(value)) return false;
  const { hash, key, name, type, size, encryptedSize } = value;
  if (!isHexKey(hash) || !isHexKey(key)) return false;
  if (!isShortText(name, MOST_TEXT_BYTES) || !isShortText(type, MOST_TEXT_BYTES)) return false;
  return isSize(size, MOST_FILE_BYTES) && isSize(encryptedSize, MOST_SEALED_BYTES);
}

function isServerList(servers: unknown): boolean {
  if (!Array.isArray(servers) || servers.length === 0 || servers.length > MOST_SERVERS) return false;
  if (new Set(servers).size < servers.length) return false;
  return servers.every(isFileServerOrigin) || (servers.length === 1 && isNodeStorageAddress(servers[0]));
}

/** Whether the value is the origin of a file server, such as "https://files.example/". */
function isFileServerOrigin(server: unknown): boolean {
  if (!isShortText(server, MOST_SERVER_BYTES) || !URL.canParse(server)) return false;
  const { protocol, origin } = new URL(server);
  return protocol === 'https:' && server === `${origin}/`;
}

/** Whether the address names the storage of a person's own node, by its key. */
const isNodeStorageAddress = (server: unknown): boolean =>
  typeof server === 'string' && /^tvt:\/\/[a-z2-7]{51}[aq]\/$/.test(server);

const isSize = (value: unknown, most: number): boolean => isPositiveInteger(value) && value <= most;

const isShortText = (value: unknown, mostBytes: number): value is string =>
  typeof value === 'string' && value.length <= mostBytes && utf8(value).length <= mostBytes;
