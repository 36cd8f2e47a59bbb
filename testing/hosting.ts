import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { chooseHosting } from '../desktop/src/call-relay/choose-hosting.ts';
import type { KeyStorage } from '../desktop/src/shell/shell.ts';
import { certificate } from './tls.ts';
import { type WirrelNodeOptions, writeWirrelNode } from './wirrel-node-program.ts';

/** Turns each byte: enough to see what lies somewhere in the clear. */
const keys: KeyStorage = {
  available: async () => true,
  seal: async (text) => Buffer.from(text).map((byte) => byte ^ 255),
  unseal: async (data) => Buffer.from(data.map((byte) => byte ^ 255)).toString(),
};

/** The program's own hosting of a call relay, with this node program. */
export const hostingWith = (program: string, profile: string) =>
  chooseHosting({
    env: { QUENDLE_DESKTOP_WIRREL_NODE: program },
    packaged: false,
    files: { read: async () => null },
    folder: profile,
    profile,
    keys,
  });

/** Builds the stand-in for the node program into a folder. Gives the path of one that trusts the relays of the tests. */
export function buildWirrelNode(folder: string, options: Partial<WirrelNodeOptions> = {}): string {
  const bundles = join(folder, 'bundles');
  execFileSync(process.execPath, ['scripts/build-services.mjs', bundles]);
  return writeWirrelNode(folder, bundles, { certificate: certificate().cert, ...options });
}
