import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { parseEpochInvitationLink } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { readPersonCredential } from '../keys/authorise-device.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { encodeApprovalRequest } from '../wire/approval-messages.ts';
import { type PendingApproval, readPendingApproval, writePendingApproval } from './pending.ts';

type SignNeeds = {
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly deviceSecretKey: Uint8Array;
};

const MOST_IDS = 100;

/** Signs a request once more. Gives nothing when the person no longer waits, or while they do not vouch for this device. */
export async function signRequest(id: string, needs: SignNeeds): Promise<readonly NostrEvent[]> {
  const { database, clock, deviceSecretKey } = needs;
  const found = await database.read(['device'], ({ device }) => readPendingApproval(device, id));
  const approved = found && (await readPersonCredential(database, found.person, found.device, nowSeconds(clock)));
  if (!approved) return [];
  const { credential } = approved;
  return database.write(['device'], async ({ device }) => {
    const approval = await readPendingApproval(device, id);
    if (approval?.status !== 'waiting') return [];
    const { takesBack, ...rest } = approval;
    const { invitation } = parseEpochInvitationLink(approval.link);
    const signed = { invitation, deviceSecretKey, credential };
    const first = nextDate(approval, clock);
    const before = takesBack ? [encodeApprovalRequest({ ...signed, at: first, cancel: takesBack })] : [];
    // all that was signed up to then is taken back
    const at = takesBack ? first + 1 : first;
    const request = encodeApprovalRequest({ ...signed, at });
    const requestIds = [...approval.requestIds, request.id].slice(-MOST_IDS);
    await writePendingApproval(device, { ...rest, requestIds, credential, signedAt: at });
    return [...before, request];
  });
}

/** Signs the withdrawal of a request. Null when there is nothing to take back, as when no request has gone out. */
export const signTakingBack = (id: string, needs: SignNeeds): Promise<NostrEvent | null> =>
  needs.database.write(['device'], async ({ device }) => {
    const approval = await readPendingApproval(device, id);
    const cancel = approval?.requestIds.at(-1);
    if (approval?.status !== 'cancelled' || !approval.credential || !cancel) return null;
    const { invitation } = parseEpochInvitationLink(approval.link);
    const at = nextDate(approval, needs.clock);
    await writePendingApproval(device, { ...approval, signedAt: at });
    const { credential } = approval;
    return encodeApprovalRequest({ invitation, deviceSecretKey: needs.deviceSecretKey, credential, at, cancel });
  });

/** Never earlier than the last one, unless that came from a clock that was wrong. */
function nextDate({ signedAt }: PendingApproval, clock: Clock): number {
  const now = nowSeconds(clock);
  return isAhead(signedAt, now) ? now : Math.max(now, signedAt);
}
