import type { JoinRequest } from '../../../lib/board/approval/requests.ts';
import { RoomAvatar } from '../../../lib/ui/room-avatar.tsx';
import type { PageProps } from './pages.ts';
import { approveQuestion, declineQuestion, shortDate } from './people-words.ts';

/** The people who ask to come onto the board, for its keeper. */
export function JoinRequests({ pages }: PageProps) {
  const { own, model, isBusy, ask, act } = pages;
  const { approvals } = own.served.kept ?? {};
  const requests = model.facts?.requests ?? [];
  if (!approvals || requests.length === 0) return null;
  const isOff = isBusy || model.card?.isLocked === true;

  function decide(request: JoinRequest, name: string, isWelcome: boolean): void {
    const { person, device } = request;
    const question = (isWelcome ? approveQuestion : declineQuestion)(name, person);
    ask(question, () =>
      act(async () => {
        await approvals?.[isWelcome ? 'approve' : 'decline']({ person, device });
        return isWelcome ? 'Approved. Their device will receive it when connected.' : 'Request declined.';
      }),
    );
  }

  return (
    <section class="sheet-part" aria-labelledby="join-requests">
      <h3 id="join-requests">Join requests</h3>
      <ul class="rows">
        {requests.map((request) => {
          const { person, device, event } = request;
          const name = model.nameOf(person);
          return (
            <li key={person + device} class="join-request">
              <div class="row">
                <RoomAvatar roomId={person} title={name} />
                <span class="row-title" dir="auto">
                  {name}
                </span>
                <span class="row-line">Requested {shortDate(event.created_at)}</span>
              </div>
              <div class="board-choices">
                <button
                  id={`decline-${device}`}
                  type="button"
                  aria-label={`Decline ${name}`}
                  disabled={isOff}
                  onClick={() => decide(request, name, false)}
                >
                  Decline
                </button>
                <button
                  id={`approve-${device}`}
                  type="button"
                  aria-label={`Approve ${name}`}
                  disabled={isOff}
                  onClick={() => decide(request, name, true)}
                >
                  Approve
                </button>
              </div>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
