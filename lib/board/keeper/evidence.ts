import * as Y from 'yjs';
import { tagValue } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { readJournal } from '../epochs/journal.ts';
import { chooseRekeyWinner } from '../epochs/winner.ts';
import type { ClockSample } from '../receive/feed-types.ts';
import { isRetired } from '../receive/identities.ts';
import { buildDeviceRegistry, hearOfDevice } from '../record/registry.ts';
import type { InboxRow } from '../store/received-rows.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { checkKeeperClock } from './clock.ts';
import type { KeeperTurn } from './keeper-turn.ts';
import { KeeperRekeyRefusal } from './refusal.ts';
import { readRevokedDevices, withRevoked } from './revoked-devices.ts';
import type { KeeperEvidence } from './selection.ts';

export type GatheredEvidence = KeeperEvidence & {
  /** People of whom only edits with a date ahead have come. */
  readonly pendingFuture: readonly string[];
};

/** For what it is that an edit waits, when it may still count. */
const WAITING_WORK = new Set(['ready', 'multipart']);

/** What this device knows of those who are on the board. */
export async function gatherKeeperEvidence(
  turn: KeeperTurn,
  samples: readonly ClockSample[],
): Promise<GatheredEvidence> {
  const { rows, doc, counters, activity, current, now } = turn;
  const { person, device, epoch, rekeyCreatedAt, credential, certificate } = activity;
  if (!certificate) throw new KeeperRekeyRefusal('invalid-state', 'epoch certificate is not valid now');
  if (doc.store.pendingStructs || doc.store.pendingDs) {
    throw new KeeperRekeyRefusal('invalid-state', 'doc has pending Yjs state');
  }
  const signedAt = [
    current.body.created,
    counters.lastSignedAt ?? 0,
    current.event.created_at,
    current.sent.created_at,
  ];
  const at = checkKeeperClock({ now, signedAt, rekeyCreatedAt, person, samples });

  const revoked = await readRevokedDevices(rows, activity.boardId, epoch);
  const rowsOfRegistry = withRevoked(await rows.all('registry'), revoked);
  const isSelf = (each: { readonly participant: string; readonly device: string }) =>
    each.participant === person && each.device === device;
  const self = hearOfDevice(rowsOfRegistry.find(isSelf), {
    participant: person,
    device,
    subKey: tagValue(certificate, 'device') ?? '',
    epoch,
    at,
    credentialExpiresAt: Number(tagValue(credential, 'expiration')),
    receivedAt: at,
  });
  const { keep, members } = current.body;
  const known = [...rowsOfRegistry.filter((row) => !isSelf(row)), self];
  const registry = buildDeviceRegistry(known, { epoch, keep, members: members.map(({ p }) => p) });

  const early = await readEarlyEdits(turn);
  const isKnown = (each: EarlyEdit) => registry.some((entry) => entry.device === each.device);
  const inbox = await rows.all('inbox');
  const wholes = await rows.all('receiverWholes');
  const isRetiredOwn = ({ k, ...whole }: (typeof wholes)[number]) => whole.device === device && isRetired(k, counters);
  const isOwnWork = (row: InboxRow) => row.reason === 'own-catch-up' && !row.retiredOwn;
  const pendingWork = new Set([
    ...inbox.filter(({ reason, retiredOwn }) => WAITING_WORK.has(reason) && !retiredOwn).map((row) => row.device),
    ...wholes.filter((whole) => whole.status !== 'refused' && !isRetiredOwn(whole)).map((whole) => whole.device),
    ...early.filter(isKnown).map((each) => each.device),
  ]);
  if (inbox.some(isOwnWork) || pendingWork.has(device)) {
    throw new KeeperRekeyRefusal('inbox-pending', 'this device has unapplied work of its own');
  }

  const records = await rows.get('records', epoch);
  const { closing, priorClosings = [] } = records?.view ?? {};
  return {
    at,
    selfDevice: device,
    current: current.body,
    registry,
    docState: Y.decodeStateVector(Y.encodeStateVector(doc)),
    seen: new Map((await rows.all('seen', epoch)).map(({ clientId, hi }) => [clientId, hi])),
    clientPrefixes: new Map((await rows.all('clients')).map((row) => [row.clientId, row.devicePrefix])),
    earlierCuts: [...priorClosings, ...(closing ? [closing] : [])],
    pendingWork: [...pendingWork],
    pendingFuture: early.filter((each) => !isKnown(each) && each.epoch === epoch).map((each) => each.participant),
  };
}

type EarlyEdit = { readonly participant: string; readonly device: string; readonly epoch: number };

/** Finds the members with edits that wait until their date has come. */
async function readEarlyEdits({ rows, activity }: KeeperTurn): Promise<readonly EarlyEdit[]> {
  const { boardId } = activity;
  const early: EarlyEdit[] = [];
  for (const { event, epoch, at: now } of await rows.all('future')) {
    const held = await rows.get('epochs', epoch);
    if (!held) continue;
    const { keys, rekeyCreatedAt } = held;
    const scope = boardScope(keys, boardId, 'update');
    const expected = {
      kind: BOARD_UPDATE_KIND,
      boardId,
      epoch: keys,
      scope,
      rekeyCreatedAt,
      now,
      isVerified: true,
    } as const;
    const sent = checkBoardEvent(event, expected);
    if (sent.status === 'accepted') early.push({ participant: sent.participant, device: sent.device, epoch });
  }
  return early;
}

/**
 * Finds another rekey into the next epoch that no device can open, not even the keeper's: all others wait until there is one with a lower
 * id. Throws when there is one that can be followed.
 */
export async function findUnreadableRival(turn: KeeperTurn): Promise<string | undefined> {
  const { boardId, person, device, roomId, authority, epochKeys: parent } = turn.activity;
  const journal = await readJournal(turn, { boardId, person, device });
  const choice = chooseRekeyWinner({ candidates: journal?.rekeys ?? [], source: { roomId, authority }, parent });
  if (choice.status === 'unreadable-lower') return choice.id;
  if (choice.status === 'none') return undefined;
  throw new KeeperRekeyRefusal('competing-epoch', 'another device of the keeper has changed the key');
}
