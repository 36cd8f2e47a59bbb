import { type AttachmentRef, MAX_ATTACHMENTS } from '../../../../lib/chat/attachments.ts';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import { sealedLength } from '../../../../lib/files/envelope-format.ts';
import { ENVELOPE_MAX_FILE_BYTES } from '../../../../lib/files/envelope-metadata.ts';
import { sanitiseFileName } from '../../../../lib/files/file-names.ts';
import { METADATA_CLEANING_MAX_BYTES, REFUSALS } from '../cleaning/refusals.ts';
import { formatFileSize, formatMegabytes } from '../file-size.ts';
import type { HoldReason } from '../group-storage/group-storage-error.ts';
import { type FileDestination, fileServerLimit } from '../storage-plan.ts';
import type { UploadFailure } from '../upload-failure.ts';
import type { UploadProgress } from './upload-file.ts';

/** A file of a message that is being written. */
export type TrayFile = {
  /** Stays the same from when the file is chosen until its message is sent. */
  readonly source: File | AttachmentRef;
  readonly name: string;
  /** The size in bytes, or null where it is unknown. */
  readonly size: number | null;
  /** What was written, when the file was made of a text too long for a message. */
  readonly ofText?: string | undefined;
} & TrayFileState;

export type TrayFileState =
  | { readonly state: 'chosen' }
  /** It cannot go where the room's files go. */
  | { readonly state: 'refused'; readonly reason: string }
  | { readonly state: 'uploading'; readonly progress: UploadProgress }
  /** `waits`: the group's storage does not take it yet. It goes there from this device, ahead of its message. */
  | { readonly state: 'ready'; readonly attachment: AttachmentRef; readonly waits?: HoldReason | null };

export type FileTray = {
  readonly files: readonly TrayFile[];
  /** What went wrong last, and what the person can do about it. */
  readonly problem: UploadFailure | null;
};

export const EMPTY_TRAY: FileTray = { files: [], problem: null };

const TOO_MANY = `A message can carry up to ${MAX_ATTACHMENTS} files.`;

export const holdsTooMany = ({ files }: FileTray): boolean => files.length > MAX_ATTACHMENTS;
export const withTooMany = (tray: FileTray): FileTray => ({ ...tray, problem: { text: TOO_MANY } });

/** Takes all of the files, also those that cannot go, so that the tray says why; or none when they are too many. */
export function chooseFiles(tray: FileTray, files: readonly File[], destination: FileDestination): FileTray {
  if (tray.files.length + files.length > MAX_ATTACHMENTS) return withTooMany(tray);
  const chosen = files.map((given): TrayFile => {
    const file = withCleanName(given);
    return { source: file, name: file.name, size: file.size, ...standingOf(file, destination) };
  });
  return { files: [...tray.files, ...chosen], problem: null };
}

/** Cut here, a long name keeps its extension. */
function withCleanName(file: File): File {
  const { name } = sanitiseFileName(file.name);
  return name === file.name ? file : new File([file], name, { type: file.type });
}

/** Another server may take what one refused, or the other way round. */
export const judgeAgain = (tray: FileTray, destination: FileDestination): FileTray => ({
  files: tray.files.map((file) => {
    if (file.state !== 'chosen' && file.state !== 'refused') return file;
    const { source, name, size, ofText } = file;
    return { source, name, size, ofText, ...standingOf(source as File, destination) };
  }),
  problem: null,
});

function standingOf(file: File, destination: FileDestination): TrayFileState {
  const reason = refusalOf(file, destination);
  return reason ? { state: 'refused', reason } : { state: 'chosen' };
}

function refusalOf({ name, size, type }: File, destination: FileDestination): string | null {
  if (size === 0) return `${name} is empty.`;
  if (size > ENVELOPE_MAX_FILE_BYTES) {
    return `${name} is ${formatFileSize(size)}. A file can be up to ${formatMegabytes(ENVELOPE_MAX_FILE_BYTES)}.`;
  }
  if (size > METADATA_CLEANING_MAX_BYTES) return REFUSALS.size;
  const limit = fileServerLimit(destination);
  if (limit === null || sealedLength(size, name, type) <= limit || !('origin' in destination)) return null;
  return `${serverHost(destination.origin)} takes files up to ${formatMegabytes(limit)}. ${name} is ${formatFileSize(size)}.`;
}

/** Files of a message that is corrected, or was taken back: on a server already, unless `waits` says why not. */
export function withAttachments(
  tray: FileTray,
  attachments: readonly AttachmentRef[] = [],
  waits: (sha256: string) => HoldReason | null = () => null,
): FileTray {
  const files = attachments.map((attachment): TrayFile => {
    const { sha256, name = 'Encrypted file', size = null } = attachment;
    return { source: attachment, name, size, state: 'ready', attachment, waits: waits(sha256) };
  });
  return trayWith([...files, ...tray.files]);
}

export const changeFile = (tray: FileTray, source: TrayFile['source'], next: TrayFileState): FileTray => ({
  ...tray,
  files: tray.files.map((file) =>
    file.source === source ? { source, name: file.name, size: file.size, ofText: file.ofText, ...next } : file,
  ),
});

export const withoutFile = (tray: FileTray, source: TrayFile['source']): FileTray =>
  trayWith(tray.files.filter((file) => file.source !== source));

/** What has been sent is no part of the next message. */
export const withoutAttachments = (tray: FileTray, sent: readonly AttachmentRef[]): FileTray => {
  const hashes = new Set(sent.map(({ sha256 }) => sha256));
  return trayWith(tray.files.filter((file) => file.state !== 'ready' || !hashes.has(file.attachment.sha256)));
};

const trayWith = (files: FileTray['files']): FileTray => (files.length > 0 ? { files, problem: null } : EMPTY_TRAY);

/** A text too long for a message goes as a file. What it said before is gone from the tray then. */
export function attachText(tray: FileTray, text: string, now: Date, destination: FileDestination): FileTray {
  if (tray.files.some(({ ofText }) => ofText === text)) return tray;
  const others = tray.files.filter(({ ofText }) => ofText === undefined);
  const name = `message-${now.toISOString().replace(/[:.]/g, '-')}.txt`;
  const file = new File([text], name, { type: 'text/plain;charset=utf-8' });
  const { files, problem } = chooseFiles({ files: others, problem: null }, [file], destination);
  return { problem, files: files.map((each) => (each.source === file ? { ...each, ofText: text } : each)) };
}

export const readyAttachments = ({ files }: FileTray): readonly AttachmentRef[] =>
  files.flatMap((file) => (file.state === 'ready' ? [file.attachment] : []));
