const FORM = /^#wirrel=[\w-]+$/;
const LONGEST = 4_096;

/** Whether an address's fragment pairs this account with a call relay: an approval for the open page, not a visit. */
export const isPairingFragment = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST && FORM.test(value);
