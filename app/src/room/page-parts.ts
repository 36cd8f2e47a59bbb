import { createListeners } from '../../../lib/flow/listeners.ts';
import { part } from '../../../lib/flow/parts.ts';
import type { RoomMenuState } from '../../../lib/menu-commands.ts';
import type { JoinChoices } from '../calls/join-choices.ts';
import type { RoomNotifications } from '../notifications/room-notifications.ts';
import type { Page } from '../open/page.ts';
import type { KeyChecks } from './checks/key-checks.ts';
import type { RoomFacts } from './facts/room-facts.ts';

/** What menus can do with the room on screen. Each opens its dialog. */
export type RoomCommands = {
  call(): void;
  joinCall(choices: JoinChoices): void;
  readonly compareWords: KeyChecks['compare'];
  inviteToRoom(participant: string, name: string): void;
  readonly callLabel: RoomMenuState['call'];
  search(): void;
  /** Null in rooms for listed people alone. */
  readonly invite: (() => void) | null;
  details(): void;
  /** Leads to the agents that people here offer. Null where there are none. */
  readonly addAgent: (() => void) | null;
  leaveRoom(): void;
  readonly leaveLabel: RoomMenuState['leaveLabel'];
  readonly notifications: RoomNotifications;
  /** Null where the person does not keep the room. */
  readonly shareRelays: RoomFacts['shareRelays'];
  pin(): void;
  readonly isPinned: boolean;
};

/** Null while the person is in no room on screen. */
type CommandsOnScreen = {
  readonly current: RoomCommands | null;
  /** To be called when they would answer something else than before, too. */
  offer(commands: RoomCommands | null): void;
  onChange(listener: (commands: RoomCommands | null) => void): () => void;
};

export const commandsOnScreen = part('menus of the room on screen', (_page: Page): CommandsOnScreen => {
  const changes = createListeners<[commands: RoomCommands | null]>('menus of the room on screen');
  let current: RoomCommands | null = null;
  return {
    get current() {
      return current;
    },
    offer(commands) {
      current = commands;
      changes.tell(commands);
    },
    onChange: changes.add,
  };
});
