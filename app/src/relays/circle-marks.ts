import { cleanRelayUrls } from '../../../lib/nostr/relay-url.ts';
import type { DeviceStore } from '../records/stores.ts';

const KEY = 'quendle.circle.v1';

/** The relays that the person marked as boxes of their circle. Other windows mark too, so the record is read each time. */
export class CircleMarks {
  readonly #store: DeviceStore;

  constructor(store: DeviceStore) {
    this.#store = store;
  }

  has(url: string): boolean {
    return this.#read().includes(url);
  }

  /** Throws when the mark cannot be kept. */
  set(url: string, on: boolean): void {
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
