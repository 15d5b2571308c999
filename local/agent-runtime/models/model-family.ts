/** What a model can do by its family and generation, so that a newer one of the family can do it, too. */

interface ClaudeVersion {
  family: string;
  version: number;
}

/** "claude-opus-5-5" and "anthropic/claude-opus-5.5" are version 5.5 of the family "opus". */
function claudeVersion(name: string): ClaudeVersion | null {
  const found = /claude-([a-z]+)-(\d+)(?:[-.](\d)(?!\d))?/.exec(name);
  if (!found) return null;
  const [, family = '', major, minor = '0'] = found;
  return { family, version: Number(`${major}.${minor}`) };
}

/**
 * These models tell of their progress apart from their answers, and refuse thoughts that they had before
 * instructions, tools or earlier messages changed.
 */
export function sendsProgressMessages(name: string): boolean {
  const claude = claudeVersion(name);
  return claude !== null && claude.family !== 'haiku' && claude.version > 5;
}

/** Whether it reads pictures and documents; all of these families do. */
export const acceptsFiles = (name: string): boolean =>
  /(^|\/)(claude-|gpt-([5-9]|\d\d|4o|4\.1)|o\d|gemini-)/.test(name);
