let keysInWork = 0;

/** Other threads work out keys, and Node does not tell of them. Called once, before any test. */
export function countKeysInWork(): void {
  const { constructor: _, ...methods } = Object.getOwnPropertyDescriptors(SubtleCrypto.prototype);
  for (const [name, { value: workOut }] of Object.entries(methods)) {
    if (typeof workOut !== 'function') continue;
    const counted = async function (this: SubtleCrypto, ...given: unknown[]) {
      keysInWork++;
      try {
        return await workOut.apply(this, given);
      } finally {
        keysInWork--;
      }
    };
    Object.defineProperty(SubtleCrypto.prototype, name, { value: counted });
  }
}

export const areKeysInWork = (): boolean => keysInWork > 0;

/** In Node, whether keys are being worked out, or databases and files read or written. The engine of a page does not tell. */
export const isWorking = (): boolean =>
  keysInWork > 0 ||
  Boolean(globalThis.process?.getActiveResourcesInfo?.().some((each) => /^(Immediate|FSReq)/.test(each)));
