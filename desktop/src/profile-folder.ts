/*
 * Picks the data folder from the command line first and otherwise from the platform's usual place,
 * working only on the values passed in.
 */
import { isAbsolute, join } from 'node:path';

const SWITCH = '--user-data-dir=';

export type ProfileQuestion = {
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly platform: string;
  readonly home: string;
};

/** The folder that holds everything this person's Quendle keeps on this computer. */
export function profileFolder({ args, env, platform, home }: ProfileQuestion): string {
  // Only the first such switch counts: if its path is relative, a later absolute one is not tried.
  const asked = args.find((argument) => argument.startsWith(SWITCH))?.slice(SWITCH.length);
  if (asked && isAbsolute(asked)) return asked;
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', 'Quendle');
  if (platform === 'win32') return join(env.APPDATA ?? join(home, 'AppData', 'Roaming'), 'Quendle');
  return join(env.XDG_CONFIG_HOME || join(home, '.config'), 'Quendle');
}
