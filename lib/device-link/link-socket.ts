/*
 * Presents a link's socket through the WebSocket-like interface that the relay client uses.
 * Opening starts in the constructor, and messages that come too early are queued and delivered
 * right after the open event. Every ending goes through `#finish`, which lets only the first one
 * count.
 */
import type { OpenSocket } from '../nostr/relay-client.ts';
import { CLOSED, LOST, OPEN, OwnSocket } from '../nostr/sockets/own-socket.ts';
import type { Box, DeviceLink, LinkSocket } from './ports.ts';

/**
 * Compared with `length`, so it counts UTF-16 units, not bytes.
 */
const LONGEST_FRAME = 1_048_576;
/**
 * Eight messages are kept; a ninth before the opening ends the connection.
 */
const MOST_EARLY_FRAMES = 8;

/** Opens a socket that looks like a WebSocket and leads only to the relay of this home server. */
export const openOverLink =
  (link: Pick<DeviceLink, 'openSocket'>, box: Box): OpenSocket =>
  (url) => {
    if (url !== box.eventUrl) throw new Error('This event address is not the paired Yarnel.');
    return new SocketOverLink(link, box);
  };

class SocketOverLink extends OwnSocket {
  #socket: LinkSocket | null = null;
  /** Messages that arrived before the caller could know that the socket is open. */
  readonly #early: string[] = [];

  constructor(link: Pick<DeviceLink, 'openSocket'>, box: Box) {
    super();
    // Opening always waits at least once, so the caller can set its handlers before any event.
    void this.#open(link, box);
  }

  send(text: string): void {
    if (this.readyState !== OPEN || !this.#socket) throw new Error('Yarnel is disconnected.');
    if (typeof text !== 'string' || text.length > LONGEST_FRAME) {
      throw new Error('Tovrel accepts bounded text frames only.');
    }
    this.#socket.sendText(text);
  }

  close(): void {
    this.#finish(1000, 'Yarnel connection closed.');
  }

  async #open(link: Pick<DeviceLink, 'openSocket'>, { eventUrl, routeId }: Box): Promise<void> {
    try {
      const socket = await link.openSocket(eventUrl, routeId, {
        onText: (text) => this.#receive(text),
        onClosed: (reason) => this.#finish(LOST, reason),
      });
      // Closed while opening, when `#finish` had no socket to disconnect yet.
      if (this.readyState === CLOSED) {
        socket.disconnect();
        return;
      }
      this.#socket = socket;
    } catch (error) {
      if (this.readyState === CLOSED) return;
      console.warn('A home server could not be reached:', error);
      this.tell('error');
      this.#finish(LOST);
      return;
    }
    // Set before the event, so that a handler can send at once.
    this.readyState = OPEN;
    this.tell('open');
    for (const data of this.#early.splice(0)) this.tell('message', { data });
  }

  #receive(data: string): void {
    if (this.readyState === CLOSED) return;
    // The queue is emptied on opening, so its limit matters only before that.
    const isTooMuch = data.length > LONGEST_FRAME || this.#early.length === MOST_EARLY_FRAMES;
    if (isTooMuch) this.#finish(LOST, 'Yarnel sent more than a connection takes.');
    else if (this.readyState === OPEN) this.tell('message', { data });
    else this.#early.push(data);
  }

  #finish(code: number, reason = ''): void {
    if (this.readyState === CLOSED) return;
    // Set before disconnecting, because the link then reports the end through `onClosed`, which
    // must not close this socket a second time.
    this.readyState = CLOSED;
    this.#socket?.disconnect();
    this.tellClose(code, reason);
  }
}
