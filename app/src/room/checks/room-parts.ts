import { part } from '../../../../lib/flow/parts.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { knownPeople } from '../../people/page-parts.ts';
import { byId } from '../../shell/page-elements.ts';
import { showCheckCards } from './check-cards.tsx';
import { followKeyChecks } from './key-checks.ts';

export const keyChecks = part('key checks', (room: OpenRoom) => {
  const checks = followKeyChecks(room, knownPeople.of(room.page));
  showCheckCards(room, byId('checkRequests'), checks);
  return checks;
});
