import { spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export type TurnOptions = {
  /** Lets people in, and then passes nothing on. */
  readonly carriesNothing?: boolean;
};

/** A relay for calls on this computer, which tells nobody their own address: over it there is no direct way. */
export async function startTurn({ carriesNothing = false }: TurnOptions = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-turn-'));
  const port = await freePort();
  const login = { username: 'ann', credential: 'a secret' };
  const server = spawn(
    'turnserver',
    [
      '-n',
      '--no-cli',
      '--no-tls',
      '--no-dtls',
      '--no-stun',
      '--lt-cred-mech',
      '--realm=test',
      '--log-file=stdout',
      '--listening-ip=127.0.0.1',
      '--relay-ip=127.0.0.1',
      `--listening-port=${port}`,
      `--user=${login.username}:${login.credential}`,
      `--userdb=${folder}/users`,
      `--pidfile=${folder}/pid`,
      ...(carriesNothing ? [] : ['--allow-loopback-peers']),
    ],
    { stdio: ['ignore', 'pipe', 'ignore'] },
  );
  for await (const text of server.stdout.iterator({ destroyOnReturn: false })) {
    if (String(text).includes('DB connection success')) break;
  }
  server.stdout.resume();
  return {
    ...login,
    url: `turn:127.0.0.1:${port}`,
    async close() {
      server.kill();
      await once(server, 'exit');
      await rm(folder, { recursive: true, force: true });
    },
  };
}

async function freePort(): Promise<number> {
  const socket = createSocket('udp4').bind(0, '127.0.0.1');
  await once(socket, 'listening');
  const { port } = socket.address();
  socket.close();
  await once(socket, 'close');
  return port;
}
