/** A saved sign-in has ended: its signer answers, and speaks for another account now. Asking it again is of no use. */
export class OtherKeyError extends Error {
  override readonly name = 'OtherKeyError';

  constructor() {
    super('signer-speaks-for-another-key');
  }
}
