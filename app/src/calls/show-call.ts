/*
 * Keeps the picture of the call in the pane up to date for as long as its room is in sight.
 * Changes in people, recording, hearing, sizes or the chat ask for a redraw, which gathers them
 * into the next animation frame; drawing then reads the present state afresh and hands one
 * complete description to drawCall. The bar's mode, the chat with its place, the scroll position
 * and one pending timer live as long as the view does. The chosen stage is held outside it, so
 * that it survives looking at another room.
 */
import { commandKey } from '../../../lib/menu-commands.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { whileInSight } from '../open/out-of-sight.ts';
import { followAgentHearing } from './agents/hearing.ts';
import { type CallChat, openChatInstead } from './area/call-chat.ts';
import { type CallFit, fitCall, windowSize } from './area/call-fit.ts';
import { leavesChat, openChatBeside } from './area/chat-beside.ts';
import { createFullScreen } from './area/full-screen.ts';
import { type CallBarMode, CallBarSettler, callBarMode } from './call-bar-mode.ts';
import type { CallPeople, PeoplePhotos } from './call-people.ts';
import type { SharedScreen } from './call-tiles.ts';
import { drawCall, drawChatBar, drawViewChoice } from './call-view.tsx';
import { elsewhereText, NO_RELAY_HERE } from './call-words.ts';
import { openMeetingPanel } from './meeting/meeting-panel.tsx';
import { ONLY_SPEAKERS } from './meeting/meeting-words.ts';
import type { RoomMeeting } from './meeting/room-meeting.ts';
import type { OwnCall } from './own-call.ts';
import type { CallRecording } from './recording/record-call.ts';
import type { RoomCall } from './room-call.ts';
import { createDrawingsWindow } from './share/drawings-window.tsx';
import type { CallMarks } from './share/marks/call-marks.ts';
import { shareItems } from './share/protected/share-items.ts';
import { shareViewNow } from './share/share-view.ts';
import { silentShareNote } from './share/silent-share.ts';
import { openShareViewer } from './share/viewer/open-viewer.ts';
import { openMicrophones } from './speaking/microphones-sheet.tsx';
import { createSpeakingLine } from './stage/speaking-line.ts';
import { createStageModel, type StageModel } from './stage/stage-model.ts';
import { viewSettings } from './stage/view-settings.ts';
import { watchSize } from './stage/watch-size.ts';

/** Beside the pictures, or in their place. */
type ChatPlace = 'beside' | 'instead';

export type ShowCallNeeds = {
  readonly pane: HTMLElement;
  /** In the room's bar, for how the call is shown. */
  readonly views: { readonly current: HTMLElement | null };
  readonly people: CallPeople;
  readonly marks: CallMarks;
  /** Where one writes. */
  readonly composer: { focus(): void };
  readonly meeting: RoomMeeting;
  readonly recording: CallRecording;
  readonly photos: PeoplePhotos;
  /** Null where nobody else may come in. */
  invite(): (() => void) | null;
  /** On a phone it stands where the chat does. */
  board(): { readonly isOpen: boolean; onChange(listener: () => void): () => void };
};

/** Null where the chat stands below the call. */
function chatPlaceIn({ chat, oneAtATime, isPhone }: CallFit, mode: CallBarMode): ChatPlace | null {
  // A phone gets this place in any mode, so the pictures need not be live for the chat to replace
  // them.
  if (isPhone) return 'instead';
  if (mode !== 'live') return null;
  // Room beside the pictures wins. With `chat` false and `oneAtATime` true the answer is
  // 'instead'; with both false it is null, and the chat stays below.
  return chat ? 'beside' : oneAtATime ? 'instead' : null;
}

/** Shows the call that this device is on, while its room is in sight. */
export function showCall(
  room: OpenRoom,
  call: RoomCall,
  { pane, views, people, marks, composer, meeting, recording, photos, invite, board }: ShowCallNeeds,
): void {
  const { session, page } = room;
  const { clock, store, window } = page;
  const root = pane.ownerDocument.documentElement;
  // The pane has to lie within a main element. The cast hides a null, and the queries and
  // listeners on the workspace below depend on it.
  const workspace = pane.closest('main') as HTMLElement;
  /** What the person has chosen holds until they leave the call, wherever they look meanwhile. */
  let chosen: { readonly own: OwnCall; readonly stage: StageModel } | null = null;

  const hearing = followAgentHearing(room, call);

  const drawings = createDrawingsWindow(room, window, {
    marks,
    onChange: people.onChange,
    screen: () => people.screens().find(({ isOwn }) => isOwn),
  });

  const stageOf = (own: OwnCall): StageModel => {
    // Compared by identity: the same own call gets its stage back after the room was out of sight,
    // while another own call starts from a new stage with the stored settings.
    if (chosen?.own !== own) chosen = { own, stage: createStageModel(viewSettings(store)) };
    return chosen.stage;
  };

  whileInSight(room, (shown) => {
    const settler = new CallBarSettler();
    const speakingLine = createSpeakingLine();
    const stageSize = watchSize(redraw);
    // it changes with the window, and with the text in the columns beside it
    const roomSize = watchSize(() => {
      // `size` is declared further down. That works because the workspace is handed to roomSize
      // only at the end of this function, when the variable exists.
      size = windowSize(window);
      redraw();
    });
    let size = windowSize(window);
    const fullScreen = createFullScreen(shown, workspace, redraw);
    let chat: CallChat | null = null;
    let chatPlace: ChatPlace | null = null;
    let scroll = { x: 0, y: 0 };
    let frame = 0;
    let stopWaiting = () => {};

    async function showEffects(): Promise<void> {
      const { openEffects } = await import('./devices/effects-panel.tsx');
      // Looked up after the import, since the call may have lost its media while the panel was
      // loading.
      if (call.media) openEffects(document, shown, { ...call.media, clock });
    }

    async function showConnections(): Promise<void> {
      const { openCallDetails } = await import('./connections/details/details-sheet.tsx');
      openCallDetails(room, call, photos);
    }

    const sayProblem = (error: unknown) => room.say({ kind: 'problem', text: messageOf(error) });

    function redraw(): void {
      // A frame that is already pending is kept, so ten changes before it still lead to one
      // drawing.
      frame ||= window.requestAnimationFrame(draw);
    }

    function draw(): void {
      // Cleared first, so that a change made during this drawing can ask for another frame.
      frame = 0;
      // The timer belongs to the previous drawing. This one works out its own next moment below.
      stopWaiting();
      const { own, media } = call;
      const now = clock.steadyMs();
      const [tiles, screens] = [people.tiles(), people.screens()];
      const hasPictures = screens.length > 0 || tiles.some(({ hasCamera }) => hasCamera);
      // What the settler gives is used from here on, not the raw mode. It may have something due
      // later, which is why its `due` goes into the waits below.
      const mode = settler.settle(callBarMode({ mineOn: own !== null, pictures: hasPictures }), now);
      root.dataset.callPane = mode;
      const fit = fitCall(size);
      root.dataset.callRooms = fit.onlyRounds ? 'rounds' : 'list';
      // Runs before `chat` is read below, because it may end or replace it. Without an own call
      // the place is null, which closes the chat.
      followChat(own && chatPlaceIn(fit, mode));
      if (mode !== 'live') fullScreen?.leave();
      if (!own || !media) {
        clear();
        return;
      }
      // While the open chat covers the call only a small bar is drawn. No timer is set on this way
      // out, so the next drawing comes from a listener or a press.
      if (chatPlace === 'instead' && chat?.bar.isOpen) {
        drawViews(null);
        drawChatBar(pane, {
          title: room.title,
          micOn: own.tracks.isOn('mic'),
          toggleMic: call.toggleMic,
          leave: call.leave,
          back: toggleChat,
        });
        return;
      }

      const stage = stageOf(own);
      // Outside the live mode nothing is staged, and the views, the stage and the full screen
      // button below all become null with it.
      const staged =
        mode === 'live' ? stage.place({ ...stageSize.size, scroll, now, people: tiles, shares: screens }) : null;
      const others = tiles.filter(({ isSelf }) => !isSelf);
      const speaking = speakingLine(others, now);
      // Each wait is the time left from now, or null where nothing is to come. The settler gives a
      // moment instead, so a due time of 5300 at 5000 becomes 300.
      const waits = [settler.due && settler.due - now, speaking.recheckIn, staged?.recheckIn ?? null];
      // Nulls have to go, because Math.min would count them as 0 and redraw without pause.
      const due = waits.filter((wait) => wait !== null);
      // Only the earliest wait matters, as the drawing it causes computes the others again: of 300
      // and 120, the timer takes 120. With no waits, none is set.
      if (due.length > 0) stopWaiting = clock.later(redraw, Math.min(...due));

      const views = staged && { ...staged, ...viewActions(stage), hasShares: screens.length > 0 };
      // The choice of view appears in one place only: in the room's bar if it fits there,
      // otherwise within the call. The other place gets null.
      drawViews(fit.views ? views : null);
      drawCall(pane, {
        tiles,
        screens,
        views: fit.views ? null : views,
        stage: staged && {
          staged,
          ...stageActions(stage),
          switchCamera: media.list.switchCamera,
          marks,
          // The own call of this drawing goes along, so that the viewer can tell later whether
          // that same call still runs.
          expand: (screen) => expand(screen, own),
        },
        bar: {
          speaking,
          micOn: own.tracks.isOn('mic'),
          cameraOn: own.tracks.isOn('camera'),
          heldBack: meeting.maySpeak(session.participant) ? null : ONLY_SPEAKERS,
          chat: chat?.bar ?? null,
          isFullScreen: staged && !fit.isPhone ? (fullScreen?.isOn ?? null) : null,
          menu: {
            ...media,
            own,
            hearing,
            showEffects: () => void showEffects(),
            showMicrophones: () => openMicrophones(room, media.speaking),
            drawings: call.share.isOn ? drawings : null,
            share: () => shareItems({ call, marks, failed: sayProblem }),
            recording: { isOn: recording.running !== null, toggle: recording.toggle },
            openMeeting: meeting.host && (() => openMeetingPanel(room, meeting)),
            invite: invite(),
            showConnections: () => void showConnections(),
            hidesAddress: call.connections?.hidesAddress === true,
          },
          toggleMic: call.toggleMic,
          toggleCamera: call.toggleCamera,
          leave: call.leave,
          isSharing: 'getDisplayMedia' in window.navigator.mediaDevices ? call.share.isOn : null,
          toggleScreen: () => call.toggleScreenShare(),
          commandKey: commandKey(window.quendleDesktop?.platform),
          toggleChat,
          toggleFullScreen: () => fullScreen?.toggle(),
        },
        divider: chat?.bar.isOpen ? (chat.divider?.({ width: roomSize.size.width, text: size.text }) ?? null) : null,
        notes: {
          hearing,
          camera: media.camera,
          elsewhere: elsewhereText(own.elsewhere),
          soundIsHere: !own.elsewhere.sound,
          problem: call.problem,
          cover: call.protection?.tools?.note ?? null,
          shareLine:
            call.share.isOn && call.protection?.hasBoxes
              ? { items: shareItems({ call, marks, failed: sayProblem }), stop: call.share.stop }
              : null,
          missing: !call.hasRelay && tiles.some(({ isUnreached }) => isUnreached) ? NO_RELAY_HERE : null,
          takeSound: call.takeSound,
          resumeSound: media.sound.isBlocked ? media.sound.resume : null,
          share: silentShareNote(call.share, window),
        },
      });
    }

    /** What is chosen shows at once. */
    const then =
      <Args extends readonly unknown[]>(run: (...args: Args) => void) =>
      (...args: Args) => {
        // The choice is made before the redraw is requested, so the next frame already places
        // people by it.
        run(...args);
        redraw();
      };
    const viewActions = ({ choose, hides, hide, moveSelf }: StageModel) => ({
      choose: then(choose),
      hides,
      hide: then(hide),
      moveSelf: then(() => moveSelf()),
    });
    const stageActions = ({ turnTo, pin, moveSelf }: StageModel) => ({
      measure: stageSize.watch,
      turnTo: then(turnTo),
      pin: then(pin),
      moveSelf: then(moveSelf),
      scrolled({ scrollLeft: x, scrollTop: y }: HTMLElement) {
        scroll = { x, y };
        // Draws at once instead of waiting for a frame, so the stage is placed for the new scroll
        // position right away.
        draw();
      },
    });

    function expand(screen: SharedScreen, own: OwnCall): void {
      // A function and not a value: the viewer asks again through `view`, and gets the people and
      // screens of that moment rather than those at opening.
      const now = () => ({
        callId: session.calls.current?.id,
        participants: session.participants(),
        roomTitle: room.title,
        tiles: people.tiles(),
        screens: people.screens(),
      });
      openShareViewer(window, {
        room,
        shown,
        marks,
        onChange: people.onChange,
        // Joining again makes another own call, so a viewer from the earlier one counts as over
        // even though a call is running.
        isOver: () => call.own !== own,
        view: () => shareViewNow(screen, now()),
      });
    }

    function followChat(place: ChatPlace | null): void {
      // Every drawing comes through here. Without this return, each would end the open chat and
      // open a new one.
      if (place === chatPlace) return;
      chatPlace = place;
      chat?.end();
      // True only if the composer has the focus and holds text, since its placeholder is then not
      // shown.
      const isWriting = workspace.querySelector('.composer textarea:focus:not(:placeholder-shown)') !== null;
      const needs = { root, session, isWriting, onChange: redraw };
      if (place === 'beside') chat = openChatBeside({ ...needs, store });
      else chat = place && openChatInstead(needs);
    }

    function toggleChat(): void {
      chat?.toggle();
      if (chatPlace === 'beside' && chat?.bar.isOpen) composer.focus();
      if (chatPlace !== 'instead') return;
      // a keyboard on the screen would cover half of what one wants to see
      draw();
      // The drawing above is run directly and not through redraw, because the button to focus is
      // looked up in the pane straight after it.
      focusWayBack();
    }

    // Which of the two buttons exists depends on whether the call or the chat's bar was drawn. If
    // neither is there, the focus stays where it is.
    const focusWayBack = () => pane.querySelector<HTMLElement>(':is(#callChatToggle, #callChatBarReturn)')?.focus();

    function drawViews(choice: Parameters<typeof drawViewChoice>[1]): void {
      if (views.current) drawViewChoice(views.current, choice);
    }

    function clear(): void {
      drawViews(null);
      drawCall(pane, null);
    }

    roomSize.watch(workspace);
    // Each onChange gives back the function that ends its listening, and onClose takes it, so
    // these listeners go with the view.
    shown.onClose(people.onChange(redraw));
    shown.onClose(recording.onChange(redraw));
    shown.onClose(hearing.onChange(redraw));
    shown.onClose(
      board().onChange(() => {
        // An opened board would stay hidden behind the pictures, so the chat's place is opened for
        // it. If it is open already, toggling would close it, hence the last condition.
        if (board().isOpen && chatPlace === 'instead' && !chat?.bar.isOpen) toggleChat();
      }),
    );
    workspace.addEventListener('keydown', (event) => chat && leavesChat(event) && focusWayBack(), {
      signal: shown.signal,
    });
    // Ending goes through the same followChat and clear as a change during the call. The two data
    // attributes sit on the document's root, which outlives the pane, so they are removed by hand.
    shown.onClose(() => {
      stopWaiting();
      window.cancelAnimationFrame(frame);
      roomSize.watch(null);
      followChat(null);
      clear();
      delete root.dataset.callPane;
      delete root.dataset.callRooms;
    });
    // The first drawing does not wait for a frame.
    draw();
  });
}
