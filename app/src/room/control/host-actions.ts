/*
 * Turns what a member presses into control operations said to the whole room, and gives back the
 * sentence to show. Actions end in `ask`, which sends first and then returns its text; the
 * sentences say "Asked" because sending does not prove that the keeper or host has acted. Removing
 * a person and closing the room first go through a dialog, and an empty string means it was
 * declined.
 */
import type { ControlOperation } from '../../../../lib/chat/control-message.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import { setApart } from '../../../../lib/ui/set-apart.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { channelName } from '../conversations/conversation-list.ts';
import type { Catalogue } from './agent-hosts.ts';
import type { RoomControl } from './room-control.ts';

type Named = { readonly participant: string; readonly name: string };
type Agent = Catalogue['agents'][number];

/**
 * What members can ask of the room's keeper, or of members who bring agents in. Each gives what to say then, which is nothing
 * when the person called it off, and fails with the sentence to show.
 */
export type HostActions = {
  /** The keeper does what this person asks. */
  readonly isAdmin: boolean;
  /**
   * Null when the room has no known keeper.
   */
  readonly keeper: string | null;
  requestMute(person: Named): Promise<string>;
  /** `warnings`: what the person has to know before they decide. */
  remove(person: Named, warnings: readonly string[]): Promise<string>;
  closeRoomForEverybody(): Promise<string>;
  /** Opens a channel with the name as it was typed. */
  openNewChannel(name: string): Promise<string>;
  closeChannel(name: string): Promise<string>;
  invite(host: Catalogue, agent: Agent): Promise<string>;
  dismiss(host: Catalogue, agent: Agent): Promise<string>;
};

const KEEPER_AWAY = 'The keeper is not in the room just now, so the room cannot be closed. Try again when it is back.';

export function createHostActions(room: OpenRoom, { keeper, sayToRoom }: RoomControl): HostActions {
  const { session, page } = room;
  // `danger` comes after the spread, so it holds for whatever question is passed in.
  const confirm = (question: Question) => page.dialogs.confirmInRoom(room, { ...question, danger: true });
  // Looks at the participants anew on each call. A null keeper matches nobody and so counts as
  // away.
  const isKeeperHere = () => session.participants().some(({ participant }) => participant === keeper.keeper);

  async function ask(operation: ControlOperation, text: string): Promise<string> {
    // Awaited before the text is returned: if sending fails, the caller gets the error and no
    // claim that something was asked.
    await sayToRoom(operation);
    return text;
  }

  return {
    // A getter, since the admins can change while the room is open. Taking the value out once
    // would freeze it.
    get isAdmin() {
      return keeper.admins.includes(session.participant);
    },
    get keeper() {
      return keeper.keeper;
    },
    requestMute: ({ participant, name }) => ask({ op: 'mute', participant }, `Asked ${name} to mute.`),
    async remove({ participant, name }, warnings) {
      if (!(await confirm(removal(name, warnings)))) return '';
      // Checked after the dialog, so the sentence fits the moment of sending. An absent keeper
      // does not stop a removal, which is sent all the same.
      const later = isKeeperHere()
        ? ''
        : ' It is not in the room just now; it will act when it is back, if that is within a day.';
      return ask({ op: 'remove', participant }, `Asked the keeper to remove ${name}.${later}`);
    },
    async closeRoomForEverybody() {
      if (!(await confirm(CLOSE))) return '';
      // Unlike a removal, closing is not sent at all while the keeper is away. The check follows
      // the dialog because the keeper may leave while it is open.
      if (!isKeeperHere()) throw new Error(KEEPER_AWAY);
      return ask({ op: 'close' }, 'Asked the keeper to close the room.');
    },
    openNewChannel: async (typed) => {
      // Throws for a bad or reserved name before anything is sent; inside an async function that
      // becomes a rejection. " Design" is sent as "design".
      const name = channelName(typed);
      return ask({ op: 'channel', name, open: true }, `Asked the keeper to open ${name}.`);
    },
    // Sends the name as given, without `channelName`, so callers pass the channel's existing name.
    closeChannel: (name) => ask({ op: 'channel', name, open: false }, `Asked the keeper to close ${name}.`),
    invite: ({ host, name }, agent) =>
      ask({ op: 'invite', host, agent: agent.id }, `Asked ${name} to start ${agent.name}.`),
    dismiss: ({ host, name }, agent) =>
      ask({ op: 'dismiss', host, agent: agent.id }, `Asked ${name} to stop ${agent.name}.`),
  };
}

/**
 * The warnings follow the fixed text in the same paragraph, so each should be a whole sentence.
 */
const removal = (name: string, warnings: readonly string[]): Question => ({
  title: `Remove ${setApart(name)}?`,
  message: [
    'The room will move to a new key that this person is not given. What they already read stays theirs. If they still have the invite link they can come back under a new name; replace the link as well when that matters.',
    ...warnings,
  ].join(' '),
  confirmLabel: 'Remove from room',
});

const CLOSE: Question = {
  title: 'Close this room for everybody?',
  message: 'The invite link will stop working and the agent keeping the room open will leave.',
  confirmLabel: 'Close room',
};
