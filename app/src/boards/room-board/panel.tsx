import { render } from 'preact';
import type { CardSummary, RoomBoardHost } from '../../../../lib/board/room-frame.ts';
import type { RoomBoardLog, RoomBoardStatus } from '../../../../lib/board/room-log/room-board-log.ts';
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import { follow } from '../../calls/stage/by-hand.ts';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import type { RoomFiles } from '../../files/page-files.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { openBoardDrafts } from './board-drafts.ts';
import { createCardFiles } from './card-files.tsx';
import { type ChatSplit, chatHeight, heightByKey, keptSplit, LEAST_HEIGHT, MOST_HEIGHT } from './split.ts';

export type RoomBoardPanelNeeds = {
  /** Between the room's bar and its chat. Each open room has its own part of it. */
  readonly place: HTMLElement;
  readonly log: RoomBoardLog;
  readonly files: Pick<RoomFiles, 'attach' | 'receive'>;
  discuss(card: CardSummary): void;
  /** Makes a task of it. */
  assign(card: CardSummary): void;
  /** Null where nobody else can come in. */
  readonly invite: (() => void) | null;
};

export type RoomBoardPanel = {
  /** Off the screen, the board stays as it is. */
  show(isShown: boolean): void;
  close(): void;
};

const PAGE = `${import.meta.env.BASE_URL}plosket/embedded/room.html`;
const READY = 'plosket-room-ready';

/** Shows the room's board above its chat, until the room closes. */
export function openRoomBoard(room: OpenRoom, needs: RoomBoardPanelNeeds): RoomBoardPanel {
  const { place, log } = needs;
  const files = createCardFiles(room, needs.files);
  const area = place.parentElement as HTMLElement;
  const own = place.appendChild(place.ownerDocument.createElement('div'));
  const kept = keptSplit(room.page.store);
  let split = kept.read();
  let isShown = false;
  /** Of the page in the frame, which may be loaded anew. */
  let life: Life = createLife();

  function start(frame: HTMLIFrameElement): void {
    void life.close();
    life = createLife();
    const host = createHost(room, needs, life);
    const { contentWindow: window } = frame;
    const begin = () => {
      try {
        window?.plosketRoomBoard?.start(host);
      } catch (error) {
        // the person reads it there
        console.warn('The room’s board could not begin:', error);
      }
    };
    if (window?.plosketRoomBoard) begin();
    else window?.addEventListener(READY, begin, { once: true, signal: life.signal });
  }

  function change(next: Partial<ChatSplit>): void {
    split = { ...split, ...next };
    draw();
  }
  function choose(next: Partial<ChatSplit>): void {
    change(next);
    kept.keep(split);
  }

  function draw(): void {
    own.hidden = !isShown;
    if (!isShown) return;
    area.style.setProperty('--board-chat-height', split.visible ? `${split.height}dvh` : '0px');
    area.toggleAttribute('data-board-chat-hidden', !split.visible);
    render(
      <>
        <iframe
          src={PAGE}
          title={`Board · ${room.title}`}
          allow="clipboard-write"
          referrerpolicy="no-referrer"
          onLoad={({ currentTarget }) => start(currentTarget)}
        />
        <Divider split={split} change={change} choose={choose} />
      </>,
      own,
    );
  }

  return {
    show(next) {
      // the place may be another room's by now
      if (next === isShown) return;
      isShown = next;
      place.hidden = !next;
      area.toggleAttribute('data-board', next);
      if (!next) area.removeAttribute('data-board-chat-hidden');
      draw();
    },
    close() {
      void life.close();
      render(null, own);
      own.remove();
    },
  };

  function createHost(room: OpenRoom, { discuss, assign, invite }: RoomBoardPanelNeeds, life: Life): RoomBoardHost {
    const { session } = room;
    const listen = (stop: () => void) => {
      life.onClose(stop);
      return stop;
    };
    return {
      self: session.participant,
      members: () =>
        session.participants().map(({ participant }) => ({
          pubkey: participant,
          name: labelsInRoom(session)(participant),
        })),
      state: log.state,
      push(update) {
        if (!life.current()) throw new Error('The room changed, so this edit was not saved.');
        log.apply(Uint8Array.from(update), life);
      },
      subscribe: (hear) => listen(log.onUpdate((update, origin) => origin !== life && hear(update))),
      changed(hear) {
        const stops = [log.onStatus(hear), session.onChange(hear)];
        return listen(() => {
          for (const stop of stops) stop();
        });
      },
      status: () => statusLine(log.status()),
      discuss: ({ id, title, description }) =>
        discuss({ id: `${id}`, title: `${title}`, description: `${description}` }),
      assign: ({ id, title, description }) => assign({ id: `${id}`, title: `${title}`, description: `${description}` }),
      ...(invite && { invite }),
      files: {
        async add(file, signal, progress) {
          if (!life.current()) throw new Error('The room changed. Nothing was uploaded.');
          return files.add(file, AbortSignal.any([signal, life.signal]), progress);
        },
        open: files.open,
      },
      drafts: openBoardDrafts(room),
      signal: life.signal,
    };
  }
}

function statusLine({ ready, pending, isKept, error }: RoomBoardStatus): string {
  if (error && isKept) return `${error}. Your changes are kept on this device and sent when they can be.`;
  if (error) return pending ? `${error}. Keep this window open: your latest changes are only here.` : `${error}.`;
  if (!ready) return 'Reading the room’s board…';
  return pending ? 'Sending your changes to the room…' : 'Shared with everyone in this room.';
}

type DividerProps = {
  readonly split: ChatSplit;
  change(next: Partial<ChatSplit>): void;
  /** That is how it stays. */
  choose(next: Partial<ChatSplit>): void;
};

/** Between the board and the chat: a line that one can pull. */
function Divider({ split: { visible, height }, change, choose }: DividerProps) {
  function pull(event: PointerEvent): void {
    const percent = 100 / Math.max(1, innerHeight);
    const at = (y: number) => chatHeight(height - y * percent);
    follow(
      event,
      (_x, y) => change({ height: at(y) }),
      (_x, y) => choose({ height: at(y) }),
    );
  }
  return (
    <div class="board-divider">
      {visible && (
        // biome-ignore lint/a11y/useSemanticElements: a line that is pulled is no <hr>
        <div
          id="boardChatDivider"
          role="separator"
          aria-orientation="horizontal"
          aria-label="Resize chat"
          aria-valuemin={LEAST_HEIGHT}
          aria-valuemax={MOST_HEIGHT}
          aria-valuenow={height}
          aria-valuetext={`Chat height ${height}%`}
          tabIndex={0}
          onPointerDown={(event) => event.button === 0 && pull(event)}
          onKeyDown={(event) => {
            const next = heightByKey(event.key, height);
            if (next === null) return;
            event.preventDefault();
            choose({ height: next });
          }}
        />
      )}
      <button type="button" aria-expanded={visible} onClick={() => choose({ visible: !visible })}>
        {visible ? 'Hide chat' : 'Show chat'}
      </button>
    </div>
  );
}
