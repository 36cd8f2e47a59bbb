import type { Seconds } from '../../../../lib/flow/clock.ts';
import { Refusal } from '../account.ts';
import { HOLDS, refusedReason } from '../groups-texts.ts';
import { type Ceremony, connectHome, custodyOf, installationOf } from './ceremony.ts';

export type NewGroup = {
  readonly routeId: string;
  readonly name: string;
  /** As long as this device may hold its leaf before it has to say anew that it does. */
  readonly lifetimeSeconds: Seconds;
};

const LONGEST_NAME = 120;
const SHORTEST_SECONDS = 3600;
const LONGEST_SECONDS = 30 * 24 * 60 * 60;

/** Makes a group of this device alone, at the home server to which the route leads. Gives its session. */
export async function createGroup(ceremony: Ceremony, { routeId, name, lifetimeSeconds }: NewGroup): Promise<string> {
  const title = name.trim();
  const isLifetime = lifetimeSeconds >= SHORTEST_SECONDS && lifetimeSeconds <= LONGEST_SECONDS;
  if (!routeId || !title || title.length > LONGEST_NAME || !isLifetime) throw new Refusal(HOLDS.newGroup);

  return ceremony.withChild(async ({ receipt, current }) => {
    const { client, box: homeBox, installation, device } = await connectHome(ceremony, routeId);
    const expiresAt = ceremony.now() + lifetimeSeconds;
    if (expiresAt > device.credentialExpiresAt) throw new Refusal(HOLDS.lifetime);

    const { driver } = ceremony.groups;
    const custody = custodyOf(ceremony, receipt.rendezvousPubkey);
    const whileChild = { ...custody, current: () => custody.current() && current() };
    const options = { name: title, homeBox, installation, expiresAt };
    const created = await driver.create(whileChild, options, ceremony.consent.ask).catch((error: unknown) => {
      console.warn('Private groups: this one may not have been made:', error);
      return null;
    });
    if (created?.state === 'refused') {
      throw new Refusal(`Room creation refused (${refusedReason(created.reason)}).`);
    }
    if (created?.state !== 'active') throw new Refusal(HOLDS.creationUnconfirmed);

    const { session, generation } = created.value;
    const isSame = (await installationOf(client).catch(() => null)) === installation;
    const confirmed = await driver.confirmTransport(custody, session, { generation, homeBox, installation });
    if (!isSame || confirmed.state !== 'active') throw new Refusal(HOLDS.homeUnconfirmed);
    return session;
  });
}
