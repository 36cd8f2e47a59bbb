import type { OpenRoom } from '../open/open-room.ts';

const SELECTED =
  'Yarnel route selected for text, the room’s board and permitted encrypted files. Calls, live media and ungranted channels are unavailable.';

/** Tells the person that the room goes over a relay of their own, or why nothing goes. */
export function tellOfRoute(room: OpenRoom): void {
  const { transport, say } = room;
  let told = '';
  function look(): void {
    const held = transport.ownRelay && !transport.connected ? transport.health()[0]?.lastError : undefined;
    const text = held ?? (transport.ownRelay && transport.connected ? SELECTED : told && '');
    if (text === told) return;
    told = text;
    say({ kind: held ? 'problem' : 'done', text });
  }
  look();
  room.onClose(transport.onConnection(look));
}
