import type { BoxResult } from '../../../../lib/mls/rooms/types.ts';
import type { VaultRefusal } from '../../../../lib/mls/vault/vault-result.ts';
import { nodeHold } from '../groups-texts.ts';
import { type Ceremony, groupsOf, openHome } from './ceremony.ts';

/** What is missing between this device and the home server of a group, or that nothing is. */
export type NodeHealth =
  | { readonly deviceReady: false; readonly refusal: VaultRefusal }
  | { readonly deviceReady: true; readonly savedRoomReady: false }
  /** False when the home server is not the installation on which the group lives. */
  | { readonly deviceReady: true; readonly capabilitiesState: 'ok'; readonly installationMatches: boolean }
  | {
      readonly deviceReady: true;
      readonly state: 'held';
      readonly reason: string;
      readonly nodeAuthentication: Exclude<BoxResult<never>, { readonly state: 'ok' }>;
    };

export async function nodeHealth(ceremony: Ceremony, routeId: string, session: string): Promise<NodeHealth> {
  const device = await ceremony.groups.custody.vault.credential(ceremony.context());
  if (!device.ok) return { deviceReady: false, refusal: device.refusal };
  const group = (await groupsOf(ceremony)).find((each) => each.session === session);
  if (!group) return { deviceReady: true, savedRoomReady: false };
  const { client } = await openHome(ceremony, routeId);
  const answer = await client.capabilities();
  if (answer.state !== 'ok') {
    return { deviceReady: true, state: 'held', reason: nodeHold(answer), nodeAuthentication: answer };
  }
  const installationMatches = answer.value.installation === group.binding.installation;
  return { deviceReady: true, capabilitiesState: 'ok', installationMatches };
}
