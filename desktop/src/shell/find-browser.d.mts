/** The engine's absolute path, or null. `CHROMIUM` names it, as a path or a command. */
export function findBrowser(env?: NodeJS.ProcessEnv, platform?: NodeJS.Platform): string | null;

/** The absolute path of a program given by its path or its name on the PATH. */
export function findCommand(command: string, env?: NodeJS.ProcessEnv, platform?: NodeJS.Platform): string | null;
