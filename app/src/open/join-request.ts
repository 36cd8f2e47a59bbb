/** How far somebody's request to be let in has come. */
export type JoinStep = 'preview' | 'preparing' | 'signing' | 'sending' | 'waiting' | 'reconnecting';

/** What the person sees who asks to be let into a room: first they look at themselves, then they wait. */
export type JoinRequest = {
  readonly step: JoinStep;
  /** Who will decide. */
  readonly lead: string;
  /** What the person was called last. */
  readonly name: string | null;
  ask(name: string): void;
  /** They give up. */
  cancel(): void;
};
