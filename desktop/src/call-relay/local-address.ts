import { createSocket } from 'node:dgram';
import { isHostAddress } from './ipv4.ts';
import { RelayError } from './relay-error.ts';

/** Belongs to documentation: whatever would be sent there leaves by the default route. */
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
    // sends nothing
    socket.connect(9, FAR_AWAY, (error?: Error) => finish(error ? '' : socket.address().address));
  });
}
