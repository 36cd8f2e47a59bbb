import type { RoundResult } from '../../../../lib/mls/delivery/group-steps.ts';
import { createMlsDriverRound } from '../../../../lib/mls/delivery/round.ts';
import { Refusal } from '../account.ts';
import { HOLDS, nodeHold, phaseText, refusedReason } from '../groups-texts.ts';
import { type Ceremony, connectHome, custodyOf, savedGroup } from './ceremony.ts';
import { protectedSnapshot } from './in-group.ts';

export type RoundDone = Extract<RoundResult, { readonly state: 'done' }>;

/** Carries what a group has to say to its home server, and brings what waits there. Once: nothing goes on by itself. */
export async function runRound(ceremony: Ceremony, session: string, routeId: string): Promise<RoundDone> {
  if (!session || !routeId) throw new Refusal(HOLDS.round);
  const { groups, operation } = ceremony;
  const { binding } = await savedGroup(ceremony, session);
  const { client, box } = await connectHome(ceremony, routeId);
  if (binding.homeBox !== box) throw new Refusal(HOLDS.otherHome);

  const round = createMlsDriverRound({
    rooms: groups.driver,
    client,
    custody: custodyOf(ceremony, binding.rendezvousKey),
    session,
    // the way to the home server ends with the operation
    shutdown: async () => {},
    lock: groups.lock,
    clock: groups.clock,
  });
  operation.onClose(round.close);
  const result = await round.round();
  switch (result.state) {
    case 'done':
      return result;
    case 'offline':
      throw new Refusal(nodeHold(result.answer));
    case 'stopped':
      throw new Refusal(phaseText(await protectedSnapshot(ceremony, session)));
    case 'refused':
      throw new Refusal(refusedReason(result.reason));
    default:
      throw new Refusal(HOLDS.roundUnconfirmed);
  }
}
