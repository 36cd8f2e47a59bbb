/** Runs the work while no other window of the program runs any under this name. */
export type Lock = <T>(name: string, work: () => Promise<T>) => Promise<T>;

/** Runs the work only when no window is at it now, and gives null when one is. */
export type LockIfFree = <T>(name: string, work: () => Promise<T>) => Promise<T | null>;
