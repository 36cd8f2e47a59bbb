/*
 * Defines what a valid revocation request is and turns one into an unsigned rumor. Building goes
 * through the check first, and the check works on a copy, so a malformed request never gets an id.
 */
import { isHexKey } from '../../check.ts';
import type { Rumor } from '../../gift-wrap/layers.ts';
import { eventId } from '../../nostr/event.ts';
import { hasShape, type Shape } from '../formats/shape.ts';
import { arePlaces, isTime, REVOCATION_REQUEST_LIFETIME } from './fields.ts';

/** A person asks the keeper of their groups to take out a device of theirs, and its leave to use the home boxes. */
export type RevocationRequest = {
  readonly sender: string;
  readonly keeper: string;
  readonly device: string;
  /** Where the device was seen. */
  readonly sessions: readonly string[];
  readonly boxes: readonly string[];
  /** Whole seconds, as is `expiration`. */
  readonly createdAt: number;
  readonly expiration: number;
};

const REQUEST_KIND = 21_350;
const LABEL = 'qmls-revocation-request/1';

/**
 * Each field is judged by itself here; rules between fields follow in `isRevocationRequest`.
 */
const REQUEST: Shape = {
  sender: isHexKey,
  keeper: isHexKey,
  device: isHexKey,
  sessions: arePlaces,
  boxes: arePlaces,
  createdAt: isTime,
  expiration: isTime,
};

/**
 * The shape comes first, because the subtraction below relies on both times being valid. A request
 * must last at least one second and at most the lifetime: with `createdAt` 100, an `expiration` of
 * 100 is refused and 101 passes.
 */
export function isRevocationRequest(value: unknown): value is RevocationRequest {
  if (!hasShape(value, REQUEST)) return false;
  const { sender, keeper, createdAt, expiration } = value as RevocationRequest;
  return sender !== keeper && expiration > createdAt && expiration - createdAt <= REVOCATION_REQUEST_LIFETIME;
}

/** Gives a copy. */
export function checkRevocationRequest(value: unknown): RevocationRequest {
  if (!isRevocationRequest(value)) throw new Error('Invalid QMLS revocation request.');
  return structuredClone(value);
}

export function buildRevocationRumor(request: RevocationRequest): Rumor {
  const { sender, keeper, device, sessions, boxes, createdAt, expiration } = checkRevocationRequest(request);
  // The id is a hash over the tags in this order, so moving a tag, or listing the same sessions in
  // another order, gives another id.
  const tags = [
    ['p', keeper],
    ['t', LABEL],
    ['device', device],
    ['expiration', String(expiration)],
    ...sessions.map((session) => ['session', session]),
    ...boxes.map((box) => ['box', box]),
  ];
  const rumor = { pubkey: sender, created_at: createdAt, kind: REQUEST_KIND, tags, content: '' };
  return { id: eventId(rumor), ...rumor };
}
