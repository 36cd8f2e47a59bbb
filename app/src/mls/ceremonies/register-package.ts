import { randomBytes, toHex, wipe } from '../../../../lib/crypto/bytes.ts';
import { decodePackageRegistration } from '../../../../lib/mls/formats/package-registration.ts';
import { Refusal } from '../account.ts';
import { HOLDS, refusedReason } from '../groups-texts.ts';
import { type Ceremony, connectHome } from './ceremony.ts';

/** For the keeper of a home server: has it keep a guest's Welcome. Gives its signed word, which goes back to whoever invites. */
export async function registerPackage(ceremony: Ceremony, routeId: string, request: Uint8Array): Promise<Uint8Array> {
  const { client, box, installation } = await connectHome(ceremony, routeId);
  const now = await nodeTime();
  const registration = decodePackageRegistration(request, now);
  if (registration.node !== box || registration.installation !== installation) throw new Refusal(HOLDS.otherPackage);
  const answer = await ceremony.consent.askRegistration(registration);
  if (answer !== 'approve') throw new Refusal(refusedReason('denied'));

  const registered = await client.registerInvitationPackageSettled(request, now);
  if (registered.state === 'ok') return registered.value.registrationReceipt;
  throw new Refusal(HOLDS.noReceipt);

  /** The home server judges by its own clock. Nothing lies in a mailbox of which nobody has heard. */
  async function nodeTime(): Promise<number> {
    const page = await client.fetch([toHex(randomBytes(32))], null);
    if (page.state !== 'ok' || page.serverTime === null) throw new Refusal(HOLDS.noNodeTime);
    for (const { envelope } of page.value.records) wipe(envelope);
    return page.serverTime;
  }
}
