const LONGEST = 256;

/** Why no variable can get this name; null for one that can, and while there is none. */
export function variableNameError(name: string, existing: readonly string[]): string | null {
  if (name === '') return null;
  if (existing.includes(name)) return 'That variable is already declared.';
  if (/^[A-Za-z_][A-Za-z0-9_]*$/.test(name) && name.length <= LONGEST) return null;
  return 'Use letters, numbers, and underscores, beginning with a letter or underscore.';
}
