const HOSTS = new Set(['localhost', '127.0.0.1', '[::1]']);

/** Whether a host is this computer itself. A connection to it never leaves the computer, so it needs no encryption. */
export const isThisComputer = (hostname: string): boolean => HOSTS.has(hostname);
