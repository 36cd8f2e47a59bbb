/*
 * Draws the two parts of the people sheet that deal with joining: the requests that wait for an
 * answer, and the setting for how people get in. Neither keeps state; both draw what they are
 * given and pass decisions back through callbacks. Answers to requests run through the sheet's
 * act, while the setting leaves that to its caller.
 */
import type { Approvals } from '../../../lib/board/approval/keeper-host.ts';
import type { JoinRequest } from '../../../lib/board/approval/requests.ts';
import type { BoardPeople } from '../../../lib/board/people/people.ts';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';
import { avatarInitial } from '../../../lib/ui/room-avatar.tsx';
import { SwitchSetting } from '../../../lib/ui/switch-setting.tsx';
import type { Acting } from './board-sheet.tsx';

type RequestsProps = {
  readonly requests: readonly JoinRequest[];
  /**
   * Just the two decisions, so that their names can serve as the key for the call below.
   */
  readonly approvals: Pick<Approvals, 'approve' | 'decline'>;
  readonly acting: Acting;
  nameOf(person: string): string;
};

/** Who wants to come onto the board. */
export const JoinRequests = ({ requests, approvals, acting: { isBusy, act }, nameOf }: RequestsProps) => (
  <section aria-labelledby="join-requests">
    <h3 id="join-requests">Asking to come in</h3>
    <ul class="rows">
      {requests.map(({ person, device, changedAt }) => {
        const name = nameOf(person);
        // Called while drawing, it gives back the click handler for one button. The sentence is
        // returned only after the decision has gone through, so a failed one never claims success.
        const decide = (decision: 'approve' | 'decline', said: string) => () =>
          act(async () => {
            // Person and device together name the request, so letting in one device decides
            // nothing here about another of the same person.
            await approvals[decision]({ person, device });
            return said;
          });
        // The row's key joins both as well, since one person may ask from two devices.
        return (
          <li key={person + device} class="row">
            <span class="avatar" aria-hidden="true">
              {avatarInitial(name)}
            </span>
            <span class="row-title" dir="auto">
              {name}
            </span>
            <span class="row-line">Since {formatDayOfYear(changedAt)}</span>
            <span class="row-end board-choices">
              <button
                type="button"
                aria-label={`Decline ${name}`}
                disabled={isBusy}
                onClick={decide('decline', `${name} was declined.`)}
              >
                Decline
              </button>
              <button
                class="primary"
                type="button"
                aria-label={`Let in ${name}`}
                disabled={isBusy}
                onClick={decide('approve', `${name} comes in as soon as their program is open.`)}
              >
                Let in
              </button>
            </span>
          </li>
        );
      })}
    </ul>
  </section>
);

type JoiningProps = {
  /**
   * With 'approve' the keeper answers each request; with 'link' the link is enough. The switch is
   * on for 'approve'.
   */
  readonly mode: BoardPeople['mode'];
  readonly isBusy: boolean;
  setMode(mode: BoardPeople['mode']): void;
  /**
   * Offered only in 'link' mode; the button is not drawn in the other.
   */
  replaceLink(): void;
};

/** How people come onto the board. */
export const JoiningPart = ({ mode, isBusy, setMode, replaceLink }: JoiningProps) => (
  <>
    <div class="rows">
      <SwitchSetting
        id="board-approve"
        label="Let people in myself"
        hint={mode === 'approve' ? 'Whoever has the link can ask to join.' : 'Whoever has the link can join.'}
        isOn={mode === 'approve'}
        disabled={isBusy}
        choose={(isOn) => setMode(isOn ? 'approve' : 'link')}
      />
    </div>
    {mode === 'link' && (
      <div class="part">
        <p class="hint">With a new link, the old one stops working.</p>
        <button type="button" disabled={isBusy} onClick={replaceLink}>
          Replace link
        </button>
      </div>
    )}
  </>
);
