import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { credentialExpiry } from '../../../../lib/room/credentials/device-credential.ts';
import { formatClock } from '../../../../lib/ui/dates.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { ownCredential } from '../../records/device-records.ts';

/** A member who came in while their signer is away hears until when they can stay without it. */
export async function tellOfPass({ session, person, page, say, current }: OpenRoom): Promise<void> {
  const { account, records } = person;
  // at the start of the program it is on its way back
  await person.signerRestored;
  if (!current() || account.current || account.remembered?.pubkey !== session.participant) return;
  const pass = ownCredential(records, session.roomId, nowSeconds(page.clock));
  if (!pass) return;
  const until = formatClock(credentialExpiry(pass));
  const text = `Your Nostr signer is not connected, so you are in on this device’s pass for this room until ${until}. Reconnect before then to stay.`;
  say({ kind: 'done', text, isByTheWay: true });
}
