import type { AccountContext } from '../../account/account-context.ts';
import type { Page } from '../../open/page.ts';
import type { PairedNode } from '../paired/paired-node.ts';
import { createHostedRelay, type HostedRelay } from './hosted-relay.ts';

/** The call relay that this computer can run for the rooms of whoever is signed in. Null in a browser. */
export function connectHostedRelay(
  { window, clock, relays, webOrigin }: Page,
  account: AccountContext,
  paired: PairedNode,
): HostedRelay | null {
  const { quendleDesktop: desktop } = window;
  if (!desktop) return null;
  return createHostedRelay({
    desktop,
    clock,
    source: webOrigin && new URL(webOrigin).host,
    context: () => ({
      ...(account.current && { participant: account.current.pubkey }),
      relays: relays.configuration('default').flatMap(({ url, read, write }) => (read && write ? url : [])),
      handPaired: paired.state !== 'none',
    }),
  });
}
