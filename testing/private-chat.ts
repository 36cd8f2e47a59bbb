import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { startPerson } from './person.ts';

type Person = Awaited<ReturnType<typeof startPerson>>;

/** Both sign in and meet in the room "Choir", out of which Ann writes to Ben alone. */
export async function beginPrivateChat(ann: Person, ben: Person): Promise<void> {
  await Promise.all([ann, ben].map((each) => each.signsIn(nsecEncode(generateSecretKey()))));
  await ben.clicks('People');
  await ben.clicks('Set up');
  await ben.clicks('Save');
  await ben.sees('Your Nostr inbox relays were published.');
  await ben.clicks('Close');
  await ben.clicks('Chats');
  await ann.startsRoom('Ann', 'Choir');
  await ben.opens(await ann.invites());
  await ben.fills('Your name', 'Ben');
  await ben.clicks('Continue with your Nostr account');
  await ann.sees('Ben came in.');
  await ann.clicks('Room info');
  await ann.clicks('View details for Ben');
  await ann.clicks('Message privately');
  await ann.write('Only for you');
  await ben.clicks('People');
  await ben.clicks('Accept');
  await ben.sees('Only for you');
}
