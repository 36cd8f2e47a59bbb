import { randomBytes } from 'node:crypto';
import { constants } from 'node:fs';
import { open, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeAtomically } from '../atomic-file.ts';

/** The place at which a program that starts reaches the one that holds its folder. */
export interface MeetingPlace {
  /** Gives the holder an address to listen at. The holder calls `listening` once it does so. */
  open(): Promise<Address & { listening(): Promise<void> }>;
  /** Null while no process listens. */
  find(): Promise<Address | null>;
}

export type Address = { readonly address: string; close(): Promise<void> };

const SOCKET = 'instance.socket';
const ADDRESS = 'instance.address';

export const meetingPlace = (folder: string, platform = process.platform): MeetingPlace =>
  platform === 'linux' ? inFolder(folder) : byAddress(folder, platform);

/** A socket's path may have about 100 bytes. Linux has a short one for every file, whatever the folder's is. */
function inFolder(folder: string): MeetingPlace {
  const find = async () => {
    const directory = await open(folder, constants.O_RDONLY | constants.O_DIRECTORY);
    return { address: `/proc/self/fd/${directory.fd}/${SOCKET}`, close: () => directory.close() };
  };
  return {
    async open() {
      await rm(join(folder, SOCKET), { force: true }); // left by a process that died
      return { ...(await find()), async listening() {} };
    },
    find,
  };
}

/** On other systems the address stands in the folder. It is random, so that no other program can take it first. */
function byAddress(folder: string, platform: string): MeetingPlace {
  const file = join(folder, ADDRESS);
  return {
    async open() {
      const name = `quendle-${randomBytes(16).toString('hex')}`;
      const address = platform === 'win32' ? `\\\\.\\pipe\\${name}` : join(tmpdir(), name);
      return { address, listening: () => writeAtomically(file, address), close: () => rm(file, { force: true }) };
    },
    async find() {
      const address = await readFile(file, 'utf8').catch(() => null);
      return address ? { address, async close() {} } : null;
    },
  };
}
