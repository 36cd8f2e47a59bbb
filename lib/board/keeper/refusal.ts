/** The reasons for which the keeper can't change the board's key, at least for now. */
export type KeeperRefusal =
  | PlanRefusal
  | 'cancelled'
  | 'clock'
  | 'competing-epoch'
  | 'evidence-invalid'
  | 'inbox-pending'
  | 'incomplete-query'
  | 'intent-inconsistent'
  | 'invalid-state'
  | 'lower-candidate'
  | 'offline'
  | 'rekey-in-flight';

/** The reasons for which a change can't be planned. */
export type PlanRefusal =
  | 'approve-mode'
  | 'cut-state-mismatch'
  | 'cut-too-large'
  | 'invalid-input'
  | 'keeper-removal'
  | 'not-a-member'
  | 'nothing-to-remove'
  | 'seen-above-state'
  | 'unknown-client';

/** Ends a change of key. The message is for the log: screens have their own text for each reason. */
export class KeeperRekeyRefusal extends Error {
  override readonly name = 'KeeperRekeyRefusal';
  readonly reason: KeeperRefusal;

  constructor(reason: KeeperRefusal, detail = '') {
    super(`Keeper rekey refused (${reason})${detail && `: ${detail}`}`);
    this.reason = reason;
  }
}
