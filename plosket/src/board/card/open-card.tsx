import { useEffect, useRef, useState } from 'preact/hooks';
import { listenForDrops } from '../../../../lib/ui/dropped-files.ts';
import { isOffBoard } from '../neighbours.ts';
import type { PartProps } from '../page.ts';
import { forgetDrafts } from './card-actions.ts';
import { CardDetail } from './detail.tsx';

/** The card that the address names, beside the columns. */
export function OpenCard({ page, shown }: PartProps) {
  const { view, openCardId } = shown;
  const seen = useRef<string | null>(null);
  const isDropping = useDrops({ page, shown });
  if (openCardId === null) return null;
  const card = view.records.find(({ id }) => id === openCardId);
  if (!card) return seen.current === openCardId ? <DeletedCard page={page} id={openCardId} /> : null;
  seen.current = card.id;
  const mayWrite = shown.mayWrite && !isOffBoard(view, card);
  return <CardDetail key={card.id} page={page} shown={{ ...shown, mayWrite }} card={card} isDropping={isDropping} />;
}

/** A card that another member has deleted. The text that the person was writing there can still be copied. */
function DeletedCard({ page, id }: Pick<PartProps, 'page'> & { readonly id: string }) {
  const words = page.drafts.all().filter(({ cardId }) => cardId === id);
  const section = useRef<HTMLElement>(null);
  useEffect(() => section.current?.focus(), []);
  return (
    <section ref={section} class="card-detail deleted-card" aria-label="Card" tabIndex={-1}>
      <p role="status">This card was deleted.</p>
      {words.length > 0 && <p class="hint">What you wrote there was not saved:</p>}
      {words.map(({ field, typed }) => (
        <blockquote key={field} dir="auto">
          {typed}
        </blockquote>
      ))}
      <button
        type="button"
        onClick={() => {
          forgetDrafts(page, { id });
          page.open(null);
        }}
      >
        Back to board
      </button>
    </section>
  );
}

/** Files come to the open card. Dropped beside it, they would take the place of the board. */
function useDrops({ page, shown }: PartProps): boolean {
  const [isDropping, setDropping] = useState(false);
  const { files } = page.options;
  const card = useRef<string | null>(null);
  card.current = files && shown.mayWrite ? shown.openCardId : null;
  useEffect(() => {
    listenForDrops(
      page.root.ownerDocument,
      {
        takes: (target) => card.current !== null && Boolean(target?.closest('.card-detail:not(.deleted-card)')),
        mark: setDropping,
        add: (dropped) => card.current && dropped.length > 0 && files?.add(card.current, dropped),
      },
      page.signal,
    );
  }, [page, files]);
  return isDropping;
}
