import { onTestFinished } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { type FilesOptions, startFiles } from '../../../testing/files.ts';
import { createKeptFileStore } from '../../files/kept-files.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import type { BoardSession } from '../ports.ts';
import { recordBody, signRecord } from '../record/record-fixture.ts';
import { openWriter } from '../session/board-session.ts';
import { createLocks, createMemberDevice } from '../session/session-fixture.ts';
import type { CardSnapshot } from '../view.ts';
import { BOARD, createMember } from '../wire/wire-fixture.ts';
import { createAttachmentController } from './controller.ts';

export type FilesDevice = Awaited<ReturnType<typeof createFilesDevice>>;

let devices = 0;

/** A device on a board with one card, and the file servers of that board. */
export async function createFilesDevice(...options: readonly FilesOptions[]) {
  const clock = createFakeClock();
  const startServer = async (how: FilesOptions) => {
    const uploads: string[] = [];
    const files = await startFiles({
      now: () => clock.nowMs() / 1000,
      ...how,
      refuse(method, path) {
        if (method === 'PUT') uploads.push(path);
        return how.refuse?.(method, path);
      },
    });
    onTestFinished(files.close);
    return { url: `${files.url}/`, blobs: files.blobs, uploads };
  };
  const servers = await Promise.all(options.map(startServer));
  const device = await createMemberDevice(1, 2, { servers: servers.map(({ url }) => url) }, clock);
  const { database, member, rows } = device;
  const keptFiles = createKeptFileStore({
    clock,
    databaseName: `kept-files-${devices++}`,
    storage: { estimate: async () => ({ quota: 10 ** 12 }), persisted: async () => true },
  });
  const first = await device.open();
  const { id: status = '' } = await first.dispatch({ type: 'addColumn', name: 'To do' });
  const { id: cardId = '' } = await first.dispatch({ type: 'createRecord', input: { title: 'Tea', status } });
  await first.close();

  /** The program, until it is killed: after so many of its writes and requests, if that is given. */
  async function start(steps = Number.POSITIVE_INFINITY) {
    let left = steps;
    const alive = <Args extends readonly unknown[], T>(work: (...args: Args) => Promise<T>) => {
      const orNever = async (...args: Args): Promise<T> => {
        left -= 1;
        if (left < 0) return new Promise<never>(() => {});
        const result = await work(...args);
        return left < 0 ? new Promise<never>(() => {}) : result;
      };
      return orNever;
    };
    const disk = { ...database, write: alive(database.write) as typeof database.write };
    const session = await openWriter({
      boardId: BOARD,
      device: member.device,
      database: disk,
      clock,
      locks: createLocks(),
    });
    const request = alive(fetch) as typeof fetch;
    const completions: string[] = [];
    const sent: number[] = [];
    let isOnline = true;
    const files = createAttachmentController({
      session,
      person: member.person,
      clock,
      fetch: request,
      fetchWithProgress: () => request,
      isOnline: () => isOnline,
      kept: keptFiles.of(member.person, BOARD),
      sendNow: () => void sent.push(cardOf(session, cardId).attachments.length),
    });
    files.onCompletion((_file, completion) => completions.push(completion));
    return {
      session,
      person: member.person,
      files,
      completions,
      /** How many files were on the card each time that it was sent at once. */
      sent: () => sent,
      kill: () => {
        left = 0;
      },
      isKilled: () => left < 0,
      setOnline: (next: boolean) => {
        isOnline = next;
      },
      card: () => cardOf(session, cardId),
      rows: () => files.rows(cardOf(session, cardId)),
    };
  }

  return {
    clock,
    cardId,
    servers,
    start,
    startServer,
    rows,
    keptFiles,
    waiting: () => rows((all) => all.device.startingWith('attachment:upload:')),
    /** The board's keeper has it use other servers. */
    async moveTo(current: readonly string[]) {
      const keeper = await createMember(0, 1, 2, 'record');
      const body = recordBody(keeper.person, { seq: 1, servers: current });
      const rec = signRecord(body);
      const event = keeper.send(BOARD_RECORD_KIND, 'r', { rec });
      await rows(async (all) => {
        const records = await all.get('records', 0);
        if (records)
          await all.put('records', { ...records, currentId: rec.id, held: [...records.held, { epoch: 0, event }] });
      });
    },
  };
}

function cardOf(session: BoardSession, cardId: string): CardSnapshot {
  const card = session.snapshot().records.find(({ id }) => id === cardId);
  if (!card) throw new Error('The card is gone.');
  return card;
}

export const film = (mebibytes: number) => new File([new Uint8Array(mebibytes * 1_048_576)], 'tea.webm');

export const photo = (name = 'tea.png', content = name) => new File([content], name, { type: 'image/png' });
