/** Nostr event kinds of the room protocol. 1460 to 1465 are kept by relays, 20460 to 20472 only passed on. */
export const KINDS = {
  CREDENTIAL: 20460,
  CHAT: 1460,
  INVITATION_REQUEST: 20466,
  INVITATION_GRANT: 20467,
  INVITATION_RETIREMENT: 1461,
  GROUP_INVITATION: 1463,
  ROOM_REKEY: 1462,
  EPOCH_REQUEST: 20468,
  EPOCH_GRANT: 20469,
} as const;

/** 1464 also carries assignments, and 20471 the presence of boards: what an event means is decided by its tags. */
export const ROOM_EVENT_KINDS = {
  ...KINDS,
  MEMBER_EPOCH_REQUEST: 20471,
  MEMBER_EPOCH_GRANT: 20472,
  MEMBER_PASS: 20470,
  SERVICE_POLICY: 30460,
  ROSTER: 20461,
  SIGNAL_WRAP: 21059,
  SIGNAL: 20462,
  PAIRING_REQUEST: 20463,
  PAIRING_GRANT: 20464,
  DESCRIPTOR: 20465,
  CALL_BELL: 1464,
  DELIVERY_RECEIPT: 1465,
} as const;
