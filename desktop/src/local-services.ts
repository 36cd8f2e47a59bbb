import { readFile } from 'node:fs/promises';
import { isIP } from 'node:net';
import { isRecord } from '../../lib/check.ts';
import { type Endpoints, readEndpoints } from '../../lib/config/endpoints.ts';

/** A relay and a file server on this computer: with them a program started from its source works without internet. */
export type LocalServices = {
  readonly endpoints: Endpoints;
  /** Base64 SHA-256 of the public key in the certificate that both show. */
  readonly certificate: string;
  /** By these names they are found on this computer alone. */
  readonly names: readonly string[];
};

export async function readLocalServices(file: string): Promise<LocalServices> {
  const value: unknown = JSON.parse(await readFile(file, 'utf8'));
  const endpoints = readEndpoints(value);
  if (!endpoints || !isRecord(value) || typeof value.certificate !== 'string') {
    throw new Error('The file of the local services is not valid');
  }
  const names = new Set(endpoints.relays.map((url) => new URL(url).hostname).filter((name) => !isIP(name)));
  return { endpoints, certificate: value.certificate, names: [...names] };
}
