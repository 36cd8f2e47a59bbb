import { isRecord } from '../../../lib/check.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { PeerEncryption } from '../../../obrin-login/src/signer.ts';
import { readRecord, writeRecord } from '../records/records.ts';
import type { PersonStore } from '../records/stores.ts';
import { readSharedBoard, type SharedBoard } from './shared-here.ts';

/** The boards of one chat as an account keeps them on this device, sealed to its own key. */
export type KeptBoards = {
  /** Rejects when they cannot be read: then they must not be overwritten. */
  load(): Promise<readonly SharedBoard[]>;
  save(boards: readonly SharedBoard[]): Promise<void>;
};

export type KeptBoardsNeeds = {
  readonly store: PersonStore;
  readonly account: string;
  readonly roomId: string;
  readonly nip44: Pick<PeerEncryption, 'encrypt' | 'decrypt'>;
};

/** Signers seal only so much at once. */
const LONGEST_PART = 20_000;

export function keptBoards({ store, account, roomId, nip44 }: KeptBoardsNeeds): KeptBoards {
  const name = `quendle.room-boards.v1.${account}.${roomId}`;
  return {
    async load() {
      if (store.get(name) === null) return [];
      const parts = readRecord(store, name, readParts) ?? unreadable();
      const boards: SharedBoard[] = [];
      for (const part of parts) {
        const listed = parseJson(await nip44.decrypt(account, part));
        if (!Array.isArray(listed)) return unreadable();
        boards.push(...listed.map((board) => readSharedBoard(board) ?? unreadable()));
      }
      return boards;
    },
    async save(boards) {
      const chunks: string[] = [];
      for (const part of inParts(boards)) chunks.push(await nip44.encrypt(account, part));
      writeRecord(store, name, { chunks });
    },
  };
}

function readParts(value: unknown): readonly string[] | null {
  const parts = isRecord(value) && Array.isArray(value.chunks) ? value.chunks : [];
  return parts.length > 0 && parts.every((part) => typeof part === 'string') ? parts : null;
}

function inParts(boards: readonly SharedBoard[]): readonly string[] {
  const parts: SharedBoard[][] = [[]];
  for (const board of boards) {
    const last = parts.at(-1) ?? [];
    if (last.length > 0 && JSON.stringify([...last, board]).length > LONGEST_PART) parts.push([board]);
    else last.push(board);
  }
  return parts.map((part) => JSON.stringify(part));
}

function unreadable(): never {
  throw new Error('The saved board catalogue is not supported.');
}
