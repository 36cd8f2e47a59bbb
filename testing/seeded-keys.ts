import { vi } from 'vitest';

/** Makes all random bytes of a test repeatable, and so its keys and ids: which of two events counts may depend on these. */
export function seedKeys(random: () => number): void {
  vi.spyOn(crypto, 'getRandomValues').mockImplementation((bytes) => {
    if (bytes instanceof Uint8Array) for (let at = 0; at < bytes.length; at++) bytes[at] = random() * 256;
    return bytes;
  });
}

/** The same for random UUIDs. They count up. */
export function countUuids(): void {
  let place = 0;
  vi.spyOn(crypto, 'randomUUID').mockImplementation(() => `0-0-0-0-${`${place++}`.padStart(28, '0')}`);
}
