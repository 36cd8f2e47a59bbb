import type { Protocol } from 'devtools-protocol';
import type { Connection } from './connection.ts';

export type Attached = Protocol.Target.AttachedToTargetEvent;

export type TargetNeeds = {
  readonly connection: Connection;
  /** A page opened a window at an address. True when it may: otherwise the window closes at once. */
  opened(window: Attached, url: string, opener: string): boolean;
};

/**
 * Tells the program's own windows from all others that the engine may open. Gives the one with which it starts. Every
 * later window waits for its scripts before it runs any of its own.
 */
export async function watchTargets({ connection, opened }: TargetNeeds): Promise<Attached> {
  const { browser } = connection;
  const seen = new Set<string>();
  /** The address of the window that a page is just opening: the window itself does not know it yet. */
  const opening = new Map<string, string>();
  let context: string | undefined;

  const first = new Promise<Attached>((resolve) => {
    browser.on('Target.attachedToTarget', (attached) => {
      const { sessionId, targetInfo } = attached;
      const { targetId, browserContextId, openerId = '' } = targetInfo;
      if (seen.has(targetId)) return; // a second debugging session of the same window
      seen.add(targetId);
      connection.session(sessionId).on('Page.windowOpen', ({ url }) => void opening.set(targetId, url));
      if (context === undefined) {
        context = browserContextId;
        resolve(attached);
      } else if (browserContextId !== context) {
        resume(sessionId); // the window of an attachment, which `viewer.ts` looks after
      } else if (!opened(attached, takeAddress(openerId), openerId)) {
        resume(sessionId); // otherwise the page that opens the window would hang
        browser.send('Target.closeTarget', { targetId }).catch(() => {}); // the window has closed already
      }
    });
  });

  /** Gives the address once. It is empty for a window that floats over all others. */
  function takeAddress(opener: string): string {
    const url = opening.get(opener) ?? '';
    opening.delete(opener);
    return url;
  }

  function resume(session: string): void {
    const resumed = connection.session(session).send('Runtime.runIfWaitingForDebugger');
    resumed.catch(() => {}); // the window has closed already
  }

  const filter = [{ type: 'page' }];
  await browser.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter });
  return first;
}
