import { type Attempt, runAttempt } from '../../../../lib/flow/attempt.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import type { DialogQueue } from '../../../../lib/ui/dialog-queue.ts';
import type { Person } from '../../account/person.ts';
import type { JoinChoices } from '../../calls/join-choices.ts';
import type { RoomAccess, RoomContext } from '../../open/room-context.ts';
import type { LetsMakerIn } from '../link/made-elsewhere.ts';
import { type DoorState, doorModel } from './door-model.ts';
import { type DoorActions, type DoorRoom, drawDoor, focusDoor, focusNext, hideDoor } from './door-view.tsx';
import { wayIn } from './way-in.ts';

export type DoorNeeds = {
  /** Hidden while no room is at its door. */
  readonly element: HTMLElement;
  readonly clock: Clock;
  /** The person as they are now. The room is null until its link has been read. */
  readonly visitor: Person['atDoor'];
  /** What they have had to do with the room before. */
  readonly pastIn: (access: RoomAccess) => DoorState['past'];
  /** Whether they made the room on another device, which alone can let this one in. */
  readonly letsMakerIn: (room: RoomContext) => LetsMakerIn | null;
  /** Says that their files or calls do not reach the others in the room, or gives null. */
  readonly cutOff: (access: RoomAccess | null) => string | null;
  readonly confirmInRoom: DialogQueue['confirmInRoom'];
  /** The name is what the person has just said, or null when the door did not ask for one. */
  readonly join: (
    room: RoomContext,
    how: { readonly name: string | null; readonly byNameAlone: boolean; readonly call: JoinChoices },
  ) => Promise<void>;
  /** The shared project of the person’s that has the room, or null. */
  readonly projectOf: (room: RoomContext) => DoorRoom['project'];
  /** Whether the person hides their address on all calls. */
  readonly hidesAddress: () => boolean;
  /** Gives null when the person gave up. */
  readonly signIn: () => Promise<object | null>;
  /** Opens the link once more. */
  readonly retry: (room: RoomContext) => Promise<void>;
  readonly switchPersona: () => void;
  /** Takes the room off the screen. */
  readonly stop: () => void;
  /** For a room in which the person was before. */
  readonly goBack: (room: RoomContext) => void;
};

type Visit = { readonly room: RoomContext; draw(): void; end(): void };

/**
 * Gives what draws the door of the room on screen, to be called whenever that room, its phase, its title or the account
 * changes.
 */
export function createDoor(needs: DoorNeeds): (room: RoomContext | null) => void {
  let visit: Visit | null = null;
  /** From where the person came, until they are in another room. */
  let before: RoomContext | null = null;
  return (room) => {
    if (!room || room.phase.at === 'joined') before = room;
    if (visit?.room !== room) {
      visit?.end();
      visit = room && visitRoom(needs, room, before);
    }
    if (visit) visit.draw();
    else hideDoor(needs.element);
  };
}

const PATIENCE_MS = 8000;

const BY_NAME_ALONE = {
  title: 'Join with just a name?',
  message:
    'This is not your Nostr account, even with the same name. Agents that know your account may ignore these messages.',
  confirmLabel: 'Join with just a name',
  cancelLabel: 'Back',
};

/** What one person does at the door of one room. */
function visitRoom(needs: DoorNeeds, room: RoomContext, before: RoomContext | null): Visit {
  const { element, clock } = needs;
  let asked = false;
  let byNameAlone = false;
  let nameMissing = false;
  let call: JoinChoices = { mic: false, camera: false, relayOnly: false };
  let slow = false;
  let endWait: (() => void) | null = null;
  /** Once each time that the person has to choose: they may have gone elsewhere since. */
  let mayFocus = true;

  function person() {
    const visitor = needs.visitor(room.access?.roomId ?? null);
    return { ...visitor, name: byNameAlone ? visitor.guestName : visitor.name, byNameAlone };
  }

  function draw(): void {
    const { phase, title, access } = room;
    const waiting = phase.at === 'opening' || phase.at === 'joining';
    if (waiting) endWait ??= clock.later(offerToStop, PATIENCE_MS);
    else end();
    if (phase.at === 'joined' || phase.at === 'over' || phase.at === 'saved') {
      hideDoor(element);
      return;
    }

    const chooses = phase.at === 'door' || phase.at === 'asking';
    asked ||= chooses;
    const visitor = person();
    const { name, hasGuestsName, pairingRanOut, wasGuest, hasLeft } = visitor;
    const way = wayIn(visitor);
    const state = {
      phase,
      title,
      past: access && needs.pastIn(access),
      letsMakerIn: access === null ? needs.letsMakerIn(room) : null,
      cutOff: needs.cutOff(access),
      way,
      pairingRanOut,
      wasGuest,
      hasLeft,
      name,
      hasGuestsName,
      before: before?.title ?? null,
    };
    const model = doorModel({ ...state, byNameAlone, asked, nameMissing, slow });
    const { switchPersona } = visitor;
    const hidesAddress = needs.hidesAddress();
    const project = needs.projectOf(room);
    const shown = { roomId: access?.roomId ?? null, title, project, switchPersona, call, hidesAddress };
    drawDoor(element, shown, model, actions);
    if (chooses && mayFocus) focusDoor(element);
    mayFocus = waiting;
  }

  function offerToStop(): void {
    slow = true;
    draw();
  }

  function end(): void {
    endWait?.();
    endWait = null;
    slow = false;
  }

  /** For after a press: its button may be gone. */
  function drawAndGoOn(): void {
    draw();
    focusNext(element);
  }

  /** What goes wrong is said at the door, unless the person has left it. */
  function act(work: (attempt: Attempt) => Promise<void>): void {
    runAttempt(room, work).catch((error) => {
      console.error('door:', error);
      room.show({ at: 'door', problem: messageOf(error) });
    });
  }

  const wayNow = () => wayIn(person());
  const stillReconnects = { current: () => room.current() && wayNow() === 'reconnect', signal: room.signal };

  const actions: DoorActions = {
    join: (typed) =>
      act(async (attempt) => {
        const name = sanitiseDisplayName(typed);
        nameMissing = typed !== null && !name;
        if (nameMissing) return drawAndGoOn();
        if (wayNow() !== 'name' && wayNow() !== 'signedIn') {
          if (!(await attempt.step(needs.signIn()))) return;
          // now the door asks for it
          if (!person().name || person().hasGuestsName) return drawAndGoOn();
        }
        await attempt.step(needs.join(room, { name, byNameAlone, call }));
      }),
    chooseCall(next) {
      call = next;
      draw();
    },
    signIn: () =>
      act(async (attempt) => {
        if (await attempt.step(needs.signIn())) drawAndGoOn();
      }),
    byNameAlone: () =>
      act(async (attempt) => {
        const reconnects = wayNow() === 'reconnect';
        if (reconnects && !(await attempt.step(needs.confirmInRoom(stillReconnects, BY_NAME_ALONE)))) return;
        byNameAlone = true;
        if (reconnects && person().name) await attempt.step(needs.join(room, { name: null, byNameAlone, call }));
        else drawAndGoOn();
      }),
    switchPersona: needs.switchPersona,
    stop: needs.stop,
    goBack: () => before && needs.goBack(before),
    retry: () => act((attempt) => attempt.step(needs.retry(room))),
  };

  return { room, draw, end };
}
