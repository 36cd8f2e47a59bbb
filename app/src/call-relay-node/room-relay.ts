import type { AskNode } from '../../../lib/call-relay-node/node-request.ts';
import { loadCallRelayServer, type TurnLogin } from '../../../lib/calls/ice/turn-settings.ts';
import { wipe } from '../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { hidesAddress } from '../calls/connections/hidden-address.ts';
import type { RoomRelays } from '../calls/connections/room-relays.ts';
import { labelsInRoom } from '../conversation/log/person-label.ts';
import type { OpenRoom } from '../open/open-room.ts';
import {
  chooseRelayShare,
  keepRelayAccess,
  keptRelayAccess,
  sharesRelay,
  trustRelayOf,
  trustsRelayOf,
} from '../records/call-relay-records.ts';
import { roomDeviceKey } from '../records/device-records.ts';
import { otherDeviceCandidates } from './check-candidates.ts';
import type { CheckRoom, HostedRelay } from './hosted/hosted-relay.ts';
import { askMemberRelayConsent } from './member-consent.ts';
import type { PairedNode } from './paired/paired-node.ts';
import type { RelayNodeShare } from './share.ts';
import type { RelayTestExchange } from './test-exchange.ts';

export type ShareChoice = { readonly isOn: boolean; readonly hint: string; choose(on: boolean): void };

export type RoomRelay = RoomRelays & {
  /** Null in the person's own rooms, which always share the relay, and without a relay. */
  shareChoice(): ShareChoice | null;
};

export type RoomRelayNeeds = {
  readonly paired: PairedNode;
  readonly hosted: HostedRelay | null;
  readonly ask: AskNode;
};

const SHARED = 'Everyone in this room can make calls through your call relay.';
const NOT_SHARED = 'Rooms you make use your call relay automatically. Turn this on to let everyone here use it too.';
const ENDED = 'Your call relay is no longer shared in this room. Anyone using it loses it within five minutes.';
const NOT_ENDED =
  'Your call relay is no longer offered in this room. Wirrel could not be reached to stop access already given; that ends when Wirrel is next online.';

const LOOPBACK = /^stun:(?:127\.0\.0\.1|localhost)\b/;

/** The call relays of a room's members. A room without any loads none of the code for them. */
export function followRoomRelay(room: OpenRoom, { paired, hosted, ask }: RoomRelayNeeds): RoomRelay {
  const { session, person, page, access } = room;
  const { clock, store, random } = page;
  const { records } = person;
  const { participant, roomId, descriptors } = session;
  const changes = createListeners('call relay');
  const isOwnRoom = session.keepsRoom || access?.startedHere === true;
  let logins: readonly TurnLogin[] = [];
  let isHidden = false;
  let share: RelayNodeShare | null = null;
  let tests: RelayTestExchange | null = null;
  let loading: Promise<RelayNodeShare> | null = null;

  const pairing = () => paired.pairingOf(participant) ?? hosted?.pairingOf(participant) ?? null;
  const isShared = () => isOwnRoom || sharesRelay(records, roomId, participant);
  const kept = () => keptRelayAccess(records, roomId, participant, nowSeconds(clock));
  /** A person who has a relay server of their own uses no other member's relay. */
  const mayUseOthers = () => pairing() !== null || !hasServer();
  const isOffered = () => pairing() !== null || (!hasServer() && descriptors.all().some(({ wirrel }) => wirrel));

  /** True also when the saved server cannot be read. */
  function hasServer(): boolean {
    try {
      return loadCallRelayServer(store) !== null;
    } catch {
      return true;
    }
  }

  function mayUse(host: string | null): boolean {
    if (!isHidden && !hidesAddress(store)) return true;
    return host !== null && (host === participant || trustsRelayOf(records, participant, host));
  }

  async function load(): Promise<RelayNodeShare> {
    const [{ createRelayNodeShare }, { createRelayTestExchange }, { probeRelayReachability }] = await Promise.all([
      import('./share.ts'),
      import('./test-exchange.ts'),
      import('../../../lib/calls/ice/outside-probe.ts'),
    ]);
    const deviceSk = roomDeviceKey(records, roomId, nowSeconds(clock), session.device);
    share = createRelayNodeShare(room, {
      session,
      ask,
      clock,
      random,
      deviceSk,
      pairing: pairing(),
      kept: kept(),
      retain: (each) => keepRelayAccess(records, roomId, participant, each),
      sharing: isShared(),
      mayUse,
      ownFailed: () => paired.pairingOf(participant) && paired.failed(),
      loopbackTurn: page.stunServers.some((url) => LOOPBACK.test(url)),
      apply(next) {
        logins = next;
        changes.tell();
      },
    });
    room.onClose(() => wipe(deviceSk));
    tests = createRelayTestExchange(room, {
      session,
      transport: room.transport,
      clock,
      deviceSk,
      endsAt: access?.endsAt ?? undefined,
      share,
      run: (login, signal) => probeRelayReachability(login, clock, signal),
    });
    return share;
  }

  function open(): Promise<RelayNodeShare> {
    loading ??= load();
    return loading;
  }

  function follow(): void {
    if (share) share.setPairing(pairing());
    else if (isOffered()) void open().catch((error) => console.warn('A call relay cannot be used:', error));
  }

  async function prepare(hides: boolean): Promise<void> {
    isHidden = hides;
    if (!mayUseOthers() || (!share && !hides && !isOffered() && !kept())) return;
    const opened = await open();
    await opened.prepare(hides);
    if (!hides || !opened.blocked || logins.length > 0) return;
    const host = await askMemberRelayConsent(room, () => opened.blocked?.host ?? null);
    if (!host) return;
    trustRelayOf(records, participant, host);
    await opened.prepare(hides);
  }

  async function setShare(on: boolean): Promise<void> {
    try {
      chooseRelayShare(records, roomId, participant, on);
    } catch (error) {
      console.warn('Whether a relay is shared could not be kept:', error);
    }
    const isConfirmed = await (await open()).setShare(on);
    if (!on) room.say({ kind: 'done', text: isConfirmed ? ENDED : NOT_ENDED });
  }

  /** Other members can check the relay on this computer while the person shares it here. */
  function checkRoom(): CheckRoom | null {
    if (!tests || !share?.hostedEndpoint) return null;
    const [{ ask }, { refresh }] = [tests, share];
    const candidates = otherDeviceCandidates(session.participants(), session, labelsInRoom(session));
    if (candidates.length === 0) return null;
    return {
      title: room.title,
      candidates,
      async ask(device) {
        // the relay refuses a member who came just now until this device has named them
        await refresh().catch(() => {});
        return ask(device);
      },
    };
  }

  if (hosted) page.stage.whileShown(room, (shown) => shown.onClose(hosted.offerRoom(checkRoom)));
  room.onClose(descriptors.onChange(follow));
  room.onClose(paired.onChange(follow));
  if (hosted) room.onClose(hosted.onChange(follow));
  follow();
  return {
    // a call may find another way when no member's relay can be used
    prepare: (hides) => prepare(hides).catch((error) => console.warn('No call relay of this room can be used:', error)),
    get logins() {
      return mayUseOthers() ? logins : [];
    },
    onChange: changes.add,
    shareChoice() {
      if (isOwnRoom || !pairing()) return null;
      const isOn = isShared();
      const choose = (on: boolean) =>
        void setShare(on).catch((error) => console.warn('Sharing a call relay could not be changed:', error));
      return { isOn, hint: isOn ? SHARED : NOT_SHARED, choose };
    },
  };
}
