/** The engine's absolute path, or null. `CHROMIUM` names it, as a path or a command. */
export function findBrowser(env?: NodeJS.ProcessEnv, platform?: NodeJS.Platform): string | null;

/** What a person needs for whom `findBrowser` gives null: the usual words, unless the engine is there as a snap. */
export function missingBrowser(usual: string, env?: NodeJS.ProcessEnv, platform?: NodeJS.Platform): string;

/** The absolute path of a program given by its path or its name on the PATH. */
export function findCommand(command: string, env?: NodeJS.ProcessEnv, platform?: NodeJS.Platform): string | null;
