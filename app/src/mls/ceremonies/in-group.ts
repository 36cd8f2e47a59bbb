import { randomBytes, toHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import type { RoomView } from '../../../../lib/mls/rooms/read.ts';
import { Refusal } from '../account.ts';
import { HOLDS, refusedReason } from '../groups-texts.ts';
import { activeOr, type Ceremony, custodyOf, savedGroup } from './ceremony.ts';

/** What people do in a group that is theirs. Others hear of it with the next rounds. */

const UPDATE_SECONDS = 7 * 24 * 60 * 60;
const LONGEST_TEXT = 4096;

async function custodyIn(ceremony: Ceremony, session: string) {
  const { binding } = await savedGroup(ceremony, session);
  return custodyOf(ceremony, binding.rendezvousKey);
}

export const protectedSnapshot = async (ceremony: Ceremony, session: string): Promise<RoomView> =>
  activeOr(await ceremony.groups.driver.read(await custodyIn(ceremony, session), session));

export async function queueText(ceremony: Ceremony, session: string, text: string): Promise<void> {
  if (!text || text.length > LONGEST_TEXT) throw new Refusal(HOLDS.text);
  const { driver, unconfirmed } = ceremony.groups;
  const custody = await custodyIn(ceremony, session);
  const before = unconfirmed.get(session);
  const id = before?.text === text ? before.id : toHex(randomBytes(32));
  unconfirmed.set(session, { text, id });
  activeOr(await driver.send(custody, session, id, utf8(text)));
  unconfirmed.delete(session);
}

/** Lets this device hold its leaf for another week. */
export async function updateLeaf(ceremony: Ceremony, session: string): Promise<void> {
  const { groups, signer, context, consent, now } = ceremony;
  const { vault, tellOthers } = groups.custody;
  const seen = await vault.overview(context());
  if (!seen.ok) throw new Refusal(refusedReason(seen.refusal));
  if (!seen.value) throw new Refusal(HOLDS.noDevice);
  let { credentialExpiresAt } = seen.value.device;
  if (!seen.value.isValidNow || credentialExpiresAt < now() + UPDATE_SECONDS) {
    const renewed = await vault.renew(context(), signer).finally(tellOthers);
    if (!renewed.ok) throw new Refusal(refusedReason(renewed.refusal));
    credentialExpiresAt = renewed.value.credentialExpiresAt;
  }
  const expiresAt = Math.min(now() + UPDATE_SECONDS, credentialExpiresAt);
  const custody = await custodyIn(ceremony, session);
  activeOr(await groups.driver.update(custody, session, expiresAt, consent.ask));
}

export const removeMember = async (ceremony: Ceremony, session: string, leafId: string): Promise<void> =>
  void activeOr(
    await ceremony.groups.driver.removeAdminInvitationMember(await custodyIn(ceremony, session), session, leafId),
  );

/** `commitment` stands for the admins whom the person has seen. */
export const changeRole = async (
  ceremony: Ceremony,
  session: string,
  { leafId, makeAdmin, commitment }: { leafId: string; makeAdmin: boolean; commitment: string },
): Promise<void> =>
  void activeOr(
    await ceremony.groups.driver.changeAdminRole(
      await custodyIn(ceremony, session),
      session,
      leafId,
      makeAdmin,
      commitment,
    ),
  );
