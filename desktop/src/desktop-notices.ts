import { isHexKey, isRecord } from '../../lib/check.ts';
import type { NoticeContent } from '../../lib/desktop-bridge.ts';
import type { Notice } from './shell/shell.ts';

export type NoticesNeeds = {
  /** Whether the system can show a notification now. */
  supported(): boolean;
  /** Shows a notification. Throws when it cannot. */
  create(content: Pick<NoticeContent, 'title' | 'body' | 'silent'>): Notice;
  /** The person has clicked a notification of this room. */
  open(roomId: string): void;
  /** Called whenever a notification appears on the screen. */
  shown?(): void;
  /** Milliseconds on a clock that never goes back: a corrected time of day must not silence a conversation. */
  now(): number;
};

const LONGEST = { title: 160, body: 400, tag: 200 };
/** The form of the page's own tags: a room, then a conversation or an event in it. */
const ROOM_TAG = /^quendle:[0-9a-f]{64}:/;

const MOST_LIVE = 20;
const MOST_REMEMBERED = 100;
const BETWEEN_NOTICES_MS = 5_000;

/**
 * The notifications on the person's screen: one for each conversation, and never a flood of them. Only the texts of a
 * checked `NoticeContent` reach the operating system.
 */
export class DesktopNotices {
  readonly #needs: NoticesNeeds;
  /** The notices on the screen by tag, the oldest first. A notice keeps the place of the one that it replaces. */
  readonly #live = new Map<string, Notice>();
  /** When a tag last had a notice. */
  readonly #times = new Map<string, number>();

  constructor(needs: NoticesNeeds) {
    this.#needs = needs;
  }

  /** True once the notice was handed to the operating system. */
  show(value: unknown): boolean {
    const content = readNotice(value);
    if (!content || !this.#needs.supported()) return false;
    const { title, body, tag, roomId, silent } = content;
    const now = this.#needs.now();
    if (now - (this.#times.get(tag) ?? Number.NEGATIVE_INFINITY) < BETWEEN_NOTICES_MS) return false;
    if (this.#times.size >= MOST_REMEMBERED) this.#times.delete(first(this.#times));
    this.#times.set(tag, now);

    const replaced = this.#live.get(tag);
    if (replaced) replaced.close();
    else if (this.#live.size >= MOST_LIVE) this.#close(first(this.#live));
    let notice: Notice;
    try {
      notice = this.#needs.create({ title, body, silent });
    } catch {
      this.#live.delete(tag);
      return false;
    }
    this.#live.set(tag, notice);

    const drop = () => {
      if (this.#live.get(tag) === notice) this.#live.delete(tag);
    };
    notice.on('show', () => this.#needs.shown?.());
    notice.on('close', drop);
    notice.on('failed', drop);
    notice.on('click', () => {
      this.#needs.open(roomId);
      notice.close();
      drop();
    });
    return true;
  }

  /** Takes back all notices of a room. */
  clearRoom(roomId: unknown): void {
    if (!isHexKey(roomId)) return;
    const ofRoom = (tag: string) => tag.startsWith(`quendle:${roomId}:`);
    for (const tag of [...this.#live.keys()].filter(ofRoom)) this.#close(tag);
    for (const tag of [...this.#times.keys()].filter(ofRoom)) this.#times.delete(tag);
  }

  clearTag(tag: unknown): void {
    if (!isText(tag, LONGEST.tag) || !ROOM_TAG.test(tag)) return;
    this.#close(tag);
    this.#times.delete(tag);
  }

  clear(): void {
    for (const tag of [...this.#live.keys()]) this.#close(tag);
    this.#times.clear();
  }

  #close(tag: string): void {
    const notice = this.#live.get(tag);
    this.#live.delete(tag);
    notice?.close();
  }
}

function readNotice(value: unknown): NoticeContent | null {
  if (!isRecord(value)) return null;
  const { title, body, tag, roomId, silent } = value;
  if (!isText(title, LONGEST.title) || !isText(body, LONGEST.body) || !isText(tag, LONGEST.tag)) return null;
  if (!isHexKey(roomId) || typeof silent !== 'boolean') return null;
  return { title, body, tag, roomId, silent };
}

const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= longest;

const first = (map: ReadonlyMap<string, unknown>): string => map.keys().next().value ?? '';
