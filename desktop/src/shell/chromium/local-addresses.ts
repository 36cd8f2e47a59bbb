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

/** Fails when calls would show peers the addresses of the local network: a flag that the engine ignores says nothing. */
export async function confirmHiddenAddresses(page: Session): Promise<void> {
  const { result } = await page.send('Runtime.evaluate', {
    expression: HIDDEN,
    awaitPromise: true,
    returnByValue: true,
  });
  if (result.value !== true) throw new Error('Desktop could not hide local network addresses from calls');
}
