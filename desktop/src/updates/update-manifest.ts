import { createHash, createPublicKey, verify } from 'node:crypto';
import { isHexKey, isPositiveInteger, isRecord } from '../../../lib/check.ts';
import { UPDATE_KEYS } from '../../../lib/config/endpoints.ts';

/** The signed files by their purpose. Each one's name is signed with it, so one never passes for another. */
export const MANIFESTS = { desktop: 'downloads/release.json', android: 'android-release.json' } as const;

/** The most that any archive may have, whatever a manifest says. */
export const MAX_ARCHIVE_BYTES = 512 * 1024 * 1024;

/** An update was offered without the signature of a key that this copy trusts. */
export class Unverified extends Error {}

export type Update = {
  readonly version: string;
  readonly filename: string;
  readonly sha256: string;
  readonly bytes: number;
};

/** The copy that looks for an update. */
export type ThisCopy = { readonly currentVersion: string; readonly platform: string; readonly arch: string };

const DOMAIN = 'quendle/v1/update-manifest';
const SIGNATURE = /^([A-Za-z0-9+/]{86}==)\s*$/;
const VERSION = /^(0|[1-9]\d{0,5})\.(0|[1-9]\d{0,5})\.(0|[1-9]\d{0,5})$/;
/** The bytes before the 32 bytes of an Ed25519 key in the form that Node reads. */
const KEY_HEAD = Buffer.from('302a300506032b6570032100', 'hex');

export function signedMessage(label: string, bytes: Uint8Array): Uint8Array {
  if (!Object.values<string>(MANIFESTS).includes(label)) throw new Error(`unknown manifest ${label}`);
  return Buffer.concat([Buffer.from(`${DOMAIN}\n${label}\n`), bytes]);
}

/** Whether one of the keys signed these very bytes under this label. `signature` is the content of the file beside them. */
export function verifyManifest(
  label: string,
  bytes: Uint8Array,
  signature: string | Uint8Array,
  keys: readonly string[] = UPDATE_KEYS,
): boolean {
  const text = typeof signature === 'string' ? signature : new TextDecoder().decode(signature);
  const signed = SIGNATURE.exec(text)?.[1];
  if (!signed) return false;
  try {
    const message = signedMessage(label, bytes);
    return keys.filter(isHexKey).some((key) => verify(null, message, publicKey(key), Buffer.from(signed, 'base64')));
  } catch {
    return false;
  }
}

const publicKey = (key: string) =>
  createPublicKey({ key: Buffer.concat([KEY_HEAD, Buffer.from(key, 'hex')]), format: 'der', type: 'spki' });

/** -1, 0 or 1. */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [partsOf(a), partsOf(b)];
  const at = left.findIndex((part, index) => part !== right[index]);
  return at < 0 ? 0 : Math.sign((left[at] as number) - (right[at] as number));
}

function partsOf(version: string): readonly number[] {
  const parts = VERSION.exec(version)?.slice(1);
  if (!parts) throw new Error('not a version');
  return parts.map(Number);
}

/** Null where no copy updates itself from an archive. */
export function archiveFor(platform: string, arch: string, version: string): string | null {
  if (platform === 'win32' && arch === 'x64') return `Quendle-${version}-windows-x64.zip`;
  if (platform === 'linux' && (arch === 'x64' || arch === 'arm64')) return `Quendle-${version}-linux-${arch}.tar.gz`;
  return null;
}

export const archiveUrl = (origin: string, version: string, filename: string): string =>
  `${origin}/apk/desktop/${version}/${filename}`;

/** The update that a verified manifest has for this copy: never the same version again, and never an older one. */
export function desktopUpdate(bytes: Uint8Array, { currentVersion, platform, arch }: ThisCopy): Update | null {
  const manifest: unknown = JSON.parse(new TextDecoder().decode(bytes));
  const { version, files } = isRecord(manifest) ? manifest : {};
  if (typeof version !== 'string' || !VERSION.test(version) || !Array.isArray(files)) throw malformed();
  if (compareVersions(version, currentVersion) <= 0) return null;
  const filename = archiveFor(platform, arch, version);
  const file: unknown = files.find((each) => isRecord(each) && each.filename === filename);
  if (filename === null || !isRecord(file)) return null;
  const { sha256, bytes: size } = file;
  const isSound = file.version === version && isHexKey(sha256) && isPositiveInteger(size) && size <= MAX_ARCHIVE_BYTES;
  if (!isSound) throw malformed();
  return { version, filename, sha256, bytes: size };
}

const malformed = () => new Error('malformed manifest');

/** Counts and hashes a download on its way, and refuses to go past what it may have. */
export function boundedDigest(limit: number) {
  const hash = createHash('sha256');
  let bytes = 0;
  return {
    update(chunk: Uint8Array): void {
      bytes += chunk.length;
      if (bytes > limit) throw new Unverified('download is larger than the manifest says');
      hash.update(chunk);
    },
    finish: () => ({ bytes, sha256: hash.digest('hex') }),
  };
}
