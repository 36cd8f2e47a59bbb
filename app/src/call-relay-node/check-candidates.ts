/*
 * Builds the list of devices that a person can pick from to check their relay. Own devices get a
 * generic label and a form for use inside a sentence, while members go by the name that `nameOf`
 * gives.
 */
import type { Participant } from '../../../lib/session/people-view.ts';
import type { CheckCandidate } from './hosted/hosted-relay.ts';

type Here = Pick<Participant, 'participant' | 'devices' | 'agent'>;

/** The devices that could check the relay on this computer: the person's other ones first, then one of each other member. */
export function otherDeviceCandidates(
  participants: readonly Here[],
  own: { readonly participant: string; readonly device: string },
  nameOf: (participant: string) => string,
): readonly CheckCandidate[] {
  const mine = participants
    .filter(({ participant }) => participant === own.participant)
    .flatMap(({ devices }) => devices.filter((device) => device !== own.device))
    .map((device, index, all) => {
      // Two other devices become "Your other device 1" and "Your other device 2"; a single one
      // gets no number.
      const number = all.length > 1 ? ` ${index + 1}` : '';
      return { device, label: `Your other device${number}`, who: `your other device${number}` };
    });
  const others = participants.flatMap(({ participant, devices, agent }) => {
    // The last listed device stands for the member. An empty list gives undefined here, which
    // leaves the member out.
    const device = devices.at(-1);
    if (participant === own.participant || agent || !device) return [];
    const name = nameOf(participant);
    return [{ device, label: name, who: name }];
  });
  return [...mine, ...others];
}
