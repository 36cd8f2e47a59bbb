import type { Protocol } from 'devtools-protocol';
import type { Display, Off } from '../shell.ts';
import type { Connection, Session } from './connection.ts';

const LOOK_EVERY_MS = 2000;

/** Asks the given page. Without one, this asks whatever window the engine has opened. */
export async function readDisplays(connection: Connection, page?: Session): Promise<readonly Display[]> {
  const { screenInfos } = await (page ? page.send('Emulation.getScreenInfos') : askAnyWindow(connection));
  return screenInfos.map((screen) => ({
    id: screen.id,
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    scaleFactor: screen.devicePixelRatio,
  }));
}

async function askAnyWindow(connection: Connection): Promise<Protocol.Emulation.GetScreenInfosResponse> {
  const { browser } = connection;
  const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'page' }] });
  const targetId = targetInfos[0]?.targetId;
  if (!targetId) return { screenInfos: [] };
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const answer = await connection.session(sessionId).send('Emulation.getScreenInfos');
  await browser.send('Target.detachFromTarget', { sessionId });
  return answer;
}

/** Reads the displays again and again, because the engine does not tell when one comes or goes. */
export function watchDisplays(read: () => Promise<readonly Display[]>, changed: () => void): Off {
  let known: string | undefined;
  const timer = setInterval(async () => {
    const now = JSON.stringify(await read());
    if (known !== undefined && now !== known) changed();
    known = now;
  }, LOOK_EVERY_MS);
  return () => clearInterval(timer);
}
