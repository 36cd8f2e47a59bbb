import { checkRelayUrl, cleanRelayUrls } from '../../../lib/nostr/relay-url.ts';
import type { DeviceStore } from '../records/stores.ts';

const KEY = 'quendle.circle.v1';

/**
 * Which relays are boxes of the person's circle: a message that reaches only these has not gone out into the world. The person
 * marks them, in any window, so the record is read each time; or a box has proved to be one.
 */
export class CircleMarks {
  readonly #store: DeviceStore;
  readonly #isVerified: (url: string) => boolean;

  constructor(store: DeviceStore, isVerified: (url: string) => boolean) {
    this.#store = store;
    this.#isVerified = isVerified;
  }

  /** Marked or proved. */
  has(url: string): boolean {
    return this.isMarked(url) || this.#isVerified(url);
  }

  isMarked(url: string): boolean {
    return this.#read().includes(url);
  }

  /** Throws when the address is none, or the mark cannot be kept. */
  mark(address: string, on: boolean): void {
    const url = checkRelayUrl(address);
    const others = this.#read().filter((each) => each !== url);
    this.#store.set(KEY, JSON.stringify(on ? [...others, url] : others));
  }

  #read(): readonly string[] {
    try {
      const marks: unknown = JSON.parse(this.#store.get(KEY) ?? '[]');
      return Array.isArray(marks) ? cleanRelayUrls(marks) : [];
    } catch {
      return [];
    }
  }
}
