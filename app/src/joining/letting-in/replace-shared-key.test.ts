import { expect, test, vi } from 'vitest';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createEndingProgram } from '../../../../testing/ending-program.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { openWindow } from '../ways-in-fixture.ts';

test('an owner who replaces a room’s shared key keeps their room, wherever the program ends meanwhile', async () => {
  for (const kind of ['warn', 'error'] as const) vi.spyOn(console, kind).mockReturnValue();
  for (let writes = 0, isWhole = false; !isWhole; writes++) {
    const [clock, relay, device] = [createFakeClock(), createMemoryRelay(), createMemoryStore()];
    const program = createEndingProgram(device);
    const before = openWindow({ clock, relay }, { device: program.storage });
    await before.ways.start({ name: 'Choir', asks: false, lifetime: null }, new AbortController().signal);
    await clock.pass(3000);
    const room = before.room();
    const { roomId } = room.session;
    program.endsAfter(writes);
    const replaced = before.ways.replaceKey(room).catch(() => false);
    await clock.pass(3000);
    isWhole = await replaced;
    before.stage.show(null);
    await clock.pass(3000);

    const after = openWindow({ clock, relay }, { device });
    after.ways.openSaved(roomId);
    await clock.pass(3000);
    expect([after.stage.shown?.phase, after.stage.shown?.joined?.session.keepsRoom], `after ${writes} writes`).toEqual([
      { at: 'joined' },
      true,
    ]);
  }
});
