import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export type StoredBlob = {
  readonly type: string;
  readonly size: number;
  /** Unix seconds. */
  readonly uploaded: number;
  readonly owners: Set<string>;
  /** Null when they lie in the store's folder. */
  readonly bytes: Buffer | null;
};

type Upload = { bytes: Buffer; type: string; owner: string; now: number };

/**
 * The blobs of a file server by their hash, in memory or, given a folder, there: the bytes in a file named by the hash,
 * and what else is known in `<hash>.json` beside it. That file is written last and removed first: without it there is no
 * blob, whenever the process was killed.
 */
export class BlobStore {
  readonly blobs = new Map<string, StoredBlob>();
  readonly #folder: string | undefined;

  constructor(folder?: string) {
    this.#folder = folder;
    if (!folder) return;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const names = readdirSync(folder);
    for (const name of names.filter((each) => each.endsWith('.json'))) {
      const record = JSON.parse(readFileSync(join(folder, name), 'utf8'));
      this.blobs.set(name.slice(0, 64), { ...record, owners: new Set(record.owners), bytes: null });
    }
    const kept = new Set([...this.blobs.keys()].flatMap((hash) => [hash, `${hash}.json`]));
    for (const name of names) if (/^[0-9a-f]{64}/.test(name) && !kept.has(name)) rmSync(join(folder, name));
  }

  async add(hash: string, { bytes, type, owner, now }: Upload): Promise<StoredBlob> {
    const fresh = this.#folder && join(this.#folder, `${hash}.${randomUUID()}`);
    if (fresh) await writeFile(fresh, bytes, { mode: 0o600 });
    // from here to the end nothing else runs: another client may be deleting or uploading the same blob
    const held = this.blobs.get(hash);
    const blob: StoredBlob = {
      type,
      size: bytes.length,
      uploaded: held?.uploaded ?? Math.floor(now),
      owners: new Set([...(held?.owners ?? []), owner]),
      bytes: fresh ? null : bytes,
    };
    if (fresh) renameSync(fresh, this.#file(hash));
    this.#keep(hash, blob);
    return blob;
  }

  async read(hash: string): Promise<Buffer> {
    return this.blobs.get(hash)?.bytes ?? (await readFile(this.#file(hash)));
  }

  /** The blob goes with its last owner. False when this is none of them. */
  disown(hash: string, owner: string): boolean {
    const blob = this.blobs.get(hash);
    if (!blob?.owners.delete(owner)) return false;
    if (blob.owners.size > 0) this.#keep(hash, blob);
    else {
      this.blobs.delete(hash);
      if (this.#folder) for (const file of [`${this.#file(hash)}.json`, this.#file(hash)]) rmSync(file);
    }
    return true;
  }

  #keep(hash: string, blob: StoredBlob): void {
    this.blobs.set(hash, blob);
    if (!this.#folder) return;
    const { type, size, uploaded, owners } = blob;
    const record = `${this.#file(hash)}.json`;
    writeFileSync(`${record}.new`, JSON.stringify({ type, size, uploaded, owners: [...owners] }), { mode: 0o600 });
    renameSync(`${record}.new`, record);
  }

  #file(hash: string): string {
    return join(this.#folder ?? '', hash);
  }
}
