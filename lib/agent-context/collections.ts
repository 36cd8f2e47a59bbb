/*
 * Keeps the encrypted context collections of one identity in memory, as chains of signed
 * revisions. A change looks up the held revision, has new events signed, checks and seals them in
 * `revise`, and is stored by `replace` only if that revision is still the held one. To share, a
 * revision is uploaded first; then `access` seals its key and address for one recipient, who
 * passes the event to `importAccess`. Imported and restored revisions both go through
 * `openContextFile` and `install`, so they must continue what is already held. The methods share
 * one map of held revisions.
 */
import { fromBase64 } from '../chat/base64.ts';
import { isHexKey, isRecord } from '../check.ts';
import { fromHex, randomBytes, toBase64, toHex, utf8, wipe } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { newSecretKey } from '../crypto/nostr-keys.ts';
import { uploadEnvelopeBlob } from '../files/blossom.ts';
import { blossomOrigin } from '../files/blossom-address.ts';
import { discard, serverRequest } from '../files/blossom-request.ts';
import { readCappedBlob } from '../files/capped-blob.ts';
import { sealEnvelope } from '../files/envelope.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { inTime } from '../flow/until-aborted.ts';
import { type NostrEvent, signEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import {
  CONTEXT_TEXT_LIMIT,
  type ContextDomain,
  type ContextEvent,
  type ContextIdentity,
  isContextText,
  readContextEvent,
  readContextJson,
  writeContextEvent,
} from './context-event.ts';
import { type ContextAccess, checkSuccession, type HeldContext, openContextFile } from './held-context.ts';
import { CONTEXT_FILE_LIMIT, type ContextPointer, localPointer, parseContextPointer } from './pointer.ts';
import {
  type ContextGrant,
  type ContextPolicy,
  type ContextRecord,
  type ContextSnapshot,
  createContextPolicy,
  holds,
  roleIn,
} from './policy.ts';
import {
  type ContextRetrieval,
  type ContextView,
  LONGEST_QUERY,
  type RetrievalOptions,
  retrieveContext,
} from './retrieve.ts';

type NewCollection = Pick<ContextPolicy, 'title' | 'scope' | 'room'>;
/**
 * The part of a record that the caller chooses. `append` adds the collection, the policy event and
 * a random id.
 */
type NewRecord = Pick<ContextRecord, 'kind' | 'text' | 'source' | 'observedAt' | 'supersedes'>;
/** The contents of an access file, before anything is downloaded. */
export type AccessPreview = Pick<ContextPolicy, 'collection' | 'title' | 'owner' | 'scope' | 'room'> & {
  /** The server that has the file. */
  readonly server: string;
};

export type ContextCollectionsNeeds = {
  readonly identity: ContextIdentity;
  /** The file servers that the person allows. */
  readonly servers: readonly string[];
  readonly fetch: typeof fetch;
  readonly clock: Clock;
  /** With this, only records of this room are included. */
  readonly room?: string;
};

/**
 * The collections that one identity has on this device. Every function that fails gives the reason as a sentence, and changes
 * nothing.
 */
export type ContextCollections = {
  /**
   * Leaves out collections that cannot be read now, instead of failing.
   */
  list(): readonly ContextView[];
  read(id: string, query?: string): ContextView;
  grants(id: string): readonly ContextGrant[];
  retrieve(id: string, options: RetrievalOptions): ContextRetrieval;
  create(collection: NewCollection): Promise<ContextView>;
  /** `head` is the revision that the person saw. */
  append(id: string, head: string, record: NewRecord): Promise<ContextView>;
  /** The next revisions get another key, so that people who lose access cannot open them. */
  setGrants(id: string, head: string, grants: readonly ContextGrant[]): Promise<ContextView>;
  /**
   * Must come before `access`, and again after each change, because a new revision starts without
   * an address.
   */
  upload(id: string, server: string): Promise<ContextPointer>;
  /** The access to the present revision, for one recipient alone. */
  access(id: string, recipient: string): Promise<NostrEvent>;
  /**
   * Asks the signer to decrypt, but downloads and stores nothing.
   */
  previewAccess(event: unknown): Promise<AccessPreview>;
  importAccess(event: unknown): Promise<ContextView>;
  /** All collections as a text that only this identity can open. */
  save(): Promise<string>;
  /** Adds saved collections, either all or none. */
  restore(text: string): Promise<void>;
};

/**
 * Counts all held collections, including those whose access has ended. A saved text with more
 * items is refused as a whole.
 */
const MOST_COLLECTIONS = 32;
/** Clocks may differ by this much. */
const AHEAD_SECONDS = 60;
/**
 * Applies separately to each upload and each download.
 */
const PATIENCE_MS = 15_000;
/**
 * Base64 writes 4 characters for every 3 bytes, so the largest file of 2,097,240 bytes becomes
 * 2,796,320 characters.
 */
const LONGEST_ENVELOPE_TEXT = 4 * Math.ceil(CONTEXT_FILE_LIMIT / 3);
/** The limit includes the text around the largest collections. */
export const CONTEXT_CACHE_LIMIT =
  102 + MOST_COLLECTIONS * (CONTEXT_TEXT_LIMIT + LONGEST_ENVELOPE_TEXT + 25) + MOST_COLLECTIONS - 1;

const UNAVAILABLE = 'Context collection not available.';
const LIMIT_REACHED = 'Context collection limit reached.';
const NOT_ENABLED = 'Context storage server is not enabled on this device.';
const NO_CACHE = 'Invalid encrypted context cache.';
const CACHE_TOO_LARGE = 'Encrypted context cache is too large.';
const CHANGED = 'Context changed; read the current head before';

export function createContextCollections(needs: ContextCollectionsNeeds): ContextCollections {
  const { identity, fetch, clock, room } = needs;
  // Reduced to origins once, because `upload` and `importAccess` compare them with origins by
  // plain equality.
  const servers = needs.servers.map(blossomOrigin);
  // One checker serves all methods, so they share its memory of signatures. Access and cache
  // events are verified outside it.
  const checker = createContextPolicy();
  const now = () => nowSeconds(clock);
  // Each change puts a new map here and leaves the old one as it was. `restore` can therefore undo
  // its work by putting the old map back, and `save` can loop over one map while other calls go
  // on.
  let held: ReadonlyMap<string, HeldContext> = new Map();
  /** The signer seals each revision only once. */
  const saved = new WeakMap<HeldContext, { readonly access: NostrEvent; readonly envelope: string }>();

  // Worked out from the clock at each call, so a grant ends at its time without any new event.
  const roleNow = (policy: ContextPolicy) => roleIn(policy, identity.pubkey, now());
  // With a room set, personal collections and those of other rooms count as absent, even for their
  // owner.
  const isAccessible = (policy: ContextPolicy) =>
    roleNow(policy) !== null && (!room || (policy.scope !== 'personal' && policy.room === room));

  // An unknown id and a collection without access give the same sentence, so the caller cannot
  // tell them apart. Methods that wait for something call this again afterwards, because access or
  // the revision may have changed meanwhile.
  function find(id: string): HeldContext {
    const found = held.get(id);
    if (!found || !isAccessible(found.snapshot.policy.body)) throw new Error(UNAVAILABLE);
    return found;
  }

  /** The collections that stay when this one is added. The first one that this identity may not read is removed to make room. */
  function heldBeside(id: string): ReadonlyMap<string, HeldContext> {
    // An update of a held collection takes no extra place, so it succeeds even when all 32 places
    // are in use.
    if (held.has(id) || held.size < MOST_COLLECTIONS) return held;
    // Looks only at the role, not at the room: a readable collection of another room is hidden
    // here but is not removed. The first match is the one that entered the map earliest.
    const [closed] = [...held].find(([, { snapshot }]) => roleNow(snapshot.policy.body) === null) ?? [];
    if (!closed) throw new Error(LIMIT_REACHED);
    return new Map([...held].filter(([other]) => other !== closed));
  }

  // Throws before anything is assigned when there is no place, so a failed call leaves the map as
  // it was.
  const put = (context: HeldContext) => {
    const { collection } = context.snapshot.body;
    held = new Map(heldBeside(collection)).set(collection, context);
  };

  /** A clock that was once ahead must not block a collection: a later event never gets an earlier date. */
  const after = ({ created_at }: NostrEvent) => Math.max(now(), created_at);

  const write = (domain: ContextDomain, body: object, at: number) => writeContextEvent(identity, domain, body, at);

  // An empty query matches each record that has not been corrected. The search ignores case and
  // covers text and source together.
  function read(id: string, query = ''): ContextView {
    if (query.length > LONGEST_QUERY) throw new Error('Context query is too long.');
    const { snapshot, pointer } = find(id);
    const { owner, title, scope, room: place, epoch } = snapshot.policy.body;
    // Holds the ids that a later record replaces. If B corrects A and C corrects B, the set has A
    // and B, and only C is shown. It is built before the search, so a corrected record stays
    // hidden even when its correction does not match the query.
    const corrected = new Set(snapshot.records.map(({ body }) => body.supersedes));
    const wanted = query.toLocaleLowerCase();
    const shown = snapshot.records.filter(
      ({ body }) => !corrected.has(body.id) && `${body.text}\n${body.source}`.toLocaleLowerCase().includes(wanted),
    );
    const role = roleNow(snapshot.policy.body);
    return {
      id,
      owner,
      title,
      scope,
      ...(place && { room: place }),
      epoch,
      head: snapshot.event.id,
      revision: snapshot.body.revision,
      updatedAt: snapshot.event.created_at,
      ...(role && { role }),
      uploaded: pointer !== null,
      records: shown.map(({ event, body }) => ({
        id: body.id,
        kind: body.kind,
        text: body.text,
        source: body.source,
        observedAt: body.observedAt,
        ...(body.supersedes && { supersedes: body.supersedes }),
        author: event.pubkey,
        event: event.id,
      })),
    };
  }

  /** Makes the next revision, after the event that it is about. */
  async function revise(
    before: HeldContext | null,
    policy: NostrEvent,
    records: readonly NostrEvent[],
    key: string,
  ): Promise<HeldContext> {
    // Both are undefined for a new collection, which gives revision 1, no parent and no ancestors.
    // After revision 1 with event id a, the next has revision 2, parent a and ancestors [a].
    const { event, body } = before?.snapshot ?? {};
    const snapshot: ContextSnapshot = {
      v: 1,
      collection: checker.policy(policy).body.collection,
      policy,
      revision: (body?.revision ?? 0) + 1,
      parent: event?.id ?? null,
      ancestors: event && body ? [...body.ancestors, event.id] : [],
      records,
    };
    // The checker refuses a snapshot that is older than its policy or one of its records. With the
    // clock at 100, a policy from 105 and a record from 103, the snapshot is dated 105.
    const signed = await write('snapshot', snapshot, Math.max(after(policy), ...records.map(after)));
    // These bytes are a copy of the key for sealing alone. The held context keeps the key as hex,
    // because `sealAccess` and the next `append` need it.
    const fileKey = fromHex(key);
    const file = { name: 'context.json', type: 'application/json' };
    const sealing = { maxSourceBytes: CONTEXT_TEXT_LIMIT, key: fileKey };
    const { envelope } = sealEnvelope(utf8(JSON.stringify(signed)), file, sealing);
    wipe(fileKey);
    // The device's own snapshot passes the same checks as a downloaded one. A 129th record, for
    // example, fails here, before anything is stored. The address is null because this new file
    // has not been uploaded.
    return { snapshot: checker.snapshot(signed), key, envelope, pointer: null };
  }

  // Signing may take long, and another change may finish first. Without the comparison, the slower
  // change would overwrite the faster one. It compares snapshots and not whole contexts, so an
  // upload that finishes meanwhile, which only adds an address, does not count as a change.
  function replace(before: HeldContext, next: HeldContext): ContextView {
    const id = before.snapshot.body.collection;
    if (find(id).snapshot !== before.snapshot) {
      throw new Error('Context changed while signing; retry from the current head.');
    }
    put(next);
    return read(id);
  }

  /** Seals the access to a revision for one reader. */
  async function sealAccess(
    domain: 'access' | 'cache',
    recipient: string,
    { snapshot, key }: HeldContext,
    pointer: ContextPointer,
  ): Promise<NostrEvent> {
    // The whole signed policy goes along, so the reader can check owner and grants before
    // downloading the file. `head` ties the key to one exact snapshot.
    const policy = snapshot.policy.event;
    const access = { v: 1, policy, key, head: snapshot.event.id, pointer };
    const ciphertext = await identity.encrypt(recipient, JSON.stringify(access));
    // The date is not earlier than the policy's, since `receive` refuses an access that predates
    // its policy.
    return write(domain, { v: 1, recipient, ciphertext }, after(policy));
  }

  /** Throws the given sentence for an access that is not meant for this identity. */
  async function openAccess({ event, body }: ContextEvent, refusal: string): Promise<ContextAccess> {
    // The recipient is readable without decryption, so an event for someone else is refused before
    // the signer is asked to decrypt.
    const { v, recipient, ciphertext } = body;
    if (v !== 1 || recipient !== identity.pubkey || !isContextText(ciphertext, CONTEXT_TEXT_LIMIT)) {
      throw new Error(refusal);
    }
    // Decryption alone proves nothing about the contents: the policy inside has its own signature,
    // which is checked next, and then the key, head and address are checked for form.
    const opened = readContextJson(await identity.decrypt(event.pubkey, ciphertext));
    const policy = checker.policy(opened.policy);
    const { key, head, pointer } = opened;
    if (opened.v !== 1 || !isHexKey(key) || !isHexKey(head)) throw new Error('Invalid context access.');
    return { policy, key, head, pointer: parseContextPointer(pointer) };
  }

  // Used by both the preview and the import, so they accept the same events.
  async function receive(value: unknown): Promise<ContextAccess> {
    const event = readContextEvent(value, 'access', verifyEventUncached);
    const access = await openAccess(event, UNAVAILABLE);
    const { pubkey, created_at } = event.event;
    const { body: policy } = access.policy;
    // Two different times count here. The reader needs a role now, but the sender needed the write
    // role when the access was signed. An access that Robin sent while allowed to write still
    // works after Robin's grant has ended.
    if (!isAccessible(policy) || roleIn(policy, pubkey, created_at) !== 'write') throw new Error(UNAVAILABLE);
    // With the clock at 1000, a date up to 1060 is accepted and 1061 is refused.
    if (created_at < access.policy.event.created_at || created_at > now() + AHEAD_SECONDS) {
      throw new Error('Invalid context access timestamp.');
    }
    return access;
  }

  // Returns the id of the stored collection. The same revision again is accepted, while an older
  // or a diverging one throws before the map changes.
  function install(next: HeldContext): string {
    const { collection } = next.snapshot.body;
    const before = held.get(collection);
    if (before) checkSuccession(before, next);
    put(next);
    return collection;
  }

  async function restoreItem(item: unknown): Promise<void> {
    if (!isRecord(item)) throw new Error('Invalid context object.');
    const event = readContextEvent(item.access, 'cache', verifyEventUncached);
    // Only the identity itself writes cache events, so a validly signed one from another author is
    // refused before decryption.
    if (event.event.pubkey !== identity.pubkey) throw new Error('Cache belongs to another identity.');
    const access = await openAccess(event, NO_CACHE);
    const { collection } = access.policy.body;
    const isClosed = roleNow(access.policy.body) === null;
    // A collection that this identity cannot read now is taken only into a free place. Otherwise
    // it is skipped without an error, so it neither replaces a held one nor makes the whole
    // restore fail.
    if (isClosed && (held.has(collection) || held.size >= MOST_COLLECTIONS)) return;
    const { envelope } = item;
    // The length is checked before decoding, so an oversized text costs no further memory.
    if (typeof envelope !== 'string' || envelope.length > LONGEST_ENVELOPE_TEXT) throw new Error(CACHE_TOO_LARGE);
    const bytes = fromBase64(envelope);
    if (!bytes) throw new Error('Encrypted context cache is not canonical Base64.');
    const next = openContextFile(checker, access, new Uint8Array(bytes));
    // The next `save` can write this item again as it is, without asking the signer.
    saved.set(next, { access: event.event, envelope });
    install(next);
  }

  async function saveItem(context: HeldContext) {
    const { envelope, pointer } = context;
    // An access must contain an address that parses, so a revision that was not uploaded gets a
    // local one. `openContextFile` turns it back into null on restore.
    const place = pointer ?? localPointer(toHex(sha256(envelope)), envelope.length);
    // The key of this memory is the context object itself. `upload` stores a new object for the
    // same revision, so the item is then sealed again, with the new address.
    const item = saved.get(context) ?? {
      access: await sealAccess('cache', identity.pubkey, context, place),
      envelope: toBase64(envelope),
    };
    saved.set(context, item);
    return item;
  }

  return {
    read,
    // The filter comes first because `read` throws for a collection that is not accessible.
    list: () =>
      [...held]
        .filter(([, { snapshot }]) => isAccessible(snapshot.policy.body))
        .map(([collection]) => read(collection)),
    // A copy, so that a caller who edits the list does not alter the held policy.
    grants: (id) => structuredClone(find(id).snapshot.policy.body.grants),
    // Works on the view without a query, so corrected records are left out here too.
    retrieve: (id, options) => retrieveContext(read(id), options),
    async create({ title, scope, room: place }) {
      if (room && (scope === 'personal' || place !== room)) {
        throw new Error('A room adapter can only create context in its own room.');
      }
      const collection = randomHex();
      // checked before the signer is asked
      heldBeside(collection);
      const { pubkey: owner } = identity;
      const inRoom = place && { room: place };
      // The owner has no grant of their own, because `roleIn` gives the owner the write role in
      // any case.
      const policy: ContextPolicy = { v: 1, collection, owner, title, scope, ...inRoom, epoch: 1, grants: [] };
      // The signer is asked twice, first for the policy and then for the snapshot that contains
      // it. Meanwhile another collection may take the last place, so `put` looks for room again.
      const next = await revise(null, await write('policy', policy, now()), [], randomHex());
      put(next);
      return read(collection);
    },
    async append(id, head, { kind, text, source, observedAt, supersedes }) {
      const before = find(id);
      const { event, policy, body } = before.snapshot;
      // Refuses a change that is based on an outdated view, before the signer is asked. `replace`
      // covers changes that happen during signing.
      if (event.id !== head) throw new Error(`${CHANGED} writing.`);
      if (roleNow(policy.body) !== 'write') throw new Error('Context write permission required.');
      const correction = supersedes && { supersedes };
      const record: ContextRecord = {
        v: 1,
        collection: id,
        policy: policy.event,
        kind,
        text,
        source,
        observedAt,
        ...correction,
        id: randomHex(),
      };
      const signed = await write('record', record, after(event));
      // Checks the record before the snapshot is made, so that a text that is too long, for
      // example, does not cost a second request to the signer.
      checker.record(signed, policy.body.owner, id);
      // The key stays the same, because the readers do not change. The record is added at the end,
      // as `checkSuccession` requires earlier records to keep their places.
      return replace(before, await revise(before, policy.event, [...body.records, signed], before.key));
    },
    async setGrants(id, head, grants) {
      const before = find(id);
      const { event, policy, body } = before.snapshot;
      if (policy.body.owner !== identity.pubkey) throw new Error('Only the collection owner can change grants.');
      if (event.id !== head) throw new Error(`${CHANGED} changing grants.`);
      const at = after(event);
      // an agent's expired proof would make the new policy invalid, and access could never be changed again
      const ended = policy.body.grants.filter((grant) => !holds(grant, at)).map((grant) => JSON.stringify(grant));
      // Compares whole grants as text, so only an ended grant that is passed back unchanged is
      // dropped. If a held grant ended at 100 and it is now 150, the same grant is left out, but
      // one for the same subject until 200 is kept.
      const lasting = grants.filter((grant) => !ended.includes(JSON.stringify(grant)));
      const next = { ...policy.body, epoch: policy.body.epoch + 1, grants: lasting };
      // The records stay as they are, each with the policy under which it was written. The new
      // random key is for this revision and later ones; files sealed earlier still open with the
      // old key.
      return replace(before, await revise(before, await write('policy', next, at), body.records, randomHex()));
    },
    async upload(id, server) {
      const origin = blossomOrigin(server);
      if (!servers.includes(origin)) throw new Error(NOT_ENABLED);
      const before = find(id);
      const { snapshot, envelope } = before;
      if (roleNow(snapshot.policy.body) !== 'write') throw new Error('Context write permission required to upload.');
      // a one-time key, so that the server does not learn the owner
      const passing = newSecretKey();
      const sending = inTime(clock, PATIENCE_MS, 'The file server did not answer in time.', (signal) =>
        uploadEnvelopeBlob(origin, new Blob([envelope]), toHex(sha256(envelope)), {
          fetch,
          sign: async (authorisation) => signEvent(authorisation, passing),
          now: now(),
          signal,
        }),
      );
      // The one-time key is wiped only after the upload has ended, with or without success,
      // because `sign` uses it during the upload. The server's answer must then parse as a proper
      // address of a file.
      const pointer = parseContextPointer(await sending.finally(() => wipe(passing)));
      if (find(id).snapshot !== snapshot) {
        throw new Error('Context changed during upload; upload the current revision before sharing.');
      }
      // Keeps the revision, key and file, and adds only the address.
      put({ ...before, pointer });
      return pointer;
    },
    async access(id, recipient) {
      const context = find(id);
      const { pointer, snapshot } = context;
      if (!pointer) throw new Error('Upload this context revision before sharing access.');
      const policy = snapshot.policy.body;
      // The recipient needs a role in the policy first, so `setGrants` and a new upload come
      // before sharing with a new person.
      if (roleNow(policy) !== 'write' || !roleIn(policy, recipient, now())) {
        throw new Error('An active write grant and recipient grant are required to share access.');
      }
      return sealAccess('access', recipient, context, pointer);
    },
    async previewAccess(event) {
      const { policy, pointer } = await receive(event);
      const { collection, title, owner, scope, room: place } = policy.body;
      return { collection, title, owner, scope, ...(place && { room: place }), server: new URL(pointer.url).origin };
    },
    async importAccess(event) {
      const access = await receive(event);
      // Checked before the download, so an access event cannot make this device contact a server
      // that the person has not allowed.
      if (!servers.includes(new URL(access.pointer.url).origin)) throw new Error(NOT_ENABLED);
      const next = openContextFile(checker, access, await download(access.pointer));
      if (next.snapshot.event.created_at > now() + AHEAD_SECONDS) {
        throw new Error('Context snapshot is dated in the future.');
      }
      return read(install(next));
    },
    async save() {
      const collections = [];
      // includes collections that this identity may not read now, because access may return, and a clock may be wrong
      for (const context of held.values()) collections.push(await saveItem(context));
      // The identity is written outside the sealed parts, so that `restore` can refuse another
      // person's text before it decrypts anything.
      const text = JSON.stringify({ v: 1, identity: identity.pubkey, collections });
      if (text.length > CONTEXT_CACHE_LIMIT) throw new Error(CACHE_TOO_LARGE);
      return text;
    },
    async restore(text) {
      const { v, identity: owner, collections } = readContextJson(text, CONTEXT_CACHE_LIMIT);
      if (
        v !== 1 ||
        owner !== identity.pubkey ||
        !Array.isArray(collections) ||
        collections.length > MOST_COLLECTIONS
      ) {
        throw new Error(NO_CACHE);
      }
      const before = held;
      try {
        // One after another, because each item must see the places and revisions that the earlier
        // ones left.
        for (const item of collections) await restoreItem(item);
      } catch (error) {
        held = before;
        throw error;
      }
    },
  };

  function download({ url, size }: ContextPointer): Promise<Uint8Array<ArrayBuffer>> {
    return inTime(clock, PATIENCE_MS, DOWNLOAD_FAILED, async (signal) => {
      // A network error becomes null, so it ends in the same sentence as an answer with an error
      // status.
      const response = await fetch(url, serverRequest(signal)).catch(() => null);
      if (!response?.ok || !response.body) {
        discard(response);
        throw new Error(DOWNLOAD_FAILED);
      }
      // The size comes from the signed access, so reading is capped by what the sender stated and
      // not by what the server sends.
      const file = await readCappedBlob(response, size).catch((error: Error) => {
        const isTooMuch = error.name === 'TooManyBytes';
        throw new Error(isTooMuch ? 'Encrypted context download exceeded its signed size.' : DOWNLOAD_FAILED);
      });
      return new Uint8Array(await file.arrayBuffer());
    });
  }
}

/**
 * Declared below its uses, which works because `download` reads it only when called, after the
 * module has loaded.
 */
const DOWNLOAD_FAILED = 'Encrypted context download failed.';

/**
 * 32 random bytes as 64 hex digits, used for collection ids, record ids and file keys.
 */
const randomHex = () => toHex(randomBytes(32));
