import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { noteRevokedDevice } from '../keeper/revoked-devices.ts';
import { openContext, RECEIVE_STORES, type ReceiveNeeds, type ReceiveSource } from '../receive/context.ts';
import { chargeRate } from '../receive/rates.ts';

export type RevocationResult = {
  readonly status: 'stored' | 'duplicate' | 'refused' | 'rate-dropped' | 'deferred';
  readonly reason?: string;
};

/** Hears that a member has taken back one of their devices. The board's keeper changes the key then. Takes what `BoardRelays` gave. */
export const receiveRevocation = (
  needs: ReceiveNeeds,
  event: NostrEvent,
  { epoch, relay }: ReceiveSource,
): Promise<RevocationResult> =>
  needs.session.turn([...RECEIVE_STORES, 'device'], async (turn) => {
    const { rows, counters } = turn;
    const context = await openContext(needs, turn, epoch);
    if (typeof context === 'string') return { status: 'deferred', reason: context };
    const standing = await rows.get('relays', relay);
    if (!standing?.receiverEpochs.includes(epoch)) {
      return { status: 'deferred', reason: 'authenticated epoch or relay is unavailable' };
    }
    const checked = context.check(event, true);
    if (checked.status !== 'accepted' || checked.type !== 'x') {
      return { status: 'refused', reason: 'not an authenticated current revocation' };
    }
    // the key has changed since
    if (epoch !== counters.currentEpoch) return { status: 'duplicate' };
    const { participant, device, payload } = checked;
    const { current } = context.view;
    if (!current || (current.mode === 'approve' && !current.members.includes(participant))) {
      return { status: 'deferred', reason: 'participant has no record admission' };
    }
    const { boardId } = context;
    if (!(await chargeRate(rows, boardId, { device, event }))) return { status: 'rate-dropped' };
    const target = { participant, device: tagValue(payload.rc, 'device') ?? '' };
    const isNew = await noteRevokedDevice(rows, boardId, epoch, target);
    if (isNew === false) return { status: 'refused', reason: 'revocation target bound' };
    return { status: isNew ? 'stored' : 'duplicate' };
  });
