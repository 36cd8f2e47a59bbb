import { hostOf } from '../../../../lib/home-node/descriptor.ts';
import { leaveLabel } from '../../../../lib/menu-commands.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { isPrivateChat } from '../../../../lib/room/access/room-policy.ts';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { SwitchSetting } from '../../../../lib/ui/switch-setting.tsx';
import type { RoomCall } from '../../calls/room-call.ts';
import type { Writer } from '../../conversation/log/message-row.tsx';
import { KEY_MISSING, lockStateLine } from '../../conversation/notes/lock-lines.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import type { RoomMove } from '../../home-node/move/move-room.ts';
import type { PersonNotifications } from '../../notifications/room-notifications.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { whenOutOfSight } from '../../open/out-of-sight.ts';
import type { RoomContext } from '../../open/room-context.ts';
import { QUIET_ROOM } from '../../quiet/quiet-words.ts';
import { kindOfChat, peopleAndAgents } from '../bar/who-line.ts';
import type { KeyChecks } from '../checks/key-checks.ts';
import { AgentsList } from '../control/agents-list.tsx';
import { createHostActions } from '../control/host-actions.ts';
import type { RoomControl } from '../control/room-control.ts';
import { ConversationsPage } from '../conversations/conversations-page.tsx';
import type { FollowedConversations } from '../conversations/follow-conversations.ts';
import type { EndRoom } from '../endings/end-room.tsx';
import { EndRoomButtons } from '../endings/end-room-button.tsx';
import { AppearPage } from '../people/appear-page.tsx';
import type { OwnPhotoNeeds } from '../people/own-photo.tsx';
import type { RoomPhotos } from '../people/room-photos.ts';
import type { ChatName } from './chat-name.ts';
import { LeaveRow, LeftBehind, People, Places, ReplaceKey, RoomCard } from './details-view.tsx';
import { createDeviceAdder } from './device-adder.ts';
import { joinRule } from './join-rule.ts';
import { NameForm } from './name-form.tsx';
import { onlyKeeperLine } from './only-keeper.ts';
import { OtherDevices } from './other-devices.tsx';
import { leftBehind, type PersonRow, peopleRows, warningsBeforeRemoval } from './people-rows.ts';
import { PersonItem } from './person-item.tsx';
import { type PlacesNeeds, placeOf, type RoomPage, roomPlaces } from './room-places.ts';

/** What this device does for the person or for the others in the room. */
type KeepSetting = { readonly isOn: boolean; readonly hint: string; choose(on: boolean): void };

export type RoomDetailsNeeds = PlacesNeeds & {
  /** Gives whether the room is open again, under another key. */
  replaceKey(room: RoomContext): Promise<boolean>;
  readonly files: Pick<RoomFiles, 'whereTheyGo' | 'onChange'>;
  /** Whether somebody in the room lets each newcomer in. */
  asks(): boolean;
  /** Null where it is no question whether this device keeps the way into the room. */
  keep(): KeepSetting | null;
  /** Null where it is no question whether others here may use the person's call relay. */
  shareRelay(): KeepSetting | null;
  readonly photos: RoomPhotos;
  readonly checks: Pick<KeyChecks, 'chipOf' | 'onChange'>;
  showPerson(person: Writer): void;
  readonly appearance: { rename(name: string): Promise<unknown>; readonly chatName: ChatName | null };
  leave(): void;
  /** Null where the person may not end the room for everybody. */
  readonly ending: EndRoom | null;
  /** Where the person says what they are called. */
  openAccount(): void;
  /** Asks which profile of the person the room gets. */
  shareProfile(): void;
  readonly people: OwnPhotoNeeds;
  readonly call: Pick<RoomCall, 'assist' | 'onChange'>;
  readonly move: Pick<RoomMove, 'onChange'>;
  readonly notifications: Pick<PersonNotifications, 'in' | 'onChange'>;
  readonly control: RoomControl;
  readonly tasks: { offerTo(owner: string, action: string): void };
  readonly conversations: FollowedConversations;
};

const TITLES: Readonly<Record<RoomPage, string>> = {
  main: 'Room info',
  name: 'Name',
  appear: 'How you appear',
  devices: 'Use your phone here too',
  conversations: 'Conversations',
};

const WITHDRAW_TO_REMOVE = 'Withdraw this room’s Yarnel permissions before removing anybody.';
const NOT_REMOVED = 'They were not removed. Check your connection, then try again.';
const NOT_YET_REMOVED = `They were not removed. ${KEY_MISSING}`;

/** Gives what shows all that there is to know about the room, and what the person can do about it. `at` leads to its agents. */
export function createRoomDetails(room: OpenRoom, needs: RoomDetailsNeeds): (at?: 'agents') => void {
  const { window } = room.page;
  let shown: Sheet | null = null;
  /** Other devices are let in also while the details are closed. */
  const devices = createDeviceAdder(room, () => shown?.redraw());
  whenOutOfSight(room, () => shown?.close({ returnFocus: false }));

  return (at) => {
    shown = openSheet(window.document, {
      id: 'roomDetails',
      label: 'roomDetailsTitle',
      life: room,
      atSide: true,
      view: (sheet) => detailsIn(sheet, room, devices, needs),
    });
    const agents = at && shown.dialog.querySelector<HTMLElement>('#inviteAgents');
    if (!agents) return;
    agents.scrollIntoView();
    agents.querySelector('button')?.focus();
  };
}

function detailsIn(
  sheet: Sheet,
  room: OpenRoom,
  devices: ReturnType<typeof createDeviceAdder>,
  needs: RoomDetailsNeeds,
) {
  const { session, page } = room;
  const { conversations, control, call } = needs;
  const { showStatus } = page;
  const host = createHostActions(room, control);
  const { confirmInRoom } = page.dialogs;
  const { roomId } = session;
  const isPrivate = isPrivateChat(room.access?.policy, session.participant);
  let shownPage: RoomPage = 'main';
  let removing: string | null = null;
  let status = '';

  /** Says how it went. */
  async function run(work: () => Promise<string>): Promise<void> {
    status = await work().catch(messageOf);
    sheet.redraw();
  }

  const sayProblem = (error: unknown) => showStatus({ kind: 'problem', text: messageOf(error) });

  function go(next: RoomPage): void {
    const before = shownPage;
    shownPage = next;
    sheet.redraw();
    // whoever goes back is where they had gone on
    const focus = next === 'main' ? `#${placeOf(before)}` : '.sheet-body :is(input, button)';
    sheet.dialog.querySelector<HTMLElement>(focus)?.focus();
  }

  const people = () => peopleRows(session, host, room.guest);

  async function remove(row: PersonRow): Promise<void> {
    const { participant, name } = row;
    if (room.transport.ownRelay) {
      status = WITHDRAW_TO_REMOVE;
      sheet.redraw();
      return;
    }
    if (!(await confirmInRoom(room, question(name, warningsBeforeRemoval(row, people()))))) return;
    removing = participant;
    status = '';
    sheet.redraw();
    try {
      await sheet.stayOpenFor(session.rekey({ removed: [participant], by: session.participant }));
      status = `${name} was removed from this room.`;
    } catch (error) {
      console.warn('Somebody could not be removed:', error);
      status = session.isBehind ? NOT_YET_REMOVED : NOT_REMOVED;
      if (room.current() && !sheet.current()) showStatus({ kind: 'problem', text: status });
    }
    removing = null;
    sheet.redraw();
    // the button went with the person
    sheet.dialog.querySelector<HTMLElement>('.sheet-head button')?.focus();
  }

  /** A relay of the person's own takes no new key. */
  const mayReplaceKey = () =>
    needs.invite &&
    session.keepsRoom &&
    session.epoch === 0 &&
    !session.isBehind &&
    !room.home &&
    !room.transport.ownRelay;

  async function replaceKey(): Promise<void> {
    if (!(await confirmInRoom(room, REPLACE_KEY)) || !mayReplaceKey()) return;
    sheet.close();
    try {
      if (!(await needs.replaceKey(room))) return;
      showStatus({ kind: 'done', text: KEY_IS_NEW });
      needs.invite?.();
    } catch (error) {
      console.warn('A room’s key could not be replaced:', error);
      showStatus({ kind: 'problem', text: messageOf(error) });
    }
  }

  const rule = () => joinRule({ policy: room.access?.policy ?? null, asks: needs.asks() });

  function main() {
    const [keep, shareRelay] = [needs.keep(), needs.shareRelay()];
    const { nudge } = control;
    const { ending } = needs;
    return (
      <>
        <RoomCard
          roomId={roomId}
          title={room.title}
          logo={needs.appearance.logo}
          line={`${isPrivate ? kindOfChat(room.access?.policy) : peopleAndAgents(session.participants())} · ${rule()}`}
          node={room.access?.node ? hostOf(room.access.node) : null}
          files={needs.files.whereTheyGo()}
          lock={lockStateLine(session.epoch)}
          quiet={room.access?.policy?.quiet ? QUIET_ROOM : null}
          onlyHere={onlyKeeperLine(room)}
        />
        <Places
          places={roomPlaces(room, needs, { devices, go, close: sheet.close })}
          notifications={needs.notifications.in(roomId)}
        />
        {(keep || shareRelay || call.assist || nudge.isOn !== null) && (
          <div class="rows">
            {keep && <Keeping id="toggleKeep" label="Remember this room here" setting={keep} redraw={sheet.redraw} />}
            {call.assist?.view()}
            {shareRelay && (
              <Keeping
                id="toggleWirrelShare"
                label="Share my call relay here"
                setting={shareRelay}
                redraw={sheet.redraw}
              />
            )}
            {nudge.isOn !== null && (
              <SwitchSetting
                id="toggleNudge"
                label="Nudge me when I am away"
                hint="The program that keeps this room may then write to you"
                isOn={nudge.isOn}
                choose={(on) => void nudge.choose(on).catch(sayProblem).finally(sheet.redraw)}
              />
            )}
          </div>
        )}
        <People invite={needs.invite} status={status}>
          {people().map((person) => (
            <PersonItem
              key={person.participant}
              person={person}
              picture={needs.photos.of(person.participant)}
              check={needs.checks.chipOf(person.participant)}
              showPerson={needs.showPerson}
              removing={removing}
              remove={remove}
              requestMute={(row) => run(() => host.requestMute(row))}
              requestRemoval={(row) => run(() => host.remove(row, warningsBeforeRemoval(row, people())))}
            />
          ))}
        </People>
        <LeftBehind
          names={leftBehind(session, room.access?.approved?.before ?? [], room.guest)}
          invite={needs.invite}
        />
        {mayReplaceKey() && <ReplaceKey replaceKey={replaceKey} />}
        {agents()}
        <LeaveRow label={leaveLabel(isPrivate)} leave={needs.leave} />
        {ending && <EndRoomButtons ending={ending} destruct={room.access?.destruct === true} confirmed={sheet.close} />}
        {!ending && host.isAdmin && !room.transport.ownRelay && (
          <button id="closeRoom" class="danger" type="button" onClick={() => run(host.closeRoomForEverybody)}>
            Close this room for everybody…
          </button>
        )}
      </>
    );
  }

  /** In a room without any, nobody has to hear of them. */
  function agents() {
    const catalogues = control.hosts.catalogues();
    const people = session.participants();
    const count = people.filter(({ agent }) => agent).length;
    if (count === 0 && catalogues.length === 0) return null;
    const here = new Set(people.map(({ participant }) => participant));
    const assign = (participant: string, action: string) => {
      sheet.close();
      needs.tasks.offerTo(participant, action);
    };
    return (
      <AgentsList
        catalogues={catalogues}
        here={here}
        count={count}
        guide={page.agentGuide}
        run={run}
        actions={host}
        assign={assign}
      />
    );
  }

  const views: Readonly<Record<RoomPage, () => ReturnType<typeof main>>> = {
    main,
    name: () => {
      const { rename, chatName } = needs.appearance;
      return (
        <NameForm
          id="roomNewName"
          label={chatName ? 'Your name for this chat' : 'Room name'}
          name={room.title}
          missing="A room name cannot be empty."
          save={async (name) => {
            await rename(name);
            return chatName ? `Your name for this chat is “${name}”.` : `Renamed the room to “${name}” for everyone.`;
          }}
          takeBack={
            chatName?.own
              ? {
                  label: 'Use the other person’s name',
                  run() {
                    chatName.choose('');
                    return 'This chat uses the other person’s name again.';
                  },
                }
              : null
          }
        />
      );
    },
    appear: () => (
      <AppearPage room={room} people={needs.people} shareProfile={needs.shareProfile} openAccount={needs.openAccount} />
    ),
    devices: () => (devices ? <OtherDevices devices={devices} /> : main()),
    conversations: () => <ConversationsPage conversations={conversations} host={host} close={sheet.close} />,
  };

  function keyCame(): void {
    if (status.endsWith(KEY_MISSING) && !session.isBehind) status = '';
    sheet.redraw();
  }

  for (const end of [
    session.onBehind(keyCame),
    needs.files.onChange(sheet.redraw),
    needs.photos.onChange(sheet.redraw),
    needs.checks.onChange(sheet.redraw),
    session.chat.onChange(sheet.redraw),
    room.on('title', sheet.redraw),
    room.transport.onConnection(sheet.redraw),
    room.on('link', sheet.redraw),
    call.onChange(sheet.redraw),
    needs.move.onChange(sheet.redraw),
    needs.notifications.onChange(sheet.redraw),
    control.keeper.onChange(sheet.redraw),
    control.hosts.onChange(sheet.redraw),
    conversations.onChange(sheet.redraw),
  ])
    sheet.onClose(end);
  return () => (
    <SheetPage
      id="roomDetailsTitle"
      title={TITLES[shownPage]}
      back={shownPage === 'main' ? undefined : () => go('main')}
      close={sheet.close}
    >
      {views[shownPage]()}
    </SheetPage>
  );
}

const KEY_IS_NEW = 'Room key replaced. Share the new invitation privately and approve each device as it returns.';

const REPLACE_KEY = {
  title: 'Replace this room’s shared key?',
  message:
    'The conversation stays in this room. Send the new invitation privately to the people you want to keep in the room and approve each device as it returns. This device keeps the host key.',
  confirmLabel: 'Replace shared key',
};

const question = (name: string, warnings: readonly string[]) => ({
  title: `Remove ${setApart(name)}?`,
  message: [
    'The room will move to a new key that this person is not given. What they already read stays theirs. With the invite link they can still ask to come back under a new name; then somebody here decides.',
    ...warnings,
  ].join(' '),
  confirmLabel: 'Remove from room',
  danger: true,
});

type KeepingProps = {
  readonly id: string;
  readonly label: string;
  readonly setting: KeepSetting;
  redraw(): void;
};

const Keeping = ({ id, label, setting, redraw }: KeepingProps) => (
  <SwitchSetting
    id={id}
    label={label}
    hint={setting.hint}
    isOn={setting.isOn}
    choose={(on) => {
      setting.choose(on);
      redraw();
    }}
  />
);
