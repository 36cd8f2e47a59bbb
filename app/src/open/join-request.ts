/** How far a guest's request to be let in has come. */
export type JoinStep = 'preview' | 'preparing' | 'signing' | 'sending' | 'waiting' | 'reconnecting';

/** What a guest sees who asks to be let into a room: first they look at themselves, then they wait. */
export type JoinRequest = {
  readonly step: JoinStep;
  /** Says who will decide. */
  readonly lead: string;
  /** The name that the guest used last. */
  readonly name: string | null;
  ask(name: string): void;
  /** Takes the request back. */
  cancel(): void;
};
