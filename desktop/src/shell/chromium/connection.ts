import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { createListeners, type Listeners } from '../../../../lib/flow/listeners.ts';
import type { Off } from '../shell.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Waiting = { resolve(result: unknown): void; reject(error: Error): void; session: string | undefined };

/** One target of the engine (a page, a worker), or the engine as a whole. */
export interface Session {
  readonly id: string | undefined;
  send<C extends keyof Commands>(method: C, ...params: Commands[C]['paramsType']): Promise<Commands[C]['returnType']>;
  on<E extends keyof Events>(event: E, listener: (...params: Events[E]) => void): Off;
}

/** The engine refused a command, or went away before it answered. */
export class EngineError extends Error {
  override name = 'EngineError';
}

/** Speaks with the engine over its debugging pipe: JSON messages, each ended by a NUL byte. */
export class Connection {
  readonly browser: Session;
  readonly closed: Promise<void>;
  #next = 1;
  #open = true;
  readonly #waiting = new Map<number, Waiting>();
  /** The listeners of each session's events, by `<session> <event>`. */
  readonly #listeners = new Map<string, Listeners<[params: unknown]>>();

  constructor(
    private readonly toEngine: Writable,
    fromEngine: Readable,
  ) {
    this.browser = this.session(undefined);
    this.closed = new Promise((resolve) => {
      const end = () => {
        // resolved first, so that callers whose commands fail now can see that the engine has gone
        resolve();
        this.#end();
      };
      fromEngine.once('close', end).once('end', end).once('error', end);
      toEngine.once('error', end);
    });
    splitMessages(fromEngine, (message) => this.#receive(message));
  }

  session(id: string | undefined): Session {
    return {
      id,
      send: (method, ...params) => this.#send(method, params[0], id) as Promise<never>,
      on: (event, listener) => this.#on(`${id ?? ''} ${event}`, listener as (params: unknown) => void),
    };
  }

  /** Fails all commands to a target that is gone: the engine answers them no more. */
  forget(session: string): void {
    for (const [id, call] of this.#waiting) if (call.session === session) this.#fail(id, 'The target is gone');
    for (const key of this.#listeners.keys()) if (key.startsWith(`${session} `)) this.#listeners.delete(key);
  }

  #send(method: string, params: unknown, sessionId: string | undefined): Promise<unknown> {
    if (!this.#open) return Promise.reject(new EngineError(`The browser engine is gone (${method})`));
    const id = this.#next++;
    this.toEngine.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return new Promise((resolve, reject) => this.#waiting.set(id, { resolve, reject, session: sessionId }));
  }

  #on(key: string, listener: (params: unknown) => void): Off {
    const listeners = this.#listeners.get(key) ?? createListeners('browser engine');
    this.#listeners.set(key, listeners);
    return listeners.add(listener);
  }

  #receive(text: string): void {
    const { id, method, params, sessionId, result, error } = JSON.parse(text);
    if (method !== undefined) {
      this.#listeners.get(`${sessionId ?? ''} ${method}`)?.tell(params);
      return;
    }
    if (error) {
      this.#fail(id, error.message);
    } else {
      this.#waiting.get(id)?.resolve(result);
      this.#waiting.delete(id);
    }
  }

  #fail(id: number, message: string): void {
    this.#waiting.get(id)?.reject(new EngineError(message));
    this.#waiting.delete(id);
  }

  #end(): void {
    this.#open = false;
    for (const id of [...this.#waiting.keys()]) this.#fail(id, 'The browser engine is gone');
  }
}

/** Parts of a long message are joined once, when its end has arrived. */
function splitMessages(stream: Readable, receive: (message: string) => void): void {
  let parts: Buffer[] = [];
  stream.on('data', (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      parts.push(data.subarray(start, end));
      const message = Buffer.concat(parts).toString();
      parts = [];
      start = end + 1;
      receive(message);
    }
    if (start < data.length) parts.push(data.subarray(start));
  });
}
