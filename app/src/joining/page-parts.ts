/*
 * Answers, for the room on screen, how to invite somebody, how newcomers get in and who can read
 * along. Each answer looks at the stage or the commands when it is asked for, so it follows the
 * person from room to room.
 */
import { isPrivateChat } from '../../../lib/room/access/room-policy.ts';
import { roomOfLog } from '../conversation/host.ts';
import { personHere } from '../open/page-parts.ts';
import { PRIVATE_CHAT } from '../room/bar/who-line.ts';
import { commandsOnScreen } from '../room/page-parts.ts';
import { newcomersNote } from './invite/who-lets-in.ts';
import { letsInByHand } from './letting-in/knock-setting.ts';

/** Who else can come into the room on screen, and read what is said there. */
export const whoElseReads = roomOfLog.by((page) => {
  const { stage } = page;
  return {
    invite: () => commandsOnScreen.of(page).current?.invite?.(),
    joinRule() {
      const access = stage.shown?.access;
      // A room whose policy lists its members has no rule for newcomers to tell.
      if (access?.policy?.members) return null;
      return newcomersNote(Boolean(access && letsInByHand(personHere.of(page).current.records, access)));
    },
    readers() {
      const { shown } = stage;
      const me = shown?.joined?.session.participant ?? '';
      if (!shown || !isPrivateChat(shown.access?.policy, me)) return null;
      // The title stands in for the other person, as in "Only you and Ada can read this.", unless
      // it is the general one or the policy is quiet.
      const isNamed = shown.title !== PRIVATE_CHAT && !shown.access?.policy?.quiet;
      return `Only you and ${isNamed ? shown.title : 'the other person'} can read this.`;
    },
  };
});
