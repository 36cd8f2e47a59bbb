/*
 * Draws what stands above the columns: a problem, the notices of the page's options together with
 * those for lost drafts, and the changes that someone else replaced. Each replaced change can be
 * dismissed, or restored by a command where the person may write. New ones are also passed to the
 * page to be said aloud.
 */
import { useEffect, useRef } from 'preact/hooks';
import { lostDrafts } from './lost-drafts.ts';
import type { BoardPage, PartProps } from './page.ts';
import { Replaced } from './replaced.tsx';
import { replacedText, useMine } from './replaced-words.ts';

/** What must be said about the board, above its columns. */
export function BoardNotices({ page, shown, problem }: PartProps & { readonly problem: string | null }) {
  const { view } = shown;
  const notices = [...(page.options.notices?.(view) ?? []), ...lostDrafts({ page, shown })];
  // Stands before the early return, since hooks must run in the same order at each drawing.
  useSpokenOnce(page, shown);
  if (!problem && notices.length === 0 && view.replaced.length === 0) return <div class="board-notices" />;
  return (
    <div class="board-notices">
      {problem && (
        <p class="notice" role="alert">
          {problem}
        </p>
      )}
      {notices.map(({ id, text, detail, isProblem, form, actions = [] }) => (
        <div key={id} class="notice board-notice" role={isProblem ? 'alert' : 'status'}>
          <div dir="auto">
            <p>{text}</p>
            {detail && <p class="hint">{detail}</p>}
          </div>
          {form}
          {actions.map(({ label, name, isDanger, run }) => (
            <button key={label} class={isDanger ? 'danger' : undefined} type="button" aria-label={name} onClick={run}>
              {label}
            </button>
          ))}
        </div>
      ))}
      {view.replaced.length > 0 && (
        <ul class="replaced-list" aria-label="Changes replaced by someone else">
          {view.replaced.map((change) => {
            const command = shown.mayWrite ? useMine(change, view) : null;
            return (
              <li key={change.id}>
                <Replaced
                  text={replacedText(change, view)}
                  words={change.field === 'description' ? String(change.mine ?? '') : undefined}
                  restore={command && (async () => (await page.run(command)) && dismiss(page, change.id))}
                  dismiss={() => dismiss(page, change.id)}
                />
              </li>
            );
          })}
        </ul>
      )}
    </div>
  );
}

function dismiss(page: BoardPage, id: number): void {
  page.board.dismissReplaced(id);
  // Focusing draws first, so the dismissed entry is gone by then and the focus lands on the first
  // one left. With none left, it goes to the board's title.
  if (!page.focus('.replaced-list button')) page.focus('.board-title-button');
}

/** Each is read out once, however often it is drawn. */
function useSpokenOnce(page: BoardPage, { view }: PartProps['shown']): void {
  // The highest id said so far. This relies on newer changes having higher ids: after 4, a list of
  // 3, 4 and 6 has only 6 read out.
  const spoken = useRef(0);
  // Has no dependency list, so it runs after each drawing; the ref keeps it from repeating itself.
  useEffect(() => {
    const next = view.replaced.filter(({ id }) => id > spoken.current);
    if (next.length === 0) return;
    spoken.current = Math.max(...next.map(({ id }) => id));
    page.say(next.map((change) => replacedText(change, view)).join(' '));
  });
}
