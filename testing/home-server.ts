/*
 * Runs a home server whose whole traffic goes over WebSocket lines. A line carries many numbered
 * relay connections as JSON text, and besides them single requests: a JSON frame that describes
 * the request, then a binary frame with its body. `answer` leads such a request to the witness,
 * the groups or the file store. Events, files, grants and used codes are shared by all lines,
 * while connection numbers belong to one line. The node key, the card, the pairing codes and the
 * keeper's proofs all come from one secret.
 */
import { createHash, createHmac, randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { Event } from 'nostr-tools/core';
import { WebSocketServer } from 'ws';
import { withLinkEngine } from '../desktop/src/local-services.ts';
import type { ProgramFiles } from '../desktop/src/program-files.ts';
import { fromBase64url } from '../lib/crypto/bytes.ts';
import { tovrelCardEndpoint } from '../lib/device-link/card.ts';
import { readAuthorisation } from './blob-authorisation.ts';
import { BlobStore, type StoredBlob } from './blob-store.ts';
import { createNodeKey } from './box.ts';
import { Journal } from './event-journal.ts';
import { EventStore } from './event-store.ts';
import { createGrantDoor } from './grant-door.ts';
import { nodeSecret } from './home-node.ts';
import { startServer } from './local-server.ts';
import { createMlsBox } from './mls-box.ts';
import { createMlsStore, type MlsDeed } from './mls-store.ts';
import { RelayClient } from './relay-client.ts';
import { FrameCount } from './relay-limits.ts';
import { type Certificate, certificate } from './tls.ts';
import { createWitness, runKeeperCommand, type Witnessed } from './witness.ts';

const PAIRING_SECONDS = 600;
/**
 * 80 MiB, or 83,886,080 bytes. The WebSocket server ends a line that sends a larger message.
 */
const LARGEST_FRAME = 80 * 1024 * 1024;

export type HomeServerOptions = {
  /** Hears everything that reaches its relay. */
  readonly heard?: (text: string) => void;
  readonly tls?: Certificate;
  /**
   * The default of 0 leaves the choice of a free port to the system.
   */
  readonly port?: number;
  /** Where it keeps what it knows; without it that ends with the server. */
  readonly folder?: string;
};

/**
 * A home server on this computer: a relay for whom its owner lets in, a file store, a witness, and what private groups need.
 * `device-link-engine.js` leads to it from the page.
 */
export async function startHomeServer({ heard, tls = certificate(), port = 0, folder }: HomeServerOptions = {}) {
  const secret = folder ? nodeSecret(folder) : randomBytes(32);
  const node = createNodeKey(secret);
  const card = cardOf(secret);
  const now = () => Date.now() / 1000;
  // Without a folder there is no journal, and each store works from memory alone.
  const inFolder = <Value>(name: string) => (folder ? new Journal<Value>(join(folder, name)) : undefined);
  const witness = createWitness(node, inFolder<Witnessed>('witness'));
  const installation = createHash('sha256').update('installation').update(secret).digest('hex');
  const groups = createMlsStore(createMlsBox(node, { installation }), now, inFolder<MlsDeed>('groups'));
  const eventUrl = tovrelCardEndpoint(card);
  const host = new URL(eventUrl).host;
  const events = new EventStore(now, inFolder('events'));
  const blobs = new BlobStore(folder && join(folder, 'blobs'));
  const clients = new Set<RelayClient>();
  const usedCodes = new Set<string>();
  const door = createGrantDoor({ eventUrl: () => eventUrl, now, journal: inFolder('grants') });
  // Goes to the clients of all lines, not just to those of the line on which the event came.
  const spread = (event: Event) => {
    for (const client of clients) client.deliver(event);
  };

  async function answer(question: Question, body: Buffer): Promise<Answer> {
    const { method, path, authorization, writer, begunAt } = question;
    if (path.startsWith('/qmls-witness/v1/')) return witness.answer(new Uint8Array(body), writer);
    if (path.startsWith('/qmls/v1/')) return groups.answer({ method, path, authorization, body: new Uint8Array(body) });
    // An upload is named by the bytes that really arrived, so an approval for other content does
    // not fit. Otherwise the hash is the path without its slash.
    const hash = method === 'PUT' ? createHash('sha256').update(body).digest('hex') : path.slice(1);
    // A GET also gets 'delete' here, which has no effect: it is answered before the owner is
    // looked at.
    const verb = method === 'PUT' ? 'upload' : 'delete';
    const owner = readAuthorisation(authorization, { verb, hash, host, now: begunAt });
    const blob = blobs.blobs.get(hash);
    // Stands before the check of the owner, so reading a file needs no approval. After it the
    // order is 401 without an approval, 404 without the file, 403 for somebody who does not own
    // it.
    if (method === 'GET') return blob ? { status: 200, body: await blobs.read(hash) } : { status: 404 };
    if (!owner) return { status: 401 };
    if (method === 'PUT') {
      const { size } = await blobs.add(hash, { bytes: body, type: 'application/octet-stream', owner, now: now() });
      return { status: 201, body: Buffer.from(JSON.stringify({ sha256: hash, size })) };
    }
    if (!blob) return { status: 404 };
    if (!blobs.disown(hash, owner)) return { status: 403 };
    // Giving up a file and deleting it are two things: this is false when the store still has the
    // file afterwards.
    const blobDeleted = !blobs.blobs.has(hash);
    return { status: 200, body: Buffer.from(JSON.stringify({ sha256: hash, blobDeleted })) };
  }

  function obey({ command, proof }: KeeperOrder): { readonly problem?: string } {
    // The proof is computed again from the command as it came, so a command that was changed on
    // the way no longer matches.
    if (proof !== keeperOrder(secret, command).proof)
      return { problem: 'Only the keeper of this home server may say that.' };
    try {
      runKeeperCommand(witness, command);
      return {};
    } catch (error) {
      return { problem: (error as Error).message };
    }
  }

  const local = await startServer(port, tls, (_request, response) => response.writeHead(404).end());
  const lines = new WebSocketServer({ server: local.server, maxPayload: LARGEST_FRAME });
  lines.on('connection', (line) => {
    // Clients choose the numbers, so two lines may use the same one. What is here is also in
    // `clients`, and `close` has to take it out of both, or `spread` would go on delivering to it.
    const own = new Map<number, RelayClient>();
    // The request that waits for its body. There is room for one: another request before the
    // binary frame takes its place.
    let question: (Question & { readonly number: number; readonly pair?: readonly number[] }) | null = null;
    const say = (frame: object) => line.send(JSON.stringify(frame));
    const close = (number: number) => {
      const client = own.get(number);
      if (client) clients.delete(client);
      own.delete(number);
    };

    async function reply(body: Buffer): Promise<void> {
      if (!question) return;
      const { number, pair } = question;
      const asked = question;
      // Emptied before anything is awaited, so that the next request can be noted while this one
      // is still being answered.
      question = null;
      if (pair) {
        const code = Buffer.from(pair);
        // Has to be worked out before the code is added below, or every code would count as used.
        const isKnown = isCodeOf(secret, code) && !usedCodes.has(code.toString('hex'));
        usedCodes.add(code.toString('hex'));
        say(isKnown ? { number } : { number, problem: 'This pairing code is not known.' });
        return;
      }
      const { status, body: given = Buffer.alloc(0), witnessRefused } = await answer(asked, body);
      // The reader tells which request the bytes belong to by the frame before them. Both are sent
      // without a pause between, so no other answer can slip in, and the binary frame follows even
      // when it is empty.
      say({ number, status, witnessRefused });
      line.send(given);
    }

    line.on('message', (data, isBinary) => {
      // A binary frame is the body of the request noted before it; without such a request it is
      // ignored. A pairing also waits for one, though its content is not used.
      if (isBinary) return void reply(data as Buffer);
      const frame = JSON.parse(String(data));
      const { number, open, text } = frame;
      if (open) {
        const send = (...said: unknown[]) => say({ number, text: JSON.stringify(said) });
        const needs = { store: events, host, auth: true, door, now, frames: new FrameCount(now()), send, spread };
        const client = new RelayClient(needs);
        own.set(number, client);
        clients.add(client);
      } else if (text !== undefined) {
        heard?.(text);
        own.get(number)?.receive(text);
      } else if (frame.close) close(number);
      else if (frame.order) say(obey(frame.order));
      else question = { ...frame, begunAt: now() };
    });
    line.on('close', () => {
      for (const number of [...own.keys()]) close(number);
    });
    // An error event that nobody listens to would end the whole process. The close event that
    // follows does the clearing up.
    line.on('error', () => {});
  });

  return {
    /** The address that a person names as the relay of the device link. */
    url: `wss://${local.host}/`,
    eventUrl,
    /** Runs a command that its keeper types there. */
    keep: (command: string) => runKeeperCommand(witness, command),
    blobs: blobs.blobs as ReadonlyMap<string, StoredBlob>,
    /** For one pairing. */
    pairingCode: () => homePairingCode(secret),
    async close() {
      // A Node server does not finish closing while connections are open, so the lines are cut
      // first.
      for (const line of lines.clients) line.terminate();
      await local.close();
    },
  };
}

const cardOf = (secret: Uint8Array): Uint8Array =>
  fromBase64url(createNodeKey(secret).signCard(Math.floor(Date.now() / 1000), 1).card);

/** Half of a code is left to chance, and by that the server knows the other half. */
const CODE_HALF = 8;
/**
 * The first 8 of the 32 bytes that the HMAC gives.
 */
const secondHalf = (secret: Uint8Array, first: Buffer): Buffer =>
  createHmac('sha256', secret).update(first).digest().subarray(0, CODE_HALF);
/**
 * A code is 16 bytes: 8 by chance, 8 computed from them. One of 15 bytes leaves 7 to compare with
 * 8, and buffers of different length are not equal.
 */
const isCodeOf = (secret: Uint8Array, code: Buffer): boolean =>
  secondHalf(secret, code.subarray(0, CODE_HALF)).equals(code.subarray(CODE_HALF));

/** The code by which a person pairs the home server that has this secret, once. It can be made without the server. */
export function homePairingCode(secret: Uint8Array): string {
  const card = Buffer.from(cardOf(secret));
  const first = randomBytes(CODE_HALF);
  // With the clock at 1000, `exp` is 1599. The secret is 16 bytes and so 32 hex digits; the 32
  // bytes cut from the card give 64.
  const fields = {
    v: 2,
    yarnel: card.subarray(5, 37).toString('hex'),
    secret: Buffer.concat([first, secondHalf(secret, first)]).toString('hex'),
    role: 'box',
    name: 'Home',
    exp: Math.floor(Date.now() / 1000) + PAIRING_SECONDS - 1,
    card: card.toString('base64'),
  };
  return `yarnel:${Buffer.from(JSON.stringify(fields)).toString('base64url')}`;
}

/**
 * The proof needs only the secret and the command, so a program that can read the secret makes an
 * order without asking the server first.
 */
export type KeeperOrder = { readonly command: string; readonly proof: string };

/** What its keeper wants it to do: a user who can read the folder of a home server is its keeper. */
export const keeperOrder = (secret: Uint8Array, command: string): KeeperOrder => ({
  command,
  proof: createHmac('sha256', secret).update(`keeper: ${command}`).digest('hex'),
});

/**
 * Comes as a JSON frame from the client, except for `begunAt`, which the server sets last, over
 * anything the frame says.
 */
type Question = {
  readonly method: string;
  readonly path: string;
  readonly authorization: string;
  /** The key of the device that has opened the link. */
  readonly writer: string;
  /** A large file takes longer than its approval lasts. */
  readonly begunAt: number;
};
type Answer = { readonly status: number; readonly body?: Uint8Array; readonly witnessRefused?: boolean | undefined };

/** Leads to home servers of this kind. */
export const ENGINE = join(import.meta.dirname, 'device-link-engine.js');

/** The program with that engine. */
export const withDeviceLink = (files: ProgramFiles): ProgramFiles => withLinkEngine(files, ENGINE);
