import type { Seconds } from '../../../lib/flow/clock.ts';
import type { SealedMeetingLink } from './sealed-link.ts';

/** What stands behind a code: a room's link, or one that only four words open. */
export type ResolvedCode =
  { readonly link: string } | { readonly envelope: SealedMeetingLink; readonly expires: Seconds };

/** A code that this person was given. It may expire sooner than was asked for. */
export type GivenCode = { readonly code: string; readonly expires: Seconds; readonly deleteToken: string };

/**
 * Keeps room links under short codes. All but `remove` fail with a `MeetingCodeError`, or with a `MeetingCodeNetworkError` when it
 * is not reached.
 */
export interface MeetingCodeService {
  resolve(code: string): Promise<ResolvedCode>;
  /** Makes a code for a link that the service may read. */
  create(link: string, expires: Seconds): Promise<GivenCode>;
  /** Makes a code for a link that the service may not read: the link is sealed for its code. */
  allocate(expires: Seconds): Promise<GivenCode & { readonly uploadToken: string }>;
  upload(code: string, uploadToken: string, envelope: SealedMeetingLink): Promise<void>;
  /** True once the code leads nowhere. Otherwise it has to be asked again. */
  remove(code: string, deleteToken: string): Promise<boolean>;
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

async function refuse(): Promise<never> {
  throw new MeetingCodeError('Meeting codes are not available here. Ask for the room link instead.');
}

/** Stands in where no such service runs. A code that lies elsewhere is still there. */
export const unavailableMeetingCodeService: MeetingCodeService = {
  resolve: refuse,
  create: refuse,
  allocate: refuse,
  upload: refuse,
  remove: async () => false,
};
