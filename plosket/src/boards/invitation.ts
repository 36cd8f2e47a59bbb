import { parseEpochInvitationLink } from '../../../lib/session/kit.ts';

/** A link to a board that the person has opened here. */
export type Invitation = {
  readonly link: string;
  /** What the link calls the board. */
  readonly name: string | null;
};

/** Null for a text that is no whole link to a board. */
export function readInvitation(link: string): Invitation | null {
  try {
    return { link, name: parseEpochInvitationLink(link).name ?? null };
  } catch {
    return null;
  }
}

export const nameInLink = (link: string): string | null => readInvitation(link)?.name ?? null;
