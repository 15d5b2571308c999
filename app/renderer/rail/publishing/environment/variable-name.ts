const MAX_LENGTH = 256;

/** Returns why a new variable can't have this name. Returns null if it can, or if the name is empty. */
export function getVariableNameError(
  name: string,
  existingNames: readonly string[],
): string | null {
  if (name === '') return null;
  if (existingNames.includes(name)) return 'That variable is already declared.';
  if (/^[A-Za-z_][A-Za-z0-9_]*$/.test(name) && name.length <= MAX_LENGTH) return null;
  return 'Use letters, numbers, and underscores, beginning with a letter or underscore.';
}
