/*
 * Lets callers reach a room's control channel through `roomControl.of(room)`.
 */
import { part } from '../../../../lib/flow/parts.ts';
import { followRoomControl } from './room-control.ts';

export const roomControl = part('control channel', followRoomControl);
