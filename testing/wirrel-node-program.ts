import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

/** Call-relay nodes use only relays with a name. This name leads programs to the local one. */
export const RELAY_NAME = 'relay.example';

export type WirrelNodeOptions = {
  /** The certificate of the local relay, as PEM. */
  readonly certificate: string;
  /** True: the node does not end when it is asked to. */
  readonly goesOn?: boolean;
};

/**
 * Writes the stand-in for the node program as one that starts without any environment. `bundles` holds what
 * `scripts/build-services.mjs` makes. Gives its path.
 */
export function writeWirrelNode(folder: string, bundles: string, options: WirrelNodeOptions): string {
  const program = join(folder, 'wirrel-node.mjs');
  const text = `#!${process.execPath}
import { runWirrelNode } from ${JSON.stringify(pathToFileURL(join(bundles, 'wirrel-node.js')))};
await runWirrelNode(${JSON.stringify(options)});
`;
  writeFileSync(program, text, { mode: 0o700 });
  return program;
}
