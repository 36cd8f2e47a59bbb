/** The program's entry in the system's menu. The package installs the file of this name. */
export const DESKTOP_ENTRY = 'invalid.quendle.quendle.desktop';
