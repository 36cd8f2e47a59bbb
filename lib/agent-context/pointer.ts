import { isHexKey, isPositiveInteger, isRecord } from '../check.ts';
import { blossomOrigin } from '../files/blossom-address.ts';

/** The address of a revision's sealed file. */
export type ContextPointer = { readonly url: string; readonly sha256: string; readonly size: number };

/** In bytes: two records of an envelope, and its header. */
export const CONTEXT_FILE_LIMIT = 2_097_240;

/** For a revision that only this device has. The address leads nowhere. */
const LOCAL = 'https://context.quendle.invalid/';
export const localPointer = (sha256: string, size: number): ContextPointer => ({ url: LOCAL + sha256, sha256, size });
export const isLocal = ({ url }: ContextPointer): boolean => url.startsWith(LOCAL);

/** Throws for any address that could lead to something else than this one file. */
export function parseContextPointer(value: unknown): ContextPointer {
  if (!isRecord(value)) throw new Error('Invalid context object.');
  const { url, sha256, size } = value;
  if (typeof url !== 'string' || !isHexKey(sha256) || !isPositiveInteger(size) || size > CONTEXT_FILE_LIMIT) {
    throw new Error('Invalid encrypted context pointer.');
  }
  const place = URL.parse(url);
  const isPath = /^\/(?:[\w-]+\/)*([\da-f]{64})(?:\.[a-z\d]{1,10})?$/.exec(place?.pathname ?? '')?.[1] === sha256;
  // the address has no user, query or fragment when origin and path are all of it
  if (!place || blossomOrigin(place.origin) + place.pathname !== url || !isPath) {
    throw new Error('Context storage must use a canonical HTTPS hash URL.');
  }
  return { url, sha256, size };
}
