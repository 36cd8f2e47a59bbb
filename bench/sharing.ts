import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';
import { buildPage } from './build-page.ts';
import type { MessageTime } from './message.ts';
import { fetchAndCheck, openSocket, publish, startDistantRelay } from './relay.ts';

/** Somebody shares one board after the other. In between, a plain socket sends the same events to another relay and asks for them. */
export async function timeSharing(runs: number): Promise<readonly MessageTime[]> {
  const engine = await startTestShell({
    pages: await buildPage('sharing.browser.ts'),
    trustedCertificate: publicKeyHash(certificate().cert),
    grantLocalNetwork: true,
  });
  const times: MessageTime[] = [];
  try {
    await engine.main.load(`${TEST_ORIGIN}/j/`);
    // the first one finds code that has never run
    for (let run = 0; run <= runs; run++) {
      const relay = await startDistantRelay();
      const program = await engine.evaluate<number>(`share(${JSON.stringify(relay.url)})`);
      const bare = await sendAndFetch([...relay.events.values()]);
      await relay.close();
      if (run > 0) times.push({ program, bare });
    }
    return times;
  } finally {
    await engine.close();
  }
}

async function sendAndFetch(events: Parameters<typeof publish>[1]): Promise<number> {
  const relay = await startDistantRelay();
  const begin = performance.now();
  const socket = await openSocket(relay.url);
  await publish(socket, events);
  await fetchAndCheck(socket, [{ ids: events.map(({ id }) => id) }], events.length);
  const milliseconds = performance.now() - begin;
  socket.close();
  await relay.close();
  return milliseconds;
}
