/**
 * Compares two successive lists of the roles that devices send and returns only the devices that
 * differ. The previous list lives in the closure, so one function must see the lists in order.
 */
type DeviceRoles = { readonly device: string; readonly roles: readonly string[] };
type RoleChange = { readonly device: string; readonly added: readonly string[]; readonly removed: readonly string[] };

/** Tells from one time to the next what each device sends now, and no longer. */
export function createRoleChanges(): (now: readonly DeviceRoles[]) => readonly RoleChange[] {
  let before = new Map<string, readonly string[]>();
  return (now) => {
    const after = new Map(now.map(({ device, roles }) => [device, roles]));
    // Devices that have left follow the present ones, so that their roles are reported as removed,
    // once.
    const devices = [...after.keys(), ...[...before.keys()].filter((device) => !after.has(device))];
    const changes = devices.map((device) => {
      // From ['mic'] to ['camera'], 'camera' is added and 'mic' removed.
      const [had, has] = [before.get(device) ?? [], after.get(device) ?? []];
      const added = has.filter((role) => !had.includes(role));
      const removed = had.filter((role) => !has.includes(role));
      return { device, added, removed };
    });
    before = after;
    return changes.filter(({ added, removed }) => added.length + removed.length > 0);
  };
}
