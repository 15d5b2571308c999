const SHELL_SHARE = 0.5;
const SHELL_LINE =
  /^\s*(?:\$ |#!\s*\/|(?:sudo|cd|git|npm|npx|pnpm|yarn|brew|curl|wget|docker|make|pip|pytest|export)\b)/;

/** Returns whether at least half of the lines look like shell commands. */
export function looksLikeShell(code: string): boolean {
  const lines = code.split('\n').filter((line) => line.trim());
  const commands = lines.filter((line) => SHELL_LINE.test(line));
  return lines.length > 0 && commands.length / lines.length >= SHELL_SHARE;
}
