import type { ComponentChildren } from 'preact';
import { splitMentions } from '../../../../lib/chat/mentions.ts';
import { splitLinks } from '../../../../lib/links/text-links.ts';
import { Emoji } from '../../emoji/emoji.tsx';
import { EmojiText, isLoneEmoji } from '../../emoji/emoji-in-text.tsx';
import { foldMessage } from '../text/fold-message.ts';
import type { MessageBlock, Table, TableCell } from '../text/message-blocks.ts';
import { splitMessageBlocks } from '../text/split-message.ts';
import type { MessageRow } from './log-model.ts';

type Speech = Pick<MessageRow, 'text' | 'mentions' | 'ownNames'>;

type BodyProps = {
  readonly row: Speech;
  /** A long message shows its beginning until the person asks for more. */
  readonly isOpen: boolean;
  toggle(): void;
  copy(): void;
};

/** What a message says: words, tables and drawings. */
export function MessageBody({ row, isOpen, toggle, copy }: BodyProps) {
  const whole = row.text.trim();
  if (isLoneEmoji(whole)) {
    return (
      <div class="words lone">
        <Emoji text={whole} use="sticker" />
      </div>
    );
  }
  const blocks = splitMessageBlocks(row.text);
  const folded = foldMessage(blocks);
  return (
    <>
      <div class="words">
        {((!isOpen && folded) || blocks).map((block) => (
          <Block block={block} row={row} />
        ))}
      </div>
      {folded && (
        <p class="fold">
          <button class="link-button" type="button" aria-expanded={isOpen} onClick={toggle}>
            {isOpen ? 'Collapse' : 'Read more'}
          </button>
          <button class="link-button" type="button" onClick={copy}>
            Copy
          </button>
        </p>
      )}
    </>
  );
}

type Saying = { readonly row: Speech };

function Block({ block, row }: Saying & { readonly block: MessageBlock }) {
  if (block.kind === 'grid') return <pre dir="ltr">{block.text}</pre>;
  if (block.kind === 'table') return <TableBlock table={block.table} row={row} />;
  return <Words text={block.text} row={row} />;
}

function TableBlock({ table: { header, rows }, row: speech }: Saying & { readonly table: Table }) {
  const cell = ({ text, align }: TableCell, Tag: 'th' | 'td') => (
    <Tag style={{ textAlign: align }}>
      <Words text={text} row={speech} />
    </Tag>
  );
  return (
    <div class="table">
      <table>
        {header && (
          <thead>
            <tr>{header.map((each) => cell(each, 'th'))}</tr>
          </thead>
        )}
        <tbody>
          {rows.map((row) => (
            <tr>{row.map((each) => cell(each, 'td'))}</tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/** Links can be followed, and names stand out. */
function Words({ text, row }: Saying & { readonly text: string }): ComponentChildren {
  return splitLinks(text).flatMap((piece) =>
    piece.isLink ? (
      <a href={piece.text} target="_blank" rel="noopener noreferrer" referrerpolicy="no-referrer">
        {piece.text}
      </a>
    ) : (
      splitMentions(piece.text, row.mentions, row.ownNames).map((run) =>
        run.mention ? (
          <span class={run.me ? 'mention me' : 'mention'}>
            <EmojiText text={run.text} />
          </span>
        ) : (
          <EmojiText text={run.text} />
        ),
      )
    ),
  );
}
