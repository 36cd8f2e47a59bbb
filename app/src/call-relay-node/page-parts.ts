import { WIRREL_FRAGMENT } from '../../../lib/call-relay-node/pairing.ts';
import { part } from '../../../lib/flow/parts.ts';
import type { Page } from '../open/page.ts';
import { actingPerson } from '../open/page-parts.ts';
import { connectHostedRelay } from './hosted/connect-hosted-relay.ts';
import { createPairedNode } from './paired/paired-node.ts';
import { windowNodeRequests } from './window-requests.ts';

export const nodeRequests = part('questions to call relays', (page: Page) => windowNodeRequests(page));

export const pairedRelay = part('paired call relay', (page: Page) => {
  const { window, clock, network, dialogs, showStatus, relays } = page;
  const paired = createPairedNode({
    window,
    clock,
    network,
    dialogs,
    showStatus,
    people: actingPerson.of(page),
    ask: nodeRequests.of(page),
    openPool: () => relays.pool('default'),
  });
  window.quendleDesktop?.onWirrelPairing((fragment) => void paired.pair(fragment));
  return paired;
});

/** Null in a browser. */
export const hostedRelay = part('call relay on this computer', (page: Page) =>
  connectHostedRelay(page, actingPerson.of(page).account, pairedRelay.of(page)),
);

/** False for a link that pairs no call relay. */
export function pairByLink(page: Page, link: string): boolean {
  const { hash = '' } = URL.parse(link) ?? {};
  const isOne = hash.startsWith(WIRREL_FRAGMENT);
  if (isOne) void pairedRelay.of(page).pair(hash);
  return isOne;
}
