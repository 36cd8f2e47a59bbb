import { part } from '../../../lib/flow/parts.ts';
import { callGoingOn } from '../notifications/host.ts';
import type { Page } from '../open/page.ts';
import { windowPublicRelays } from './public-relays/window-public-relays.ts';
import { createWindowCall } from './window-call.ts';

/** The call that this window is on, in whichever room. */
export const callOfWindow = callGoingOn.by(({ window }) => createWindowCall(window.quendleDesktop));

export const publicCallRelays = part('public call relays', (page: Page) => windowPublicRelays(page));
