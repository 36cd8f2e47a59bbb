import type { CallDevice, Participant } from '../../session/people-view.ts';

/** A device to connect with, and the person who uses it. */
export type ReachedDevice = Pick<CallDevice, 'callProfile'> & { readonly participant: string };

/** Decides which devices come first when a call has more than this one can connect with. */
export type ReachOrder = {
  /** The person allows programs in the room to hear and see them. */
  agentsHear(): boolean;
  isSpeaker(participant: string): boolean;
  /** People who have written in the room. */
  writers(): readonly string[];
};

/** Each device costs a connection, and a member can claim to have a thousand. */
const MOST_DEVICES_OF_A_PERSON = 8;
/** The engine allows some hundred connections in all, and a device may need several attempts. */
const MOST_DEVICES = 64;

const NO_ORDER: ReachOrder = { agentsHear: () => false, isSpeaker: () => false, writers: () => [] };

type Found = readonly [device: string, reached: ReachedDevice];

/**
 * The devices with which a device on the call connects. Programs may listen without being on the call, and take no place of a
 * person.
 */
export function devicesToReach(
  participants: readonly Participant[],
  callId: string | undefined,
  own: string,
  order: ReachOrder = NO_ORDER,
): ReadonlyMap<string, ReachedDevice> {
  const people = participants
    .filter(({ agent, call }) => !agent && call?.id === callId)
    .map((person) => devicesOf(person, own).slice(0, MOST_DEVICES_OF_A_PERSON));
  const agents = callId && order.agentsHear() ? participants.filter(({ agent }) => agent).flatMap(devicesOfAgent) : [];
  const all = people.flat();
  const reached = all.length > MOST_DEVICES ? inOrder(people, order) : all;
  return new Map([...reached, ...agents].slice(0, MOST_DEVICES));
}

/** A program that is on no call has not announced its call profile. Its signals will show it. */
const devicesOfAgent = ({ participant, call, devices }: Participant): readonly Found[] =>
  devices.slice(0, MOST_DEVICES_OF_A_PERSON).map((device) => {
    const { callProfile = 1 } = call?.devices.find((each) => each.device === device) ?? {};
    return [device, { participant, callProfile }];
  });

/** The device with which the person speaks comes first. */
function devicesOf({ participant, call, mic }: Participant, own: string): readonly Found[] {
  const others = (call?.devices ?? []).filter(({ device }) => device !== own);
  return others
    .toSorted((a, b) => Number(b.device === mic) - Number(a.device === mic))
    .map(({ device, callProfile }) => [device, { participant, callProfile }]);
}

/**
 * All devices of speakers come first, then the first device of each other person, those of writers before the rest, then the
 * second ones.
 */
function inOrder(people: readonly (readonly Found[])[], { isSpeaker, writers }: ReachOrder): readonly Found[] {
  const places = new Map(writers().map((participant, place) => [participant, place]));
  return people
    .flatMap((devices) =>
      devices.map((found, index) => {
        const [, { participant }] = found;
        const round = isSpeaker(participant) ? -1 : index;
        return { found, round, place: places.get(participant) ?? places.size };
      }),
    )
    .toSorted((a, b) => a.round - b.round || a.place - b.place)
    .map(({ found }) => found);
}
