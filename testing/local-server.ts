import type { RequestListener } from 'node:http';
import { createServer, type Server } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import type { Certificate } from './tls.ts';

export type LocalServer = { readonly server: Server; readonly host: string; close(): Promise<void> };

/** Serves https on this computer only. Port 0 takes any free one. */
export async function startServer(port: number, tls: Certificate, answer: RequestListener): Promise<LocalServer> {
  const server = createServer(tls, answer);
  const connections = new Set<Socket>();
  server.on('connection', (connection: Socket) => {
    connections.add(connection);
    connection.once('close', () => connections.delete(connection));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  return {
    server,
    host: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        // the server's own list lacks those that have only begun, and would speak with it long after its end
        for (const connection of connections) connection.destroy();
      }),
  };
}
