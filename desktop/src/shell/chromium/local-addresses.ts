import { setTimeout as pause } from 'node:timers/promises';
import type { Session } from './connection.ts';

/**
 * True when a connection finds no address of this computer to tell a peer. It has no peer, so nothing is sent. Without
 * a network the engine searches until there is one.
 */
const HIDDEN = `new Promise((resolve) => {
  const connection = new RTCPeerConnection();
  const types = [];
  const finish = () => {
    connection.close();
    resolve(!types.includes('host'));
  };
  connection.onicecandidate = ({ candidate }) => (candidate ? types.push(candidate.type) : finish());
  connection.createDataChannel('');
  connection.setLocalDescription();
  setTimeout(finish, navigator.onLine ? 3000 : 0);
})`;

const RETRY_MS = 200;

/** Fails when calls would show peers the addresses of the local network: a flag that the engine ignores says nothing. */
export async function confirmHiddenAddresses(page: { readonly session: Session; readonly closed: boolean }) {
  const ask = { expression: HIDDEN, awaitPromise: true, returnByValue: true };
  while (!page.closed) {
    // a page that is left meanwhile answers no more, and the next one is asked instead
    const answer = await page.session.send('Runtime.evaluate', ask).catch(() => null);
    if (answer?.result.value === false) throw new Error('Desktop could not hide local network addresses from calls');
    if (answer?.result.value === true) return;
    await pause(RETRY_MS);
  }
}
