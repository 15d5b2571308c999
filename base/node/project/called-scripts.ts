import { hasText } from '../../common/non-empty-text';

/** Finds the names of scripts, as in "npm run dev" and "yarn dev". */
const SCRIPT_CALL = /\b(?:npm|pnpm|yarn|bun)\s+(?:(?:run|-\S+)\s+)*([\w:.-]+)/g;

/** Returns a command and all scripts of package.json that it runs, one per line. */
export function withCalledScripts(
  command: string,
  projectScripts: Readonly<Record<string, unknown>>,
): string {
  const called = Array.from(command.matchAll(SCRIPT_CALL)).flatMap(([, name = '']) => {
    const { [name]: script, ...others } = projectScripts;
    return hasText(script) ? withCalledScripts(script, others) : [];
  });
  return [command, ...called].join('\n');
}
