import { readFile } from 'node:fs/promises';
import { isIP } from 'node:net';
import { isRecord, isWholeNumber } from '../../lib/check.ts';
import type { Endpoints } from '../../lib/config/endpoints.ts';
import { readEndpoints } from '../../lib/config/read-endpoints.ts';
import type { ProgramFiles } from './program-files.ts';
import type { LocalName } from './shell/shell.ts';

/** A relay and a file server on this computer: with them a program started from its source works without internet. */
export type LocalServices = {
  readonly endpoints: Endpoints;
  /** Base64 SHA-256 of the public key in the certificate that both show. */
  readonly certificate: string;
  /** The names of the two servers, which lead to them on this computer alone. */
  readonly names: readonly LocalName[];
  /** The file with the engine by which pages find home servers. It is no part of the program. */
  readonly linkEngine: string | null;
};

const HOST_NAME = /^[a-z\d.-]+$/;

export async function readLocalServices(file: string): Promise<LocalServices> {
  const value: unknown = JSON.parse(await readFile(file, 'utf8'));
  const endpoints = readEndpoints(value);
  if (!endpoints || !isRecord(value) || typeof value.certificate !== 'string') {
    throw new Error('The file of the local services is not valid');
  }
  const names = new Set(endpoints.relays.map((url) => new URL(url).hostname).filter((name) => !isIP(name)));
  const hosts = Object.entries(isRecord(value.hosts) ? value.hosts : {}).flatMap(([name, port]) =>
    HOST_NAME.test(name) && isWholeNumber(port) ? [{ name, port }] : [],
  );
  return {
    endpoints,
    certificate: value.certificate,
    names: [...[...names].map((name) => ({ name })), ...hosts],
    linkEngine: typeof value.linkEngine === 'string' ? value.linkEngine : null,
  };
}

/** The name by which pages ask for the engine. */
const ENGINE = 'web/tovrel-web/tovrel_web.js';

export const withLinkEngine = (files: ProgramFiles, engine: string): ProgramFiles => ({
  read: (name) => (name === ENGINE ? readFile(engine) : files.read(name)),
});
