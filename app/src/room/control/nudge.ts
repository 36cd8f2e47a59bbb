import type { OperationOf } from '../../../../lib/chat/control-message.ts';
import type { KeeperLists } from '../../../../lib/session/agent/keeper-lists.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { SayToRoom } from '../facts/say-to-room.ts';
import type { ControlMessage } from './read-control.ts';

/** A program that keeps the room can write to people who are away. It hears from each of them whether it should. */
export type Nudge = {
  /** Null where no such program is there. */
  readonly isOn: boolean | null;
  choose(on: boolean): Promise<void>;
  readonly readers: { nudge(operation: OperationOf<'nudge'>, said: ControlMessage): void };
};

export function followNudge({ session }: OpenRoom, keeper: Pick<KeeperLists, 'keeper'>, sayToRoom: SayToRoom): Nudge {
  let isOn = false;
  return {
    get isOn() {
      return keeper.keeper === null ? null : isOn;
    },
    choose: (on) => sayToRoom({ op: 'nudge', on }),
    readers: {
      // also what the person has said on another device
      nudge({ on }, { participant }) {
        if (participant === session.participant) isOn = on;
      },
    },
  };
}
