/**
 * Runs the work while no other window of the program holds the lock of this name. With "shared", windows may hold it together, as long as all
 * of them say so.
 */
export type Lock = <T>(name: string, work: () => Promise<T>, mode?: LockMode) => Promise<T>;

/** Runs the work only when no window holds the lock of this name. Resolves with null when one does. */
export type LockIfFree = <T>(name: string, work: () => Promise<T>) => Promise<T | null>;
