/**
 * Programs set the name of an error off from its reason, as in "TypeError: …", "error TS2304: …", "[ERROR] …"
 * and "1:7  error  …". Where it is a word like others, the sentence only says that something went wrong.
 */
const NAMED = /errors?(?:[ [][\w [\]]*)?(?::|\s{2}|\] )|\bERR_\w+\s{2}/i;
/** As bundlers list what is wrong, below a sentence that there is something. */
const LISTED = /^(?:├─▶\s*)?×\s+(?:x\s+)?/;
const BEGINS_WITH_NAME = /^\w*error\b/i;
/** As Node.js prints below an error what has led to it. */
const CAUSE = /^\[cause\]: (?=\w*Error\b.*: )/;
const OF_NPM = /^npm (?:error|ERR!) *(?:(?:notarget|network|engine|ERESOLVE) )?/;
const NEWS_OF_NPM = /^npm (?:warn|notice) /i;
/** What npm says before it comes to its reason. */
const DETAIL = /^(?:code|errno|syscall|path|command|A complete log of this run) |^\d*$/;
const NO_PROGRAM = /: (?:command )?not found$/;
/** Alone on its line, above what is wrong there. */
const FILE = /^(?!.*node_modules)(?:file:\/\/)?[^\s:]*\/[^\s:]+\.\w+(?::\d+)*:?$/;
/** Below what is wrong there. */
const PLACE =
  /^(?!.*(?:node_modules|node:))(?:[╭┌,][─-]+\[ *|file: |at (?:.*\()?)(?:file:\/\/)?([^\s():]+\.\w+(?::\d+)*)/;
const CALL = /^at /;
/** What package managers are about to run, tools point at in code, and the part of a build that speaks next. */
const ECHO = /^(?:[>$] |\[plugin [^\]]+\]$)/;
/** The reason follows on the next line. */
const ANNOUNCES = /:$|^\[plugin [^\]]+\] \S+:\d+:\d+$/;
/** By which a build tells the parts of a file. */
const PART = /\?(?:vue|svelte|astro)&[\w=&.-]*/g;
const LONGEST = 300;
/** Of a line. Some are whole files. */
const READ = 4 * LONGEST;

/** As tools do below a piece of code. */
const onlyMarks = (line = '') => /[\^~]/.test(line) && !/\w/.test(line);

/** Of a Node.js that has ended by an error only that, from its place in the code to the version of Node.js. */
function lastWords(lines: string[]): string[] {
  const end = lines.findLastIndex((line) => /^Node\.js v\d/.test(line));
  const begin = lines.slice(0, Math.max(end, 0)).findLastIndex((line) => /^\S+:\d+$/.test(line));
  return begin < 0 ? lines : lines.slice(begin);
}

/** What a program has said, without pieces of code, and errors that only wrap the next one. */
function spokenLines(output: string): string[] {
  const trim = (line: string) =>
    line
      .replace(/^[\s│]+/, '')
      .replace(PART, '')
      .slice(0, READ)
      .trim();
  const lines = lastWords(output.split('\n').map(trim));
  const spoken = lines.filter(
    (line, place) => /\w/.test(line) && !ECHO.test(line) && !onlyMarks(lines[place + 1]),
  );
  const cause = spoken.findLastIndex((line) => CAUSE.test(line));
  const last = spoken.slice(Math.max(cause, 0)).map((line) => line.replace(CAUSE, ''));
  return last.filter(
    (line, place) => !(BEGINS_WITH_NAME.test(line) && BEGINS_WITH_NAME.test(last[place + 1] ?? '')),
  );
}

/** The line, with what it announces, and the file. */
function whole(lines: readonly string[], place: number): string {
  let text = lines[place] ?? '';
  let next = place + 1;
  while (ANNOUNCES.test(lines[next - 1] ?? '') && next < lines.length) {
    text = `${text} ${lines[next++]}`;
  }
  // Below a file may stand a list.
  const above = lines.slice(/^\d+:\d+ /.test(text) ? 0 : Math.max(place - 1, 0), place);
  const file = above.findLast((line) => FILE.test(line));
  const [, below] = PLACE.exec(lines[next] ?? '') ?? [];
  text = text.replace(LISTED, '').replace(/\s+/g, ' ').replace(/ \{$/, '').slice(0, LONGEST);
  if (file) return `${file} ${text}`;
  return below ? `${text} (${below})` : text;
}

/** The first error that has a name: others may come of it. */
function firstNamed(lines: readonly string[]): number {
  let place = lines.findIndex((line) => NAMED.test(line));
  if (LISTED.test(lines[place + 1] ?? '')) place += 1;
  while (lines[place]?.endsWith(':')) {
    const next = FILE.test(lines[place + 1] ?? '') ? place + 2 : place + 1;
    if (!NAMED.test(lines[next] ?? '')) break;
    place = next;
  }
  return place;
}

/** Without a name, what stands below a file, or above the calls that led there. */
const firstPlaced = (lines: readonly string[]): number =>
  lines.findIndex(
    (line, place) =>
      !CALL.test(line) && (FILE.test(lines[place - 1] ?? '') || CALL.test(lines[place + 1] ?? '')),
  );

/** Of all that npm says about packages, the sentence that names one. */
function reasonOfNpm(lines: readonly string[]): number {
  const named = lines.findIndex((line) => /^Could not resolve dependency:/.test(line));
  return named < 0 ? lines.findIndex((line) => !DETAIL.test(line)) : named;
}

/** Why a program failed, by what it has printed. */
export function namedError(output: string): string | null {
  const lines = spokenLines(output);
  const own = lines.filter((line) => !OF_NPM.test(line) && !NEWS_OF_NPM.test(line));
  const ofNpm = lines.flatMap((line) => (OF_NPM.test(line) ? line.replace(OF_NPM, '') : []));
  const found = [
    [own, firstNamed(own)],
    [own, own.findIndex((line) => NO_PROGRAM.test(line))],
    [own, firstPlaced(own)],
    [ofNpm, reasonOfNpm(ofNpm)],
  ] as const;
  const [said = own, place = -1] = found.find(([, at]) => at >= 0) ?? [];
  return place < 0 ? null : whole(said, place);
}
