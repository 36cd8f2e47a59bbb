import { once } from 'node:events';
import { constants } from 'node:fs';
import { type FileHandle, mkdir, open } from 'node:fs/promises';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { lockFile } from '../lock-file.ts';
import { type Address, type MeetingPlace, meetingPlace } from './meeting-place.ts';

export type InstanceLock = {
  /** True: this process holds the folder. False: `args` went to the one that does, whose `second` got them. */
  lock(args: readonly string[], second: (args: readonly string[]) => void): Promise<boolean>;
  release(): Promise<void>;
};

const LOCK = 'instance.lock';
const LONGEST_MESSAGE = 256 * 1024;
/** How long a starting program waits for the running one to answer. */
const ANSWER_WITHIN = 10_000;
/** How long a connection may stay silent. */
const SPEAK_WITHIN = 2000;
/** The holder listens soon after it took the lock, and lets go of the lock soon after it stopped listening. */
const TRIES = 200;
const BETWEEN_TRIES = 50;
/** Some systems end a connection for both sides at once: so a line feed ends what one side says. */
const END = '\n';
const TAKEN = `taken${END}`;

type Held = { readonly lock: FileHandle; readonly place: Address; readonly server: Server };

/**
 * One process a folder. The lock is the system's own lock on a file, which ends with the process, however that dies.
 * The connection only carries the arguments of later launches; they can hold a room's secret.
 */
export function createInstanceLock(folder: string, meeting = meetingPlace(folder)): InstanceLock {
  const peers = new Set<Socket>();
  let held: Held | undefined;

  return {
    async lock(args, second) {
      const message = JSON.stringify(args) + END;
      await mkdir(folder, { recursive: true, mode: 0o700 });
      for (let tries = 0; tries < TRIES; tries++) {
        const lock = await takeLock(join(folder, LOCK));
        if (lock) {
          held = { lock, ...(await listen(meeting, peers, second)) };
          return true;
        }
        if (await handOver(meeting, message)) return false;
        await delay(BETWEEN_TRIES);
      }
      throw new Error('Another process holds the profile folder but takes no messages');
    },

    async release() {
      if (!held) return;
      const { lock, place, server } = held;
      held = undefined;
      server.close(); // removes the socket
      for (const peer of peers) peer.destroy();
      await place.close();
      await lock.close();
    },
  };
}

/** Flags that open a file for one process alone. Node has no names for them, and Linux has no such flags. */
const ALONE: Readonly<Record<string, { readonly flags: number; readonly taken: string }>> = {
  win32: { flags: 0x10000000, taken: 'EBUSY' },
  darwin: { flags: 0x20 | constants.O_NONBLOCK, taken: 'EAGAIN' },
};

/** Null while another process has the lock. The file is never removed: two processes could each lock one then. */
async function takeLock(path: string, alone = ALONE[process.platform]): Promise<FileHandle | null> {
  if (alone) {
    try {
      return await open(path, constants.O_RDWR | constants.O_CREAT | alone.flags, 0o600);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === alone.taken) return null;
      throw error;
    }
  }
  const file = await open(path, 'a', 0o600);
  let taken = false;
  try {
    taken = await lockFile(file);
    return taken ? file : null;
  } finally {
    if (!taken) await file.close();
  }
}

async function listen(meeting: MeetingPlace, peers: Set<Socket>, second: (args: readonly string[]) => void) {
  const place = await meeting.open();
  const server = createServer((peer) => {
    peers.add(peer);
    peer.once('close', () => peers.delete(peer));
    receive(peer, second);
  });
  const usual = process.umask(0o177);
  server.listen(place.address); // makes the socket before it returns
  process.umask(usual);
  await once(server, 'listening');
  await place.listening();
  return { place, server };
}

function receive(peer: Socket, second: (args: readonly string[]) => void): void {
  const parts: Buffer[] = [];
  let size = 0;
  peer.setTimeout(SPEAK_WITHIN, () => peer.destroy());
  peer.on('error', () => peer.destroy());
  peer.on('data', function take(part: Buffer) {
    parts.push(part);
    size += part.length;
    if (size > LONGEST_MESSAGE) return peer.destroy();
    if (!part.includes(END)) return;
    peer.off('data', take);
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

/** False when no process listens, or when it died before it took the message. */
async function handOver(meeting: MeetingPlace, message: string): Promise<boolean> {
  if (Buffer.byteLength(message) > LONGEST_MESSAGE) throw new Error('These arguments are too long to hand over');
  const place = await meeting.find();
  if (!place) return false;
  try {
    return await new Promise<boolean>((resolve, reject) => {
      let answer = '';
      const socket = createConnection(place.address);
      socket.setTimeout(ANSWER_WITHIN, () => {
        reject(new Error('Another process holds the profile folder but does not answer'));
        socket.destroy();
      });
      socket.on('data', (part) => {
        answer += part;
      });
      socket.on('error', () => resolve(false));
      socket.on('close', () => resolve(answer === TAKEN));
      socket.write(message);
    });
  } finally {
    await place.close();
  }
}
