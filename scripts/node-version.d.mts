/** Whether Quendle can be built with this version of Node. */
export function canBuildWith(version: string): boolean;
