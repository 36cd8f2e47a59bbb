/*
 * Keeps the sealed record, marker and keys of one persona, and gives callers a handle to them. A
 * read loads the rows, opens the record with the outer key and checks it against the marker. A
 * write seals first and compares the revision once more as the rows change, so that two windows
 * don't overwrite each other unseen. Objects are sealed with the inner key, which can go while the
 * record stays readable. Rows can be removed once the persona is fenced. The handle's methods run
 * through `tracked`, so that `close` can wait for them.
 */
import { isHexKey } from '../../check.ts';
import { fromUtf8, randomBytes, toHex, utf8, wipe } from '../../crypto/bytes.ts';
import { makeSealingKey } from '../../storage/device-key.ts';
import type { PersonaDatabase, PersonaKeys } from './persona-database.ts';
import { isReason, isSameText, mayFollow, type PersonaMarker, readMarker, supersededBy } from './persona-marker.ts';
import {
  isGeneration,
  isSealed,
  isVaultId,
  keepsEnrolment,
  LONGEST_SEALED_BYTES,
  NO_OBJECTS,
  readPersona,
  type SealedObject,
  type SealedPersona,
  type SealedSession,
} from './persona-record.ts';
import { type After, type Before, personaRows } from './persona-rows.ts';
import { objectsOf, readText, textOf } from './record-text.ts';
import { objectPlace, openAt, recordPlace, SEALING_BYTES, sealAt } from './sealing.ts';
import { type PersonaStorageCode, PersonaStorageError } from './types.ts';

/** `revision` is another one after each write. */
export type StoredPersona = {
  readonly revision: string;
  readonly record: SealedPersona;
  readonly marker: PersonaMarker;
};

/** What an object is called. Sessions have a generation, and open under no other. */
export type ObjectName = Omit<SealedObject, 'sealed'> | Omit<SealedSession, 'sealed'>;

/** One persona's rows on the disk, as long as this window has them to itself. */
export interface PersonaHandle {
  /** Null when there is no record. Without the inner key it fails, unless the caller says that it can do without. */
  read(options?: { readonly mayLackInnerKey: boolean }): Promise<StoredPersona | null>;
  /**
   * Leaves the record sealed, so this needs no outer key.
   */
  marker(): Promise<PersonaMarker | null>;
  hasInnerKey(): Promise<boolean>;
  revision(): Promise<string | null>;
  /** Makes the persona unusable for good. The first reason stays. */
  fence(reason: string): Promise<PersonaMarker>;
  create(): Promise<StoredPersona>;
  /**
   * Writes a record. Fails when another window has written since `revision`. A record that is cleared loses its inner key with the same
   * write.
   */
  write(revision: string, record: SealedPersona, marker: PersonaMarker): Promise<StoredPersona>;
  /** Removes record and keys of a fenced persona. */
  erase(revision: string | null): Promise<void>;
  /** Gives up this installation: another one may take its place. */
  supersede(revision: string | null, subject: string | null): Promise<PersonaMarker>;
  /**
   * Stores nothing: the sealed bytes are kept once a record that holds them is written.
   */
  sealObject(installation: string, name: ObjectName, plain: Uint8Array): Promise<Uint8Array>;
  /** The caller wipes the bytes. */
  openObject(installation: string, name: ObjectName, sealed: Uint8Array): Promise<Uint8Array>;
}

type Read = { readonly stored: StoredPersona; readonly keys: PersonaKeys };

type PersonaHandleNeeds = {
  readonly database: PersonaDatabase;
  readonly persona: string;
  readonly row: string;
  /** What was read or written last: it holds for its revision, and its objects of megabytes for as long as they are kept. */
  readonly latest: Map<string, StoredPersona>;
};

/** The most bytes of all sealed objects together. */
const MOST_KEPT_BYTES = 64 * 1024 * 1024;
const KEY_BYTES = 32;

/**
 * `latest` comes from the caller, so a later handle with the same map can skip opening a record
 * whose revision still holds.
 */
export function createPersonaHandle({ database, persona, row, latest }: PersonaHandleNeeds) {
  const rows = personaRows(database, row);
  const running = new Set<Promise<unknown>>();
  let isClosed = false;

  /** What a caller forgot to wait for ends before another window has its turn. */
  async function tracked<T>(work: () => Promise<T>): Promise<T> {
    // The check sits in an async function, so a closed handle gives a rejected promise and doesn't
    // throw at the caller.
    mustHold(!isClosed, 'closed');
    const run = work();
    running.add(run);
    try {
      return await run;
    } finally {
      running.delete(run);
    }
  }

  // Skips the unsealing when `latest` has this very revision. The check against the marker still
  // runs, because a fence changes the marker and leaves the revision as it is.
  async function open(revision: string, marker: PersonaMarker, key: CryptoKey): Promise<SealedPersona> {
    const last = latest.get(row);
    const value = last?.revision === revision ? last.record : await openRecord(revision, key, last?.record);
    const record = readPersona(value, persona, marker);
    if (!record) throw failure('invalid');
    return record;
  }

  async function openRecord(revision: string, key: CryptoKey, last?: SealedPersona): Promise<unknown> {
    // Hands over the objects of the last known record, even one of another revision, since a
    // change to one object leaves the others as they were.
    const { sealed, objects } = await rows.record(last ? objectsOf(last) : new Map());
    // The place is made of the persona and the revision, the same two that `commit` sealed with.
    const plain = await openAt(recordPlace(persona, revision), sealed, key).catch((cause: unknown) => {
      throw failure('seal-lost', cause);
    });
    try {
      return readText(fromUtf8(plain), objects);
    } catch (cause) {
      // A storage error keeps its own code, and anything else, such as broken JSON, becomes
      // 'invalid'.
      throw cause instanceof PersonaStorageError ? cause : failure('invalid', cause);
    } finally {
      wipe(plain);
    }
  }

  async function read(mayLackInnerKey: boolean): Promise<Read | null> {
    const { revision, marker, keys } = await rows.load();
    if (revision === null) {
      // Without a record there may be no keys, and no marker but a superseded one. A 'prepared' or
      // fenced marker with nothing beside it means that a record was there, so it fails instead of
      // passing for a new persona.
      mustHold(!keys && (!marker || marker.state === 'superseded'), 'missing-record');
      return null;
    }
    if (!marker) throw failure('missing-record');
    if (!keys?.outer) throw failure('seal-lost');
    const record = await open(revision, marker, keys.outer);
    // A cleared record has no inner key by design. For others its lack is an error, unless the
    // caller can do without.
    mustHold(record.cleared || mayLackInnerKey || isInnerKey(keys.inner), 'seal-lost');
    const stored = { revision, record, marker };
    // Set after the checks above, so a record that failed them isn't remembered.
    latest.set(row, stored);
    return { stored, keys };
  }

  // Checks, seals and then stores. Sealing comes before `rows.change` because an IndexedDB
  // transaction ends by itself while other work is awaited. `decide` gets the rows as they are at
  // the change, and throws if they no longer fit what its caller saw.
  async function commit(
    record: SealedPersona,
    marker: PersonaMarker,
    outer: CryptoKey,
    decide: (before: Before) => Pick<After, 'keys'>,
  ): Promise<StoredPersona> {
    // Runs the same checks as a later read, so nothing is written that couldn't be read back.
    mustHold(readMarker(marker) !== null && readPersona(record, persona, marker) !== null, 'invalid');
    const objects = objectsOf(record);
    const bytes = [...objects.values()].reduce((sum, sealed) => sum + sealed.length, 0);
    // Eight objects of 8 MiB make exactly 64 MiB and still pass; one byte more fails as 'full'.
    mustHold(bytes <= MOST_KEPT_BYTES, 'full');
    const revision = crypto.randomUUID();
    const plain = utf8(textOf(record));
    const sealed = await sealAt(recordPlace(persona, revision), plain, outer).finally(() => wipe(plain));
    const stored = { revision, record, marker };
    await rows.change((before) => ({
      after: { ...decide(before), kept: { persona: { revision, sealed }, objects }, marker },
      gives: undefined,
    }));
    // Comes after the change, so a write that failed leaves the former entry in place.
    latest.set(row, stored);
    return stored;
  }

  async function create(): Promise<StoredPersona> {
    // The marker of a superseded installation may still lie here, and its retired list has to go
    // on into the new one.
    const { marker: old } = await rows.load();
    const installation = toHex(randomBytes(KEY_BYTES));
    const retired = old?.retired ?? [];
    mustHold(!retired.some((each) => each.installation === installation), 'conflict');
    // Two keys, so that the inner one can be dropped while the outer one still opens the record.
    const keys = { outer: await makeSealingKey(), inner: await makeSealingKey() };
    const record: SealedPersona = {
      version: 1,
      persona,
      installation,
      writerSeed: toHex(randomBytes(KEY_BYTES)),
      witnessRoute: null,
      enrolment: null,
      coordinator: null,
      active: NO_OBJECTS,
      staged: null,
      cleared: false,
    };
    // Subject, writer and digest are null because `readPersona` demands that of a record without
    // an enrolment.
    const marker: PersonaMarker = {
      version: 1,
      state: 'prepared',
      subject: null,
      installation,
      writer: null,
      digest: null,
      reason: null,
      retired,
    };
    return commit(record, marker, keys.outer, (before) => {
      // Asked again at the change, since another window may have made a persona while the keys
      // were made. A retired list that has grown since is a conflict too, as the new marker would
      // lose its latest entry.
      const isFree =
        before.revision === null && !before.keys && (!before.marker || before.marker.state === 'superseded');
      mustHold(isFree && isSameText(before.marker?.retired ?? [], retired), 'conflict');
      return { keys };
    });
  }

  async function write(revision: string, record: SealedPersona, marker: PersonaMarker): Promise<StoredPersona> {
    // Reads without insisting on the inner key, because a write that clears the record must work
    // after that key is lost.
    const found = await read(true);
    // Also fails when there is no record at all, as `undefined` equals no revision.
    if (found?.stored.revision !== revision) throw failure('conflict');
    const { record: before } = found.stored;
    const { outer, inner } = found.keys;
    mustHold(before.installation === record.installation && keepsEnrolment(before, record), 'conflict');
    // This also keeps a cleared record cleared: its inner key is gone, so a later record with
    // `cleared: false` fails here.
    mustHold(record.cleared || isInnerKey(inner), 'seal-lost');
    return commit(record, marker, outer, (now) => {
      // The read above was an earlier step, so revision and marker are compared anew with what
      // lies there now.
      mustHold(now.revision === revision && now.marker !== undefined && mayFollow(now.marker, marker), 'conflict');
      // The outer key is put back alone, which drops the inner one together with the objects.
      // Otherwise the keys stay untouched.
      return record.cleared ? { keys: { outer } } : {};
    });
  }

  /** Takes everything away but the marker. */
  async function remove(
    revision: string | null,
    next: (marker: PersonaMarker) => PersonaMarker,
  ): Promise<PersonaMarker> {
    const left = await rows.change(({ revision: present, marker: old }) => {
      // Needs a fence first, and the revision the caller saw. Null fits when the record is already
      // gone, so an erase can be repeated with null.
      if (old?.state !== 'fenced' || present !== revision) throw failure('conflict');
      const marker = next(old);
      return { after: { kept: null, keys: null, marker }, gives: marker };
    });
    // Otherwise the removed record and its objects would stay in memory.
    latest.delete(row);
    return left;
  }

  const fence = (reason: string): Promise<PersonaMarker> =>
    rows.change(({ marker: old }) => {
      if (!old || !isReason(reason)) throw failure('invalid');
      // After `fence('a')`, a `fence('b')` gives back the marker with reason 'a'. The record and
      // keys stay until they are removed.
      const marker: PersonaMarker = old.state === 'fenced' ? old : { ...old, state: 'fenced', reason };
      return { after: { marker }, gives: marker };
    });

  // Gets the key without opening the record. The installation must be the marker's, so a caller
  // left over from an earlier installation gets 'conflict' and not the new key.
  async function innerKey(installation: string): Promise<CryptoKey> {
    const [keys, marker] = await Promise.all([database.get('keys', row), database.get('markers', row)]);
    const inner = (keys as PersonaKeys | undefined)?.inner;
    if (!isInnerKey(inner)) throw failure('seal-lost');
    mustHold(readMarker(marker)?.installation === installation, 'conflict');
    return inner;
  }

  const handle: PersonaHandle = {
    read: (options) => tracked(async () => (await read(options?.mayLackInnerKey === true))?.stored ?? null),
    marker: () => tracked(async () => (await rows.load()).marker ?? null),
    hasInnerKey: () => tracked(async () => isInnerKey((await rows.load()).keys?.inner)),
    revision: () => tracked(async () => (await rows.load()).revision),
    fence: (reason) => tracked(() => fence(reason)),
    create: () => tracked(create),
    write: (revision, record, marker) => tracked(() => write(revision, record, marker)),

    erase: (revision) =>
      tracked(async () => {
        // Keeps the fenced marker as it is, so the persona stays unusable after its rows are gone.
        await remove(revision, (marker) => marker);
      }),

    supersede: (revision, subject) =>
      tracked(() =>
        remove(revision, (marker) => {
          // Checked inside the change, so a wrong subject stops the removal before anything is
          // taken away.
          mustHold(marker.subject === subject, 'conflict');
          return supersededBy(marker);
        }),
      ),

    sealObject: (installation, name, plain) =>
      tracked(async () => {
        mustHold(isHexKey(installation) && isName(name), 'invalid');
        // Sealing adds `SEALING_BYTES`, so the limit is held against the sealed length, the one
        // `isSealed` measures later.
        mustHold(plain.length + SEALING_BYTES <= LONGEST_SEALED_BYTES, 'invalid');
        const key = await innerKey(installation);
        return sealAt(objectPlace(persona, installation, name), plain, key);
      }),

    openObject: (installation, name, sealed) =>
      tracked(async () => {
        mustHold(isHexKey(installation) && isName(name) && isSealed(sealed), 'invalid');
        const key = await innerKey(installation);
        return openAt(objectPlace(persona, installation, name), sealed, key).catch((cause: unknown) => {
          throw failure('seal-lost', cause);
        });
      }),
  };

  return {
    handle,
    async close(): Promise<void> {
      // Set before the wait, so no new work joins `running` after `allSettled` has taken its list.
      // Work that fails doesn't make `close` fail.
      isClosed = true;
      await Promise.allSettled(running);
    },
  };
}

/**
 * The presence of `generation` tells a session from a vault object.
 */
const isName = (name: ObjectName): boolean =>
  'generation' in name ? isHexKey(name.id) && isGeneration(name.generation) : isVaultId(name.id);

/**
 * Looks at the key itself, as what comes from the disk has no checked type: it must be an AES-GCM
 * key of 256 bits that scripts can't export and that both seals and opens.
 */
function isInnerKey(key: CryptoKey | undefined): key is CryptoKey {
  if (key?.type !== 'secret' || key.extractable) return false;
  const { name, length } = key.algorithm as AesKeyAlgorithm;
  return name === 'AES-GCM' && length === 256 && key.usages.includes('encrypt') && key.usages.includes('decrypt');
}

const failure = (code: PersonaStorageCode, cause?: unknown) => new PersonaStorageError(code, { cause });

/**
 * Narrows no types, so places that need a narrowed value afterwards throw `failure` themselves.
 */
function mustHold(holds: boolean, code: PersonaStorageCode): void {
  if (!holds) throw failure(code);
}
