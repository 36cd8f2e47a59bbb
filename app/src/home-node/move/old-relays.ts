import { encodeControlMessage } from '../../../../lib/chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import { wipe } from '../../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { readLink } from '../../../../lib/home-node/any-link.ts';
import { bundleSubscriptions } from '../../../../lib/nostr/bundled-subscriptions.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { createCredentialDirectory } from '../../../../lib/session/credential-directory.ts';
import { followRoom } from '../../../../lib/session/follow-room.ts';
import { ONLY_DESK } from '../../../../lib/session/keeper/desk.ts';
import { keepWatchedRoom } from '../../../../lib/session/keeper/keep-watched-room.ts';
import { lastDeviceKey, ownCredential, ownSealKeys } from '../../records/device-records.ts';
import { readRoomEpochRecord } from '../../records/epoch-records.ts';
import { readRoomPeople } from '../../records/room-people.ts';
import type { NodeRoom } from '../node-room.ts';
import { transferNodeHistory, withoutDeleted } from './history.ts';
import { announcementOf } from './parts.ts';

export type OldRelaysNeeds = {
  readonly home: NodeRoom;
  /** The caller wipes it, after the end. */
  readonly authoritySk: Uint8Array;
  readonly clock: Clock;
};

/** Relays promise to keep what is said for 30 days. */
const ANNOUNCED_SECONDS = 20 * 24 * 60 * 60;

/**
 * Whoever was away while their room moved looks for it on its old relays. Whoever keeps the room says there again where it is, hands
 * out its key, and takes to the node what somebody has written. Nothing else is said there. Null for a room that never was on relays.
 */
export function keepOldRelays({ home, authoritySk, clock }: OldRelaysNeeds) {
  const { node, participant, needs, movedFrom } = home;
  const { records } = needs;
  const { room: roomId, authority, existing, endsAt } = node;
  const relays = readLink(movedFrom ?? '')?.relays ?? [];
  if (relays.length === 0 || existing?.policy?.quiet) return null;
  const deviceSk = lastDeviceKey(records, roomId);
  if (!deviceSk) return null;
  const passNow = () => ownCredential(records, roomId, nowSeconds(clock));
  const credential = passNow();
  const { random } = needs.relays;
  const { secret } = home;
  const ended = new AbortController();
  const { signal } = ended;
  const pool = needs.openRelays(relays);
  const line = bundleSubscriptions(pool);
  const target = home.share();
  const directory = createCredentialDirectory(clock);
  /** What was written there since the move. */
  const found = new Map<string, NostrEvent>();
  const announcement = announcementOf(node.event).map(encodeControlMessage);
  const room = {
    secret,
    authority,
    endsAt,
    policy: existing?.policy,
    epoch: readRoomEpochRecord(records, roomId) ?? undefined,
    people: () => readRoomPeople(records, roomId) ?? undefined,
  };
  const device = { deviceSk, credential, sealSks: () => ownSealKeys(records, roomId) };
  let isBusy = false;

  const followed = followRoom(
    { roomId, clock, signal },
    {
      room,
      participant,
      device,
      transport: line,
      archive: {
        keep(event) {
          if (event.created_at >= node.event.created_at) found.set(event.id, event);
        },
        read: async () => [],
        written: async () => false,
      },
      presence: { onChange() {} },
      directory,
      keepsRoom: true,
      onMoved: () => keeper?.moved(),
      onStanding: (standing) => keeper?.serve(standing),
      on: {},
    },
  );
  const context = { keeper: { authoritySk, desk: ONLY_DESK }, room, device, participant, line, directory };
  const keeper = keepWatchedRoom(followed, { ...context, clock, random, signal });
  const logs = followed.openLogs({
    transport: line,
    writer: credential ? { credential, deviceSk } : undefined,
    canSend: () => followed.standing === 'current',
  });
  logs.open(undefined, { writer: undefined });
  const control = logs.open(CONTROL_CHANNEL);
  followed.listen();
  followed.follow();

  async function announce(): Promise<void> {
    await control.firstAnswer;
    if (signal.aborted || !credential || !passNow() || followed.standing !== 'current') return;
    const since = nowSeconds(clock) - ANNOUNCED_SECONDS;
    const said = control.messages().filter(({ stream, sentAt }) => stream === control.stream && sentAt >= since);
    for (const text of announcement) if (!said.some((each) => each.text === text)) await control.send(text);
  }

  async function bring(): Promise<void> {
    const written = [...found.values()];
    if (written.length === 0) return;
    const connected = pool.health().flatMap(({ url, state }) => (state === 'connected' ? url : []));
    const left = await withoutDeleted(written, { pool, relays: connected, clock, signal });
    const events = await withoutDeleted(left, { pool: target, relays: [node.relay], clock, signal });
    await transferNodeHistory({ events, target, clock, signal });
    for (const { id } of written) found.delete(id);
  }

  return {
    /** False when the room has another key now, or this device another pass. */
    isCurrent: (epoch: number) => epoch === (room.epoch?.epoch ?? 0) && passNow()?.id === credential?.id,
    /** To be called every minute. */
    async look(): Promise<void> {
      if (isBusy) return;
      isBusy = true;
      const ends = await Promise.allSettled([announce(), bring()]);
      isBusy = false;
      const failed = ends.find(({ status }) => status === 'rejected');
      if (failed && !signal.aborted) console.warn('The old relays of a room cannot be looked after now:', failed);
    },
    close() {
      ended.abort();
      keeper?.close();
      followed.close();
      pool.close();
      target.close();
      wipe(secret);
      wipe(deviceSk);
    },
  };
}
