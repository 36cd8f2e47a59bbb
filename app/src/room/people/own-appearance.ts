import type { OpenRoom } from '../../open/open-room.ts';

/** As whom the person is in the room. `isGuest`: with a key that nobody knows from elsewhere. */
export function appearanceIn({ session, person }: OpenRoom): {
  readonly name: string | null;
  readonly isGuest: boolean;
} {
  const own = session.participants().find(({ participant }) => participant === session.participant);
  return { name: own?.name ?? null, isGuest: person.account.remembered?.pubkey !== session.participant };
}
