import type { BridgePort } from './bridge-port.ts';
import { createBridge } from './page-script.ts';

/** The shell puts this script into a scope that holds the port, and runs it before any script of the page. */
declare const bridgePort: BridgePort;

Object.defineProperty(window, 'quendleDesktop', { value: createBridge(bridgePort), enumerable: true });
