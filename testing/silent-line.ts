/*
 * Accepts connections on a free loopback port and leaves them unanswered until comeBack is called;
 * those made after that are piped both ways to the real server. The open set lets comeBack and
 * close cut whoever is connected.
 */
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

/** The way to a server that is away: whoever connects hears nothing, until it is back. */
export async function startSilentLine(server: string) {
  const { hostname, port } = new URL(`tcp://${server}`);
  const open = new Set<Socket>();
  let isBack = false;
  const line = createServer((client) => {
    open.add(client);
    client.on('error', () => {}).once('close', () => open.delete(client));
    if (!isBack) return;
    const onward = connect(Number(port), hostname);
    onward.on('error', () => client.destroy()).once('close', () => client.destroy());
    client.once('close', () => onward.destroy());
    client.pipe(onward).pipe(client);
  }).listen(0, '127.0.0.1');
  await once(line, 'listening');
  const hangUp = () => {
    for (const client of open) client.destroy();
  };
  return {
    host: `127.0.0.1:${(line.address() as AddressInfo).port}`,
    comeBack() {
      isBack = true;
      // Clients accepted earlier were never joined to the server, so they are cut and must connect
      // again.
      hangUp();
    },
    async close(): Promise<void> {
      line.close();
      hangUp();
      // The server emits close only once its last connection is gone, so hangUp comes first.
      await once(line, 'close');
    },
  };
}
