import type { EventEmitter } from 'node:events';
import type { Message, MessageBus } from '@jellybrick/dbus-next';

/** One object of a program on the bus, seen through one of its interfaces. */
export type Remote = { readonly name: string; readonly path: string; readonly interface: string };

/** The little of D-Bus that this program speaks. */
export interface Bus {
  call(remote: Remote, member: string, signature?: string, ...body: readonly unknown[]): Promise<unknown[]>;
  /** Sends a signal to all programs on the bus. */
  announce(path: string, name: string, member: string, signature: string, ...body: readonly unknown[]): void;
  /** Resolves once the bus passes on this signal. */
  listen(remote: Remote, member: string, heard: (...body: unknown[]) => void): Promise<void>;
  /** A value that carries its type along. */
  variant(signature: string, value: unknown): unknown;
  close(): void;
}

/** Null where there is no such bus. */
export type ConnectBus = () => Promise<Bus | null>;

/** The bus itself, which passes on the messages. */
export const DAEMON: Remote = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

export const connectSystemBus: ConnectBus = () => connect('systemBus');
export const connectSessionBus: ConnectBus = () => connect('sessionBus');

async function connect(kind: 'systemBus' | 'sessionBus'): Promise<Bus | null> {
  // the library takes a tenth of a second to load, so it is loaded only when the bus is needed
  const library = await import('@jellybrick/dbus-next');
  const connection = library[kind]();
  const connected = await new Promise<boolean>((resolve) => {
    connection.once('connect', () => resolve(true));
    // this listener stays, because a later error without one would end the program
    (connection as EventEmitter).on('error', () => resolve(false));
  });
  return connected ? createBus(library, connection) : null;
}

function createBus({ Message, Variant }: typeof import('@jellybrick/dbus-next'), connection: MessageBus): Bus {
  const call: Bus['call'] = async (remote, member, signature = '', ...body) => {
    const { name: destination, path, interface: of } = remote;
    const reply = await connection.call(
      new Message({ destination, path, interface: of, member, signature, body: [...body] }),
    );
    return reply?.body ?? [];
  };
  return {
    call,
    announce: (path, name, member, signature, ...body) =>
      connection.send(Message.newSignal(path, name, member, signature, [...body])),
    async listen(remote, member, heard) {
      const { name, path, interface: of } = remote;
      // not through the library's own objects: they know only signals that the other side describes
      connection.on('message', async (message: Message) => {
        if (message.member !== member || message.path !== path || message.interface !== of) return;
        // any program on the bus may send us such a signal
        const [owner] = await call(DAEMON, 'GetNameOwner', 's', name).catch(() => []);
        if (message.sender === owner) heard(...message.body);
      });
      await call(
        DAEMON,
        'AddMatch',
        's',
        `type='signal',sender='${name}',path='${path}',interface='${of}',member='${member}'`,
      );
    },
    variant: (signature, value) => new Variant(signature, value),
    close: () => connection.disconnect(),
  };
}
