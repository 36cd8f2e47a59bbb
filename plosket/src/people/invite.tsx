import { useState } from 'preact/hooks';
import { outerLink } from '../../../lib/links/own-links.ts';
import { InviteLink } from '../share/invite-link.tsx';
import type { PageProps } from './pages.ts';
import { LINK_MISSING, MODES, modeQuestion, REPLACE_HINT, replaceLinkQuestion } from './people-words.ts';

/** The link by which people come onto the board, and whether they come by it alone. */
export function InvitePage({ pages }: PageProps) {
  const { board, own, model, isBusy, ask, act } = pages;
  const [said, say] = useState('');
  const { facts, card } = model;
  const { kept } = own.served;
  if (!facts || !kept) return null;
  const { invite } = facts;
  const { mode, relays, mayLackPeople } = facts.people;
  const other = mode === 'approve' ? 'link' : 'approve';
  const isOff = isBusy || card?.isLocked === true;

  /** Changes the mode of the board. Either change ends the present link. */
  function changeMode(): void {
    if (other === 'approve') void model.start({ kind: 'approval-mode' });
    else {
      act(async () => {
        await kept?.approvals.useJoinLink();
        return MODES.link;
      });
    }
  }

  return (
    <>
      {invite?.problem === null ? (
        <InviteLink
          link={outerLink(invite.link, board.boards.webOrigin)}
          boardName={board.name}
          mode={mode}
          said={said}
          say={say}
        />
      ) : (
        <p>{LINK_MISSING[invite?.problem ?? 'welcome-pending'](board.name)}</p>
      )}
      {mode === 'link' && (
        <div class="part">
          <button
            id="replace-link"
            type="button"
            disabled={isOff}
            onClick={() =>
              ask(
                replaceLinkQuestion({ board: board.name, hasOneRelay: relays.length === 1, mayLackPeople }),
                () => void model.start({ kind: 'replace-link' }),
              )
            }
          >
            Replace link
          </button>
          <p class="hint">{REPLACE_HINT}</p>
        </div>
      )}
      <section class="part" aria-labelledby="joining-heading">
        <h3 id="joining-heading">Joining this board</h3>
        <p>{MODES[mode]}</p>
        <button
          id="change-joining"
          type="button"
          disabled={isOff}
          onClick={() => ask(modeQuestion(other, { mayLackPeople }), changeMode)}
        >
          {other === 'approve' ? 'Use join requests' : 'Use an invite link'}
        </button>
      </section>
    </>
  );
}
