import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { BOARD_RECORD_KIND } from '../lib/board/encoding/kinds.ts';
import { prepareBoardInvitation } from '../lib/board/keeper/invitation.ts';
import { canonicalEndpoint } from '../lib/board/record/endpoints.ts';
import { AUTHORITY_KEY, recordBody, signRecord } from '../lib/board/record/record-fixture.ts';
import { prepareSnapshotEnvelope } from '../lib/board/snapshot/blob.ts';
import { createAuthor, stateOf } from '../lib/board/snapshot/snapshot-fixture.ts';
import { BOARD, countingBytes, createMember, NOW } from '../lib/board/wire/wire-fixture.ts';
import { toBase64url } from '../lib/crypto/bytes.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { BlobStore } from '../testing/blob-store.ts';
import { startFiles } from '../testing/files.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { startTestShell, TEST_ORIGIN, type TestShell } from '../testing/test-shell.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';
import { buildPage } from './build-page.ts';
import { createLargeBoard } from './large-board.ts';
import { openSocket, publish } from './relay.ts';

/** What a page has to know of the board. */
export type SharedBoard = {
  readonly relay: string;
  readonly files: string;
  readonly link: string;
  readonly record: NostrEvent;
  /** By how many milliseconds the clock of this computer is ahead of that of the board. */
  readonly aheadMs: number;
};

/** The keeper of the board is made of these. */
export const KEEPER = [1, 2] as const;

/** A board after so many edits, on a relay and a file server, and the engines of people who come to it. */
export async function shareLargeBoard(edits: number, page: string, listed: readonly string[] = []) {
  const begin = (NOW + 60 * 60) * 1000;
  const aheadMs = Date.now() - begin;
  const now = () => (Date.now() - aheadMs) / 1000;
  const [relay, folder] = [await startPublicRelay({ now }), await mkdtemp(join(tmpdir(), 'quendle-bench-'))];
  const board = stateOf(createLargeBoard(edits));
  const [keeper, author] = [await createMember(0, ...KEEPER, 'record'), await createAuthor(...KEEPER)];
  const { envelope, h, n } = await prepareSnapshotEnvelope(board.state, { boardId: BOARD, epoch: keeper.epoch });
  const blob = { bytes: Buffer.from(envelope), type: 'application/octet-stream', owner: keeper.person, now: now() };
  await new BlobStore(folder).add(h, blob);
  const files = await startFiles({ folder, now });

  const [relays, servers] = [
    [canonicalEndpoint(relay.url, 'relay') as string],
    [canonicalEndpoint(files.url, 'server') as string],
  ];
  const { link, welcome } = prepareBoardInvitation({
    authoritySecretKey: AUTHORITY_KEY,
    roomId: keeper.epoch.id,
    boardId: BOARD,
    created: NOW,
    checkpoint: null,
    current: { epoch: 0, secret: countingBytes(0) },
    base: 'https://quendle.example/j/',
    relays,
    at: NOW,
  });
  const members = [keeper.person, ...listed]
    .sort()
    .map((p) => ({ p, since: NOW, via: p === keeper.person ? ('creator' as const) : ('link' as const) }));
  const body = recordBody(keeper.person, { invite: link, relays, servers, members });
  const record = keeper.send(BOARD_RECORD_KIND, 'r', { rec: signRecord(body) });
  const socket = await openSocket(relay.url);
  await publish(socket, [welcome, record, author.sendReference(board, { h, n, srv: servers })]);
  const pages = { ...(await buildPage(page)), '/j/state.txt': toBase64url(board.state) };
  const shells: TestShell[] = [];

  return {
    relay,
    shared: { relay: relay.url, files: files.url, link, record, aheadMs } satisfies SharedBoard,
    async startEngine() {
      const shell = await startTestShell({
        pages,
        trustedCertificate: publicKeyHash(certificate().cert),
        grantLocalNetwork: true,
      });
      shells.push(shell);
      await shell.main.load(`${TEST_ORIGIN}/j/`);
      return shell;
    },
    async close() {
      socket.close();
      await Promise.all(shells.map((shell) => shell.close()));
      await Promise.all([relay.close(), files.close()]);
      await rm(folder, { recursive: true, maxRetries: 5 });
    },
  };
}
