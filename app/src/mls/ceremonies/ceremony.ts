import type { Seconds } from '../../../../lib/flow/clock.ts';
import { createMlsDeliveryClient, type MlsDeliveryClient, nodeOf } from '../../../../lib/mls/delivery/client.ts';
import type { AdminInvitationContext } from '../../../../lib/mls/formats/invitation-context.ts';
import type { PackageRegistrationRequest } from '../../../../lib/mls/formats/package-registration.ts';
import type { AskInvitation } from '../../../../lib/mls/rooms/sign-invitation.ts';
import type { DriverOutcome, RoomCustody } from '../../../../lib/mls/rooms/types.ts';
import type { AskConsent } from '../../../../lib/mls/vault/consent.ts';
import type { VaultContext } from '../../../../lib/mls/vault/record-access.ts';
import type { VaultDevice } from '../../../../lib/mls/vault/vault-record.ts';
import type { EventSigner } from '../../../../lib/nostr/event.ts';
import type { RendezvousReceipt } from '../../../../lib/storage/rendezvous-vault.ts';
import { Refusal } from '../account.ts';
import { HOLDS, nodeHold, refusedReason } from '../groups-texts.ts';
import type { RoomLink } from '../link/endpoint.ts';
import type { Operation } from '../link/foreground.ts';
import type { CurrentChild } from '../rendezvous.ts';
import { type SavedGroup, savedGroups } from '../saved-groups.ts';
import type { WindowGroups } from '../window-groups.ts';

/** What the person is asked before something is signed or registered. */
export type RoomConsent = {
  readonly ask: AskConsent;
  readonly askInvitation: AskInvitation;
  /** Asks whether to trust the sender of an invitation. */
  askInviter(context: AdminInvitationContext): Promise<'approve' | 'deny'>;
  askRegistration(registration: PackageRegistrationRequest): Promise<'approve' | 'deny'>;
};

/**
 * One thing that a person does with their private groups. It ends with its operation, and throws a `Refusal` with what to say.
 */
export type Ceremony = {
  readonly groups: WindowGroups;
  readonly operation: Operation;
  readonly persona: string;
  readonly signer: EventSigner;
  /** Another one after each change of what the vault allows. */
  context(): VaultContext;
  readonly consent: RoomConsent;
  readonly link: RoomLink;
  /** Has the person’s extension hand out the key with this index. */
  provision(index: number): Promise<RendezvousReceipt>;
  /** Needs the present key of this browser for private groups, and keeps it meanwhile. */
  withChild<T>(work: (child: CurrentChild) => Promise<T>): Promise<T>;
  now(): Seconds;
};

/** A home server that has said who it is. */
export type Home = {
  readonly client: MlsDeliveryClient;
  readonly box: string;
  readonly installation: string;
  readonly device: VaultDevice;
};

/** The device of this person, which may sign. Asks their witness. */
export async function ownDevice({ groups, context }: Ceremony): Promise<VaultDevice> {
  const found = await groups.custody.vault.credential(context());
  if (found.ok) return found.value.device;
  throw new Refusal(found.refusal === 'unauthorised' ? HOLDS.noDevice : refusedReason(found.refusal));
}

export async function connectHome(ceremony: Ceremony, routeId: string): Promise<Home> {
  const device = await ownDevice(ceremony);
  const { client, box } = await openHome(ceremony, routeId);
  return { client, box, installation: await installationOf(client), device };
}

/** Everything is asked of the home server in the name of this operation, and nothing is under way any more when that has ended. */
export async function openHome(
  { groups, operation, context, consent, link }: Ceremony,
  routeId: string,
): Promise<Pick<Home, 'client' | 'box'>> {
  if (!routeId) throw new Refusal(HOLDS.noRoute);
  await link.resume();
  const route = await link.route(routeId);
  const box = nodeOf(route);
  const client = createMlsDeliveryClient({
    transport: link,
    route,
    box,
    vault: groups.custody.vault,
    context: context(),
    consent: consent.ask,
    current: operation.current,
    clock: groups.clock,
    engine: await groups.engine(),
  });
  operation.onClose(() => {
    client.invalidate();
    return client.settled();
  });
  return { client, box };
}

/** The one that the home server names now. */
export async function installationOf(client: MlsDeliveryClient): Promise<string> {
  const answer = await client.capabilities();
  if (answer.state === 'ok') return answer.value.installation;
  throw new Refusal(nodeHold(answer));
}

export const groupsOf = ({ groups, persona, operation }: Ceremony): Promise<readonly SavedGroup[]> =>
  savedGroups(groups.custody.coordinator, { persona, current: operation.current });

export async function savedGroup(ceremony: Ceremony, session: string): Promise<SavedGroup> {
  const group = (await groupsOf(ceremony)).find((each) => each.session === session);
  if (!group) throw new Refusal(HOLDS.noRoom);
  return group;
}

export const custodyOf = ({ operation, context }: Ceremony, rendezvousKey: string): RoomCustody => ({
  vault: context(),
  rendezvousKey,
  current: operation.current,
});

/** What an action on a group gives, or why it gives nothing. */
export function activeOr<T>(outcome: DriverOutcome<T>): T {
  if (outcome.state === 'active') return outcome.value;
  if (outcome.state === 'refused') throw new Refusal(refusedReason(outcome.reason));
  throw new Refusal(outcome.state === 'unknown' ? HOLDS.noRoom : HOLDS.unconfirmed);
}
