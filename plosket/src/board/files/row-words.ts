import type { FileState } from '../../../../lib/board/files/file-row.ts';
import type { UploadFailure } from '../../../../lib/board/waiting-files/upload-failure.ts';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';

const KB = 1000;
const MB = 1000 * KB;
const GB = 1000 * MB;
/** What is more than this reads as the next unit, rounded. */
const LAST_IN_KB = 999_500;
const LAST_IN_MB = 999_500_000;
const MOST_WITH_DECIMAL = 99.95;

export const FILE_ACTIONS = { open: 'Open', download: 'Download', retry: 'Try again', remove: 'Remove' } as const;

/** For a server that is offered after another one has refused the file. */
export const sendToLabel = (origin: string): string => `Send it to ${serverHost(origin)}`;

export type FileAction = keyof typeof FILE_ACTIONS;

const WAITING = {
  'no-server': 'Waiting for a file server: this board has none yet. Only this device has the file so far.',
  offline: 'Waiting to upload. You’re offline.',
  held: 'Waiting to upload. This board isn’t sending changes right now.',
  waiting: 'Waiting to upload. Only this device has it so far.',
} as const;

const REFUSALS = {
  'too-large': 'too big for that server',
  'unsupported-type': 'it doesn’t take this kind of file',
  'payment-required': 'it asks for payment',
  'auth-refused': 'it doesn’t take uploads from this board',
  'bad-answer': 'its answer didn’t match the file, so it isn’t counted',
  'not-https': 'it isn’t an https address',
  'auth-expired-in-transfer': 'the upload may have taken longer than its permission allows',
  refused: 'it said no',
} as const;

/** The pictures that can be shown as they are. */
const SHOWN_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/avif']);

export function fileRowText(size: number, state: FileState): string {
  switch (state.kind) {
    case 'saved':
      return formatFileSize(size);
    case 'encrypting':
      return state.shown ? 'Encrypting…' : '';
    case 'queued':
      return WAITING[state.reason];
    case 'uploading': {
      const { sent, total, servers } = state;
      return `Uploading ${formatTransferProgress(sent, total)} to ${servers} ${servers === 1 ? 'server' : 'servers'}`;
    }
    case 'partial': {
      const saved = `Saved on ${state.saved} of ${state.of} servers.`;
      return state.failure ? `${saved} ${serverFailureText(state.failure)}` : saved;
    }
    case 'failed':
      return uploadFailureSummary(state.failures);
    case 'downloading':
      return `Downloading ${formatTransferProgress(state.received, state.total)}`;
    case 'gone':
      return state.servers === 1
        ? 'Couldn’t fetch this file from its file server. The server may have deleted it.'
        : `Couldn’t fetch this file from any of ${state.servers} servers. A server may have deleted it.`;
    case 'unanswered':
      return state.servers === 1
        ? 'Couldn’t fetch this file. Its file server didn’t answer.'
        : `Couldn’t fetch this file. None of its ${state.servers} servers answered.`;
    case 'unreadable':
      return 'This file can’t be opened. It doesn’t match what was attached.';
    case 'offline-download':
      return 'You’re offline. Files download once you’re back online.';
    case 'no-servers':
      return 'This file’s servers aren’t among this board’s file servers, so it isn’t fetched.';
  }
}

/** What can be done with a file, the most likely first. */
export function fileRowActions(type: string, isOnCard: boolean, state: FileState): readonly FileAction[] {
  if (!isOnCard) {
    const mayFit = state.kind === 'failed' && !isTooLargeForAll(state.failures);
    return mayFit ? ['retry', 'remove'] : ['remove'];
  }
  const viewing: readonly FileAction[] = SHOWN_TYPES.has(type) ? ['open', 'download'] : ['download'];
  if (state.kind === 'partial') return ['retry', ...viewing, 'remove'];
  if (state.kind === 'gone' || state.kind === 'unanswered') return ['retry', 'remove'];
  return [...viewing, 'remove'];
}

export const takeOffQuestion = (name: string, board: string): Question => ({
  title: `Take ${name} off this card?`,
  message: `Everyone in ${board} stops seeing it here. Anyone who downloaded it keeps their copy, and the scrambled file stays on the file servers.`,
  confirmLabel: 'Take it off',
  cancelLabel: 'Keep file',
  danger: true,
});

/** A size in thousands, as disks and systems count. */
export function formatFileSize(given: number): string {
  const bytes = Math.max(0, Math.floor(given));
  if (bytes < KB) return `${bytes} ${bytes === 1 ? 'byte' : 'bytes'}`;
  if (bytes < LAST_IN_KB) return `${Math.round(bytes / KB)} KB`;
  if (bytes >= LAST_IN_MB) return `${(bytes / GB).toFixed(1)} GB`;
  return `${(bytes / MB).toFixed(bytes / MB < MOST_WITH_DECIMAL ? 1 : 0)} MB`;
}

/** The progress of a transfer, such as "1.5 of 3.4 MB": the unit is said once. */
export function formatTransferProgress(done: number, total: number): string {
  const text = formatFileSize(total);
  const [amount = '', unit] = text.split(' ');
  const decimals = amount.includes('.') ? 1 : 0;
  if (unit === 'GB') return `${(done / GB).toFixed(1)} of ${text}`;
  if (unit === 'MB') return `${(done / MB).toFixed(decimals)} of ${text}`;
  return `${unit === 'KB' ? Math.round(done / KB) : Math.floor(done)} of ${text}`;
}

const isTooLargeForAll = (failures: readonly UploadFailure[]) =>
  failures.length > 0 && failures.every(({ reason }) => reason === 'too-large');

function uploadFailureSummary(failures: readonly UploadFailure[]): string {
  if (isTooLargeForAll(failures)) return 'Not uploaded. These file servers refused a file this big.';
  const [refusal, ...others] = failures.filter(({ reason }) => reason !== 'unavailable' && reason !== 'rate-limited');
  if (others.length > 0) return 'Not uploaded. Every file server refused it.';
  const told = refusal ?? failures.find(({ reason }) => reason === 'rate-limited');
  return `Not uploaded. ${told ? serverFailureText(told) : 'No file server answered.'}`;
}

function serverFailureText({ server, reason }: UploadFailure): string {
  const host = URL.parse(server)?.host || server;
  if (reason === 'unavailable') return `${host} didn’t answer.`;
  if (reason === 'rate-limited') return `${host} asked to wait. Trying again later.`;
  return `${host} refused it: ${REFUSALS[reason]}.`;
}
