import type { PoolWork } from '../pool-work.ts';
import type { OpenSocket, RelaySocket } from '../relay-client.ts';
import { CLOSED, LOST, OPEN, OwnSocket } from './own-socket.ts';

/** Opens sockets whose dials run as tasks of the pool's work. */
export const dialAsWork =
  (openSocket: OpenSocket, work: PoolWork): OpenSocket =>
  (url) =>
    new OwnedSocket(() => openSocket(url), work);

class OwnedSocket extends OwnSocket {
  #socket: RelaySocket | null = null;
  /**
   * Ends the dial task. It does nothing before the task starts, and repeated calls are harmless
   * because a promise settles only once.
   */
  #dialled = () => {};

  constructor(open: () => RelaySocket, work: PoolWork) {
    super();
    const dial = () =>
      new Promise<void>((resolve) => {
        this.#dialled = resolve;
        // Closed while the task was still waiting: no connection is opened, and the task ends at
        // once.
        if (this.readyState === CLOSED) resolve();
        else this.#listen(open());
      });
    // An exception from `open` rejects the dial, because it is thrown inside the promise's
    // executor.
    work.run(dial).catch(() => this.#lost(LOST, 'Connection failed'));
  }

  send(frame: string): void {
    this.#socket?.send(frame);
  }

  close(code?: number, reason?: string): void {
    this.readyState = CLOSED;
    this.#dialled();
    this.#socket?.close(code, reason);
  }

  #listen(socket: RelaySocket): void {
    this.#socket = socket;
    socket.onopen = () => {
      this.readyState = OPEN;
      this.#dialled();
      this.tell('open');
    };
    socket.onmessage = ({ data }) => this.tell('message', { data });
    socket.onerror = () => this.tell('error');
    socket.onclose = ({ code, reason }) => this.#lost(code, reason);
  }

  #lost(code: number, reason: string): void {
    this.readyState = CLOSED;
    this.#dialled();
    this.tellClose(code, reason);
  }
}
