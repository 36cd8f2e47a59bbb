import type { OpenRoom } from '../open/open-room.ts';

const KNOWN_AFTER_MS = 3000;
const KEY_SHOWN = 8;

/** Asks whether one member's relay may see the person's address, which is hidden from the others. Gives that member, or null. */
export async function askMemberRelayConsent(room: OpenRoom, findHost: () => string | null): Promise<string | null> {
  const { session, page } = room;
  const host = await heard(room, findHost);
  if (!host || host === session.participant) return null;
  const nameOf = () => session.participants().find(({ participant }) => participant === host)?.name ?? null;
  const name = (await heard(room, nameOf)) ?? host.slice(0, KEY_SHOWN);
  const agrees = await page.dialogs.confirmInRoom(room, {
    title: `Use ${name}’s relay?`,
    message: `${name} will see your address; others won’t.`,
    confirmLabel: 'Use relay',
    cancelLabel: 'Not now',
  });
  return agrees ? host : null;
}

/** Waits a moment for the room to tell what `find` looks for. Null when it does not. */
function heard({ session, page, signal }: OpenRoom, find: () => string | null): Promise<string | null> {
  return new Promise((resolve) => {
    const done = () => {
      for (const end of ends) end();
      signal.removeEventListener('abort', done);
      resolve(find());
    };
    const look = () => find() !== null && done();
    const ends = [page.clock.later(done, KNOWN_AFTER_MS), session.onChange(look), session.descriptors.onChange(look)];
    signal.addEventListener('abort', done);
    look();
  });
}
