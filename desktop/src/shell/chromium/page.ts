import type { Protocol } from 'devtools-protocol';
import { logFailure } from '../../log-failure.ts';
import type { Off } from '../shell.ts';
import { type Connection, EngineError, type Session } from './connection.ts';
import { createEvents } from './events.ts';
import { createJson } from './json-with-bytes.ts';
import type { FromLayer, ToLayer } from './layer-messages.ts';
import type { PageScripts } from './page-scripts.ts';

/** The layer's script in one document. Documents come and go; what is sent to one that is gone is dropped. */
export type Layer = { readonly context: number; readonly frame: string };
export type PageEvent = 'document' | 'navigate' | 'gone' | 'closed';

/** What to do with each kind of message from a layer. */
export type Receivers = {
  readonly [Is in FromLayer['is']]?: (message: Extract<FromLayer, { is: Is }>, from: Layer) => unknown;
};

const WORLD = 'quendle';
const BINDING = 'quendleSend';
const RECEIVE = '(text) => quendleReceive(text)';

const json = createJson({
  write: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  read: (text) => new Uint8Array(Buffer.from(text, 'base64')),
});

/** The page of one window, as the engine knows it. */
export class Page {
  readonly session: Session;
  /** The id that the engine gives the page and its main frame. */
  readonly id: string;
  /** Resolves once every document to come gets its scripts. Until then none may be let in. */
  readonly ready: Promise<unknown>;
  url = '';
  /** Between the start of a navigation and the new document. */
  leaving = false;
  closed = false;
  readonly #layers = new Map<number, Layer>();
  readonly #events = createEvents<PageEvent>();
  readonly ended = new Promise<void>((resolve) => void this.#events.on('closed', resolve));
  #receivers: Receivers = {};
  #greeting: (() => ToLayer) | undefined;
  #document = '';
  #loaded = '';
  #crashes = 0;
  readonly #left = new Set<string>();
  readonly #waiting: (() => void)[] = [];

  constructor(
    private readonly connection: Connection,
    { sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent,
    scripts: PageScripts,
  ) {
    this.id = targetInfo.targetId;
    this.session = connection.session(sessionId);
    this.#listen();
    this.ready = this.#prepare(scripts);
    connection.browser.on('Target.detachedFromTarget', (detached) => detached.sessionId === sessionId && this.#end());
    void connection.closed.then(() => this.#end());
  }

  on(event: PageEvent, listener: () => void): Off {
    return this.#events.on(event, listener);
  }

  receive(receivers: Receivers): void {
    this.#receivers = receivers;
  }

  /** Sets the message that every new document gets first. */
  greet(message: () => ToLayer): void {
    this.#greeting = message;
  }

  /** The layer of the document on show. */
  get layer(): Layer | undefined {
    return [...this.#layers.values()].find((layer) => layer.frame === this.id);
  }

  send(message: ToLayer, layer = this.layer): Promise<void> {
    return layer ? this.#tell(layer, json.write(message)) : Promise.resolve();
  }

  /** Sends to every document, those in frames included. */
  sendAll(message: ToLayer): void {
    const text = json.write(message);
    for (const layer of this.#layers.values()) void this.#tell(layer, text);
  }

  /** Resolves when that document has loaded, or another one took its place. */
  async loaded(document: string): Promise<void> {
    const crashes = this.#crashes;
    while (!this.closed && this.#loaded !== document && !this.#left.has(document)) {
      if (this.#crashes !== crashes) throw new Error('The page crashed while it loaded');
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
  }

  /** Counts as a click of the person: a page that the person has not touched yet may not object to being left. */
  touch(): Promise<void> {
    return this.#evaluate('0', { userGesture: true });
  }

  /** Puts a text on the clipboard, as the document does on a click. */
  copy(text: string, layer: Layer): Promise<void> {
    return this.#evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`, { userGesture: true }, layer);
  }

  /** Brings the window to the front. */
  async activate(): Promise<void> {
    if (!this.closed) await this.connection.browser.send('Target.activateTarget', { targetId: this.id });
  }

  /** Closes the window whatever its page says. */
  async destroy(): Promise<void> {
    if (this.closed) return;
    const closing = this.connection.browser.send('Target.closeTarget', { targetId: this.id });
    closing.catch(() => {}); // the window is closing already
    await this.ended;
  }

  #prepare({ layer, mainWorld }: PageScripts): Promise<unknown> {
    const { session } = this;
    return Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Log.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: layer, worldName: WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: mainWorld }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]);
  }

  #tell(layer: Layer, text: string): Promise<void> {
    const call = { functionDeclaration: RECEIVE, arguments: [{ value: text }], executionContextId: layer.context };
    return this.#whileThere(layer, this.session.send('Runtime.callFunctionOn', call));
  }

  async #evaluate(expression: string, options: { userGesture?: true } = {}, layer = this.layer): Promise<void> {
    if (!layer) return;
    const script = { expression, contextId: layer.context, ...options };
    await this.#whileThere(layer, this.session.send('Runtime.evaluate', script));
  }

  /** A command to a document that goes before it has answered is dropped without a failure. */
  async #whileThere(layer: Layer, asked: Promise<unknown>): Promise<void> {
    try {
      await asked;
    } catch (error) {
      // the engine fails the command first, and tells only then that the document has gone
      const isLeft = error instanceof EngineError && error.message === 'Inspected target navigated or closed';
      if (!isLeft && this.#layers.get(layer.context) === layer) throw error;
    }
  }

  async #take(message: FromLayer, from: Layer): Promise<void> {
    const receive = this.#receivers[message.is] as ((message: FromLayer, from: Layer) => unknown) | undefined;
    try {
      await receive?.(message, from);
    } catch (error) {
      if (!this.closed) logFailure(`Window: "${message.is}"`, error);
    }
  }

  #listen(): void {
    const { session } = this;
    const isMain = (frame: string) => frame === this.id;

    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== WORLD) return;
      const layer = { context: context.id, frame: context.auxData.frameId };
      // the empty page with which the window starts is none of ours
      if (isMain(layer.frame) && context.origin === '://') return;
      this.#layers.set(context.id, layer);
      if (this.#greeting) void this.send(this.#greeting(), layer);
      if (isMain(layer.frame)) this.#events.emit('document');
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.#layers.delete(executionContextId);
    });
    session.on('Runtime.executionContextsCleared', () => this.#layers.clear());
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const layer = this.#layers.get(executionContextId);
      if (name === BINDING && layer) void this.#take(json.read(payload) as FromLayer, layer);
    });

    session.on('Page.frameStartedNavigating', ({ frameId }) => {
      if (!isMain(frameId)) return;
      this.leaving = true;
      this.#events.emit('navigate');
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!isMain(frame.id)) return;
      this.url = frame.url + (frame.urlFragment ?? '');
      this.leaving = false;
      this.#left.add(this.#document);
      this.#document = frame.loaderId;
      this.#changed();
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (!isMain(frameId)) return;
      this.url = url;
      this.#events.emit('navigate');
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (isMain(frameId)) this.leaving = false;
    });
    session.on('Page.loadEventFired', () => {
      this.#loaded = this.#document;
      this.#changed();
    });
    session.on('Inspector.targetCrashed', () => {
      this.#crashes++;
      this.#layers.clear();
      this.#changed();
      this.#events.emit('gone');
    });
  }

  /** The window was closed, or its engine is gone. */
  #end(): void {
    if (this.closed) return;
    this.closed = true;
    this.#layers.clear();
    if (this.session.id) this.connection.forget(this.session.id);
    this.#changed();
    this.#events.emit('closed');
  }

  #changed(): void {
    for (const resolve of this.#waiting.splice(0)) resolve();
  }
}
