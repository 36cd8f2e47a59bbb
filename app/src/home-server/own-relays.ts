import { nodeOfEventUrl } from '../../../lib/device-link/card.ts';
import type { BrowserLink } from '../../../lib/device-link/device-link.ts';
import { openOverLink } from '../../../lib/device-link/link-socket.ts';
import type { Box } from '../../../lib/device-link/ports.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { OpenSocket } from '../../../lib/nostr/relay-client.ts';
import { normalizeRelayUrlOrText } from '../../../lib/nostr/relay-url.ts';
import type { DeviceStore } from '../records/stores.ts';
import { isEventUrl } from './permission.ts';

/** The relays of the person's own: those of paired home servers, and one that stands by itself. */
export type OwnRelays = {
  /** The relays that can be reached now, home servers first. */
  boxes(): readonly Box[];
  openSocket(box: Box): OpenSocket;
  onChange(listener: () => void): () => void;
  /** Gives the address as it is kept. Throws the sentence that is shown. */
  saveStandalone(url: string): string;
  forgetStandalone(): void;
};

const RECORD = 'quendle.standalone-vurn.v1';
const ROUTE_ID = 'standalone-vurn';

/** It needs no device link. */
export const isStandalone = ({ eventUrl }: Box): boolean => nodeOfEventUrl(eventUrl) === null;

export function createOwnRelays(
  link: Pick<BrowserLink, 'boxes' | 'openSocket' | 'onChange'>,
  store: DeviceStore,
  openSocket: OpenSocket,
): OwnRelays {
  const changes = createListeners('own relays');
  link.onChange(changes.tell);

  function standalone(): readonly Box[] {
    const eventUrl = store.get(RECORD);
    return isEventUrl(eventUrl) ? [{ routeId: ROUTE_ID, eventUrl }] : [];
  }

  return {
    boxes: () => [...link.boxes(), ...standalone()],
    openSocket: (box) => (isStandalone(box) ? openSocket : openOverLink(link, box)),
    onChange: changes.add,
    saveStandalone(text) {
      const url = normalizeRelayUrlOrText(text.trim());
      if (!url.startsWith('wss://') || !isEventUrl(url)) {
        throw new Error('Use a canonical wss:// relay URL ending in /events.');
      }
      store.set(RECORD, url);
      changes.tell();
      return url;
    },
    forgetStandalone() {
      store.remove(RECORD);
      changes.tell();
    },
  };
}
