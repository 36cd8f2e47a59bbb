/*
 * Breaks off the replacement of a room's link after 0, 1, 2 and more writes to storage, until one
 * pass gets through whole. After each pass a new window opens the saved room from the same device.
 * It must still keep the room and be able to replace the link.
 */
import { expect, test, vi } from 'vitest';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createEndingProgram } from '../../../../testing/ending-program.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { openWindow } from '../ways-in-fixture.ts';
import { rotateRoomLink } from './replace-link.ts';

test.each([true, false])(
  'an owner who replaces a link keeps their room, wherever the program ends meanwhile (asks: %s)',
  async (asks) => {
    vi.spyOn(console, 'error').mockReturnValue();
    for (let writes = 0, isWhole = false; !isWhole; writes++) {
      const [clock, relay, device] = [createFakeClock(), createMemoryRelay(), createMemoryStore()];
      const program = createEndingProgram(device);
      const before = openWindow({ clock, relay }, { device: program.storage });
      await before.ways.start({ name: 'Choir', asks, lifetime: null }, new AbortController().signal);
      await clock.pass(3000);
      const replaces = async ({ room }: typeof before) => {
        // A broken replacement becomes false here, before the clock moves on, so its rejection is
        // handled from the start.
        const replaced = rotateRoomLink(room()).then(
          () => true,
          () => false,
        );
        await clock.pass(3000);
        return replaced;
      };
      const { roomId } = before.room().session;
      // The count begins after the room was started, so only writes from here on are cut short.
      program.endsAfter(writes);
      isWhole = await replaces(before);

      // This window gets the device itself and not program.storage, so its writes are no longer
      // limited.
      const after = openWindow({ clock, relay }, { device });
      after.ways.openSaved(roomId);
      await clock.pass(3000);
      expect([after.room().session.keepsRoom, await replaces(after)], `after ${writes} writes`).toEqual([true, true]);
    }
  },
);
