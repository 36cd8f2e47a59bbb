import type { CallDevice, Participant } from '../../session/people-view.ts';

/** A device to be reached, and the person who uses it. */
export type ReachedDevice = Pick<CallDevice, 'callProfile'> & { readonly participant: string };

/** Who is reached, and who before others where a call has more devices than can be reached. */
export type ReachOrder = {
  /** The person lets programs in the room hear and see them. */
  agentsHear(): boolean;
  isSpeaker(participant: string): boolean;
  /** People who have written in the room. */
  writers(): readonly string[];
};

/** Each costs a connection, and anybody can say that they have a thousand. */
const MOST_DEVICES_OF_A_PERSON = 8;
/** The engine has some hundred connections for everybody, and a device may take several until one stands. */
const MOST_DEVICES = 64;

const NO_ORDER: ReachOrder = { agentsHear: () => false, isSpeaker: () => false, writers: () => [] };

type Found = readonly [device: string, reached: ReachedDevice];

/** Whom a device on the call reaches. Programs may listen without being on it, and take nobody's place. */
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

/** One that is on no call has not said how it speaks there. Its signals will tell. */
const devicesOfAgent = ({ participant, call, devices }: Participant): readonly Found[] =>
  devices.slice(0, MOST_DEVICES_OF_A_PERSON).map((device) => {
    const { callProfile = 1 } = call?.devices.find((each) => each.device === device) ?? {};
    return [device, { participant, callProfile }];
  });

/** The one with which the person speaks comes first. */
function devicesOf({ participant, call, mic }: Participant, own: string): readonly Found[] {
  const others = (call?.devices ?? []).filter(({ device }) => device !== own);
  return others
    .toSorted((a, b) => Number(b.device === mic) - Number(a.device === mic))
    .map(({ device, callProfile }) => [device, { participant, callProfile }]);
}

/** Speakers with all that they have. Of the others everybody's first device, those of writers before the rest, then the second ones. */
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
