import type { RelaySocket } from '../relay-client.ts';

export const CONNECTING = 0;
export const OPEN = 1;
export const CLOSED = 3;

const NORMAL_CLOSURE = 1000;
export const LOST = 1006;

/** The interface of a WebSocket, for sockets that are not the platform's own. */
export abstract class OwnSocket implements RelaySocket {
  readyState: RelaySocket['readyState'] = CONNECTING;
  onopen: RelaySocket['onopen'] = null;
  onmessage: RelaySocket['onmessage'] = null;
  onerror: RelaySocket['onerror'] = null;
  onclose: RelaySocket['onclose'] = null;

  abstract send(frame: string): void;
  abstract close(code?: number, reason?: string): void;

  protected tell(type: 'open' | 'message' | 'error' | 'close', details: object = {}): void {
    // the platform's handlers expect its own events, of which some cannot be made everywhere
    const handler = this[`on${type}`] as ((event: object) => void) | null;
    handler?.({ type, ...details });
  }

  protected tellClose(code: number, reason: string): void {
    this.tell('close', { code, reason, wasClean: code === NORMAL_CLOSURE });
  }
}
