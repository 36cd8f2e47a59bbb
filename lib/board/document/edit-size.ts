import { MAX_UPDATE_BYTES } from '../encoding/kinds.ts';

const TOO_LARGE =
  'This change is too big to share. One change can be about 1.4 MB at most. Shorten it, or make it in smaller steps.';

export class EditTooLargeError extends Error {
  override readonly name = 'EditTooLargeError';
  readonly bytes: number;
  readonly limit = MAX_UPDATE_BYTES;

  constructor(bytes: number) {
    super('Edit too large to share');
    this.bytes = bytes;
  }
}

export function assertShareableEdit(update: Uint8Array): void {
  if (update.length > MAX_UPDATE_BYTES) throw new EditTooLargeError(update.length);
}

/** Whether the edit was too large. The error may come from a worker or another window, where only its name stays. */
export const isEditTooLarge = (error: unknown): boolean =>
  (error as Partial<Error> | null | undefined)?.name === 'EditTooLargeError';

/** For the person whose edit was not kept. */
export const editFailureText = (error: unknown, otherwise: string): string =>
  isEditTooLarge(error) ? TOO_LARGE : otherwise;
