import type { AccountNetwork } from '../account/network/account-network.ts';
import type { RoomRoutes } from './room-routes.ts';

const HELD =
  'Public history recovery and cleanup are held while Yarnel room permissions are selected. Withdraw the room selection first.';

type HoldNeeds = {
  readonly routes: Pick<RoomRoutes, 'permissions' | 'unreadable' | 'onChange'>;
  readonly network: Pick<AccountNetwork, 'requireNostr' | 'listen'>;
};

/**
 * For whoever reads all that public relays hold of somebody: that tells them who asks, and from where. Throws the sentence that says
 * why it may not be. `end` is told when that changes; gives the way to end the hold before.
 */
export function holdPublicHistory({ routes, network }: HoldNeeds, end: (reason: string) => void): () => void {
  function check(): void {
    network.requireNostr();
    if (routes.unreadable !== null || routes.permissions().length > 0) throw new Error(HELD);
  }
  check();
  const look = () => {
    try {
      check();
    } catch (error) {
      end((error as Error).message);
    }
  };
  const endings = [routes.onChange(look), network.listen(look)];
  return () => {
    for (const stop of endings) stop();
  };
}
