import { hasText } from '../../common/non-empty-text';

/** Finds the names of scripts, as in "npm run dev", "yarn dev" and "npm run dev -- --port 80". */
const SCRIPT_CALL = /\b(?:npm|pnpm|yarn|bun)\s+(?:(?:run|-\S+)\s+)*([\w:.-]+)(?:\s+--(?=\s))?/g;

/** Returns a command and all scripts of package.json that it runs, one per line. */
export function appendTextOfCalledScripts(
  command: string,
  packageScripts: Readonly<Record<string, unknown>>,
): string {
  const called = Array.from(command.matchAll(SCRIPT_CALL)).flatMap(([, name = '']) => {
    const { [name]: script, ...otherScripts } = packageScripts;
    return hasText(script) ? appendTextOfCalledScripts(script, otherScripts) : [];
  });
  return [command, ...called].join('\n');
}

/**
 * Replaces calls such as `npm run build` with the text of the script in package.json, but only if this text contains
 * `program`.
 */
export function inlineScriptsThatRunProgram(
  program: string,
  command: string,
  packageScripts: Readonly<Record<string, unknown>>,
): string {
  return command.replace(SCRIPT_CALL, (call, name: string) => {
    const { [name]: script, ...otherScripts } = packageScripts;
    const inlined = hasText(script)
      ? inlineScriptsThatRunProgram(program, script, otherScripts)
      : '';
    return inlined.includes(program) ? inlined : call;
  });
}
