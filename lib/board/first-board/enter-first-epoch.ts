import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { deriveInvitationId, type EpochInvitation, KINDS, parseEpochInvitationLink } from '../../session/kit.ts';
import { authoriseDevice } from '../keys/authorise-device.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import { boardScope } from '../keys/scope.ts';
import { issueSubKeyCertificate } from '../keys/signing-keys.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { readBoardRecords } from '../record/read-records.ts';
import { installBoard, judgeRecords } from '../session/install-board.ts';
import type { HeldRecord } from '../store/row-types.ts';
import { isSealedByMember } from '../wire/check-event.ts';
import type { FirstBoardNeeds } from './needs.ts';
import { type BoardWelcome, readBoardWelcome } from './welcome.ts';

const MOST_MEMBERS = 32;

const NO_LINK = 'This is no link to a board.';
const NOT_FOUND = 'Nothing was found under this link. Ask for a new one.';
const SILENT = 'Not all relays of this board answer now. Check your connection, and try again.';
const OF_ANOTHER = 'Another account has this board on this device already.';
const CHANGED = 'This link leads to the board no more. Ask for a new one.';

/** Brings the board to which a link leads onto this device, and gives its id. What is written on it comes from the others later. */
export async function enterFirstEpoch(attempt: Attempt, link: string, needs: FirstBoardNeeds): Promise<string> {
  const { person, database, clock } = needs;
  const { invitation, relays } = readLink(link);
  const { event, welcome } = await findWelcome(attempt, invitation, relays, needs);
  const { boardId, created, authority, keys, secret } = welcome;
  const here = await attempt.step(() => database.read(['boards'], (rows) => rows.ofBoard(boardId).get('boards')));
  if (here && (here.joinedPerson ?? here.creator) !== person.pubkey) throw new Error(OF_ANOTHER);
  if (here) return boardId;

  const records = await readRecords(attempt, welcome, relays, needs);
  const { body } = judgeRecords({ ...welcome, records }, nowSeconds(clock));
  if (!admits(body, link, relays, person.pubkey)) throw new Error(CHANGED);
  const { credential } = await authoriseDevice(attempt, needs);
  const { secretKey: deviceSecretKey, pubkey: device } = await attempt.step(() =>
    loadLocalIdentity(database, 'device'),
  );
  try {
    const own = { boardId, epoch: keys, deviceSecretKey };
    const { cert: certificate, signingSubKey } = await issueSubKeyCertificate(own, credential, nowSeconds(clock));
    wipe(signingSubKey);
    const entered = {
      boardId,
      person: person.pubkey,
      device,
      authority,
      created,
      keys,
      secret,
      welcomeId: event.id,
      records,
      credential,
      certificate,
    };
    await attempt.step(() => installBoard(needs, entered));
  } finally {
    wipe(deviceSecretKey);
  }
  return boardId;
}

function readLink(link: string) {
  try {
    return parseEpochInvitationLink(link);
  } catch {
    throw new Error(NO_LINK);
  }
}

async function findWelcome(
  attempt: Attempt,
  invitation: EpochInvitation,
  addresses: readonly string[],
  { openRelays, clock }: FirstBoardNeeds,
): Promise<{ readonly event: NostrEvent; readonly welcome: BoardWelcome }> {
  const relays = openRelays(addresses);
  const welcomes: NostrEvent[] = [];
  const filter = {
    kinds: [KINDS.GROUP_INVITATION],
    authors: [invitation.inviter],
    '#d': [deriveInvitationId(invitation)],
  };
  try {
    const { eosed } = await attempt.step(relays.stored([filter], (event) => void welcomes.push(event), attempt.signal));
    for (const event of welcomes) {
      const welcome = readBoardWelcome(event, invitation, nowSeconds(clock));
      if (welcome) return { event, welcome };
    }
    throw new Error(eosed.length > 0 ? NOT_FOUND : SILENT);
  } finally {
    relays.close();
  }
}

async function readRecords(
  attempt: Attempt,
  { boardId, created, authority, keys }: BoardWelcome,
  addresses: readonly string[],
  { openRelays, clock }: FirstBoardNeeds,
): Promise<readonly HeldRecord[]> {
  const anchor = { boardId, authority, created, firstHeldEpoch: 0, currentEpoch: 0, epochs: [{ keys }] };
  const scope = boardScope(keys, boardId, 'record');
  const isFromMember = (event: NostrEvent) => isSealedByMember(event, scope.key);
  const relays = openRelays(addresses, { isFromMember, signers: () => [] });
  try {
    const read = { anchor, query: relays.stored, now: nowSeconds(clock), signal: attempt.signal };
    const { records } = await attempt.step(readBoardRecords(read));
    if (records.length === 0) throw new Error(NOT_FOUND);
    return records.map(({ epoch, event }) => ({ epoch, event }));
  } finally {
    relays.close();
    wipe(scope.key);
  }
}

/** Whether the board can still be entered by this link, and by this person. */
function admits(record: BoardRecordBody, link: string, relays: readonly string[], person: string): boolean {
  const { mode, members, keep, invite } = record;
  const isMember = members.some(({ p }) => p === person);
  const hasPlace = isMember || (mode === 'link' && members.length < MOST_MEMBERS);
  return hasPlace && keep.length === 0 && invite === link && String(record.relays) === String(relays);
}
