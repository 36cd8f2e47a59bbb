import type { Participant } from '../../session/people-view.ts';

/** Whom a device on the call reaches, each with the person who uses it. Programs hear nobody. */
export function devicesToReach(
  participants: readonly Participant[],
  callId: string | undefined,
  own: string,
): ReadonlyMap<string, string> {
  const reached = participants.flatMap(({ participant, agent, call }) => {
    if (agent || call?.id !== callId) return [];
    const devices = (call?.devices ?? []).filter(({ device, callProfile }) => device !== own && callProfile === 2);
    return devices.map(({ device }) => [device, participant] as const);
  });
  return new Map(reached);
}
