import type { AskNode } from '../../../lib/call-relay-node/node-request.ts';
import type { Page } from '../open/page.ts';

/** Sends all requests of this window to call-relay nodes. Loads its code with the first request. */
export function windowNodeRequests({ clock, network, relays }: Page): AskNode {
  let ask: Promise<AskNode> | null = null;
  async function load(): Promise<AskNode> {
    const { wirrelRequests } = await import('../../../lib/call-relay-node/node-request.ts');
    const openSocket = (url: string) => new WebSocket(url);
    return wirrelRequests({ clock, openSocket, backoff: relays.backoff, load: network.fetch });
  }
  return async (...request) => {
    if (!network.nostr) throw new Error('This device does not use public relays now.');
    ask ??= load();
    return (await ask)(...request);
  };
}
