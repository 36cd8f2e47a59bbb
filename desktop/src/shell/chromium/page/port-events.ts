/** Events on the window by which the page's world gets its port from the layer, before the page has any script. */
export const CONNECT = 'quendle-connect';
export const PORT = 'quendle-port';
/** Tells a window that its opener has just got it. */
export const OPENED = 'quendle-opened';
