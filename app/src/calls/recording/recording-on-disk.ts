import { isHexKey, isRecord } from '../../../../lib/check.ts';
import { fromBinary, randomBytes, toBase64, toHex } from '../../../../lib/crypto/bytes.ts';
import type { LockIfFree } from '../../../../lib/flow/lock.ts';
import { createTurns } from '../../../../lib/flow/turns.ts';
import type { LargeRecordStore } from '../../../../lib/storage/large-records.ts';
import { readAllRecords, writeRecord } from '../../records/records.ts';
import { roomCollection } from '../../records/room-collections.ts';
import type { PersonStore } from '../../records/stores.ts';

/** What lies on the disk of one recording, until the person has it elsewhere. */
export type DiskCopy = {
  /** Everything that was added lies there, and the next start of the program brings it back. */
  readonly isWhole: boolean;
  /** Writes the next piece in its turn. */
  add(piece: Blob): void;
  remove(): void;
};

export type RecordedFile = {
  readonly roomId: string;
  /** The member who records. */
  readonly participant: string;
  readonly name: string;
  readonly type: string;
};

/** A recording that the program left on the disk when it ended. */
export type LeftRecording = { readonly roomId: string; readonly copy: DiskCopy; read(): Promise<File> };

/** Keeps a running recording safe from a program that is killed. */
export type RecordingDisk = {
  /** Writes nothing before the first piece. `onFull` is called once, when the disk takes no more and the copy is gone. */
  begin(file: RecordedFile, onFull: () => void): DiskCopy;
  /** Null where there is none, or where another window still has it. */
  findLeft(): Promise<LeftRecording | null>;
};

export type RecordingDiskNeeds = {
  readonly records: PersonStore;
  readonly largeRecords: Pick<LargeRecordStore, 'of'>;
  readonly lockIfFree: LockIfFree;
};

/** After it stand the room and the recording. */
const PREFIX = 'quendle.recording.v1.';
const ID_BYTES = 16;

export function createRecordingDisk({ records, largeRecords, lockIfFree }: RecordingDiskNeeds): RecordingDisk {
  /** `id` is the room and the recording, `count` the number of pieces that lie there. */
  function open(id: string, file: RecordedFile, count = 0, onFull = () => {}) {
    const pieces = roomCollection(largeRecords, 'recording', file.roomId, file.participant);
    const inTurn = createTurns();
    const nameOf = (piece: number) => `${id}.${piece}`;
    let isOver = false;
    /** So many pieces are still on their way to the disk. */
    let waiting = 0;
    let release = () => {};

    /** Other windows leave the recording alone as long as this one lives. Gives whether no other window has it. */
    const hold = () =>
      new Promise<boolean>((resolve, reject) => {
        const held = () => {
          resolve(true);
          return new Promise<void>((end) => {
            release = end;
          });
        };
        lockIfFree(`quendle.recording.${id}`, held).then(() => resolve(false), reject);
      });

    async function write(piece: Blob): Promise<void> {
      if (isOver) return;
      const text = toBase64(new Uint8Array(await piece.arrayBuffer()));
      if (count === 0) {
        await hold();
        writeRecord(records, PREFIX + id, file);
      }
      await pieces.write(new Map([[nameOf(count), text]]));
      count++;
      waiting--;
    }

    async function clear(): Promise<void> {
      await pieces.write(new Map(Array.from({ length: count }, (_, piece) => [nameOf(piece), null])));
      // last, so that the next start goes on with what is left
      records.remove(PREFIX + id);
      release();
    }

    function remove(): void {
      isOver = true;
      inTurn(clear).catch((error) => console.warn('A recording could not be removed from the disk:', error));
    }

    return {
      hold,
      copy: {
        get isWhole() {
          return count > 0 && waiting === 0 && !isOver;
        },
        add(piece: Blob) {
          waiting++;
          inTurn(() => write(piece)).catch((error) => {
            if (isOver) return;
            console.warn('A recording is no longer kept on the disk:', error);
            // keys and messages need the space more: the recording itself goes on in memory
            remove();
            onFull();
          });
        },
        remove,
      },
      async read(): Promise<File> {
        const parts: Blob[] = [];
        // one by one: the engine keeps large blobs on the disk, and all texts together would not fit into memory
        for (let text = await pieces.get(nameOf(0)); text !== null; text = await pieces.get(nameOf(count))) {
          parts.push(new Blob([fromBinary(atob(text))]));
          count++;
        }
        return new File(parts, file.name, { type: file.type });
      },
    };
  }

  return {
    begin: (file, onFull) => open(`${file.roomId}.${toHex(randomBytes(ID_BYTES))}`, file, 0, onFull).copy,
    async findLeft() {
      for (const { id, value: file } of readAllRecords(records, PREFIX, readFile)) {
        const left = file && open(id, file);
        if (left && (await left.hold())) return { roomId: file.roomId, copy: left.copy, read: left.read };
      }
      return null;
    },
  };
}

function readFile(value: unknown): RecordedFile | null {
  if (!isRecord(value)) return null;
  const { roomId, participant, name, type } = value;
  if (!isHexKey(roomId) || !isHexKey(participant) || typeof name !== 'string' || typeof type !== 'string') return null;
  return { roomId, participant, name, type };
}
