/*
 * Holds the state of the private groups dialog and turns each button into one guarded operation.
 * Apart from `leave`, the actions go through `act`, which runs one at a time with the controller
 * and turns the result or the error into the status. The state sits in local variables that the
 * view reads through getters, and sheet.redraw tells the view to look again. Bytes exchanged with
 * other people pass through `bytes`, where `pasted` checks what was entered and the work puts what
 * comes out. A first read of the paired routes starts as the model is made.
 */
import { fromBinary, fromHex, toBase64 } from '../../../lib/crypto/bytes.ts';
import { boxEventsUrl } from '../../../lib/device-link/card.ts';
import type { Box } from '../../../lib/device-link/ports.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { ResponseAction } from '../../../lib/mls/rooms/invitations.ts';
import type { RoomView } from '../../../lib/mls/rooms/read.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { Sheet } from '../../../lib/ui/sheet.ts';
import { Refusal } from './account.ts';
import { type Ceremony, groupsOf } from './ceremonies/ceremony.ts';
import { createGroup } from './ceremonies/create.ts';
import { changeRole, protectedSnapshot, queueText, removeMember, updateLeaf } from './ceremonies/in-group.ts';
import {
  acceptInvitation,
  exportInvitation,
  issueInvitation,
  ownDetails,
  recoverResponse,
  useResponse,
} from './ceremonies/invite.ts';
import { registerPackage } from './ceremonies/register-package.ts';
import { runRound } from './ceremonies/round.ts';
import type { MlsDevelopmentController } from './controller.ts';
import { childText, createdText, HOLDS, removalQuestion, roundText, savedText, TOLD } from './groups-texts.ts';
import type { SavedGroup } from './saved-groups.ts';

/** What goes from one person to another by a private way, in base64, and how many bytes it may have. */
const MOST_BYTES = { invitation: 16_384, response: 1_450_000, request: 137, receipt: 201 } as const;
export type PrivateBytes = keyof typeof MOST_BYTES;

/**
 * The same shape is what `showDetails` gives one person and what `issue` takes from another.
 */
type GuestDetails = Awaited<ReturnType<typeof ownDetails>>;

/** What the person sees of their private groups, and what they can do there. */
export interface GroupsModel {
  readonly status: string;
  readonly isBusy: boolean;
  /** False until it is known what was paired before. */
  readonly isRead: boolean;
  /** The routes of the person's own home servers. */
  readonly routes: readonly Box[];
  /** Null until they were checked. */
  readonly rooms: readonly SavedGroup[] | null;
  /** The group that is open. */
  readonly room: RoomView | null;
  /** The details that this person sends to the one who is to invite them. */
  readonly details: GuestDetails | null;
  /** The public half of the extension's key. */
  readonly child: string;
  /** What was pasted here, or came out of the last step. */
  readonly bytes: { [name in PrivateBytes]: string };
  readonly actions: GroupsActions;
}

export interface GroupsActions {
  readRoutes(): void;
  pair(code: string, relays: string): void;
  provision(index: number): void;
  checkRooms(): void;
  create(routeId: string, name: string, days: number): void;
  round(session: string, routeId: string): void;

  open(session: string): void;
  leave(): void;
  /** `queued` is told once it will go out. */
  write(text: string, queued: () => void): void;
  update(): void;
  remove(leafId: string): void;
  changeRole(leafId: string, makeAdmin: boolean): void;

  issue(session: string, guest: GuestDetails, hours: number): void;
  recoverInvitation(session: string): void;
  useResponse(session: string, type: ResponseAction['type']): void;
  showDetails(routeId: string): void;
  accept(routeId: string, inviter: string, name: string): void;
  recoverResponse(session: string): void;
  register(routeId: string): void;
}

type GroupsModelNeeds = {
  readonly sheet: Pick<Sheet, 'current' | 'signal' | 'redraw' | 'stayOpenFor'>;
  /** Null when no account is signed in. */
  readonly controller: MlsDevelopmentController | null;
  readonly ask: DialogQueue['confirmInRoom'];
};

const DAY_SECONDS = 24 * 60 * 60;
const HOUR_SECONDS = 60 * 60;

/**
 * Both ends are allowed. NaN and fractions fail on isInteger, so isWithin(30, 1, 30) holds, but 31
 * and 7.5 do not.
 */
const isWithin = (number: number, least: number, most: number): boolean =>
  Number.isInteger(number) && number >= least && number <= most;

/** `open` comes before the first thing that needs the witness. */
export function createGroupsModel(
  { sheet, controller, ask }: GroupsModelNeeds,
  open: () => Promise<void>,
): GroupsModel {
  // Never replaced, only changed: callers hold this same object and write pasted text straight
  // into it, and the actions read it when they run.
  const bytes = { invitation: '', response: '', request: '', receipt: '' };
  let status: string = controller ? '' : TOLD.signedOut;
  let isBusy = false;
  let isRead = false;
  let routes: readonly Box[] = [];
  let rooms: readonly SavedGroup[] | null = null;
  let room: RoomView | null = null;
  let details: GuestDetails | null = null;
  let child = '';
  // Keeps the promise of the one call to `open`, made by the first action. Later actions wait for
  // the same promise instead of opening again.
  let opened: Promise<void> | null = null;

  /**
   * Does one thing at a time. `work` gives what to say when it is done. The earlier bytes of its `result` are cleared, because
   * they belong to another operation.
   */
  async function act(work: (ceremony: Ceremony) => Promise<string>, result?: PrivateBytes): Promise<void> {
    // A press during other work is dropped, not queued. No await stands between this check and
    // setting `isBusy`, so two quick presses cannot both pass. Without a controller nothing
    // changes, and the signed-out text stays.
    if (isBusy || !controller) return;
    isBusy = true;
    // Happens before the work runs, so `result` must not name bytes that the same work reads with
    // `pasted`. `accept`, for example, reads the invitation and clears the response.
    if (result) bytes[result] = '';
    status = TOLD.working;
    sheet.redraw();
    try {
      opened ??= open();
      await opened;
      const told = await sheet.stayOpenFor(runAttempt(sheet, ({ step }) => step(controller.run(work))));
      // Only null or undefined counts as interrupted. An empty text is kept, which is how opening
      // a group wipes the working message.
      status = told ?? TOLD.interrupted;
    } catch (error) {
      // A Refusal is an expected answer to the person, so only other errors go to the console. The
      // status shows the message of either kind, or a general text when there is none.
      if (!(error instanceof Refusal)) console.warn('Private groups: this could not be done:', error);
      status = messageOf(error) || TOLD.unconfirmed;
    }
    // The catch does not rethrow, so this is reached after a failure too and the buttons work
    // again.
    isBusy = false;
    sheet.redraw();
  }

  // Turns pasted text into bytes, or throws a Refusal whose text becomes the status. atob ignores
  // spaces inside the text, so the bytes are encoded again and compared: 'AQ ID' decodes to 1, 2,
  // 3 but comes back as 'AQID' and is refused.
  function pasted(name: PrivateBytes): Uint8Array {
    const text = bytes[name].trim();
    let read: Uint8Array | null = null;
    try {
      read = fromBinary(atob(text));
    } catch {
      // no base64 at all
    }
    if (!text || !read || toBase64(read) !== text) throw new Refusal(HOLDS.notBase64);
    // The limit counts decoded bytes, not characters: a request of 137 bytes passes and one of 138
    // does not.
    if (read.length > MOST_BYTES[name]) throw new Refusal(HOLDS.tooLong);
    return read;
  }

  /** Does something in the open group, and reads that group again afterwards. */
  const actInRoom = (work: (ceremony: Ceremony, session: string) => Promise<void>): Promise<void> =>
    act(async (ceremony) => {
      if (!room) throw new Refusal(HOLDS.noRoom);
      // Taken before the first await, because `leave` can set `room` to null in the meantime. The
      // work and the reading afterwards thus mean the same group.
      const { session } = room;
      await work(ceremony, session);
      // Skipped when the work throws, and the group then stays as it was last read.
      room = await protectedSnapshot(ceremony, session);
      return savedText(session);
    });

  const actions: GroupsActions = {
    readRoutes: () =>
      void act(async ({ link }) => {
        routes = await link.pairedBoxes();
        return `${routes.length} saved room route(s).`;
      }),

    pair: (code, relays) =>
      void act(async ({ link }) => {
        // Splits at spaces, line breaks and commas, so 'a, b' gives two entries. A blank field
        // splits into one empty string, which the filter drops, and the empty list becomes
        // undefined below.
        const urls = relays.split(/[\s,]+/).filter(Boolean);
        // those of the first time go on
        await link.resume(urls.length > 0 ? urls : undefined);
        await link.pair(code.trim());
        routes = await link.pairedBoxes();
        return TOLD.paired;
      }),

    provision: (index) =>
      void act(async (ceremony) => {
        child = childText(await ceremony.provision(index));
        return TOLD.provisioned;
      }),

    checkRooms: () =>
      void act(async (ceremony) => {
        rooms = await groupsOf(ceremony);
        return TOLD.rooms;
      }),

    create: (routeId, name, days) =>
      void act(async (ceremony) => {
        // Refuses before any group is made. A valid 7 days become 7 * 86400 = 604800 seconds.
        if (!isWithin(days, 1, 30)) throw new Refusal(HOLDS.days);
        const session = await createGroup(ceremony, { routeId, name, lifetimeSeconds: days * DAY_SECONDS });
        // Read again so that the new group can be chosen at once. `accept` does the same after
        // joining.
        rooms = await groupsOf(ceremony);
        return createdText(session);
      }),

    round: (session, routeId) =>
      void act(async (ceremony) => {
        // The finally block keeps the round's own text or error as the outcome, unless reading the
        // group fails as well, in which case that error takes its place. The open group is read
        // again only if the round was for it and the sheet is still current.
        try {
          return roundText(await runRound(ceremony, session, routeId));
        } finally {
          // also one that was cut off may have brought something
          if (room?.session === session && sheet.current()) room = await protectedSnapshot(ceremony, session);
        }
      }),

    open: (session) =>
      void act(async (ceremony) => {
        room = await protectedSnapshot(ceremony, session);
        return '';
      }),

    leave() {
      room = null;
      status = '';
      sheet.redraw();
    },

    write: (text, queued) =>
      void actInRoom(async (ceremony, session) => {
        // `queued` is called only if this succeeds, but before the group is read again, so a
        // failure of that reading does not hold it back.
        await queueText(ceremony, session, text);
        queued();
      }),
    update: () => void actInRoom(updateLeaf),
    remove: (leafId) =>
      void actInRoom(async (ceremony, session) => {
        // Looks the member up in the group as last read. An unknown leaf and a "no" to the
        // question end in the same refusal, before removeMember is called.
        const member = room?.members.find((each) => each.leafId === leafId);
        if (!member || !(await ask(sheet, removalQuestion(member)))) throw new Refusal(HOLDS.cancelled);
        await removeMember(ceremony, session, leafId);
      }),
    changeRole: (leafId, makeAdmin) =>
      void actInRoom((ceremony, session) => {
        // Comes from the group as last read here, which is the one whose roles the person had on
        // the screen.
        const commitment = room?.adminRoles?.adminSetCommitment ?? '';
        return changeRole(ceremony, session, { leafId, makeAdmin, commitment });
      }),

    issue: (session, guest, hours) =>
      void act(async (ceremony) => {
        // Whole hours from 2 up to 168, a week. The expiry counts in seconds from the ceremony's
        // own time, so 6 hours add 21600.
        if (!isWithin(hours, 2, 168)) throw new Refusal(HOLDS.hours);
        const target = { ...guest, expiresAt: ceremony.now() + hours * HOUR_SECONDS };
        const { authorization } = await issueInvitation(ceremony, session, target);
        bytes.invitation = toBase64(authorization);
        return savedText(session);
      }, 'invitation'),

    recoverInvitation: (session) =>
      void act(async (ceremony) => {
        // Exports the invitation that the session already has and issues no new one.
        bytes.invitation = toBase64((await exportInvitation(ceremony, session)).authorization);
        return savedText(session);
      }, 'invitation'),

    useResponse: (session, type) =>
      void act(
        async (ceremony) => {
          // The pasted texts are checked before useResponse is called, and for 'add' the receipt
          // on the next line too, so a bad paste stops the step before it begins.
          const both = { authorization: pasted('invitation'), response: pasted('response') };
          const action = type === 'add' ? { type, receipt: pasted('receipt') } : { type };
          const report = await useResponse(ceremony, session, both, action);
          // Of the reports only this one fills a field. The request is cleared beforehand for this
          // type alone, so an 'add' leaves an earlier request in place.
          if (report.type === 'registration-request') bytes.request = toBase64(report.registrationRequest);
          return savedText(session);
        },
        type === 'registration-request' ? 'request' : undefined,
      ),

    showDetails: (routeId) =>
      void act(async (ceremony) => {
        details = await ownDetails(ceremony, routeId);
        return TOLD.details;
      }),

    accept: (routeId, inviter, name) =>
      void act(async (ceremony) => {
        const offer = { routeId, authorization: pasted('invitation'), inviter: inviter.trim(), name };
        const { session, response } = await acceptInvitation(ceremony, offer);
        bytes.response = toBase64(response);
        rooms = await groupsOf(ceremony);
        return savedText(session);
      }, 'response'),

    recoverResponse: (session) =>
      void act(async (ceremony) => {
        bytes.response = toBase64((await recoverResponse(ceremony, session)).response);
        return savedText(session);
      }, 'response'),

    register: (routeId) =>
      void act(async (ceremony) => {
        // The request is checked before registerPackage is called, so text that is no base64 or is
        // too long never reaches it. The earlier receipt is gone even then, because `act` clears
        // it first.
        bytes.receipt = toBase64(await registerPackage(ceremony, routeId, pasted('request')));
        return TOLD.registered;
      }, 'receipt'),
  };

  // Runs up to its first await before the model is returned, so `redraw` and `open` are already
  // called here and must not rely on having the model.
  void act(async ({ link }) => {
    try {
      routes = await link.pairedBoxes();
      return TOLD.opened;
    } finally {
      // Set in finally, so a failed read of the routes also ends the waiting.
      isRead = true;
    }
  });
  // The variables behind the getters are replaced as work goes on, and plain properties would keep
  // the values of this moment. `bytes` and `actions` stay the same objects, so they are given
  // directly.
  return {
    bytes,
    actions,
    get isRead() {
      return isRead;
    },
    get status() {
      return status;
    },
    get isBusy() {
      return isBusy;
    },
    get routes() {
      return routes;
    },
    get rooms() {
      return rooms;
    },
    get room() {
      return room;
    },
    get details() {
      return details;
    },
    get child() {
      return child;
    },
  };
}

/** The way to a group's own home server. */
export const routeOf = (group: SavedGroup | undefined, routes: readonly Box[]): string =>
  routes.find(({ eventUrl }) => group && eventUrl === boxEventsUrl(fromHex(group.binding.homeBox)))?.routeId ?? '';
