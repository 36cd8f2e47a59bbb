import { ORIGIN } from '../lib/config/endpoints.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { startTestShell } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';

export type RoomToKeep = {
  readonly roomId: string;
  readonly link: string;
  /** Its messages so far, the oldest first. */
  readonly events: readonly NostrEvent[];
  /** How many of them the person has read. */
  readonly read: number;
};

/** Makes a profile in which somebody was in these rooms. To join a hundred would take most of a minute. */
export async function keepRooms(profile: string, rooms: readonly RoomToKeep[]): Promise<void> {
  const program = await startTestShell({ profile, origin: ORIGIN, pages: await buildPage('keep-rooms.browser.ts') });
  try {
    await program.main.load(`${ORIGIN}/j/`);
    for (const room of rooms) await program.evaluate(`keepRoom(${JSON.stringify(room)})`);
  } finally {
    await program.close();
  }
}
