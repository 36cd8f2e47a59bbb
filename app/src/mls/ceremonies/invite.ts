import { isHexKey } from '../../../../lib/check.ts';
import type {
  ExportedInvitation,
  InvitationResponse,
  InvitationTarget,
  ResponseAction,
  ResponseReport,
} from '../../../../lib/mls/rooms/invitations.ts';
import { Refusal } from '../account.ts';
import { HOLDS, refusedReason } from '../groups-texts.ts';
import { activeOr, type Ceremony, connectHome, custodyOf, savedGroup } from './ceremony.ts';

/** Runs for one group with the key by which this device has come into it. */
async function withGroup<T>(
  ceremony: Ceremony,
  session: string,
  work: (of: { readonly custody: ReturnType<typeof custodyOf>; readonly child: Child }) => Promise<T>,
): Promise<T> {
  const { binding } = await savedGroup(ceremony, session);
  return ceremony.withChild((child) => {
    if (child.receipt.rendezvousPubkey !== binding.rendezvousKey) throw new Refusal(HOLDS.otherChild);
    return work({ custody: custodyOf(ceremony, binding.rendezvousKey), child });
  });
}

type Child = Parameters<Parameters<Ceremony['withChild']>[0]>[0];

/** What somebody tells whoever is to invite them. */
export const ownDetails = (ceremony: Ceremony, routeId: string): Promise<Omit<InvitationTarget, 'expiresAt'>> =>
  ceremony.withChild(async ({ receipt }) => {
    const { box: leafHome, device } = await connectHome(ceremony, routeId);
    return { persona: ceremony.persona, device: device.device, rendezvous: receipt.rendezvousPubkey, leafHome };
  });

export async function issueInvitation(
  ceremony: Ceremony,
  session: string,
  target: InvitationTarget,
): Promise<ExportedInvitation> {
  const { persona, device, rendezvous, leafHome } = target;
  if (![persona, device, rendezvous, leafHome].every(isHexKey)) throw new Refusal(HOLDS.guest);
  return withGroup(ceremony, session, async ({ custody }) =>
    activeOr(
      await ceremony.groups.driver.issueAdminInvitation(custody, session, target, ceremony.consent.askInvitation),
    ),
  );
}

/** The last one that this device has issued for the group. */
export async function exportInvitation(ceremony: Ceremony, session: string): Promise<ExportedInvitation> {
  const { binding } = await savedGroup(ceremony, session);
  const custody = custodyOf(ceremony, binding.rendezvousKey);
  return activeOr(await ceremony.groups.driver.exportAdminInvitation(custody, session));
}

export type Offer = {
  readonly routeId: string;
  readonly authorization: Uint8Array;
  /** As the person knows it from elsewhere. */
  readonly inviter: string;
  readonly name: string;
};

export async function acceptInvitation(
  ceremony: Ceremony,
  { routeId, authorization, inviter, name }: Offer,
): Promise<InvitationResponse> {
  if (!isHexKey(inviter)) throw new Refusal(HOLDS.noInviter);
  const { groups, consent, persona, now } = ceremony;
  return ceremony.withChild(async (child) => {
    const { box: homeBox, installation, device } = await connectHome(ceremony, routeId);
    const { context } = (await groups.engine()).inspectAdminInvitation(now(), authorization);
    const isExpected =
      context.inviterPersona === inviter &&
      context.joinerPersona === persona &&
      context.joinerHome === homeBox &&
      context.groupHome === homeBox &&
      context.groupInstallation === installation;
    if (!isExpected) throw new Refusal(HOLDS.otherInvitation);
    const { rendezvousPubkey } = child.receipt;
    if (context.joinerDevice !== device.device || context.joinerRz !== rendezvousPubkey) {
      throw new Refusal(HOLDS.otherGuest);
    }
    if ((await consent.askInviter(context)) !== 'approve') throw new Refusal(refusedReason('denied'));
    const offer = { authorization, expectedInviterPersona: inviter, homeBox, name: name.trim() };
    const custody = custodyOf(ceremony, rendezvousPubkey);
    return activeOr(await groups.driver.acceptAdminInvitation(custody, offer, child.agree, consent.ask));
  });
}

/** What this device has answered when it came into the group. */
export async function recoverResponse(ceremony: Ceremony, session: string): Promise<InvitationResponse> {
  const { binding } = await savedGroup(ceremony, session);
  const custody = custodyOf(ceremony, binding.rendezvousKey);
  return activeOr(await ceremony.groups.driver.adminInvitationResponse(custody, session));
}

/** What the inviter does with the answer of their guest. */
export const useResponse = (
  ceremony: Ceremony,
  session: string,
  { authorization, response }: { readonly authorization: Uint8Array; readonly response: Uint8Array },
  action: ResponseAction,
): Promise<ResponseReport> =>
  withGroup(ceremony, session, async ({ custody, child }) => {
    const { driver } = ceremony.groups;
    return activeOr(
      await driver.adminInvitationResponseAction(custody, session, authorization, response, child.agree, action),
    );
  });
