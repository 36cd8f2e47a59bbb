/*
 * Holds the words of the picker: fixed ones for each tab, and the status line that tells how many
 * choices were found. The functions only turn counts into sentences; the panel decides which one
 * to ask and what counts as shown.
 */
import type { ArtworkRef } from '../../../../lib/chat/attachments.ts';

export type PickerTab = 'emoji' | 'stickers' | 'gifs';

type TabWords = {
  readonly name: string;
  /** Of the whole picker. */
  readonly label: string;
  readonly close: string;
  readonly search: string;
  readonly hint: string;
};

/**
 * Shared by both artwork tabs, which differ in name and hint alone.
 */
const ART = { label: 'GIFs and stickers', close: 'Close media picker', search: 'Search GIFs and stickers' };

/** In their order. */
export const PICKER_TABS: Readonly<Record<PickerTab, TabWords>> = {
  emoji: {
    name: 'Emoji',
    label: 'Choose an emoji',
    close: 'Close emoji picker',
    search: 'Search emoji',
    hint: 'Search faces, hands, animals…',
  },
  stickers: { ...ART, name: 'Stickers', hint: 'Try facepalm, love, celebration…' },
  gifs: { ...ART, name: 'GIFs', hint: 'Try otter, laugh, Bitcoin, coffee…' },
};

/**
 * `areRecent` should be true just for recents without a query; a search among them that finds
 * nothing needs the other sentence.
 */
export function emojiLine(count: number, shown: number, areRecent: boolean): string {
  if (count === 0) return areRecent ? 'Your recent emoji will appear here.' : 'No matching emoji. Try another word.';
  // 241 with 240 shown invites to scroll; 240 with 240 does not.
  return count > shown ? `${count} emoji · scroll to browse more.` : `${count} emoji.`;
}

export function artLine(count: number, kind: ArtworkRef['kind']): string {
  // Zero returns earlier in both branches, so this yields "1 original sticker" or "2 original
  // stickers".
  const many = count === 1 ? '' : 's';
  if (kind === 'gif') {
    if (count === 0) return 'No matching GIF. Try otter or coffee.';
    return `${count} original animation${many}. Preview one or add it to your draft.`;
  }
  if (count === 0) return 'No matching stickers. Try another word.';
  return `${count} original sticker${many}. Choose one to add to your draft.`;
}
