import type { RelaySocket } from '../lib/nostr/relay-client.ts';

/** A connection whose other end the test plays. */
export class ScriptedSocket implements RelaySocket {
  readyState: RelaySocket['readyState'] = 0;
  onopen: RelaySocket['onopen'] = null;
  onmessage: RelaySocket['onmessage'] = null;
  onclose: RelaySocket['onclose'] = null;
  onerror: RelaySocket['onerror'] = null;
  /** The frames, read. */
  // biome-ignore lint/suspicious/noExplicitAny: tests look into frames of every kind
  readonly sent: any[][] = [];
  readonly url: string;

  constructor(url: string) {
    this.url = url;
  }

  send(text: string): void {
    this.sent.push(JSON.parse(text));
  }

  close(): void {
    this.readyState = 3;
  }

  open(): void {
    this.readyState = 1;
    this.onopen?.call(this as never, {} as Event);
  }

  cut(code = 1006, reason = ''): void {
    this.readyState = 3;
    this.onclose?.call(this as never, { code, reason } as CloseEvent);
  }

  say(...frame: unknown[]): void {
    this.sayText(JSON.stringify(frame));
  }

  /** Says a text, which need not be a proper frame. */
  sayText(data: unknown): void {
    this.onmessage?.call(this as never, { data } as MessageEvent);
  }

  /** The latest request that has not been ended. */
  get request(): string {
    const ended = this.all('CLOSE').map(([, id]) => id);
    return String(this.all('REQ').findLast(([, id]) => !ended.includes(id))?.[1]);
  }

  all(type: string) {
    return this.sent.filter((frame) => frame[0] === type);
  }
}

/** Opens scripted sockets and remembers them, the first one first. */
export function scriptedSockets() {
  const opened: ScriptedSocket[] = [];
  const openSocket = (url: string): ScriptedSocket => {
    const socket = new ScriptedSocket(url);
    opened.push(socket);
    return socket;
  };
  return { opened, openSocket };
}

/** The events that the socket's owner gets, in order: the type, then what belongs to it. */
export function listenTo(socket: RelaySocket): unknown[][] {
  const told: unknown[][] = [];
  socket.onopen = () => told.push(['open']);
  socket.onmessage = ({ data }) => told.push(['message', data]);
  socket.onerror = () => told.push(['error']);
  socket.onclose = ({ code, reason, wasClean }) => told.push(['close', code, reason, wasClean]);
  return told;
}
