export function writeNodeManifest(root: string, folder: string, version: string): void;
export function copyNodeProgram(root: string, key: string, resources: string): void;
