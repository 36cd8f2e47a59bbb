import { sha256 } from '../../../../../lib/crypto/hash.ts';
import { publicKeyOf, signDigest, verifyDigest } from '../../../../../lib/crypto/nostr-keys.ts';
import { parseLink } from '../../../../../lib/home-node/any-link.ts';
import { sanitiseDisplayName } from '../../../../../lib/room/names.ts';
import { isZone, momentOf, readShownTime, shownAt } from './zone-time.ts';

/** A meeting that comes again each week, at the same time by the clocks of its host. */
export type WeeklyMeeting = {
  readonly title: string;
  /** Such as "2026-01-05T20:00". */
  readonly first: string;
  /** Such as "Europe/Berlin". */
  readonly zone: string;
  readonly minutes: number;
};

/** `invite`: what stands behind the "#" of the room's link. */
export type ArrivedMeeting = WeeklyMeeting & { readonly invite: string };

const PROTOCOL = 'quendle/weekly-meeting/v1';
const MOST_MINUTES = 24 * 60;
const MINUTE_MS = 60_000;
const WEEK_MS = 7 * 24 * 60 * MINUTE_MS;
const PAGE = '/n/weekly.html';

/** Gives the link that stands for the series. Throws the sentence that says what is wrong. Tests hand in `randomness`. */
export function weeklyLink(
  roomLink: string,
  meeting: WeeklyMeeting,
  hostKey: Uint8Array,
  randomness?: Uint8Array,
): string {
  checkMeeting(meeting);
  if (publicKeyOf(hostKey) !== hostOf(roomLink)) throw new Error('Only the room host can schedule this meeting.');
  const { title, first, zone, minutes } = meeting;
  const invite = new URL(roomLink).hash.slice(1);
  const sig = signDigest(digestOf({ ...meeting, invite }), hostKey, randomness);
  const fields = new URLSearchParams({ title, first, zone, minutes: String(minutes), invite, sig });
  return `${new URL(`..${PAGE}`, roomLink).href}#${fields}`;
}

/** Null for what is no such link, and for one that the room's host has not signed. */
export function readWeeklyLink(text: string): ArrivedMeeting | null {
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol) || url.pathname !== PAGE) return null;
  const fields = new URLSearchParams(url.hash.slice(1));
  const field = (name: string) => fields.get(name) ?? '';
  const [title, first, zone, invite] = ['title', 'first', 'zone', 'invite'].map(field) as [
    string,
    string,
    string,
    string,
  ];
  const meeting = { title, first, zone, minutes: Number(field('minutes')), invite };
  try {
    checkMeeting(meeting);
    const host = hostOf(`${url.origin}/j/#${invite}`);
    return verifyDigest(field('sig'), digestOf(meeting), host) ? meeting : null;
  } catch {
    return null;
  }
}

/** The time of the meeting that is on now, or comes next. In milliseconds. */
export function nextMeeting({ first, zone, minutes }: WeeklyMeeting, nowMs: number): number {
  const firstShown = readShownTime(first) ?? Number.NaN;
  /** A meeting that began by then is over. */
  const lastStart = nowMs - minutes * MINUTE_MS;
  const startOf = (week: number) => momentOf(firstShown + week * WEEK_MS, zone);
  let week = Math.max(0, Math.floor((shownAt(lastStart, zone) - firstShown) / WEEK_MS));
  while (startOf(week) <= lastStart) week += 1;
  return startOf(week);
}

const digestOf = ({ invite, title, first, zone, minutes }: ArrivedMeeting) =>
  sha256(JSON.stringify([PROTOCOL, invite, title, first, zone, minutes]));

function checkMeeting({ title, first, zone, minutes }: WeeklyMeeting): void {
  if (!title || sanitiseDisplayName(title) !== title) throw new Error('Enter a short meeting name.');
  const shown = readShownTime(first);
  if (shown === null) throw new Error('Choose a start date and time.');
  if (!isZone(zone)) throw new Error('Choose a time zone.');
  if (shownAt(momentOf(shown, zone), zone) !== shown) {
    throw new Error('That local time is skipped when the clocks change. Choose another time.');
  }
  if (!Number.isInteger(minutes) || minutes < 1 || minutes > MOST_MINUTES) {
    throw new Error('Choose a duration between 1 minute and 24 hours.');
  }
}

function hostOf(roomLink: string): string {
  const { node, invitation, authority, pairingCode, policy } = parseLink(roomLink);
  const isLasting = node ? node.endsAt === undefined : invitation && !pairingCode && !policy?.members;
  if (!isLasting || !authority) throw new Error('Use a group invitation to schedule a meeting.');
  return authority;
}
