/** The words of the settings about the call relay on this computer. */
export const RELAY_WORDS = {
  intro:
    'When two people can’t connect directly, a call relay passes their encrypted audio and video along. Turn this on to let people in rooms you made use this computer as their relay. It uses your upload bandwidth while they’re on a call, and they’ll see your internet address. You run it, and you can stop it at any time.',
  noteOn:
    'People in rooms you made use this relay when they can’t connect directly. In other rooms, turn on Share my call relay here in Room info. They see your internet address.',
  ownCalls: 'Your own calls use your relay server, which comes first. People in your rooms can still use this relay.',
} as const;

/**
 * Keys must match the reasons in the host state letter for letter. The type promises a string for
 * any key at all, so read this through hostNetworkReason, which deals with unknown ones.
 */
const NETWORK_REASONS: Readonly<Record<string, string>> = {
  'no-gateway': 'This computer has no route to the internet.',
  vpn: 'A VPN is on. People can’t reach a relay behind it.',
  'wrong-interface':
    'This computer reaches its router through another connection. It tries again once the network settles.',
  'no-answer':
    'Your router didn’t allow automatic setup. Turn on UPnP in its settings, or ask whoever runs your network.',
  refused: 'Your router refused to open what the relay needs.',
  failed: 'Your router couldn’t open what the relay needs.',
  'carrier-grade-nat':
    'Your internet provider shares one address between many customers, so nothing outside can reach this computer.',
  'double-nat': 'There’s a second router between you and the internet. Automatic setup can’t open it.',
  'unusable-address': 'Your router reported an internet address people can’t reach.',
  'too-few-ports': 'Your router opened too little for the relay to work.',
  record: 'The relay couldn’t save its list of router openings, so it gave them back.',
  expired: 'Your router dropped the relay and wouldn’t take it back.',
};

/**
 * The own-key check keeps names that objects inherit, such as 'toString', from being returned as a
 * reason. A missing or unknown reason ends in the general sentence.
 */
export const hostNetworkReason = (reason: string | undefined): string =>
  (reason !== undefined && Object.hasOwn(NETWORK_REASONS, reason) && NETWORK_REASONS[reason]) ||
  'This network can’t host a call relay.';

/**
 * Decimal, not 1,048,576, so a limit of 5,000,000,000 bytes reads as exactly 5 GB.
 */
const MEGABYTE = 1_000_000;

export function formatRelayBytes(bytes: number): string {
  // NaN and both infinities end here too, so no caller prints them.
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 MB';
  // Without this step 400,000 bytes would round to "0 MB", as if nothing had been relayed.
  if (bytes < MEGABYTE) return 'under 1 MB';
  // Rounding comes before the choice of unit. 999,600,000 bytes become 1000 here and are shown as
  // "1 GB", never as "1000 MB".
  const megabytes = Math.round(bytes / MEGABYTE);
  if (megabytes < 1000) return `${megabytes} MB`;
  // Divides the bytes again instead of the rounded megabytes, which avoids rounding twice:
  // 1,249,600,000 gives 1.2 GB, while 1250 megabytes would give 1.3.
  return `${(bytes / MEGABYTE / 1000).toLocaleString('en-GB', { maximumFractionDigits: 1 })} GB`;
}

/** Before the relay is turned on. */
export function turnOnQuestion(dailyLimit: number, hidesAddress: boolean) {
  // The last paragraph is spread in as a list of one or none, so that without it the joined
  // message has no blank end.
  const paragraphs = [
    `People in rooms you made, and rooms where you share it, can send their encrypted calls through this computer when they can’t connect directly. They’ll see your internet address. It uses your upload bandwidth, up to ${formatRelayBytes(dailyLimit)} a day.`,
    'Quendle asks your router to open what the relay needs and closes it again when the relay stops. You run this relay and can stop it at any time.',
    'Check that the laws that apply to you and your internet provider’s terms allow it.',
    ...(hidesAddress ? ['Hide my IP address doesn’t hide your address from people who use your relay.'] : []),
  ];
  return {
    title: 'Turn on the call relay on this computer?',
    message: paragraphs.join('\n\n'),
    confirmLabel: 'Turn on',
  };
}

export const REMOVE_KEYS_QUESTION = {
  title: 'Remove the relay’s saved keys?',
  message: 'The relay starts afresh with new keys. People will use its new address the next time they open your rooms.',
  confirmLabel: 'Remove keys',
  danger: true,
} as const;
