import { createHash } from 'node:crypto';
import { access, constants, readFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { isHexKey, isRecord } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { ProgramFiles } from '../program-files.ts';

type Computer = { readonly platform: string; readonly arch: string };

/** Finds the node program of this computer. */
export interface NodeProgram {
  /** Gives the node program's path. Throws when it is missing, or is another one than this program was packaged with. */
  find(): Promise<string>;
}

/** The file that names the node program of this version by its digest. It is written when Quendle is packaged. */
const MANIFEST = 'wirrel-manifest.json';

const keyOf = ({ platform, arch }: Computer) => `${platform}-${arch}`;
const fileIn = (folder: string, platform: string) =>
  join(folder, 'wirrel', platform === 'win32' ? 'wirrel-node.exe' : 'wirrel-node');

/**
 * The node program of an installed Quendle. Another program may have replaced its file, so the digest is checked. Null when this
 * version has no node for the computer.
 */
export async function packagedNode(
  files: ProgramFiles,
  resources: string,
  computer: Computer = process,
): Promise<NodeProgram | null> {
  const manifest = await files.read(MANIFEST);
  const digest = manifest && readDigest(new TextDecoder().decode(manifest), keyOf(computer));
  if (!digest) return null;
  return {
    async find() {
      const path = fileIn(resources, computer.platform);
      const found = createHash('sha256')
        .update(await readFile(path))
        .digest('hex');
      if (found !== digest) throw new Error('The built-in relay does not match this app, so it was not started');
      return path;
    },
  };
}

function readDigest(manifest: string, key: string): string | null {
  const value = parseJson(manifest);
  if (!isRecord(value) || typeof value.version !== 'string' || !isRecord(value.helpers)) return null;
  const digest = Object.hasOwn(value.helpers, key) ? value.helpers[key] : undefined;
  return isHexKey(digest) ? digest : null;
}

/** The node program of a development build: the one that the environment names, else one that lies beside the build. */
export async function triedNode(
  named: string | undefined,
  folder: string,
  computer: Computer = process,
): Promise<NodeProgram | null> {
  const path = named ?? fileIn(join(folder, 'artifacts', 'wirrel', keyOf(computer)), computer.platform);
  const find = async () => {
    if (!isAbsolute(path)) throw new Error('No call relay helper');
    await access(path, constants.X_OK);
    return path;
  };
  const isThere = named !== undefined || (await find().then(Boolean, () => false));
  return isThere ? { find } : null;
}
