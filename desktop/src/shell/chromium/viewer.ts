import type { Protocol } from 'devtools-protocol';
import { createLife } from '../../../../lib/flow/life.ts';
import { logFailure } from '../../log-failure.ts';
import type { Reply, Viewer, ViewerOptions } from '../shell.ts';
import { type Connection, EngineError, type Session } from './connection.ts';
import { createEvents } from './events.ts';

const USUAL_SIZE: Protocol.Browser.Bounds = { width: 1000, height: 750 };
/** A proxy address at which no program listens: it stops all requests that this program does not answer. */
const NO_NETWORK = 'http://127.0.0.1:9';

/** Opens a window whose storage is its own, in memory, and gone with it. All that it loads comes from `options.answer`. */
export async function openViewer(connection: Connection, options: ViewerOptions, bounds = USUAL_SIZE): Promise<Viewer> {
  const { browser } = connection;
  const { browserContextId } = await browser.send('Target.createBrowserContext', { proxyServer: NO_NETWORK });
  const events = createEvents<'closed' | 'gone'>();
  const life = createLife();
  life.onClose(() => browser.send('Target.disposeBrowserContext', { browserContextId }).catch(ignoreGone));
  const wasClosed = () => {
    if (!life.current()) return;
    void life.close();
    events.emit('closed');
  };

  try {
    await Promise.all([
      browser.send('Browser.grantPermissions', { permissions: [], browserContextId }), // which denies them all
      browser.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId }),
    ]);
    const targetId = await openPlainWindow(connection, browserContextId, bounds);
    const session = await attach(connection, targetId);
    const listening = [
      session.on('Fetch.requestPaused', (paused) => void answer(session, options, paused).catch(ignoreGone)),
      session.on('Inspector.targetCrashed', () => events.emit('gone')),
      browser.on('Target.detachedFromTarget', ({ sessionId }) => sessionId === session.id && wasClosed()),
      browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: other }) => {
        if (other.browserContextId !== browserContextId || other.targetId === targetId) return;
        refuse(connection, sessionId, other.targetId).catch(ignoreGone);
      }),
    ];
    listening.forEach(life.onClose);
    void connection.closed.then(wasClosed);
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
    await session.send('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(options.title)}` });
    const { errorText } = await session.send('Page.navigate', { url: options.url });
    if (errorText) throw new Error(`The viewer's page did not load: ${errorText}`);
  } catch (error) {
    void life.close();
    throw error;
  }
  return { close: () => void life.close(), on: events.on };
}

/** Only a page can open a window without tabs and address field, so one is there for a moment, minimised. */
async function openPlainWindow(
  connection: Connection,
  browserContextId: string,
  bounds: Protocol.Browser.Bounds,
): Promise<string> {
  const { browser } = connection;
  const { targetId: opener } = await browser.send('Target.createTarget', {
    url: 'about:blank',
    browserContextId,
    newWindow: true,
    background: true,
    windowState: 'minimized',
  });
  const session = await attach(connection, opener);
  await session.send('Runtime.evaluate', {
    expression: "void open('about:blank', '', 'popup,noopener')",
    userGesture: true,
  });
  const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'page' }] });
  const opened = targetInfos.find((info) => info.browserContextId === browserContextId && info.targetId !== opener);
  if (!opened) throw new Error('The engine opened no window for the viewer');
  await browser.send('Target.closeTarget', { targetId: opener });
  // the size that the engine was started with has won over the one asked for
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: opened.targetId });
  await browser.send('Browser.setWindowBounds', { windowId, bounds });
  return opened.targetId;
}

async function attach(connection: Connection, targetId: string): Promise<Session> {
  const { sessionId } = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true });
  return connection.session(sessionId);
}

/** Closed while it is still being made, a window leaves the page that opened it hanging. */
async function refuse(connection: Connection, sessionId: string, targetId: string): Promise<void> {
  await connection.session(sessionId).send('Runtime.runIfWaitingForDebugger');
  await connection.browser.send('Target.closeTarget', { targetId });
}

async function answer(session: Session, options: ViewerOptions, paused: Protocol.Fetch.RequestPausedEvent) {
  const { requestId, request, resourceType } = paused;
  const { url, method, headers } = request;
  const range = headers.Range ?? headers.range;
  const isElsewhere = resourceType === 'Document' && url !== options.url.split('#')[0];
  let reply: Reply | undefined;
  try {
    if (!isElsewhere) reply = await options.answer({ url, method, ...(range !== undefined && { range }) });
  } catch (error) {
    logFailure('Viewer', error);
  }
  if (!reply) return session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  const { status, body } = reply;
  return session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    responseHeaders: Object.entries(reply.headers).map(([name, value]) => ({ name, value })),
    ...(body && { body: Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64') }),
  });
}

/** A window or a request may vanish before the engine hears of it. */
function ignoreGone(error: unknown): void {
  if (!(error instanceof EngineError)) throw error;
}
