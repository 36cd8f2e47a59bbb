import { hearOfDevice } from '../record/registry.ts';
import type { ArrivedPart, ReceiveContext } from './context.ts';

/** The last sign of a device is noted once in this time at most, not with each of its events. */
const NOTED_EACH_SECONDS = 3600;

type Heard = Pick<ArrivedPart, 'event' | 'participant' | 'device' | 'credentialExpiresAt'>;

/**
 * Notes the device for the list of people and for the next change of key. Members who only read are heard of by their notes alone: those
 * who stand nowhere are left behind.
 */
export async function noteDevice(
  { turn: { rows }, boardId, epoch, now }: ReceiveContext,
  { event, participant, device, credentialExpiresAt }: Heard,
): Promise<void> {
  const known = await rows.get('registry', participant, device);
  const next = hearOfDevice(known, {
    participant,
    device,
    subKey: event.pubkey,
    epoch,
    at: event.created_at,
    credentialExpiresAt,
    receivedAt: Math.floor(now / 1000),
  });
  const isKnown =
    known?.latestSubKey === next.latestSubKey &&
    known.credentialExpiresAt === next.credentialExpiresAt &&
    known.firstSeen === next.firstSeen &&
    next.lastSeen - known.lastSeen < NOTED_EACH_SECONDS;
  if (!isKnown) await rows.put('registry', { ...next, boardId });
}
