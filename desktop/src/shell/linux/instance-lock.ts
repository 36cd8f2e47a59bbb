import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { constants } from 'node:fs';
import { type FileHandle, mkdir, open, rm, stat } from 'node:fs/promises';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

export type InstanceLock = {
  /** True: this process holds the folder. False: `args` went to the one that does, whose `second` got them. */
  lock(args: readonly string[], second: (args: readonly string[]) => void): Promise<boolean>;
  release(): Promise<void>;
};

const LOCK = 'instance.lock';
const SOCKET = 'instance.socket';
const LONGEST_MESSAGE = 256 * 1024;
/** How long a starting program waits for the running one to answer. */
const ANSWER_WITHIN = 10_000;
/** How long a connection may stay silent. */
const SPEAK_WITHIN = 2000;
/** The holder listens soon after it took the lock, and lets go of the lock soon after it stopped listening. */
const TRIES = 200;
const BETWEEN_TRIES = 50;
const TAKEN = 'taken';

type Held = { readonly lock: FileHandle; readonly folder: FileHandle; readonly server: Server };

/**
 * One process a folder. The lock is the system's own lock on a file, which ends with the process, however that dies.
 * The socket beside it only carries the arguments of later launches; they can hold a room's secret.
 */
export function createInstanceLock(folder: string): InstanceLock {
  const peers = new Set<Socket>();
  let held: Held | undefined;

  return {
    async lock(args, second) {
      const message = JSON.stringify(args);
      await mkdir(folder, { recursive: true, mode: 0o700 });
      for (let tries = 0; tries < TRIES; tries++) {
        const lock = await takeLock(join(folder, LOCK));
        if (lock) {
          await rm(join(folder, SOCKET), { force: true }); // left by a process that died
          held = { lock, ...(await listen(folder, peers, second)) };
          return true;
        }
        if (await handOver(folder, message)) return false;
        await delay(BETWEEN_TRIES);
      }
      throw new Error('Another process holds the profile folder but takes no messages');
    },

    async release() {
      if (!held) return;
      const { lock, folder: directory, server } = held;
      held = undefined;
      server.close(); // removes the socket
      for (const peer of peers) peer.destroy();
      await directory.close();
      await rm(join(folder, LOCK), { force: true });
      await lock.close();
    },
  };
}

/** Null while another process has it. */
async function takeLock(path: string): Promise<FileHandle | null> {
  const file = await open(path, 'a', 0o600);
  let taken = false;
  try {
    taken = (await lockFile(file)) && (await isStillAt(file, path));
    return taken ? file : null;
  } finally {
    if (!taken) await file.close();
  }
}

/** The lock belongs to the open file, which the helper shares with this process: it stays when the helper has ended. */
async function lockFile(file: FileHandle): Promise<boolean> {
  const helper = spawn('flock', ['-n', '3'], { stdio: ['ignore', 'ignore', 'ignore', file.fd] });
  const [code] = await once(helper, 'exit');
  if (code !== 0 && code !== 1) throw new Error('The profile folder cannot be locked');
  return code === 0;
}

/** The holder removes the file when it leaves, and a lock on a removed file keeps nobody out. */
async function isStillAt(file: FileHandle, path: string): Promise<boolean> {
  const [ours, there] = await Promise.all([file.stat(), stat(path).catch(() => null)]);
  return ours.ino === there?.ino;
}

async function listen(folder: string, peers: Set<Socket>, second: (args: readonly string[]) => void) {
  const directory = await openDirectory(folder);
  const server = createServer({ allowHalfOpen: true }, (peer) => {
    peers.add(peer);
    peer.once('close', () => peers.delete(peer));
    receive(peer, second);
  });
  const usual = process.umask(0o177);
  server.listen(socketIn(directory)); // makes the socket before it returns
  process.umask(usual);
  await once(server, 'listening');
  return { folder: directory, server };
}

function receive(peer: Socket, second: (args: readonly string[]) => void): void {
  const parts: Buffer[] = [];
  let size = 0;
  peer.setTimeout(SPEAK_WITHIN, () => peer.destroy());
  peer.on('error', () => peer.destroy());
  peer.on('data', (part) => {
    parts.push(part);
    size += part.length;
    if (size > LONGEST_MESSAGE) peer.destroy();
  });
  peer.once('end', () => {
    const args = readArguments(Buffer.concat(parts).toString());
    if (!args) return peer.destroy();
    second(args);
    peer.end(TAKEN);
  });
}

function readArguments(text: string): readonly string[] | null {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) && value.every((each) => typeof each === 'string') ? value : null;
  } catch {
    return null;
  }
}

/** False when nobody listens, or the listener died before it took the message. */
async function handOver(folder: string, message: string): Promise<boolean> {
  if (Buffer.byteLength(message) > LONGEST_MESSAGE) throw new Error('These arguments are too long to hand over');
  const directory = await openDirectory(folder);
  try {
    return await new Promise<boolean>((resolve, reject) => {
      let answer = '';
      const socket = createConnection(socketIn(directory));
      socket.setTimeout(ANSWER_WITHIN, () => {
        reject(new Error('Another process holds the profile folder but does not answer'));
        socket.destroy();
      });
      socket.on('data', (part) => {
        answer += part;
      });
      socket.on('error', () => resolve(false));
      socket.on('close', () => resolve(answer === TAKEN));
      socket.end(message);
    });
  } finally {
    await directory.close();
  }
}

const openDirectory = (path: string) => open(path, constants.O_RDONLY | constants.O_DIRECTORY);

/** A socket's path may have about 100 bytes; this one is short, whatever the folder's is. */
const socketIn = (directory: FileHandle) => `/proc/self/fd/${directory.fd}/${SOCKET}`;
