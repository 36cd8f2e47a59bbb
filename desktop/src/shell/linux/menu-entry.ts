import { mkdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { writeAtomically } from '../../atomic-file.ts';
import type { InstalledCopy } from '../../installed-copy.ts';
import { DESKTOP_ENTRY } from './desktop-entry.ts';

/** Characters that an `Exec` line takes only in quotes. */
const NEEDS_QUOTES = /[\s"'\\><~|&;$*?#()`]/;

/** The program's line in the system's menu, which also opens links with it. Null for a path that no such line can name. */
export function menuEntry({ program, icon }: { readonly program: string; readonly icon: string }): string | null {
  if (/[%\p{Cc}]/u.test(program)) return null;
  const quoted = NEEDS_QUOTES.test(program) ? `"${program.replace(/["`$\\]/g, '\\$&')}"` : program;
  return `[Desktop Entry]
Type=Application
Name=Quendle
Comment=Encrypted rooms, private chats, calls and shared boards
Exec=${escapeValue(quoted)} %u
TryExec=${escapeValue(program)}
Icon=${escapeValue(icon)}
Categories=Network;InstantMessaging;
MimeType=x-scheme-handler/quendle;
StartupNotify=true
StartupWMClass=quendle
`;
}

/** Every value of such a file is read this way, whatever it means. */
const escapeValue = (text: string) => text.replaceAll('\\', '\\\\');

/** The person's own entries. They win over those of packages. */
const ownEntry = () =>
  join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications', DESKTOP_ENTRY);

/** Puts a copy that lies in any folder into the person's menu. */
export async function enterMenu({ folder, program }: InstalledCopy, file = ownEntry()): Promise<void> {
  const entry = menuEntry({ program, icon: join(folder, 'resources', 'icon.png') });
  if (!entry) throw new Error(`No menu entry can name ${program}`);
  if ((await readFile(file, 'utf8').catch(() => '')) === entry) return;
  await mkdir(dirname(file), { recursive: true });
  await writeAtomically(file, entry);
}

/** An entry that another copy wrote would go on starting that one. */
export async function leaveMenuToPackage({ program }: InstalledCopy, file = ownEntry()): Promise<void> {
  const entry = await readFile(file, 'utf8').catch(() => '');
  const other = /^TryExec=(.*)$/m.exec(entry)?.[1];
  if (other !== undefined && other !== escapeValue(program)) await rm(file, { force: true });
}
