import type { SealedMeetingLink } from './sealed-link.ts';

/** What stands behind a code: a room's link, or one that only four words open. */
export type ResolvedCode =
  { readonly link: string } | { readonly envelope: SealedMeetingLink; readonly expires: number };

/** Keeps room links under short codes. Fails with a `MeetingCodeError`, or with a `MeetingCodeNetworkError` when it is not reached. */
export interface MeetingCodeService {
  resolve(code: string): Promise<ResolvedCode>;
}

/** Its message is shown as it stands. */
export class MeetingCodeError extends Error {
  override readonly name = 'MeetingCodeError';
}

export class MeetingCodeNetworkError extends Error {
  override readonly name = 'MeetingCodeNetworkError';

  constructor() {
    super('The meeting code service could not be reached.');
  }
}

/** For as long as nobody runs one. */
export const unavailableMeetingCodeService: MeetingCodeService = {
  async resolve() {
    throw new MeetingCodeError('Meeting codes are not available here. Ask for the room link instead.');
  },
};
