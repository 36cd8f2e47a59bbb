import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { Page } from '../../open/page.ts';
import type { PublicCallRelays } from './public-call-relays.ts';

/** The window's public call relays, whose code loads with the first call of this. */
export type WindowPublicRelays = () => Promise<PublicCallRelays>;

export function windowPublicRelays({ store, clock, network, relays }: Page): WindowPublicRelays {
  let loaded: Promise<PublicCallRelays> | null = null;

  async function load(): Promise<PublicCallRelays> {
    const [{ createPublicCallRelays }, { searchRelayAdverts }] = await Promise.all([
      import('./public-call-relays.ts'),
      import('./relay-search.ts'),
    ]);
    const search = (now: Seconds) => searchRelayAdverts(relays, now);
    return createPublicCallRelays({ store, clock, search, load: network.fetch });
  }

  return () => {
    loaded ??= load();
    return loaded;
  };
}
