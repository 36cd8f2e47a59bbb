import { randomInt } from 'node:crypto';
import type { TLSSocket } from 'node:tls';
import { onTestFinished } from 'vitest';
import { BUILT_IN_ENDPOINTS } from '../lib/config/endpoints.ts';
import { startFiles } from './files.ts';
import { startServer } from './local-server.ts';
import { findsHere } from './names-here.ts';
import { startPublicRelay } from './relay.ts';
import { startSilentLine } from './silent-line.ts';
import { startStun } from './stun.ts';
import { certificate } from './tls.ts';

const [, STUN_NAME = '', STUN_PORT] = /^stun:(.+):(\d+)$/.exec(BUILT_IN_ENDPOINTS.stunServers?.[0] ?? '') ?? [];

/**
 * The servers that a fresh profile uses, as they are on a bad day: the third relay is away, and the first file server takes no
 * encrypted files. `switches` let the engine find them on this computer.
 */
export async function startPublicServers() {
  const relayNames = BUILT_IN_ENDPOINTS.relays.map((url) => new URL(url).hostname);
  const [refusing = '', taking = ''] = BUILT_IN_ENDPOINTS.fileServers.map((url) => new URL(url).hostname);
  const relays = await Promise.all(relayNames.map(() => startPublicRelay()));
  const relayHosts = relays.map(({ url }) => new URL(url).host);
  const thirdRelay = await startSilentLine(relayHosts[2] ?? '');
  const refuser = await startFiles({ name: refusing, refuse: (method) => (method === 'OPTIONS' ? undefined : 415) });
  const taker = await startFiles({ name: taking });
  // calls look an address up without its port: so this one has the usual port, at an address that no other test uses
  const stunHost = ['127', randomInt(256), randomInt(256), randomInt(2, 255)].join('.');
  const stun = await startStun(Number(STUN_PORT), stunHost);

  const dialledInVain: unknown[] = [];
  const nowhere = await startServer(0, certificate(), (_, response) => void response.writeHead(404).end());
  nowhere.server.on('secureConnection', ({ servername }: TLSSocket) => void dialledInVain.push(servername));

  onTestFinished(async () => {
    await Promise.all([...relays, thirdRelay, refuser, taker, stun, nowhere].map((server) => server.close()));
  });
  const places = new Map([
    ...relayNames.map((name, index) => [name, relayHosts[index] ?? ''] as const),
    [relayNames[2] ?? '', thirdRelay.host],
    [refusing, refuser.host],
    [taking, taker.host],
    [STUN_NAME, `${stunHost}:${STUN_PORT}`],
    [`${STUN_NAME}.`, `${stunHost}:${STUN_PORT}`], // calls put a dot at its end
    ['*.invalid', nowhere.host],
  ]);
  return {
    switches: findsHere(places),
    thirdRelay,
    fileServers: { refusing, taking },
    /** Names that nobody can own, to which a program has connected nevertheless. */
    dialledInVain: dialledInVain as readonly unknown[],
  };
}
