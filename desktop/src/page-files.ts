import { extname, posix } from 'node:path';
import { type Endpoints, ORIGIN } from '../../lib/config/endpoints.ts';
import { readEndpoints } from '../../lib/config/read-endpoints.ts';
import { parseJson } from '../../lib/parse-json.ts';
import { attachmentViewerAsset } from './attachment-viewer-files.ts';
import { appContentPolicy, FRAME_PERMISSIONS_POLICY, isAppUrl } from './origin-policy.ts';
import type { ProgramFiles } from './program-files.ts';
import type { PageRequest, Reply } from './shell/shell.ts';

export type PageFilesNeeds = {
  readonly files: ProgramFiles;
  /** Servers for this run, in place of the shipped list. */
  readonly endpoints?: Endpoints;
  /** Lets the page dial relays on this computer, whatever their port. */
  readonly loopbackSockets: boolean;
};

export interface PageFiles {
  /** Answers what belongs to the program from its own files, and never from the network. */
  answerPageRequest(request: PageRequest): Promise<Reply | 'network'>;
}

const TYPES: ReadonlyMap<string, string> = new Map([
  ['.html', 'text/html'],
  ['.js', 'text/javascript'],
  ['.css', 'text/css'],
  ['.json', 'application/json'],
  ['.svg', 'image/svg+xml'],
  ['.png', 'image/png'],
  ['.wasm', 'application/wasm'],
  ['.woff2', 'font/woff2'],
  ['.webmanifest', 'application/manifest+json'],
]);

const HASHED_ASSET = /^\/j\/assets\/[\w.-]+-[\w-]{8}\.(?:js|css|woff2?|webp|png|svg)$/;

/** The pages' folder among the program's files. */
const PAGES = 'web/';
const ENDPOINTS = `${PAGES}endpoints.json`;

/** No service worker of the web build may take the place of the files shipped with the program. */
const SERVICE_WORKER = /^(?:sw\.js|workbox-|registerSW)/;

const NOT_FOUND: Reply = {
  status: 404,
  headers: { 'Content-Type': 'text/plain' },
  body: new TextEncoder().encode('Not found'),
};

/** What the program was built with. Null where that is nothing but the built-in servers. */
export async function readShippedEndpoints(files: ProgramFiles): Promise<Endpoints | null> {
  const content = await files.read(ENDPOINTS);
  return content && readEndpoints(parseJson(new TextDecoder().decode(content)));
}

export function createPageFiles({ files, endpoints, loopbackSockets }: PageFilesNeeds): PageFiles {
  const contentOf = async (name: string) =>
    endpoints && name === ENDPOINTS ? new TextEncoder().encode(JSON.stringify(endpoints)) : files.read(name);

  function policyFor(url: string): string {
    const policy = appContentPolicy(url);
    return loopbackSockets ? policy.replace("connect-src 'self'", "connect-src ws://127.0.0.1:* 'self'") : policy;
  }

  return {
    async answerPageRequest({ url, method }) {
      const viewer = attachmentViewerAsset(url);
      const name = viewer === undefined ? localAsset(url) : (viewer?.name ?? null);
      if (name === undefined) return 'network';
      const readable = name !== null && (method === 'GET' || method === 'HEAD');
      const content = readable ? await contentOf(name) : null;
      if (name === null || content === null) return NOT_FOUND;
      const type = viewer?.type ?? TYPES.get(extname(name)) ?? 'application/octet-stream';
      const headers = {
        'Content-Type': type,
        'Content-Security-Policy': policyFor(url),
        'X-Content-Type-Options': 'nosniff',
        'Cache-Control': viewer ? 'no-store' : bundledCacheControl(url),
        ...(type === 'text/html' && !isAppUrl(url) && { 'Permissions-Policy': FRAME_PERMISSIONS_POLICY }),
      };
      return { status: 200, headers, ...(method === 'GET' && { body: content }) };
    },
  };
}

/** The shipped file at an address: null when refused, undefined when the network is to answer. */
export function localAsset(value: string): string | null | undefined {
  const url = ownAddress(value);
  if (!url?.pathname.startsWith('/j/') || isReleaseNotes(value)) return undefined;
  const name = decode(url.pathname.slice('/j/'.length));
  if (name === null || name.includes('\0') || name.includes('\\') || name.split('/').includes('..')) return null;
  const plain = posix.normalize(name || 'index.html');
  return plain.startsWith('/') || SERVICE_WORKER.test(plain) ? null : PAGES + plain;
}

/** The notes of the release on offer: the only document that is read from the live origin. It is text, never code. */
export function isReleaseNotes(value: string): boolean {
  const url = ownAddress(value);
  return url?.pathname === '/j/whats-new.json' && url.searchParams.has('update');
}

export function bundledCacheControl(value: string): string {
  const url = ownAddress(value);
  return url && !url.search && HASHED_ASSET.test(url.pathname) ? 'public, max-age=31536000, immutable' : 'no-store';
}

function ownAddress(value: string): URL | null {
  const url = URL.canParse(value) ? new URL(value) : null;
  return url?.origin === ORIGIN ? url : null;
}

function decode(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}
