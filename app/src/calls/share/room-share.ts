import { messageOf } from '../../../../lib/message-of.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createOwnShare, type OwnShare, type ShareSource } from './own-share.ts';
import { plainShare } from './plain-share.ts';
import { offerShareProtection, type ShareProtection } from './protected/share-protection.ts';
import type { ShareTools } from './protected/share-tools.ts';
import { shareProblem } from './share-problem.ts';

/** What the person shares: without it, a whole screen or window. */
export type ChooseShare = (tools: ShareTools) => ShareSource;

/** The screen that the person shows to the room's call. */
export type RoomShare = {
  readonly own: Omit<OwnShare, 'start'>;
  /** Null where this computer offers none. */
  readonly protection: ShareProtection | null;
  /** Shows the screen, or shows it no longer. */
  toggle(choose?: ChooseShare): void;
  /** The person leaves the call. */
  end(): void;
};

export type RoomShareNeeds = {
  /** Says why not. */
  mayBeOn(): boolean;
  /** Puts the person on the call, if they are not there. */
  join(): Promise<void>;
  /** Another screen is sent, or none. */
  publish(): void;
  onChange(): void;
};

export function createRoomShare(room: OpenRoom, { mayBeOn, join, publish, onChange }: RoomShareNeeds): RoomShare {
  const { clock, window } = room.page;
  const desktop = window.quendleDesktop;
  const own = createOwnShare({
    ownCaptureIds: async () => (await desktop?.ownCaptureIds()) ?? [],
    onChange() {
      publish();
      onChange();
    },
  });
  const protection = offerShareProtection(room, {
    page: window,
    clock,
    desktop,
    onChange,
    failed(error) {
      console.error('A shared screen ended:', error);
      room.say({ kind: 'problem', text: `Your screen is no longer shared: ${messageOf(error)}` });
    },
  });

  async function start(choose: ChooseShare = (tools) => tools.whole()): Promise<void> {
    try {
      if (!mayBeOn()) return;
      const source = protection ? choose(await protection.load()) : plainShare(window.navigator);
      if (!(await own.start(source))) return;
      // a meeting may have begun while the person chose
      if (mayBeOn()) await join();
      else own.stop();
    } catch (error) {
      const problem = await shareProblem(error, desktop);
      if (problem) room.say(problem);
    }
  }

  return {
    own,
    protection,
    toggle(choose) {
      if (own.isOn) own.stop();
      else void start(choose);
    },
    end() {
      own.stop();
      protection?.tools?.boxes?.closeAll();
    },
  };
}
