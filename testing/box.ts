/*
 * Plays a box that keeps events and answers requests which come as gift wraps. `createBox` holds
 * the state and knows no network: a wrap enters by `hear`, is opened twice and acted on, and the
 * answer leaves, wrapped again, through `say`. `startBox` ties this to a relay, signs in when told
 * to, and publishes the claim and then a first status. The keeper signs the claim and the box
 * signs the status, which names the claim by its id. A caller may set `mood` to choose how the box
 * fails.
 */
import { createPrivateKey, createPublicKey, sign } from 'node:crypto';
import { finalizeEvent } from 'nostr-tools/pure';
import { Relay, useWebSocketImplementation } from 'nostr-tools/relay';
import { WebSocket } from 'ws';
import { concatBytes, toBase64url, utf8 } from '../lib/crypto/bytes.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../lib/crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../lib/nostr/event.ts';
import { certificate } from './tls.ts';

/**
 * A small computer at somebody's home that keeps events for them. What it answers is told in private messages, as its requests
 * are.
 */
type BoxMood =
  | 'well'
  /** It answers each request with an error. */
  | 'full'
  /** It does its work and says nothing, once. */
  | 'loses-answer'
  /** Its next answer lacks an outcome. */
  | 'forgets-outcome'
  | 'gone';

type BoxNeeds = {
  /** The key of the box's keeper. */
  readonly keeperSk: Uint8Array;
  readonly boxSk?: Uint8Array;
  /** Where the keeper lays things by. */
  readonly stash?: string;
  say(event: NostrEvent): unknown;
  now(): Seconds;
};

const REQUEST_KIND = 24_644;
const ANSWER_KIND = 24_645;
const GIB = 1024 ** 3;
const A_DAY = 86_400;
const TWO_DAYS = 2 * A_DAY;

export function createBox({ keeperSk, boxSk = newSecretKey(), stash, say, now }: BoxNeeds) {
  const node = publicKeyOf(boxSk);
  const keeper = publicKeyOf(keeperSk);
  const kept = new Map<string, NostrEvent>();
  // Ids that were deleted. They stay here, so that an event cannot be put back after its deletion,
  // nor put at all if the deletion came first.
  const barriers = new Set<string>();
  // The same 32 bytes serve as the Nostr key and as the seed of the Ed25519 key, so one secret
  // gives the box both identities.
  const nodeKey = createNodeKey(boxSk);
  // Without a stash, the claim names a fresh public key whose secret is dropped at once: the tag
  // has the right form, but nobody can open what is sent there. The claim is made once, so every
  // status of this box points to the same id.
  const claim = boxClaim({ keeperSk, node, stash: stash ?? publicKeyOf(newSecretKey()), now: now() });
  // Raised before use: the first status carries 2 and so outranks the card in `contactCard`, which
  // has 1.
  let serial = 1;
  const box = {
    node,
    claim,
    mood: 'well' as BoxMood,
    /** Ids that it does not want. */
    refused: new Set<string>(),
    kept: kept as ReadonlyMap<string, NostrEvent>,
    barriers: barriers as ReadonlySet<string>,
    requests: 0,
    /** What it says of itself, which holds for three hours. */
    status: () => boxStatus({ boxSk, claim, nodeKey, now: now(), serial: ++serial }),
    /** The keeper's card, on which it stands. Also for another person's card. */
    contactCard(ownerSk = keeperSk): string {
      const { card } = nodeKey.signCard(now(), 1);
      const body = { v: 1, rz: keeper, relays: [], boxes: [{ p: node, claim: claim.id, card }], eph: keeper };
      const tags = [['expiration', String(now() + A_DAY)]];
      const event = signEvent({ kind: 21_641, created_at: now(), tags, content: JSON.stringify(body) }, ownerSk);
      return toBase64url(utf8(JSON.stringify(event)));
    },
    /** Takes whatever relays have for it. */
    hear(wrap: NostrEvent): void {
      // It refers to `box` and not to `this`, so that `hear` can be handed over as a bare
      // callback.
      if (box.mood === 'gone' || !wrap.tags.some(([name, reader]) => name === 'p' && reader === node)) return;
      const open = (author: string, payload: string) =>
        JSON.parse(decryptNip44(payload, conversationKey(boxSk, author)));
      // The wrap is signed by a throwaway key, which serves just to open it. The sender's real key
      // appears in the seal inside.
      const seal = open(wrap.pubkey, wrap.content);
      const rumor = open(seal.pubkey, seal.content);
      // The rumor has no signature of its own. The author it names counts only if that is also the
      // key that sealed it.
      if (rumor.kind !== REQUEST_KIND || rumor.pubkey !== seal.pubkey) return;
      box.requests++;
      const { mood } = box;
      // A mood other than `full` or `gone` lasts for one request. The old mood is read first, as
      // it still decides about this answer.
      if (mood !== 'full') box.mood = 'well';
      const answer = mood === 'full' ? { error: { code: 'full', message: 'No space is left.' } } : act(rumor.content);
      // The work is done by now. If the keeper sends the same put again, the events that were
      // stored come back as `duplicate`.
      if (mood === 'loses-answer') return;
      // Three events then get two outcomes. The answer to a deletion has no such list and stays
      // whole.
      if (mood === 'forgets-outcome' && 'result' in answer) answer.result.outcomes?.pop();
      reply(seal.pubkey, { re: rumor.id, ok: 'result' in answer, ...answer });
    },
  };

  function act(content: string): { readonly result: { readonly outcomes?: string[]; readonly outcome?: string } } {
    const { op, id, events } = JSON.parse(content);
    if (op === 'delete') {
      const outcome = barriers.has(id) ? 'duplicate' : 'recorded';
      barriers.add(id);
      kept.delete(id);
      return { result: { outcome } };
    }
    // One outcome for each event, in the order of the request. An event that stands twice in one
    // put gives `stored`, then `duplicate`. What is already kept is a duplicate even if its id was
    // refused later.
    const outcomes = events.map((event: NostrEvent) => {
      if (kept.has(event.id)) return 'duplicate';
      if (box.refused.has(event.id) || barriers.has(event.id)) return 'refused';
      kept.set(event.id, event);
      return 'stored';
    });
    return { result: { outcomes } };
  }

  function reply(reader: string, body: object): void {
    const content = JSON.stringify(body);
    const rumor = { kind: ANSWER_KIND, created_at: now(), tags: [['p', reader]], content };
    // The signature is taken off and the id stays, so the reader cannot prove to others what the
    // box said.
    const { sig: _unsigned, ...inner } = signEvent(rumor, boxSk);
    const sealed = encryptNip44(JSON.stringify(inner), conversationKey(boxSk, reader));
    const seal = signEvent({ kind: 13, created_at: now(), tags: [], content: sealed }, boxSk);
    // A new key for each answer, so that wraps cannot be linked to the box by their author.
    const onceSk = newSecretKey();
    const wrapped = encryptNip44(JSON.stringify(seal), conversationKey(onceSk, reader));
    // The date is moved back by up to two days to hide when the answer was given. The seal and the
    // rumor keep the real time.
    const created_at = now() - Math.floor(Math.random() * TWO_DAYS);
    say(signEvent({ kind: 1059, created_at, tags: [['p', reader]], content: wrapped }, onceSk));
  }

  return box;
}

type ClaimParts = {
  readonly keeperSk: Uint8Array;
  readonly node: string;
  readonly stash: string;
  readonly now: number;
  /**
   * A retired claim is written without the stash tag.
   */
  readonly status?: 'active' | 'retired';
  readonly name?: string;
};

/** The keeper's own word that a box is theirs. */
export const boxClaim = ({ keeperSk, node, stash, now, status = 'active', name = 'attic' }: ClaimParts): NostrEvent =>
  signEvent(
    {
      kind: 30_640,
      created_at: now,
      content: '',
      tags: [
        ['d', node],
        ['role', 'box'],
        ['status', status],
        ['name', name],
        ['p', node, '', 'node'],
        ['p', publicKeyOf(keeperSk), '', 'master'],
        ...(status === 'active' ? [['p', stash, '', 'stash']] : []),
      ],
    },
    keeperSk,
  );

type StatusParts = {
  readonly boxSk: Uint8Array;
  readonly claim: Pick<NostrEvent, 'id'>;
  readonly nodeKey: NodeKey;
  readonly now: number;
  readonly serial: number;
  /**
   * These follow the built-in tags: they add to them and replace none.
   */
  readonly more?: readonly string[][];
};

/** What a box says of itself. */
export function boxStatus({ boxSk, claim, nodeKey, now, serial, more = [] }: StatusParts): NostrEvent {
  const { card, expiresAt } = nodeKey.signCard(now, serial);
  const tags = [
    ['claim', claim.id],
    ['node', base32(nodeKey.bytes)],
    ['card', card],
    ['card-exp', String(expiresAt)],
    ['free', '0'],
    ['pool', String(GIB)],
    ['max-blob', '1'],
    ['classes', 'circle'],
    ['charge-control', 'mains'],
    ['policy', 'open'],
    ['sheltered', '0', '0'],
    ...more,
  ];
  return signEvent({ kind: 10_640, created_at: now, content: '', tags }, boxSk);
}

export type NodeKey = ReturnType<typeof createNodeKey>;

/** The Ed25519 key of a machine, with which it signs where it is reached. */
export function createNodeKey(seed: Uint8Array) {
  // The key is imported as PKCS#8, so the raw seed is put behind a fixed header. An Ed25519 seed
  // has 32 bytes.
  const der = Buffer.concat([Buffer.from('302e020100300506032b657004220420', 'hex'), seed]);
  const key = createPrivateKey({ key: der, format: 'der', type: 'pkcs8' });
  // The exported form ends with the 32 raw bytes of the public key. They are copied into an array
  // of their own.
  const bytes = new Uint8Array(createPublicKey(key).export({ format: 'der', type: 'spki' }).subarray(-32));
  return {
    bytes,
    // No digest is named, because Ed25519 does its own hashing.
    sign: (message: Uint8Array): Uint8Array => new Uint8Array(sign(null, message, key)),
    signCard(now: number, serial: number) {
      const expiresAt = now + A_DAY;
      // Bytes 0 to 3 hold the letters, 4 a one, 5 to 36 the key, then three big-endian numbers of
      // 8 bytes at 37, 45 and 53. Byte 61 stays zero. With the signature of 64 bytes the card has
      // 126 bytes, or 168 characters of base64url.
      const head = new Uint8Array(62);
      head.set(utf8('TVT1'));
      head[4] = 1;
      head.set(bytes, 5);
      const view = new DataView(head.buffer);
      for (const [at, value] of [
        [37, now],
        [45, expiresAt],
        [53, serial],
      ] as const)
        view.setBigUint64(at, BigInt(value));
      // The words before the head are signed but not sent. Whoever checks the card must put the
      // same bytes before it, and a signature made for another purpose does not fit.
      const signature = sign(null, concatBytes(utf8('tavrick-tovrel/card/v1\0'), head), key);
      return { card: toBase64url(concatBytes(head, signature)), expiresAt };
    },
  };
}

function base32(bytes: Uint8Array): string {
  // Eight digits for each byte, cut into groups of five; the last group is filled up with zeros.
  // The byte 255 gives 11111 and 111, which becomes 11100: 31 and 28, written `74`. No `=` is
  // added at the end.
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const groups = bits.match(/.{1,5}/g) ?? [];
  return groups.map((group) => 'abcdefghijklmnopqrstuvwxyz234567'[Number.parseInt(group.padEnd(5, '0'), 2)]).join('');
}

/** A box that stands at a relay, and says there who it is when it is asked. */
export async function startBox(
  url: string,
  { boxSk = newSecretKey(), ...needs }: Omit<BoxNeeds, 'say' | 'now'>,
  tls = certificate(),
) {
  // This sets the socket class for the module, so it has to come before `connect`. The class
  // accepts the certificate of the local server, which Node would otherwise refuse.
  useWebSocketImplementation(
    class extends WebSocket {
      constructor(address: string) {
        super(address, { ca: tls.cert });
      }
    },
  );
  const relay = await Relay.connect(url);
  const say = (event: NostrEvent) => relay.publish(event as Parameters<Relay['publish']>[0]);
  // it may be switched off before the relay has confirmed the last answer
  const answer = (event: NostrEvent) => say(event).catch(() => {});
  const box = createBox({ ...needs, boxSk, say: answer, now: () => Math.floor(Date.now() / 1000) });
  const listen = () => {
    // There is no `since`, because wraps may bear a date well before the moment they are sent.
    relay.subscribe([{ kinds: [1059], '#p': [box.node] }], {
      onevent: box.hear,
      onclose(reason) {
        // some relays put a word of their own before it
        if (!reason.includes('auth-required')) return;
        // The relay has closed the subscription, so a new one is opened after the sign-in with the
        // box's own key, the one to which the wraps are addressed.
        void relay.auth(async (event) => finalizeEvent(event, boxSk)).then(listen);
      },
    });
  };
  listen();
  // Unlike an answer, a claim or first status that the relay rejects makes the start fail.
  await say(box.claim);
  const sayStatus = () => say(box.status());
  await sayStatus();
  // The same object is extended, not copied, so a mood set by the caller is the one that `hear`
  // reads.
  return Object.assign(box, { sayStatus, close: () => relay.close() });
}
