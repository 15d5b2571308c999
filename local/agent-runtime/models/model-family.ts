interface ClaudeVersion {
  family: string;
  version: number;
}

/** Parses a model name: "claude-opus-5-5" and "anthropic/claude-opus-5.5" are version 5.5 of the family "opus". */
function claudeVersion(name: string): ClaudeVersion | null {
  const match = /claude-(?<family>[a-z]+)-(?<major>\d+)(?:[-.](?<minor>\d)(?!\d))?/.exec(name);
  if (!match?.groups) return null;
  const { family = '', major, minor = '0' } = match.groups;
  return { family, version: Number(`${major}.${minor}`) };
}

/** Returns whether a model sends progress messages separately from its answers. Only the newer Claude models do. */
export function doesModelSendSeparateProgressMessages(modelName: string): boolean {
  const claude = claudeVersion(modelName);
  return claude !== null && claude.family !== 'haiku' && claude.version > 5;
}

/** Returns whether a model accepts pictures and documents. All models of the listed families do. */
export const acceptsPicturesAndDocuments = (modelName: string): boolean =>
  /(^|\/)(claude-|gpt-([5-9]|\d\d|4o|4\.1)|o\d|gemini-)/.test(modelName);
