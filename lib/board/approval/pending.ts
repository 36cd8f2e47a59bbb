import type { NostrEvent } from '../../nostr/event.ts';
import { deriveInvitationId, parseEpochInvitationLink } from '../../session/kit.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { DeviceRows } from '../store/rows.ts';
import type { ApprovalDescriptor } from '../wire/approval-messages.ts';

/** A board onto which this person has asked to come from this device. Dates are whole seconds. */
export type PendingApproval = {
  readonly id: string;
  readonly boardId: string;
  readonly person: string;
  readonly device: string;
  readonly link: string;
  readonly descriptor: ApprovalDescriptor;
  readonly status:
    | 'waiting'
    /** The key has come, and the board is still to be read from the relays. */
    | 'approved'
    | 'declined'
    | 'cancelled'
    /** The link lets no more people in, or it is no link for asking. */
    | 'ended';
  readonly changedAt: number;
  /** The ids under which the request went out, the latest last. An answer to any of them counts. */
  readonly requestIds: readonly string[];
  readonly signedAt: number;
  /** The person's word for this device, as it went out last. */
  readonly credential?: NostrEvent;
  /** An earlier question, which is taken back before this one is asked. */
  readonly takesBack?: string;
};

const rowsOf = (person: string) => `identity:approval:${person}:`;

export const approvalKey = (person: string, device: string, link: string): string =>
  `${rowsOf(person)}${device}:${deriveInvitationId(parseEpochInvitationLink(link).invitation)}`;

export const listPendingApprovals = (database: PlosketDatabase, person: string): Promise<readonly PendingApproval[]> =>
  database.read(['device'], async ({ device }) => (await device.startingWith(rowsOf(person))).map(approvalOf));

export async function readPendingApproval(device: DeviceRows, id: string): Promise<PendingApproval | null> {
  const row = await device.get(id);
  return row ? approvalOf(row) : null;
}

export const writePendingApproval = (device: DeviceRows, approval: PendingApproval): Promise<void> =>
  device.put(approval satisfies DeviceRow);

const approvalOf = (row: DeviceRow) => row as unknown as PendingApproval;
