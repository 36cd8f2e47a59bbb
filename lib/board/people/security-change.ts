import type { KeeperChange } from '../keeper/change.ts';
import type { KeeperIntent } from '../keeper/intent.ts';
import type { KeeperTurn } from '../keeper/keeper-turn.ts';
import { readRevokedDevices } from '../keeper/revoked-devices.ts';

const DAY_SECONDS = 24 * 60 * 60;
/** How old a key has to be before it is changed for the sake of lapsed devices alone. */
const LAPSED_EPOCH_SECONDS = 30 * DAY_SECONDS;
const LAPSED_SECONDS = 7 * DAY_SECONDS;

/**
 * Whether the board needs a new key because a device has it that should not. Once a day at most: a member can revoke any number of devices,
 * also invented ones, and members who are away have to follow each change.
 */
export async function findSecurityChange(turn: KeeperTurn): Promise<KeeperChange | null> {
  const { rows, counters, activity, current, now } = turn;
  const { boardId, epoch, rekeyCreatedAt } = activity;
  if (counters.keeperRekeyHold || counters.epochEntry || counters.repairPending) return null;
  // another key would say that the keeper goes on using the board
  if (counters.closeRequested) return null;
  const intents = (await rows.all('keeperRekeys')) as readonly KeeperIntent[];
  const wasToday = intents.some(({ plan, builtAt }) => plan.security && Math.abs(now - builtAt) < DAY_SECONDS);
  if (wasToday) return null;

  const change = { kind: 'replace-link', security: true } as const;
  const revoked = await readRevokedDevices(rows, boardId, epoch);
  const deferred = intents.find((intent) => intent.epoch === epoch)?.plan.deferredDevices ?? [];
  if (revoked.size > 0 || deferred.length > 0) return change;
  if (now - (rekeyCreatedAt ?? current.body.created) < LAPSED_EPOCH_SECONDS) return null;
  const { keep } = current.body;
  const hasLapsed = (await rows.all('registry')).some(
    ({ prefix, device, credentialExpiresAt }) =>
      device !== activity.device && keep.includes(prefix) && now - credentialExpiresAt > LAPSED_SECONDS,
  );
  return hasLapsed ? change : null;
}
