export declare function makeWebFolder(options: { root: string; version: string; out: string }): string;
