import type { ArchivePort } from '../chat/archive-port.ts';
import { every } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { EpochRefusedError, EpochUnreachableError } from '../room/errors.ts';
import type { CredentialDirectory } from './credential-directory.ts';
import { createEpochExchange, createNoExchange, type EpochExchange } from './epoch-exchange.ts';
import type { FollowedRoom } from './follow-room.ts';
import type { RekeyOrder } from './keeper/authority-rekey.ts';
import { keepRoom } from './keeper/keep-room.ts';
import { createNewerKeys, type NewerKeys } from './newer-keys.ts';
import type { DeviceKeys } from './seal-secrets.ts';
import type { SessionContext } from './session-context.ts';
import type { SessionEvents, SessionPerson, SessionRoom } from './session-options.ts';

export type RoomEpochsNeeds = {
  readonly room: SessionRoom;
  /** The room's first key. */
  readonly roomKey: Uint8Array;
  readonly followed: FollowedRoom;
  readonly participant: string;
  readonly device: DeviceKeys;
  readonly directory: CredentialDirectory;
  readonly transport: Transport;
  readonly archive: ArchivePort | undefined;
  /** Called only once the device has been admitted. */
  credential(): NostrEvent;
  readonly proof: SessionPerson['proof'];
  /** What this person is called here. */
  name(): string | undefined;
  readonly onUnknownAsking: SessionEvents['unknownAsking'];
};

/** What a device in the room does about its keys beyond following them: it asks, answers, and may change the key. */
export type RoomEpochs = Pick<EpochExchange, 'ask' | 'serve' | 'close'> & {
  readonly lookForNewer: NewerKeys['look'];
  /** Waits until the authority has confirmed that this device belongs to the room, and follows the room from there. */
  confirm(): Promise<void>;
  /** Starts to check whether relays withhold a rekey from this device. */
  listen(): void;
  rekey(order: RekeyOrder): Promise<void>;
  /** Call this after each change of the room's key. */
  moved(): void;
};

/** Relays limit requests, but until the next one a removed member may be able to read along. */
const ASK_EVERY_MS = 60_000;

export function createRoomEpochs(context: SessionContext, needs: RoomEpochsNeeds): RoomEpochs {
  const { clock } = context;
  const { room, participant, directory, transport, credential } = needs;
  const { authority, authoritySk, expectedEpoch = 0 } = room;
  const { known, sync } = needs.followed;
  let stopAsking = () => {};

  const exchange =
    authority === undefined || room.keysByHand
      ? createNoExchange(clock)
      : createEpochExchange(context, {
          transport,
          room,
          authority,
          roomKey: needs.roomKey,
          participant,
          device: needs.device,
          credential,
          proof: needs.proof,
          name: needs.name,
          known,
          directory,
          onUnknownAsking: (asking) => needs.onUnknownAsking?.(asking),
        });
  const newer = createNewerKeys(context, {
    participant,
    known,
    credential,
    spans: needs.archive?.spans,
    ask: exchange.askForNewer,
  });
  const keeper =
    authoritySk && sync
      ? keepRoom(context, {
          room,
          authoritySk,
          roomKey: needs.roomKey,
          participant,
          transport,
          known,
          sync,
          devices: needs.followed.devices,
          directory,
          credential,
          desk: room.desk,
          ask: (asking) => needs.onUnknownAsking?.(asking),
        })
      : null;

  return {
    ask: exchange.ask,
    lookForNewer: newer.look,
    serve(standing) {
      exchange.serve(standing);
      keeper?.serve(standing);
    },
    async confirm() {
      if (!sync) throw new Error('fresh epoch admission needs a pinned authority');
      void sync.listen();
      try {
        const grant = await exchange.askFresh(context.signal, expectedEpoch);
        if (grant.removed.includes(participant)) throw new EpochRefusedError('removed');
        sync.follow(grant);
      } catch (error) {
        const isRefusal = error instanceof EpochRefusedError && error.refused !== 'unknown';
        throw isRefusal ? error : new EpochUnreachableError(error);
      }
    },
    listen() {
      if (sync) stopAsking = every(clock, ASK_EVERY_MS, sync.askAgain);
    },
    async rekey(order) {
      if (!keeper) throw new Error('only the room authority can rekey it');
      await keeper.rekey(order);
    },
    moved: () => keeper?.moved(),
    close() {
      stopAsking();
      exchange.close();
      keeper?.close();
    },
  };
}
