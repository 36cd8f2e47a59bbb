/** Engines differ in how a page gets at the encoded frames of a call. Only what their interfaces have tells which way is there. */
type Interface = { readonly prototype: object } | undefined;

export const offersMember = (type: Interface, name: string): boolean => type !== undefined && name in type.prototype;

/** Asks without calling getters: those of an interface throw when there is no object. */
export function offersOperation(type: Interface, name: string): boolean {
  let owner: object | null = type?.prototype ?? null;
  while (owner && !Object.hasOwn(owner, name)) owner = Object.getPrototypeOf(owner);
  return owner !== null && typeof Object.getOwnPropertyDescriptor(owner, name)?.value === 'function';
}
