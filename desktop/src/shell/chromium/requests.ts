import type { Protocol } from 'devtools-protocol';
import { logFailure } from '../../log-failure.ts';
import type { PageRequest, Reply } from '../shell.ts';
import { type Connection, EngineError } from './connection.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;

export type RequestRules = {
  readonly origin: string;
  /** Answers for the program's own origin. */
  answer(request: PageRequest): Promise<Reply | 'network'>;
  /** True for the frame that fills a window, false for the frames within its page. */
  isWindow(frame: string): boolean;
  /** Whether a window may show a document of the origin. */
  admits(url: string, frame: string): boolean;
  /** A window wanted to go somewhere else. */
  refused(url: string): void;
};

/**
 * Every request to the program's own origin is answered here: pages, workers with their imports, service workers. And
 * every document from anywhere else is refused, so that no window ever shows a website. A page that answers its own
 * requests comes first: none of those arrive here.
 */
export class Requests {
  /** The status of the last document that a window got: the engine takes a 404 for a page like any other. */
  status = 0;
  #rules: RequestRules | undefined;

  constructor(private readonly connection: Connection) {
    connection.browser.on('Fetch.requestPaused', (paused) => {
      this.#decide(paused).catch((error: unknown) => {
        // a request may vanish before its answer, with the page that made it
        if (!(error instanceof EngineError)) throw error;
      });
    });
  }

  start(rules: RequestRules): Promise<void> {
    this.#rules = rules;
    const patterns = [
      { urlPattern: `${rules.origin}/*` },
      { urlPattern: '*', resourceType: 'Document' as const },
      { urlPattern: '*', resourceType: 'Image' as const, requestStage: 'Response' as const },
    ];
    return this.connection.browser.send('Fetch.enable', { patterns });
  }

  async #decide(paused: Paused): Promise<void> {
    const { request, requestId, frameId, resourceType, responseHeaders } = paused;
    if (responseHeaders || paused.responseErrorReason) {
      if (isEndless(responseHeaders ?? [])) return this.#fail(requestId, 'Aborted');
      return this.connection.browser.send('Fetch.continueRequest', { requestId });
    }
    const rules = this.#rules as RequestRules;
    const isOwn = new URL(request.url).origin === rules.origin;
    const isDocument = resourceType === 'Document';
    const isWindow = isDocument && rules.isWindow(frameId);
    const admitted = isOwn && (!isWindow || rules.admits(request.url, frameId));
    const reply = admitted ? await this.#reply(request) : null;
    // a document that is not shipped with the program is no page of it
    if (!admitted || (isDocument && reply === 'network')) {
      await this.#fail(requestId, 'Aborted'); // the page that is there stays
      if (isWindow) rules.refused(request.url + (request.urlFragment ?? ''));
      return;
    }
    const answer = reply === 'network' ? await fetchReply(request) : reply;
    if (isWindow) this.status = answer?.status ?? 0;
    await (answer ? this.#fulfil(requestId, answer) : this.#fail(requestId, 'Failed'));
  }

  async #reply({ url, method, headers }: Protocol.Network.Request): Promise<Reply | 'network' | null> {
    const range = headers.Range ?? headers.range;
    try {
      return await (this.#rules as RequestRules).answer({ url, method, ...(range && { range }) });
    } catch (error) {
      logFailure(`No answer for ${new URL(url).pathname}`, error);
      return null;
    }
  }

  #fail(requestId: string, errorReason: Protocol.Network.ErrorReason): Promise<void> {
    return this.connection.browser.send('Fetch.failRequest', { requestId, errorReason });
  }

  #fulfil(requestId: string, { status, headers, body }: Reply): Promise<void> {
    return this.connection.browser.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      ...(body && { body: Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64') }),
    });
  }
}

/** A stream of pictures, each in place of the one before. The server that sends it could fill the memory of the page. */
const isEndless = (headers: readonly Protocol.Fetch.HeaderEntry[]) =>
  headers.some(({ name, value }) => /^content-type$/i.test(name) && /^\s*multipart\//i.test(value));

/** Headers of the engine's own connection, which do not belong to the one that this program makes. */
const OF_THE_CONNECTION =
  /^(host|connection|keep-alive|proxy-connection|content-length|transfer-encoding|accept-encoding|te|trailer|upgrade|expect)$/i;

/** The engine itself can't look up the program's own origin, or it would show the live site in place of our files. */
async function fetchReply({ url, method, headers: sent, postDataEntries }: Protocol.Network.Request) {
  const body = Buffer.concat((postDataEntries ?? []).map(({ bytes }) => Buffer.from(bytes ?? '', 'base64')));
  try {
    const response = await fetch(url, {
      method,
      headers: Object.entries(sent).filter(([name]) => !OF_THE_CONNECTION.test(name)),
      cache: 'no-store',
      redirect: 'manual', // the engine follows, and asks here again
      ...(body.length > 0 && { body }),
    });
    const headers = Object.fromEntries(response.headers);
    // the body arrives here unpacked
    for (const name of ['content-encoding', 'content-length', 'transfer-encoding']) delete headers[name];
    return { status: response.status, headers, body: new Uint8Array(await response.arrayBuffer()) };
  } catch {
    return null; // no network is no failure of the program
  }
}
