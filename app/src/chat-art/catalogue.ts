import type { ArtworkRef } from '../../../lib/chat/attachments.ts';
import entries from '../../../lib/emoji/chat-art.json';

type ChatArtEntry = (typeof entries)[number];

/** One file of the pack: a sticker, or a GIF. */
export type ChatArtItem = {
  readonly slug: string;
  readonly name: string;
  readonly url: string;
  /** What stands still in its place. */
  readonly preview: string;
  /** The item and its still picture as WebP. */
  readonly displayUrl: string;
  readonly displayPreview: string;
  readonly type: 'image/png' | 'image/gif';
  readonly bytes: number;
  readonly sha256: string;
};

const PACK = 'quendle-original-v1';

/** What a message names, when it is the very file that this program has. Nothing is fetched for any other. */
export function resolveChatArt({ pack, id, kind, sha256 }: ArtworkRef): ChatArtItem | null {
  const entry = entries.find(({ slug }) => slug === id);
  if (pack !== PACK || !entry || (kind === 'gif' && !entry.animated)) return null;
  const item = itemOf(entry, kind);
  return item.sha256 === sha256 ? item : null;
}

/** The reference by which messages name an item. */
export function chatArtRef(item: ChatArtItem): ArtworkRef {
  const { slug, type, sha256 } = item;
  const kind = type === 'image/gif' ? 'gif' : 'sticker';
  const ref: ArtworkRef = { pack: PACK, id: slug, kind, sha256, label: titleOf(item) };
  // others would see words in its place
  if (JSON.stringify(resolveChatArt(ref)) !== JSON.stringify(item)) throw new Error('Unknown artwork file.');
  return ref;
}

/** What it is called. Its own name is that of a file. */
export const titleOf = ({ name }: Pick<ChatArtItem, 'name'>): string => name.replace(/\.(gif|png)$/i, '');

/** The items whose names contain every word of the query. All, for an empty one. */
export function searchChatArt(query: string, kind: ArtworkRef['kind']): readonly ChatArtItem[] {
  const words = query.toLocaleLowerCase().split(/\s+/);
  return entries
    .filter(({ animated }) => animated || kind === 'sticker')
    .filter(({ title, keywords, caption }) => {
      const text = `${title} ${keywords} ${caption}`.toLocaleLowerCase();
      return words.every((word) => text.includes(word));
    })
    .map((entry) => itemOf(entry, kind));
}

function itemOf({ slug, title, animationPreview, png, gif }: ChatArtEntry, kind: ArtworkRef['kind']): ChatArtItem {
  const at = (file: string) => `${import.meta.env.BASE_URL}chat-art/${file}`;
  const isMoving = kind === 'gif';
  const still = isMoving ? animationPreview : `${slug}.png`;
  return {
    slug,
    name: `${title}.${isMoving ? 'gif' : 'png'}`,
    url: at(`${slug}.${isMoving ? 'gif' : 'png'}`),
    preview: at(still),
    displayUrl: at(`${slug}.${isMoving ? 'animated.webp' : 'webp'}`),
    displayPreview: at(still.replace(/\.png$/, '.webp')),
    type: isMoving ? 'image/gif' : 'image/png',
    ...(isMoving ? gif : png),
  };
}
