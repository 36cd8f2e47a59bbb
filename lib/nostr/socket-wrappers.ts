import type { OpenSocket, RelaySocket } from './relay-client.ts';

/** Sockets that drop, without an error, every frame that the guard refuses at the moment of sending. */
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
    return false; // a guard that can't tell any more is no permission
  }
}

/** Node's sockets tell why a relay did not let them in. Browsers keep it to themselves. */
type TellingSocket = RelaySocket & {
  on?(event: 'unexpected-response', listener: (request: unknown, response: { statusCode?: number }) => void): void;
};

const OVERLOADED = new Set([429, 503]);

/** Sockets that report a relay which is too busy to let anybody in. */
export function reportBusyRelays(openSocket: OpenSocket, onBusy: (url: string) => void): OpenSocket {
  return (url) => {
    const socket: TellingSocket = openSocket(url);
    socket.on?.('unexpected-response', (_request, { statusCode = 0 }) => {
      socket.close(); // whoever listens has to end the attempt
      if (OVERLOADED.has(statusCode)) onBusy(url);
    });
    return socket;
  };
}
