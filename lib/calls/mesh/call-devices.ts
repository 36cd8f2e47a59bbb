import type { CallDevice, Participant } from '../../session/people-view.ts';

/** A device to be reached, and the person who uses it. */
export type ReachedDevice = Pick<CallDevice, 'callProfile'> & { readonly participant: string };

/** Each costs a connection, and anybody can say that they have a thousand. */
const MOST_DEVICES_OF_A_PERSON = 8;

/** Whom a device on the call reaches. Programs hear nobody. */
export function devicesToReach(
  participants: readonly Participant[],
  callId: string | undefined,
  own: string,
): ReadonlyMap<string, ReachedDevice> {
  const reached = participants.flatMap(({ participant, agent, call }) => {
    if (agent || call?.id !== callId) return [];
    const devices = (call?.devices ?? []).filter(({ device }) => device !== own).slice(0, MOST_DEVICES_OF_A_PERSON);
    return devices.map(({ device, callProfile }) => [device, { participant, callProfile }] as const);
  });
  return new Map(reached);
}
