import { toBase64url, utf8, wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { deriveEpoch, generateDeviceKeys, generateRoomSecret, parseEpochInvitationLink } from '../../session/kit.ts';
import { signBoardRecord } from '../keeper/sign-record.ts';
import { authoriseDevice } from '../keys/authorise-device.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import { issueSubKeyCertificate } from '../keys/signing-keys.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { canonicalEndpoint } from '../record/endpoints.ts';
import { type Destination, type Published, publishBoardEvent, publishWelcome } from '../relays/publish.ts';
import type { SavedBoard } from '../saved-list/board-list.ts';
import { installBoard } from '../session/install-board.ts';
import type { FirstBoardNeeds } from './needs.ts';
import { inviteToBoard } from './welcome.ts';

export type NewBoardNeeds = FirstBoardNeeds & {
  /** Those that the board may use. */
  readonly relays: readonly string[];
  /** What stands before the "#" of its link. */
  readonly linkBase: string;
};

const MOST_RELAYS = 8;

const NOT_TAKEN = 'No relay has taken the new board. Check your connection, and try again.';

export type NewBoard = {
  readonly boardId: string;
  /** By which others come in. */
  readonly link: string;
};

/** Puts a new board on the relays, and makes this device its keeper. */
export async function makeFirstBoard(attempt: Attempt, needs: NewBoardNeeds): Promise<NewBoard> {
  const { person, database, clock, openRelays, linkBase } = needs;
  const offered = needs.relays.flatMap((address) => canonicalEndpoint(address, 'relay') ?? []).slice(0, MOST_RELAYS);
  const { credential } = await authoriseDevice(attempt, needs);
  const { secretKey: deviceSecretKey, pubkey: device } = await attempt.step(() =>
    loadLocalIdentity(database, 'device'),
  );
  const { secretKey: authoritySecretKey } = generateDeviceKeys();
  const epochSecret = generateRoomSecret();
  const relays = openRelays(offered);

  /** Gives those that hold the event then. */
  async function reach(addresses: readonly string[], publish: (to: Destination) => Promise<Published>) {
    const sent = addresses.map((relay) => publish({ relays, relay, signal: attempt.signal }));
    const taken = (await attempt.step(Promise.all(sent))).flatMap(({ status, relay }) =>
      status === 'returned' ? [relay] : [],
    );
    if (taken.length === 0) throw new Error(NOT_TAKEN);
    return taken;
  }

  try {
    const boardId = crypto.randomUUID();
    const created = nowSeconds(clock);
    const epoch = deriveEpoch({ epoch: 0, secret: epochSecret });
    const { welcome, linkOver } = inviteToBoard({ authoritySecretKey, epochSecret, boardId, created });
    // a relay that is away now would keep everybody from entering: the board does without it
    const own = await reach(offered, (to) => publishWelcome({ ...to, event: welcome }));
    const link = linkOver(linkBase, own);

    const keys = { boardId, epoch, deviceSecretKey };
    const { cert: certificate, signingSubKey } = await attempt.step(() =>
      issueSubKeyCertificate(keys, credential, created),
    );
    wipe(signingSubKey);
    const body = firstRecord({ boardId, created, keeper: person.pubkey, link, relays: own });
    const { outer } = signBoardRecord({
      body,
      authoritySecretKey,
      deviceSecretKey,
      epoch,
      credential,
      certificate,
      at: created,
    });
    const bytes = utf8(JSON.stringify(outer));
    await reach(own, (to) => publishBoardEvent({ ...to, bytes }));
    const { invitation } = parseEpochInvitationLink(link);
    const authority = publicKeyOf(authoritySecretKey);
    const savedBoard: SavedBoard = {
      boardId,
      created,
      membership: {
        v: 1,
        roomId: epoch.id,
        authority,
        current: { epoch: 0, secret: toBase64url(epochSecret) },
        invitation: { v: invitation.v, bearer: toBase64url(invitation.bearer), inviter: invitation.inviter },
        authorityKey: toBase64url(authoritySecretKey),
      },
      winningRekeyId: null,
      relays: own,
    };
    const creation = { phase: 'ready', invitationLink: link, welcomeEvent: welcome, recordEvent: outer } as const;
    const made = {
      boardId,
      person: person.pubkey,
      device,
      authority,
      created,
      keys: epoch,
      secret: epochSecret,
      welcomeId: welcome.id,
      records: [{ epoch: 0, event: outer }],
      credential,
      certificate,
      keeper: { authoritySecretKey, epochZeroSecret: epochSecret, creation: { ...creation, savedBoard } },
    };
    await attempt.step(() => installBoard(needs, made));
    return { boardId, link };
  } finally {
    relays.close();
    for (const secret of [deviceSecretKey, authoritySecretKey, epochSecret]) wipe(secret);
  }
}

type FirstRecordParts = {
  readonly boardId: string;
  readonly created: number;
  readonly keeper: string;
  readonly link: string;
  readonly relays: readonly string[];
};

const firstRecord = ({ boardId, created, keeper, link, relays }: FirstRecordParts): BoardRecordBody => ({
  v: 1,
  b: boardId,
  e: 0,
  seq: 0,
  prev: null,
  created,
  keeper,
  mode: 'link',
  members: [{ p: keeper, since: created, via: 'creator' }],
  keep: [],
  frozen: null,
  invite: link,
  relays,
  servers: [],
  grace: null,
});
