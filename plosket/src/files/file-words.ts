import type { AttachProblem } from '../../../lib/board/files/controller.ts';
import { formatFileSize } from '../board/files/row-words.ts';

/** Why nothing can be attached. */
export const BLOCKED = {
  'not-shared':
    'Files can be attached once this board is shared. They’re encrypted here, then kept on the board’s file servers.',
  'no-servers': 'This board has no file servers yet. Add one to attach files.',
  'queue-full': 'Too many files are waiting to upload on this device. Let one finish, or take one off, then try again.',
} as const;

export const READ_ONLY = 'Files on this card aren’t downloaded on a read-only copy.';

export const noServersForMember = (board: string): string =>
  `This board has no file servers yet. Ask whoever looks after ${board} to add one.`;

export function attachProblemText(problem: AttachProblem): string {
  if (!('file' in problem)) return BLOCKED[problem.kind];
  const { name, size } = problem.file;
  switch (problem.kind) {
    case 'over-cap':
      return `${name} is ${formatFileSize(size)}. Files can be up to 100 MB.`;
    case 'empty':
      return `${name} is empty, so it wasn’t attached.`;
    case 'no-room':
      return `There isn’t room on this device to keep ${name} until it uploads.`;
    case 'not-kept':
      return `${name} couldn’t be kept on this device, so it wasn’t attached. Try again.`;
  }
}
