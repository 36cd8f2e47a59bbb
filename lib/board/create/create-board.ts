import { wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import { deriveEpoch, generateDeviceKeys, generateRoomSecret } from '../../session/kit.ts';
import type { BoardDocument } from '../document/board-document.ts';
import { installBoard } from '../join/install-board.ts';
import { authoriseDevice } from '../keys/authorise-device.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import type { AlsoWritten, BoardPerson } from '../ports.ts';
import { canonicalEndpoint } from '../record/endpoints.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import { signGenesis } from './genesis.ts';
import { buildSeed, writeStarterBoard } from './seed.ts';

export type CreateNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  /** Where the board is to lie once it is shared. */
  readonly relays: readonly string[];
  readonly servers?: readonly string[];
  /** What stands before the "#" of the board's link. */
  readonly linkBase: string;
};

export type NewBoard = {
  readonly name: string;
  readonly template?: string;
  /** The content of the board in place of a template, as for an import. */
  readonly content?: {
    readonly boardId: string;
    fill(board: BoardDocument): void;
    /** Kept together with the board, or neither is. */
    readonly also: AlsoWritten;
  };
};

const MOST_ENDPOINTS = 8;

/**
 * Makes a board on this device, with this person as its keeper, and gives its id. That needs no network: only this device has the board.
 */
export async function createOwnedBoard(
  attempt: Attempt,
  { name, template, content }: NewBoard,
  needs: CreateNeeds,
): Promise<string> {
  const { person, database, clock, linkBase } = needs;
  const { credential } = await authoriseDevice(attempt, needs);
  const { secretKey: deviceSecretKey, pubkey: device } = await attempt.step(() =>
    loadLocalIdentity(database, 'device'),
  );
  const { secretKey: authoritySecretKey } = generateDeviceKeys();
  const epochZeroSecret = generateRoomSecret();
  try {
    const boardId = content?.boardId ?? crypto.randomUUID();
    const created = nowSeconds(clock);
    const fill =
      content?.fill ?? ((board) => writeStarterBoard(board, { boardId, name, ...(template && { template }) }));
    const seed = buildSeed({ boardId, device, createdAt: created * 1000, fill });
    const { certificate, ...genesis } = await attempt.step(
      signGenesis({
        boardId,
        name,
        created,
        keeper: person.pubkey,
        credential,
        authoritySecretKey,
        epochZeroSecret,
        deviceSecretKey,
        relays: endpoints(needs.relays, 'relay'),
        servers: endpoints(needs.servers ?? [], 'server'),
        linkBase,
      }),
    );
    const keys = deriveEpoch({ epoch: 0, secret: epochZeroSecret });
    const made = {
      boardId,
      authority: publicKeyOf(authoritySecretKey),
      created,
      roomId: keys.id,
      keys,
      checkpoint: null,
      records: [{ epoch: 0, event: genesis.recordEvent }],
      person: person.pubkey,
      device,
      secret: epochZeroSecret,
      credential,
      certificate,
      keeper: { authoritySecretKey, epochZeroSecret, creation: { ...genesis, phase: 'stash-pending' } },
      seed,
    } as const;
    await attempt.step(() => installBoard(needs, made, content?.also));
    return boardId;
  } finally {
    for (const secret of [deviceSecretKey, authoritySecretKey, epochZeroSecret]) wipe(secret);
  }
}

function endpoints(addresses: readonly string[], kind: 'relay' | 'server'): readonly string[] {
  const found = [...new Set(addresses.flatMap((address) => canonicalEndpoint(address, kind) ?? []))];
  if (found.length === 0 && kind === 'relay') throw new Error('A board needs a relay');
  return found.slice(0, MOST_ENDPOINTS);
}
