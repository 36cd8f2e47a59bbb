import { serverHost } from '../../../lib/files/blossom-address.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import { type FileDestination, PUBLIC_FILE_SERVERS } from './storage-plan.ts';

/** What the person should know before a file goes to this server. */
export function publicServerNotice(origin: string): string {
  const whose = PUBLIC_FILE_SERVERS.some((server) => server.origin === origin)
    ? `It’s a public server run by ${serverHost(origin)}.`
    : 'It’s the server chosen by whoever runs this copy of Quendle.';
  return (
    `${whose} Files are encrypted on this device first, so the server can’t open them, but anyone in this chat can. The ` +
    'server sees your IP address, a key made for this device, when files are sent and opened, and how big they are. It ' +
    'decides how long to keep them.'
  );
}

/** Asked before the first file goes to a server that the program only offers. */
export const publicServerQuestion = (origin: string): Question => ({
  title: `Store files you send on ${serverHost(origin)}?`,
  message: publicServerNotice(origin),
  confirmLabel: 'Store files there',
  cancelLabel: 'Not now',
});

const NOT_ON_NODE = 'Files are not available in this node room';
const TURNED_OFF = 'Files: you’ve turned uploads off on this device.';
const OFF_LINES: Readonly<Record<Extract<FileDestination, { kind: 'off' }>['reason'], string>> = {
  chosen: TURNED_OFF,
  'no-default': TURNED_OFF,
  'on-node': NOT_ON_NODE,
  'cut-off': 'Files you send reach nobody else in this room.',
};

/** The same in a line, for whoever looks at what a room is. */
export function roomFilesLine(destination: FileDestination): string | null {
  if ('origin' in destination) return `Files you send in this room go to ${serverHost(destination.origin)}.`;
  if (destination.kind === 'off') return OFF_LINES[destination.reason];
  return fileDestinationNotice(destination)?.title ?? null;
}

/** `npm start` brings a file server of its own, which no other computer finds. */
export const CUT_OFF =
  'Nobody else here could open your files: Quendle was started for this computer alone. Start it with “npm start -- --online”, or choose a file server.';

export type DestinationNotice = {
  readonly title: string;
  /** Leads to where the person chooses a server. */
  readonly action?: string;
};

/** Why files cannot go, or that they go somewhere of the group's own. Null for an ordinary server. */
export function fileDestinationNotice(destination: FileDestination): DestinationNotice | null {
  switch (destination.kind) {
    case 'off':
      if (destination.reason === 'on-node') return { title: NOT_ON_NODE };
      if (destination.reason === 'cut-off') return { title: CUT_OFF, action: 'Choose a server' };
      return destination.reason === 'chosen'
        ? { title: 'File uploads are off on this device.', action: 'Turn on file uploads' }
        : { title: 'This app has no file server set. Choose one to send files.', action: 'Choose a server' };
    case 'withdrawn':
      return { title: 'This group has no storage right now.' };
    case 'group':
      return { title: 'Files in this room go to the group’s own storage.' };
    default:
      return null;
  }
}
