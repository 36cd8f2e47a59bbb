import type { OpenSocket, RelaySocket } from './relay-client.ts';

/** Drops, without an error, every frame that the guard refuses at the moment of sending. */
export function guardSends(openSocket: OpenSocket, mayLeave: (frame: string) => boolean): OpenSocket {
  return (url) => {
    const socket = openSocket(url);
    const send = socket.send.bind(socket);
    socket.send = (frame) => {
      if (typeof frame === 'string' && allows(mayLeave, frame)) send(frame);
    };
    return socket;
  };
}

function allows(mayLeave: (frame: string) => boolean, frame: string): boolean {
  try {
    return mayLeave(frame);
  } catch {
    return false; // a guard that fails gives no permission
  }
}

/** Node's sockets say why a relay refused the connection. Browsers do not. */
type TellingSocket = RelaySocket & {
  on?(event: 'unexpected-response', listener: (request: unknown, response: { statusCode?: number }) => void): void;
};

const OVERLOADED = new Set([429, 503]);

/** Reports relays that are too busy to accept a connection. */
export function reportBusyRelays(openSocket: OpenSocket, onBusy: (url: string) => void): OpenSocket {
  return (url) => {
    const socket: TellingSocket = openSocket(url);
    socket.on?.('unexpected-response', (_request, { statusCode = 0 }) => {
      socket.close(); // with a listener, Node leaves it to this code to end the attempt
      if (OVERLOADED.has(statusCode)) onBusy(url);
    });
    return socket;
  };
}
