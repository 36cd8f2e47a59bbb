import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import type { Account } from '../../account/account-context.ts';
import type { AccountNetwork } from '../../account/network/account-network.ts';
import type { PersonStore } from '../../records/stores.ts';
import type { Status } from '../../shell/status-line.ts';
import type { AccountRooms } from './account-rooms.ts';
import { isForgottenByAccount } from './bookmark-store.ts';
import type { ReadPositions } from './read-position-record.ts';
import { createReadPositionSync, type ReadPositionSync } from './read-positions.ts';
import { createRoomBookmarks, type RoomBookmarks } from './room-bookmarks.ts';

/** What follows a signed-in account from device to device. It ends with the sign-in, and when the account's network changes. */
export type AccountRoomSync = {
  readonly bookmarks: RoomBookmarks;
  /** How far the person has read. Null when nothing may be sent, or the signer cannot encrypt. */
  readonly reads: ReadPositionSync | null;
  close(): void;
};

export type AccountRoomSyncNeeds = {
  readonly account: Account;
  readonly network: Pick<AccountNetwork, 'nostr'>;
  /** The account's own records. */
  readonly records: PersonStore;
  readonly clock: Clock;
  readonly rooms: AccountRooms;
  /** Opens a connection to the account's own relays. */
  openPool(): Transport;
  changed(): void;
  say(status: Status): void;
  /** Called when the person has read further on another device. */
  onRead(roomId: string, positions: ReadPositions): void;
};

export function startAccountRoomSync(needs: AccountRoomSyncNeeds): AccountRoomSync {
  const { account, network, records, clock, rooms, changed, say, onRead } = needs;
  const { signer } = account;
  const { nip44 } = signer;
  const transport = network.nostr ? needs.openPool() : null;
  const bookmarks = createRoomBookmarks({ records, signer, transport, clock, rooms, changed, say });
  const encrypting = nip44 && { pubkey: signer.pubkey, nip44, signEvent: signer.signEvent.bind(signer) };
  const reads =
    transport && encrypting
      ? createReadPositionSync({
          signer: encrypting,
          transport,
          clock,
          isForgotten: (roomId) => isForgottenByAccount(records, roomId, signer.pubkey),
          onRemoteAhead: onRead,
        })
      : null;
  bookmarks.start();
  return {
    bookmarks,
    reads,
    close() {
      bookmarks.close();
      reads?.close();
      transport?.close();
    },
  };
}
