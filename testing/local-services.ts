import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startFiles } from './files.ts';
import { NODE_NAME, startHomeNode } from './home-node.ts';
import { ENGINE, startHomeServer } from './home-server.ts';
import { startRelay } from './relay.ts';
import { startStun } from './stun.ts';
import { keptCertificate, publicKeyHash } from './tls.ts';
import { RELAY_NAME, writeWirrelNode } from './wirrel-node-program.ts';

type Ports = { readonly relay: number; readonly files: number };

/** The node at home listens so many ports above the relay. */
const TO_NODE = 1000;
/** The home server listens so many ports above the relay. */
const TO_HOME_SERVER = 2000;
/** The node's TURN server listens so many ports above the relay. */
const TO_NODE_CALLS = 3000;

/** Rooms remember the addresses of their servers, so the first ports that were free are used ever after. */
const CHOICES: readonly Ports[] = Array.from({ length: 50 }, (_, index) => ({
  relay: 4869 + 2 * index,
  files: 4870 + 2 * index,
}));

/**
 * The relay, the file server, a node at home and a home server for programs started from this checkout, and what lets them call each other without a network.
 * What they hold lies in the folder, beside `services.json`, which tells those programs where to find them and which certificate
 * they show.
 */
export async function startLocalServices(folder: string) {
  const tls = keptCertificate(join(folder, 'certificate'));
  const portsFile = join(folder, 'ports.json');
  const remembered: Ports | null = existsSync(portsFile) ? JSON.parse(readFileSync(portsFile, 'utf8')) : null;

  const start = async (ports: Ports) => {
    const started: { close(): Promise<unknown> }[] = [];
    const keep = <Service extends { close(): Promise<unknown> }>(service: Service) => {
      started.push(service);
      return service;
    };
    const close = () => Promise.all(started.map((service) => service.close()));
    try {
      const relay = keep(await startRelay({ port: ports.relay, file: join(folder, 'events'), tls }));
      const files = keep(await startFiles({ port: ports.files, folder: join(folder, 'blobs'), tls }));
      const stun = keep(await startStun(ports.relay)); // the same number, which is free for UDP
      const atNode = { port: ports.relay + TO_NODE, turnPort: ports.relay + TO_NODE_CALLS };
      const node = keep(await startHomeNode({ ...atNode, folder: join(folder, 'home-node'), tls }));
      const home = keep(
        await startHomeServer({ port: ports.relay + TO_HOME_SERVER, folder: join(folder, 'home-server'), tls }),
      );
      return { relay, files, stun, node, home, close };
    } catch (error) {
      await close();
      throw error;
    }
  };

  for (const ports of remembered ? [remembered] : CHOICES) {
    try {
      const { relay, files, stun, node, home, close } = await start(ports);
      const description = {
        relays: [relay.url, relay.url.replace('127.0.0.1', RELAY_NAME)],
        fileServers: [files.url],
        stunServers: [stun.url],
        certificate: publicKeyHash(tls.cert),
        hosts: { [NODE_NAME]: node.port },
        homeServer: home.url,
        linkEngine: ENGINE,
      };
      writeWirrelNode(folder, import.meta.dirname, { certificate: tls.cert });
      writeFileSync(portsFile, JSON.stringify(ports), { mode: 0o600 });
      const descriptionFile = join(folder, 'services.json');
      writeFileSync(`${descriptionFile}.new`, JSON.stringify(description), { mode: 0o600 });
      renameSync(`${descriptionFile}.new`, descriptionFile); // a program may be reading the earlier one
      return { close };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    }
  }
  const taken = remembered ? `port ${remembered.relay} or ${remembered.files}` : 'every port that they could use';
  throw new Error(`The local relay and file server cannot start: another program holds ${taken}.`);
}
