/**
 * The explanation given when a message exceeds the one padded size.
 */
export const TOO_LONG =
  'This message is too long for a quiet room. Every message in a quiet room is padded to one size, and this one does not fit. Shorten it, or send it in parts.';
