import { messageOf } from '../../message-of.ts';
import { type SenderClock, signingDate } from '../send/sender-clock.ts';
import { KeeperRekeyRefusal } from './refusal.ts';

/** Gives the date of a change of key. Held to the same rule as edits, so that one wrong clock stops neither for good. */
export function checkKeeperClock(clock: SenderClock): number {
  try {
    return signingDate(clock);
  } catch (error) {
    throw new KeeperRekeyRefusal('clock', messageOf(error));
  }
}
