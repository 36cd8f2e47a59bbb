/**
 * A busy machine is no fault, however slow it makes everything: these limits only end what hangs. What is waited for has less than
 * the whole test, so that the report says what did not come.
 */
export const HANGS_AFTER_MS = 5 * 60_000;
export const PATIENCE_MS = 4 * 60_000;
