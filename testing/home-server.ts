import { createHash, randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Event } from 'nostr-tools/core';
import { WebSocketServer } from 'ws';
import type { ProgramFiles } from '../desktop/src/program-files.ts';
import { utf8 } from '../lib/crypto/bytes.ts';
import { tovrelCardEndpoint } from '../lib/device-link/card.ts';
import { readAuthorisation } from './blob-authorisation.ts';
import { BlobStore, type StoredBlob } from './blob-store.ts';
import { EventStore } from './event-store.ts';
import { createGrantDoor } from './grant-door.ts';
import { startServer } from './local-server.ts';
import { RelayClient } from './relay-client.ts';
import { FrameCount } from './relay-limits.ts';
import { type Certificate, certificate } from './tls.ts';

/** The first bytes of its card: nobody here looks at the signature. */
const CARD_BYTES = 126;
const PAIRING_SECONDS = 600;
const LARGEST_FRAME = 80 * 1024 * 1024;

export type HomeServerOptions = {
  /** Hears everything that reaches its relay. */
  readonly heard?: (text: string) => void;
  readonly tls?: Certificate;
};

/**
 * A home server on this computer: a relay for whom its owner lets in, and a file store. `device-link-engine.js` leads to it from
 * the page.
 */
export async function startHomeServer({ heard, tls = certificate() }: HomeServerOptions = {}) {
  const card = new Uint8Array(CARD_BYTES);
  card.set([...utf8('TVT1'), 1, ...randomBytes(32)]);
  const eventUrl = tovrelCardEndpoint(card);
  const node = new URL(eventUrl).host;
  const now = () => Date.now() / 1000;
  const events = new EventStore(now);
  const blobs = new BlobStore();
  const clients = new Set<RelayClient>();
  const secrets = new Set<string>();
  const door = createGrantDoor({ eventUrl: () => eventUrl, now });
  const spread = (event: Event) => {
    for (const client of clients) client.deliver(event);
  };

  async function answer({ method, path, authorization, begunAt }: FileQuestion, body: Buffer): Promise<FileAnswer> {
    const hash = method === 'PUT' ? createHash('sha256').update(body).digest('hex') : path.slice(1);
    const verb = method === 'PUT' ? 'upload' : 'delete';
    const owner = readAuthorisation(authorization, { verb, hash, host: node, now: begunAt });
    const blob = blobs.blobs.get(hash);
    if (method === 'GET') return blob ? { status: 200, body: await blobs.read(hash) } : { status: 404 };
    if (!owner) return { status: 401 };
    if (method === 'PUT') {
      const { size } = await blobs.add(hash, { bytes: body, type: 'application/octet-stream', owner, now: now() });
      return { status: 201, body: Buffer.from(JSON.stringify({ sha256: hash, size })) };
    }
    if (!blob) return { status: 404 };
    if (!blobs.disown(hash, owner)) return { status: 403 };
    const blobDeleted = !blobs.blobs.has(hash);
    return { status: 200, body: Buffer.from(JSON.stringify({ sha256: hash, blobDeleted })) };
  }

  const local = await startServer(0, tls, (_request, response) => response.writeHead(404).end());
  const lines = new WebSocketServer({ server: local.server, maxPayload: LARGEST_FRAME });
  lines.on('connection', (line) => {
    const own = new Map<number, RelayClient>();
    let question: (FileQuestion & { readonly number: number; readonly pair?: readonly number[] }) | null = null;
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
      question = null;
      if (pair) {
        const isKnown = secrets.delete(Buffer.from(pair).toString('hex'));
        say(isKnown ? { number } : { number, problem: 'This pairing code is not known.' });
        return;
      }
      const { status, body: given = Buffer.alloc(0) } = await answer(asked, body);
      say({ number, status });
      line.send(given);
    }

    line.on('message', (data, isBinary) => {
      if (isBinary) return void reply(data as Buffer);
      const frame = JSON.parse(String(data));
      const { number, open, text } = frame;
      if (open) {
        const send = (...said: unknown[]) => say({ number, text: JSON.stringify(said) });
        const needs = { store: events, host: node, auth: true, door, now, frames: new FrameCount(now()), send, spread };
        const client = new RelayClient(needs);
        own.set(number, client);
        clients.add(client);
      } else if (text !== undefined) {
        heard?.(text);
        own.get(number)?.receive(text);
      } else if (frame.close) close(number);
      else question = { ...frame, begunAt: now() };
    });
    line.on('close', () => {
      for (const number of [...own.keys()]) close(number);
    });
    line.on('error', () => {});
  });

  return {
    /** To be named as the relay by which the device link goes. */
    url: `wss://${local.host}/`,
    eventUrl,
    blobs: blobs.blobs as ReadonlyMap<string, StoredBlob>,
    /** For one pairing. */
    pairingCode(): string {
      const secret = randomBytes(16).toString('hex');
      secrets.add(secret);
      const exp = Math.floor(now()) + PAIRING_SECONDS - 1;
      const yarnel = Buffer.from(card.subarray(5, 37)).toString('hex');
      const told = { v: 2, yarnel, secret, role: 'box', name: 'Home', exp, card: Buffer.from(card).toString('base64') };
      return `yarnel:${Buffer.from(JSON.stringify(told)).toString('base64url')}`;
    },
    async close() {
      for (const line of lines.clients) line.terminate();
      await local.close();
    },
  };
}

type FileQuestion = {
  readonly method: string;
  readonly path: string;
  readonly authorization: string;
  /** A large file takes longer than its approval lasts. */
  readonly begunAt: number;
};
type FileAnswer = { readonly status: number; readonly body?: Buffer };

const ENGINE = 'web/tovrel-web/tovrel_web.js';

/** The program with the engine that leads to home servers of this kind. */
export const withDeviceLink = (files: ProgramFiles): ProgramFiles => ({
  read: (name) => (name === ENGINE ? readFile(join(import.meta.dirname, 'device-link-engine.js')) : files.read(name)),
});
