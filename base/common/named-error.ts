/** What programs print around the reason of a failure. */
const FRAME =
  /ELIFECYCLE|Lifecycle script|exited \(\d+\)|^(?:\$ |at |throw |Emitted 'error' event|npm (?:warn|notice) )/i;
const OF_NPM = /^npm (?:error|ERR!) *(?:(?:notarget|network|engine|ERESOLVE) )?/;
/** What npm says before it comes to its reason. */
const DETAIL = /^(?:code|errno|syscall|path|command) |^\d*$/;
const NO_PROGRAM = /: (?:command )?not found$/;
const PLACE = /^[╭┌]─+\[ *(.+?) *\]$/;
const LONGEST = 300;

/** The line, with what follows where it only announces that, and where in the code it is. */
function whole(lines: readonly string[], place: number): string {
  let text = lines[place] ?? '';
  for (let next = place + 1; next < lines.length; next++) {
    const line = lines[next] ?? '';
    const [, spot] = PLACE.exec(line) ?? [];
    if (spot) return `${text} (${spot})`;
    if (!text.endsWith(':') || FRAME.test(line)) break;
    text = `${text} ${line}`;
  }
  return text;
}

function lastOf(lines: readonly string[], form: RegExp): string | null {
  const place = lines.findLastIndex((line) => form.test(line) && !FRAME.test(line));
  return place < 0 ? null : whole(lines, place);
}

/** Of all that npm says about packages, the sentence that names one. */
function reasonOfNpm(lines: readonly string[]): string | null {
  const named = lines.findIndex((line) => /^Could not resolve dependency:/.test(line));
  const place = named < 0 ? lines.findIndex((line) => !DETAIL.test(line)) : named;
  return place < 0 ? null : whole(lines, place);
}

/** Why a program failed, by the last error that it has named. */
export function namedError(output: string): string | null {
  const lines = output
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const own = lines.filter((line) => !OF_NPM.test(line));
  const ofNpm = lines.flatMap((line) => (OF_NPM.test(line) ? line.replace(OF_NPM, '') : []));
  const reason =
    lastOf(own, /error\b/i) ??
    lastOf(own, NO_PROGRAM) ??
    lastOf(ofNpm, /error\b/i) ??
    reasonOfNpm(ofNpm);
  return reason?.slice(0, LONGEST) || null;
}
