import type { ServerAddress } from './device-report.ts';

/** Whether a server takes a connection. Nothing is asked of it, and the connection is closed again at once. */
export function reachServer({ kind, address }: ServerAddress, signal: AbortSignal): Promise<boolean> {
  return kind === 'relay' ? reachRelay(address, signal) : reachFileServer(address, signal);
}

function reachRelay(address: string, signal: AbortSignal): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = new WebSocket(address);
    const end = (reached: boolean) => {
      socket.close();
      resolve(reached);
    };
    socket.onopen = () => end(true);
    socket.onclose = () => end(false);
    signal.addEventListener('abort', () => end(false), { once: true });
  });
}

/** `no-cors`: any answer will do, also from a server that lets pages read only its files. */
async function reachFileServer(address: string, signal: AbortSignal): Promise<boolean> {
  try {
    await fetch(address, { method: 'HEAD', mode: 'no-cors', credentials: 'omit', cache: 'no-store', signal });
    return true;
  } catch {
    return false;
  }
}
