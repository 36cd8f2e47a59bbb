import type { ProgramFiles } from '../program-files.ts';
import type { KeyStorage } from '../shell/shell.ts';
import { packagedNode, triedNode } from './node-program.ts';
import type { RelayHosting } from './relay-hosting.ts';

export type HostingNeeds = {
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly packaged: boolean;
  readonly files: ProgramFiles;
  /** The folder with the node program, and the files that other programs open. */
  readonly folder: string;
  readonly profile: string;
  readonly keys: KeyStorage;
};

type MakeHosting = (changed: () => void) => RelayHosting;

/** Undefined where this computer cannot host a call relay. The person is offered none then, and its code is not loaded. */
export async function chooseHosting(needs: HostingNeeds): Promise<MakeHosting | undefined> {
  const { env, packaged, files, folder, profile, keys } = needs;
  if (!packaged && env.QUENDLE_DESKTOP_RELAY_PREVIEW) {
    const { createPreviewHost, readRelayPreview } = await import('./preview-host.ts');
    const preview = readRelayPreview(env);
    if (preview) return (changed) => createPreviewHost(preview, changed);
  }
  if (env.QUENDLE_DESKTOP_RELAY === 'off') return undefined;
  const program = packaged
    ? await packagedNode(files, folder)
    : await triedNode(env.QUENDLE_DESKTOP_WIRREL_NODE, folder);
  if (!program) return undefined;
  const { startHosting } = await import('./start-hosting.ts');
  return (changed) => startHosting({ profile, keys, program, changed });
}
