import { spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { findCommand } from '../desktop/src/shell/find-browser.mjs';

export type TurnOptions = {
  /** Lets people in, and then passes nothing on. */
  readonly carriesNothing?: boolean;
  /** Takes the logins that are signed with it, as call-relay nodes hand them out, in place of its own. */
  readonly secret?: string;
};

/** A relay for calls on this computer. It does not tell callers their own address, so they find no direct way. */
export async function startTurn({ carriesNothing = false, secret }: TurnOptions = {}) {
  const port = await freePort();
  const login = { username: 'ann', credential: 'a secret' };
  const server = await startTurnServer([
    'no-stun',
    'realm=test',
    'listening-ip=127.0.0.1',
    'relay-ip=127.0.0.1',
    `listening-port=${port}`,
    ...(secret
      ? ['use-auth-secret', `static-auth-secret=${secret}`]
      : ['lt-cred-mech', `user=${login.username}:${login.credential}`]),
    ...(carriesNothing ? [] : ['allow-loopback-peers']),
  ]);
  return { ...login, url: `turn:127.0.0.1:${port}`, close: server.close };
}

export const hasTurnServer = (): boolean => process.platform === 'linux' && findCommand('turnserver') !== null;

/** Starts coturn, which ends with this process in any case. Other users cannot read its settings. */
export async function startTurnServer(settings: readonly string[], hear: (line: string) => void = () => {}) {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-turn-'));
  const file = join(folder, 'settings');
  const own = ['no-cli', 'no-tls', 'no-dtls', 'log-file=stdout', `pidfile=${folder}/pid`, `userdb=${folder}/users`];
  await writeFile(file, [...settings, ...own].join('\n'), { mode: 0o600 });
  const server = spawn('setpriv', ['--pdeathsig', 'TERM', 'turnserver', '-c', file], {
    env: { PATH: '/usr/sbin:/usr/bin:/sbin:/bin' },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const ended = once(server, 'exit').then(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  const lines = createInterface(server.stdout);
  await new Promise<void>((resolve, reject) => {
    void ended.then(() => reject(new Error('The TURN server ended at once')));
    lines.on('line', (line) => {
      if (line.includes('DB connection success')) resolve();
      hear(line);
    });
  });
  await rm(file);
  return {
    ended,
    close(): Promise<void> {
      server.kill();
      return ended;
    },
  };
}

/** For UDP. Throws when another program has the port that is wished for. */
export async function freePort(wished = 0): Promise<number> {
  const socket = createSocket('udp4').bind(wished, '127.0.0.1');
  await once(socket, 'listening');
  const { port } = socket.address();
  socket.close();
  await once(socket, 'close');
  return port;
}
