import { nowSeconds } from '../../../lib/flow/clock.ts';
import { GIFT_WRAP_KIND } from '../../../lib/gift-wrap/layers.ts';
import { grantAtNode } from '../../../lib/home-node/access.ts';
import { createNodeAsk, type NodeAdmission, readNodeAnswer } from '../../../lib/home-node/ask.ts';
import type { NodeRoomDescriptor } from '../../../lib/home-node/descriptor.ts';
import { isStopgap } from '../../../lib/home-node/member-grant.ts';
import { AHEAD_SECONDS } from '../../../lib/home-node/node-event.ts';
import { isClockRefused } from '../../../lib/home-node/request-error.ts';
import { type NodeRelayNeeds, openNodeRoomRelay } from '../../../lib/home-node/room-relay.ts';
import type { NodeRequestNeeds } from '../../../lib/home-node/signed-request.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { ask } from '../../../lib/room/asking/ask.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { holdEarlyEvents } from './early-events.ts';

export type AskNodeNeeds = {
  readonly relays: Omit<NodeRelayNeeds, 'allowed'>;
  readonly requests: NodeRequestNeeds;
  readonly node: NodeRoomDescriptor;
  readonly deviceSk: Uint8Array;
  /** Says whose device it is. */
  readonly credential: NostrEvent;
  readonly name: string;
  readonly signal: AbortSignal;
  /** The node has the question. */
  sent(): void;
};

const DENIED = 'This room could not be joined.';
const NOBODY =
  'Nobody has answered. Whoever keeps this room has to run Quendle to let you in: tell them, then try again.';
const AGAIN_MS = 30_000;

/** Asks whoever keeps a room on a node to let this device in. The caller wipes the secret. */
export async function askNode(needs: AskNodeNeeds): Promise<NodeAdmission> {
  const { relays, requests, node, deviceSk, credential, name, signal } = needs;
  const { clock } = relays;
  const now = nowSeconds(clock);
  const sent = createNodeAsk({ node, deviceSk, credential, name, now });
  const device = localIdentity(deviceSk);
  const relay = openNodeRoomRelay(node, device, 'ask', { ...relays, allowed: () => !signal.aborted });
  try {
    const patience = {
      clock,
      timeoutMs: (sent.expiresAt - now) * 1000,
      tooLate: () => new Error(NOBODY),
      cancel: { signal, error: () => signal.reason },
    };
    const admission = await ask<NodeAdmission>(patience, (wait) => {
      const answers = { kinds: [GIFT_WRAP_KIND], '#p': [device.pubkey], since: now - AHEAD_SECONDS };
      const early = holdEarlyEvents(clock, hear);
      function hear(event: NostrEvent): void {
        if (early.holdBack(event, event.created_at - AHEAD_SECONDS - nowSeconds(clock))) return;
        const answer = readNodeAnswer({ node, deviceSk, event, ask: sent, now: nowSeconds(clock) });
        if (answer === 'denied') wait.fail(new Error(DENIED));
        else if (answer) wait.answer(answer);
        // by this computer's clock, it may have been too old when it came
        else doubtClock();
      }
      function doubtClock(): void {
        grantAtNode({ ...requests, signal: wait.signal }, node, device).catch((error) => {
          if (isClockRefused(error)) wait.fail(error);
        });
      }
      wait.onClose(early.close);
      wait.subscribe(relay, [answers], hear);
      // any device may sign in there to ask
      const isRefused = () => relay.health()[0]?.authentication === 'failed';
      wait.send(() => relay.publish(sent.event).then(needs.sent, () => isRefused() && doubtClock()), AGAIN_MS);
    });
    const grant = isStopgap(admission.grant)
      ? await grantAtNode({ ...requests, signal }, node, device)
      : admission.grant;
    return { ...admission, grant };
  } finally {
    relay.close();
  }
}
