import { lastWordOf, openServers, type WaitingFile } from '../waiting-files/waiting-file.ts';

export type NextUpload = { readonly file: WaitingFile; readonly server: string };

/**
 * Chooses the next upload: one file goes to one server at a time. Each file gets its first copy before any gets a second one, since the
 * others see it from then on. A server may be slow or away for days: those of which `isPaused` says that they have just failed are asked
 * only for a file that no other server takes.
 */
export function nextUpload(
  files: readonly WaitingFile[],
  current: readonly string[],
  isPaused: (server: string) => boolean,
): NextUpload | null {
  for (const file of files) {
    if (file.saved.length > 0) continue;
    const open = openServers(file, current);
    const untried = open.filter((server) => !lastWordOf(file, server));
    const server = [...untried, ...open].find((each) => !isPaused(each)) ?? untried[0];
    if (server) return { file, server };
  }
  for (const file of files) {
    const server = file.saved.length > 0 && openServers(file, current).find((each) => !isPaused(each));
    if (server) return { file, server };
  }
  return null;
}
