/**
 * Whether Quendle can be built with this version of Node. The bundler runs on no other, and there npm leaves out the bundler's part for this
 * system without a word.
 *
 * @param {string} version
 * @returns {boolean}
 */
export function canBuildWith(version) {
  const [major = 0, minor = 0] = version.split('.').map(Number);
  if (major === 20) return minor >= 19;
  return major > 22 || (major === 22 && minor >= 12);
}
