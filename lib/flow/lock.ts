/** Runs the work while no other window of the program runs any under this name. */
export type Lock = <T>(name: string, work: () => Promise<T>) => Promise<T>;
