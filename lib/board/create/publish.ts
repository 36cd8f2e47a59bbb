import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { deriveEpoch } from '../../session/kit.ts';
import { judgeRecords } from '../join/install-board.ts';
import { checkRelayAdmission, RelaySizeAdmissionError } from '../link/admission.ts';
import type { BoardTurn } from '../ports.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import type { SavedBoard } from '../saved-list/board-list.ts';
import { readStashJournal } from '../saved-list/journal.ts';
import {
  type Creation,
  goOn,
  nextStep,
  readCreation,
  SHARE_STORES,
  type ShareNeeds,
  withDeviceKey,
} from './creation.ts';
import { sendNewBoard, signSeed } from './deliver-seed.ts';
import { signGenesis } from './genesis.ts';

/**
 * Puts a board that was made on this device on its relays, and gives the link by which others come in. Goes on wherever it was left. Throws
 * what `shareFailureText` has a sentence for.
 */
export async function publishOwnedBoard(attempt: Attempt, needs: ShareNeeds): Promise<string> {
  const { session, person, database, clock } = needs;
  for (;;) {
    const creation = await attempt.step(() =>
      session.turn(SHARE_STORES, (turn) => readCreation(turn, person.pubkey, session.device)),
    );
    const { list } = await attempt.step(() => readStashJournal(database, person.pubkey));
    const isListed = list.boards.some(({ boardId }) => boardId === session.boardId);
    const now = nowSeconds(clock);
    switch (nextStep(creation, { now, isListed })) {
      case 'none':
        return creation.link;
      case 'wait':
        throw new Error('The clock of this computer is behind that by which the board was made');
      case 'date':
        await signAnew(attempt, needs, creation, { created: now, relays: creation.relays });
        break;
      case 'save':
        await save(attempt, needs, creation);
        break;
      case 'sign':
        await signSeed(attempt, needs, creation);
        break;
      case 'send':
        await sendNewBoard(attempt, needs, creation);
    }
  }
}

/** Signs everything but the content of the board anew, with another date or other relays. No other device has seen any of it. */
async function signAnew(
  attempt: Attempt,
  needs: ShareNeeds,
  { keeper, savedBoard, link }: Creation,
  { created, relays }: Pick<SavedBoard, 'created'> & { readonly relays: readonly string[] },
): Promise<void> {
  const { session, person } = needs;
  const { boardId } = session;
  await withDeviceKey(attempt, needs, async ({ credential, deviceSecretKey }) => {
    const { authoritySecretKey, epochZeroSecret } = keeper;
    const { certificate, ...genesis } = await signGenesis({
      boardId,
      name: savedBoard.name,
      created,
      keeper: person.pubkey,
      credential,
      authoritySecretKey,
      epochZeroSecret,
      deviceSecretKey,
      relays,
      servers: await attempt.step(() => session.turn(['epochs', 'records'], readServers)),
      linkBase: link.slice(0, link.indexOf('#')),
    });
    const { authority, roomId } = genesis.savedBoard.membership;
    const keys = deriveEpoch({ epoch: 0, secret: epochZeroSecret });
    const board = { boardId, authority, created, roomId, keys, checkpoint: null };
    const judged = judgeRecords({ ...board, records: [{ epoch: 0, event: genesis.recordEvent }] }, created);
    if (!judged) throw new Error('Genesis record did not verify');
    await attempt.step(() =>
      session.turn(SHARE_STORES, async ({ rows, counters, save }) => {
        const found = await rows.get('boards');
        if (found?.creationPhase !== 'stash-pending' || !found.receiverAnchor) return;
        await rows.put('boards', { ...found, created, receiverAnchor: { ...found.receiverAnchor, created } });
        await rows.put('keeper', { ...keeper, creation: { ...genesis, phase: 'stash-pending' } });
        await rows.put('records', { ...judged.records, generation: counters.receiverGeneration });
        await rows.deleteAll('certs');
        await rows.put('certs', { boardId, epoch: 0, credentialId: credential.id, credential: certificate });
        const before = await rows.all('relays');
        for (const { relay } of before) if (!relays.includes(relay)) await rows.delete('relays', relay);
        for (const relay of relays) {
          const [first] = before;
          if (first && !before.some((each) => each.relay === relay)) await rows.put('relays', { ...first, relay });
        }
        save({});
      }),
    );
  });
}

async function save(attempt: Attempt, needs: ShareNeeds, creation: Creation): Promise<void> {
  const { session, clock, fetch, recovery, chosenRelay } = needs;
  const { relays, savedBoard } = creation;
  if (chosenRelay && String(relays) !== chosenRelay) {
    return signAnew(attempt, needs, creation, { created: savedBoard.created, relays: [chosenRelay] });
  }
  try {
    await attempt.step(checkRelayAdmission(relays, { fetch, clock, signal: attempt.signal }));
  } catch (error) {
    const small = error instanceof RelaySizeAdmissionError ? error.relays : relays;
    const others = relays.filter((relay) => !small.includes(relay));
    if (others.length === 0) throw error;
    return signAnew(attempt, needs, creation, { created: savedBoard.created, relays: others });
  }
  const { boards } = await recovery.sync(attempt, { v: 1, boards: [savedBoard], labels: [] });
  const saved = boards.boards.find(({ boardId }) => boardId === session.boardId);
  const isSame = saved?.membership.authorityKey === savedBoard.membership.authorityKey;
  if (!saved || !isSame || saved.created !== savedBoard.created) {
    throw new Error('Recovered board capability differs from the owned genesis');
  }
  await attempt.step(() =>
    session.turn(SHARE_STORES, async ({ rows, save: keep }) => {
      await goOn(rows, 'relay-pending');
      const board = await rows.get('boards');
      if (board?.stash) await rows.put('boards', { ...board, stash: { ...board.stash, phase: 'written' } });
      keep({});
    }),
  );
}

async function readServers({ rows }: BoardTurn): Promise<readonly string[]> {
  const [epoch, records] = [await rows.get('epochs', 0), await rows.get('records', 0)];
  return (epoch && records && readCurrentRecord(records, epoch)?.body.servers) ?? [];
}
