import { nowSeconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import { type CallBell, sealCallBell } from '../room/wire/call-bell.ts';
import type { CallRecord, RosterEntry, RosterTrack } from '../room/wire/roster-entry.ts';
import { secondsOnCall } from './people-view.ts';
import type { RoomPeople } from './room-people.ts';
import type { SessionContext, SessionVoice } from './session-context.ts';

/** This device's part in a call, as the other members see it. */
export type CallLink = {
  /** The call that this device is on. */
  readonly current: CallRecord | null;
  /** Enters a call, or leaves it with null. When a call begins or ends in this way, members who are not in the room get a bell. */
  setCall(call: CallRecord | null): void;
  /**
   * Await this before the device enters a call on which others are. Older versions call every device in the room, and a device
   * that does not answer is finally called only every ten minutes. They start anew with a device that has left the room and
   * returns.
   */
  comeAnew(callId: string): Promise<void>;
  /** Announces what this device sends into the call, and the roles that it claims, each with the time of its claim. */
  advertise(tracks: readonly RosterTrack[], claims: ReadonlyMap<string, number>): void;
  /** Offers to forward other members' media in calls. Undefined withdraws the offer. */
  offerHelp(offer: unknown): void;
  /** The time with which to claim a role, such as "mic", so that the person's other devices give it up. */
  nextRoleClaim(role: string): number;
  /** For how many seconds other devices have been on the call, by their own clocks. */
  secondsOn(callId: string): number;
  /** Devices to which this one is connected count as present, whatever relays say. Returns a function that ends these checks. */
  keepInTouch(isConnected: (device: string) => boolean): () => void;
  isInTouch(device: string): boolean;
  /**
   * Calls `take` with the room's key, now and whenever it changes. Each time it is a copy, which `take` wipes. Returns a
   * function that ends this.
   */
  followKey(take: (key: Uint8Array) => void): () => void;
  /** True while a removed member still has this key, until the room has another one. */
  readonly isExposed: boolean;
};

export type CallLinkNeeds = {
  readonly voice: SessionVoice;
  readonly people: Pick<RoomPeople, 'own' | 'others' | 'update' | 'stepOut'>;
  isExposed(): boolean;
};

/** A device that enters a call later than this no longer answers its bell. */
const ANSWER_SECONDS = 120;
/** A claim from further ahead comes from a device whose clock is wrong. */
const CLAIM_AHEAD_SECONDS = 60;

/** `rekey` is called with each new key of the room. */
export function createCallLink(context: SessionContext, needs: CallLinkNeeds): CallLink & { rekey(): void } {
  const { clock, roomId, host } = context;
  const { voice, people } = needs;
  const rekeyed = createListeners('room session');
  const nobody = () => false;
  let isConnected: (device: string) => boolean = nobody;

  /** For how many seconds other devices have been on the call, or null when there are none. */
  function secondsOfOthers({ id }: CallRecord): number | null {
    const since = people.others().flatMap(({ call }) => (call?.id === id ? [call.since] : []));
    return since.length === 0 ? null : nowSeconds(clock) - Math.min(...since);
  }

  function ring(state: CallBell['state'], call: CallRecord): void {
    const bell = sealCallBell({
      roomId,
      deviceSk: voice.deviceSk,
      state,
      call,
      expiresAt: voice.expiresAt,
      key: voice.epoch().key,
      createdAt: nowSeconds(clock),
      credential: voice.credential() ?? undefined,
    });
    voice.publish(bell).catch(() => {}); // a bell that comes late would only mislead
  }

  return {
    get current() {
      return people.own().call ?? null;
    },
    setCall(call) {
      if (!context.live()) return;
      const next = host.copy(call);
      const before = people.own().call;
      people.update({ call: next ?? undefined });
      if (before?.id === next?.id) return;
      if (before && secondsOfOthers(before) === null) ring('end', before);
      if (!next) return;
      const seconds = secondsOfOthers(next);
      if (seconds === null) ring('start', next);
      else if (seconds <= ANSWER_SECONDS) ring('answer', next);
    },
    async comeAnew(callId) {
      const isOlder = ({ agent, call, callProfile }: RosterEntry) => !agent && call?.id === callId && callProfile !== 2;
      if (people.others().some(isOlder)) await people.stepOut();
    },
    advertise: (tracks, claims) =>
      people.update({ tracks: host.copy(tracks), claims: new Map(host.copy([...claims])) }),
    offerHelp: (assist) => people.update({ assist: host.copy(assist) }),
    nextRoleClaim(role) {
      const own = people.own();
      const devices = [own, ...people.others().filter(({ participant }) => participant === own.participant)];
      const latest = Math.max(...devices.map(({ claims }) => claims.get(role) ?? 0));
      const now = nowSeconds(clock);
      if (latest >= now + CLAIM_AHEAD_SECONDS) {
        throw new Error('Device clocks disagree. Wait a moment and try the handover again.');
      }
      return Math.max(now, Math.floor(latest) + 1);
    },
    secondsOn: (callId) => secondsOnCall(people.others(), callId),
    keepInTouch(asked) {
      isConnected = asked;
      return () => {
        if (isConnected === asked) isConnected = nobody;
      };
    },
    isInTouch: (device) => isConnected(device),
    followKey(take) {
      const give = () => take(voice.epoch().key.slice());
      give();
      return rekeyed.add(give);
    },
    get isExposed() {
      return needs.isExposed();
    },
    rekey: rekeyed.tell,
  };
}
