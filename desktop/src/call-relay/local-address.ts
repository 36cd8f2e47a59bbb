import { createSocket } from 'node:dgram';
import { isHostAddress } from './ipv4.ts';
import { RelayError } from './relay-error.ts';

/** An address that is reserved for documentation. Packets to it would leave by the default route. */
const FAR_AWAY = '192.0.2.1';

/** This computer's address on its default route. Throws without a network. */
export function defaultRouteAddress(): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = createSocket('udp4');
    const finish = (address: string) => {
      socket.close();
      if (isHostAddress(address)) resolve(address);
      else reject(new RelayError('ERR_NO_NETWORK'));
    };
    // to connect a UDP socket sends no packet
    socket.connect(9, FAR_AWAY, (error?: Error) => finish(error ? '' : socket.address().address));
  });
}
