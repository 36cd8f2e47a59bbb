import { serverHost } from '../../../../lib/files/blossom-address.ts';
import { type FileLabel, fileFamilyLabel } from '../../../../lib/files/file-labels.ts';
import { fileExtension } from '../../../../lib/files/file-names.ts';
import { formatFileSize } from '../file-size.ts';
import { GROUP_STORAGE_NOTICES } from '../group-storage/group-storage-error.ts';
import { RETIRED_STORAGE_TEXT } from '../storage-plan.ts';
import { type DestinationNotice, fileDestinationNotice, publicServerNotice } from '../where-files-go.ts';
import type { AttachFlow } from './attach-files.ts';
import type { FileTray, TrayFile } from './file-tray.ts';

export type FileNotice = DestinationNotice & { readonly body?: string };

/** The Send button is described by it. */
export const FILE_NOTICE_ID = 'fileNotice';

const WAITS = 'Waiting for the group’s storage. The message will go once one of the group’s computers takes the file.';

/** Where the files go. A server that the person has not agreed to yet is explained to them. */
export function fileNotice(
  { files }: FileTray,
  attach: Pick<AttachFlow, 'destination' | 'lostServer'>,
): FileNotice | null {
  if (files.length === 0) return null;
  const where = attach.destination;
  switch (where.kind) {
    case 'group': {
      const waits = files.flatMap((file) => (file.state === 'ready' && file.waits) || []);
      return waits[0]
        ? { title: waits[0] === 'no-grant' ? GROUP_STORAGE_NOTICES[waits[0]] : WAITS }
        : fileDestinationNotice(where);
    }
    case 'default': {
      const warning = attach.lostServer ? `${RETIRED_STORAGE_TEXT} ` : '';
      const title = `${warning}Files you send are stored on ${serverHost(where.origin)}`;
      return { title, body: publicServerNotice(where.origin), action: 'Choose another server' };
    }
    case 'server':
      return { title: `Files you send go to ${serverHost(where.origin)}.`, action: 'Change' };
    default:
      return fileDestinationNotice(where);
  }
}

/** By what its name and the system say: nobody has looked into it yet. */
export const familyOf = ({ name, source }: TrayFile): FileLabel =>
  fileFamilyLabel({ ext: fileExtension(name), declaredType: source.type ?? '' });

/** How it stands with a file, in a few words. */
export function fileStateText(file: TrayFile): string {
  const { size } = file;
  switch (file.state) {
    case 'refused':
      return size === 0 ? 'Not uploaded' : 'Too large';
    case 'chosen':
      return size === null ? 'Not uploaded' : `${formatFileSize(size)} · Not uploaded`;
    case 'uploading':
      return `${file.progress.step}…`;
    case 'ready':
      if (file.waits) return 'Waiting';
      return size === null ? 'Ready' : formatFileSize(size);
  }
}

export const removeLabel = ({ state, name }: TrayFile): string =>
  state === 'uploading' ? `Stop and remove ${name}` : `Remove ${name}`;

/** Everything that keeps the files from going. */
export const trayProblems = ({ files, problem }: FileTray): readonly string[] => [
  ...files.flatMap((file) => (file.state === 'refused' ? file.reason : [])),
  ...(problem ? [problem.text] : []),
];
