import { createDoor } from '../joining/door/show-door.ts';
import type { RoomContext } from '../open/room-context.ts';
import { connectPerson } from './connect-person.ts';
import { connectRoom } from './connect-room.ts';
import { connectRoomList } from './connect-room-list.ts';
import { connectWaysIn } from './connect-ways-in.ts';
import { connectMainPane } from './main-pane.ts';
import { takePageAddress } from './page-address.ts';
import { byId } from './page-elements.ts';
import { type ChatPageNeeds, createPageWorld } from './page-world.ts';

/**
 * Builds the page's parts and joins them up: the person (`connect-person.ts`), the ways into rooms (`connect-ways-in.ts`),
 * the list of rooms (`connect-room-list.ts`) and the room on screen (`connect-room.ts`). Each owns what it holds; here stands
 * only who hears of whom.
 */
export function createChatPage(needs: ChatPageNeeds) {
  const world = createPageWorld(needs);
  const { tab, clock, window, stage, dialogs, leave, showStatus } = world;
  const connected = connectPerson(world);
  const { person } = connected;
  const waysIn = connectWaysIn(world, connected);
  const { rooms, guests } = waysIn;
  const room = connectRoom(world, connected, waysIn);
  const list = connectRoomList(world, connected, waysIn);

  const drawDoor = createDoor({
    element: byId('identity'),
    clock,
    visitor: person.atDoor,
    confirmInRoom: dialogs.confirmInRoom,
    signIn: person.signIn,
    retry: (entered) => rooms().retry(entered),
    stop: leave,
    async join(entered, { name, byNameAlone }) {
      person.rename(name);
      await rooms().join(entered, { byNameAlone });
    },
  });
  function entered(context: RoomContext): void {
    if (!context.joined) return;
    room.show(context, context.joined);
    needs.roomChanged(true);
    showStatus({ kind: 'done', text: '' });
    guests.entered(context);
    list.entered(context, context.joined);
    if (window.matchMedia('(pointer: fine)').matches) room.composer.focus();
  }
  const drawMainPane = connectMainPane({
    stage,
    shell: byId('shell'),
    start: byId('start'),
    roomArea: byId('roomArea'),
    drawDoor,
    entered,
  });

  const address = takePageAddress(window, tab, {
    open: (link, title) => rooms().open(link, title),
    openSaved: (roomId) => rooms().openSaved(roomId),
  });
  stage.onChange(() => {
    showStatus({ kind: 'done', text: '' });
    address.keep(stage.shown?.link ?? null);
    needs.roomChanged(false);
    list.update();
  });

  const { account } = person;
  const participant = () => stage.shown?.joined?.session.participant;
  // whoever is in a room as the remembered person may sign in as that person again
  account.beforeEnd(() => {
    const isThemselves = !account.current && participant() === account.remembered?.pubkey;
    return participant() === undefined || isThemselves ? null : 'Leave the room';
  });
  account.onChange(() => {
    const isSomebodyElse = account.current && participant() !== undefined && participant() !== account.current.pubkey;
    if (isSomebodyElse) leave();
    if (!account.busy) goOn();
    drawMainPane();
  });
  const whoActs = () => ({ records: person.records(), writer: account.remembered?.pubkey ?? '' });
  let acting = whoActs();
  /** Another persona has other rooms. The link at whose door the person stands is asked for again, as who they are now. */
  function goOn(): void {
    const before = acting;
    acting = whoActs();
    if (acting.records === before.records) return;
    const { shown } = stage;
    if (shown) leave();
    room.composer.writeAs(acting.writer, before.writer);
    if (shown) rooms().open(shown.link, shown.title);
    list.update();
  }

  // so that the others do not think for a minute that this person is still there
  window.addEventListener('pagehide', ({ persisted }) => void (persisted || stage.shown?.close()));
  list.update();

  // rooms do not wait for the signer
  if (address.link) rooms().open(address.link);
  return { newRoom: waysIn.newRoom, openLink: waysIn.openLink, invite: waysIn.invite, search: room.search };
}
