import type { Attempt } from '../../../../lib/flow/attempt.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import type { WhoAsks } from '../../account/who-goes-in.ts';
import type { JoinStep } from '../../open/join-request.ts';
import type { RoomContext } from '../../open/room-context.ts';
import type { AskedRooms } from './asked-rooms.ts';
import { AdmissionCancelledError } from './join-request-model.ts';

export type AskAtDoorNeeds = {
  /** Takes its time while the signer of the person's account is on its way. */
  whoAsks(): Promise<WhoAsks>;
  name(): string | null;
  rename(name: string): void;
  readonly asked: AskedRooms;
};

/** Where the person asks, and how long members can answer. */
type Door = {
  readonly room: Pick<RoomContext, 'link' | 'show'>;
  readonly lead: string;
  readonly lastsSeconds: number;
};

/** A guest who has asked to be let in. */
export type AskingPerson = WhoAsks & {
  readonly name: string;
  /** Aborts when they give up. */
  readonly signal: AbortSignal;
  show(step: JoinStep): void;
};

/**
 * Nothing leaves before the person has asked. A person who comes back while their request lasts need not ask once more. Rejects
 * with `AdmissionCancelledError` when they give up.
 */
export async function askAtDoor<Admission>(
  needs: AskAtDoorNeeds,
  attempt: Attempt,
  { room, lead, lastsSeconds }: Door,
  request: (person: AskingPerson) => Promise<Admission>,
): Promise<Admission> {
  const givenUp = new AbortController();
  const signal = AbortSignal.any([attempt.signal, givenUp.signal]);
  const step = <T>(work: Promise<T>) => attempt.step(untilAborted(work, signal));
  let answer = (_name: string) => {};
  const asked = new Promise<string>((resolve) => {
    answer = resolve;
  });
  const ask = (name: string) => {
    show('preparing');
    answer(name);
  };
  const show = (next: JoinStep) => {
    if (signal.aborted) return;
    const cancel = () => givenUp.abort(new AdmissionCancelledError(next !== 'preview'));
    room.show({ at: 'asking', request: { step: next, lead, name: needs.name(), ask, cancel } });
  };
  show('preview');
  const before = needs.name();
  if (before && needs.asked.all.some(({ link }) => link === room.link)) ask(before);
  try {
    const name = await step(asked);
    needs.rename(name);
    needs.asked.keep(room.link, lastsSeconds);
    const who = await step(needs.whoAsks());
    if (who.identity) show('signing');
    return await step(request({ ...who, name, signal, show }));
  } finally {
    // a person who only goes elsewhere has not taken the request back
    if (!attempt.signal.aborted) needs.asked.drop(room.link);
  }
}
