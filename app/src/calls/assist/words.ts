import type { AssistBlock } from '../../../../lib/calls/assist/offer.ts';

/** How it stands with helping others, as the person reads it. */
export type AssistState = {
  readonly isWanted: boolean;
  /** Nothing could be passed on now. */
  readonly isImpossible: boolean;
  /** What speaks against it. */
  readonly blocks: readonly AssistBlock[];
  /** What a second of one person's part costs, in bits. */
  readonly perPeerBps: number;
  readonly isMeasured: boolean;
  /** The browser says whether this is a phone. */
  readonly isFormKnown: boolean;
  /** A phone on mobile data. */
  readonly isCostly: boolean;
  /** By name: who is helped. */
  readonly pairs: readonly (readonly [string, string])[];
  readonly most: number;
  /** Passed on so far. */
  readonly bytes: number;
};

const sentenceOf: Readonly<Record<AssistBlock, (state: AssistState) => string>> = {
  'no-relay-support': () =>
    'This browser cannot pass video on without unpacking it first, so it cannot help anybody. Chrome and Edge can. Safari and Firefox look like they can but have never actually managed it.',
  'not-publicly-reachable': () =>
    'Other people cannot reach this device directly through your router, going by the addresses it found. Offering to help would point them at a way in that is not there.',
  'no-spare-uplink': ({ isMeasured }) =>
    isMeasured
      ? 'Your connection has nothing left over once your own call is paid for.'
      : 'Your connection has not been measured yet. Join a room, give it a few seconds, and this fills in.',
  mobile: ({ isFormKnown }) =>
    isFormKnown
      ? 'This is a phone. Helping somebody uses its battery and its signal for as long as they need it.'
      : 'This browser will not say whether it is a phone. If it is, leave this off.',
  'on-battery': () =>
    'Running on battery. Helping somebody means sending steadily and working hard, and you will notice.',
  metered: () =>
    'This connection is one you pay for by the amount used, or you have asked to save data. Somebody is paying for every byte.',
};

const COSTLY =
  'Not offered on a phone using mobile data. Helping somebody would spend your data and your battery on their call.';

export function costNote({ perPeerBps }: Pick<AssistState, 'perPeerBps'>): string {
  const pair = 2 * perPeerBps;
  return pair > 0
    ? `About ${formatRate(pair)} of what you send, for each pair you help, and the same again coming in. Three pairs at full stretch is about ${formatRate(3 * pair)} going out.`
    : 'Nothing has been measured yet. Once there is video or sound moving, this will say what helping one pair really costs, instead of guessing.';
}

export function assistLine(state: AssistState): string {
  const { isWanted, isImpossible, isCostly, blocks, perPeerBps, pairs, most, bytes } = state;
  const against = blocks.map((block) => sentenceOf[block](state)).join(' ');
  if (isCostly) return COSTLY;
  if (isImpossible) return against;
  if (!isWanted) {
    return (
      against || `Your connection has room to spare, so it could help other people get through. ${costNote(state)}`
    );
  }
  if (pairs.length === 0) return `Offering to help. Nobody has needed it yet. ${against}`.trim();
  const names = pairs.map((pair) => pair.join(' and ')).join(', ');
  const rate = formatRate(2 * perPeerBps * pairs.length);
  return `Helping ${pairs.length} of ${most}: ${names}. About ${rate} going out, ${formatSize(bytes)} passed on so far.`;
}

function formatRate(bps: number): string {
  if (!(bps > 0)) return 'nothing';
  return bps >= 1e6 ? `${(bps / 1e6).toFixed(1)} Mbps` : `${Math.round(bps / 1000)} kbps`;
}

function formatSize(bytes: number): string {
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1)} GB`;
  return bytes >= 1e6 ? `${Math.round(bytes / 1e6)} MB` : `${Math.round(bytes / 1000)} kB`;
}
