/**
 * Matches the ways in which programs mark an error, as in "TypeError: …", "error TS2304: …", "[ERROR] …" and "1:7 error
 * …". Doesn't match sentences that only contain the word "error", because they rarely give a reason.
 */
const MARKED_ERROR = /errors?(?:[ [][\w [\]]*)?(?::|\s{2}|\] )|\bERR_\w+\s{2}/i;
/** Matches the mark before each error in a bundler's list, as in "× Module not found". */
const LIST_ITEM = /^(?:├─▶\s*)?×\s+(?:x\s+)?/;
const BEGINS_WITH_NAME = /^\w*error\b/i;
/** Matches the cause of an error, which Node.js prints below the error. */
const CAUSE = /^\[cause\]: (?=\w*Error\b.*: )/;
const NPM_ERROR = /^npm (?:error|ERR!) *(?:(?:notarget|network|engine|ERESOLVE) )?/;
const NPM_NOTICE = /^npm (?:warn|notice) /i;
/** Matches details that npm prints before the actual reason. */
const NPM_DETAIL = /^(?:code|errno|syscall|path|command|A complete log of this run) |^\d*$/;
const PROGRAM_NOT_FOUND = /: (?:command )?not found$/;
/**
 * Matches a line that contains only the path of a file, such as "/app/server.js:3". The next message describes the
 * error in this file.
 */
const FILE = /^(?!.*node_modules)(?:file:\/\/)?[^\s:]*\/[^\s:]+\.\w+(?::\d+)*:?$/;
/** Matches a line that contains the location of the error on the previous line. */
const LOCATION =
  /^(?!.*(?:node_modules|node:))(?:[╭┌,][─-]+\[ *|file: |at (?:.*\()?)(?:file:\/\/)?([^\s():]+\.\w+(?::\d+)*)/;
const STACK_CALL = /^at /;
/**
 * Matches lines without a message of their own: commands that a package manager prints, lines of source code that are
 * marked with ">", and names of plugins.
 */
const WITHOUT_MESSAGE = /^(?:[>$] |\[plugin [^\]]+\]$)/;
/** Matches lines that are continued on the next one. */
const CONTINUES_BELOW = /:$|^\[plugin [^\]]+\] \S+:\d+:\d+$/;
/**
 * Matches the suffix that a bundler adds to a path to refer to a part of the file, as in "Page.vue?vue&type=script".
 */
const PART_OF_FILE = /\?(?:vue|svelte|astro)&[\w=&.-]*/g;
const MAX_LENGTH = 300;
/** How many characters of a line are examined, because some lines contain whole files. */
const MAX_LINE_LENGTH = 4 * MAX_LENGTH;

/** Returns whether a line contains only marks for the code above it, such as "^^^^". */
const hasOnlyMarks = (line = '') => /[\^~]/.test(line) && !/\w/.test(line);

/**
 * Removes everything before the last crash report of Node.js, if there is one. Such a report begins with a location in
 * the source code and ends with the version of Node.js.
 */
function getCrashLines(lines: string[]): string[] {
  const end = lines.findLastIndex((line) => /^Node\.js v\d/.test(line));
  const begin = lines.slice(0, Math.max(end, 0)).findLastIndex((line) => /^\S+:\d+$/.test(line));
  return begin < 0 ? lines : lines.slice(begin);
}

/**
 * Returns the lines of a program's output that contain messages, without the spaces and vertical lines at their
 * beginning. Leaves out source code, and errors that only introduce the next one, as in "Error: Build failed" above
 * "SyntaxError: Unexpected token".
 */
function getMessageLines(output: string): string[] {
  const cleanLine = (line: string) =>
    line
      .replace(/^[\s│]+/, '')
      .replace(PART_OF_FILE, '')
      .slice(0, MAX_LINE_LENGTH)
      .trim();
  const lines = getCrashLines(output.split('\n').map(cleanLine));
  const messages = lines.filter((line, index) => {
    // If the next line contains only marks such as "^^^^", this line is code that a bundler quotes.
    const isMarkedCode = hasOnlyMarks(lines[index + 1]);
    return /\w/.test(line) && !WITHOUT_MESSAGE.test(line) && !isMarkedCode;
  });

  // Node.js prints the original error last, as the innermost "cause". Drops all lines before it.
  const causeIndex = messages.findLastIndex((line) => CAUSE.test(line));
  const relevantMessages = messages
    .slice(Math.max(causeIndex, 0))
    .map((line) => line.replace(CAUSE, ''));

  return relevantMessages.filter((line, index) => {
    const nextLine = relevantMessages[index + 1] ?? '';
    const introducesNextError = BEGINS_WITH_NAME.test(line) && BEGINS_WITH_NAME.test(nextLine);
    return !introducesNextError;
  });
}

/** Returns the error message that starts on this line, including its continuation lines and the file name. */
function describeError(lines: readonly string[], index: number): string {
  let text = lines[index] ?? '';
  let nextIndex = index + 1;
  while (nextIndex < lines.length && CONTINUES_BELOW.test(lines[nextIndex - 1] ?? '')) {
    text = `${text} ${lines[nextIndex]}`;
    nextIndex += 1;
  }

  // Linters print the name of a file only once, above the list of its errors ("1:7 error …"). The name may therefore be
  // many lines above the error.
  const isInFileList = /^\d+:\d+ /.test(text);
  const firstSearchedIndex = isInFileList ? 0 : Math.max(index - 1, 0);
  const fileAbove = lines.slice(firstSearchedIndex, index).findLast((line) => FILE.test(line));
  const locationBelow = LOCATION.exec(lines[nextIndex] ?? '')?.[1];

  text = text.replace(LIST_ITEM, '').replace(/\s+/g, ' ').replace(/ \{$/, '').slice(0, MAX_LENGTH);
  if (fileAbove) return `${fileAbove} ${text}`;
  return locationBelow ? `${text} (${locationBelow})` : text;
}

/** Returns the index of the first line that is marked as an error. Later errors may only be consequences of it. */
function findFirstMarked(lines: readonly string[]): number {
  let index = lines.findIndex((line) => MARKED_ERROR.test(line));
  if (LIST_ITEM.test(lines[index + 1] ?? '')) index += 1;
  while (lines[index]?.endsWith(':')) {
    const next = FILE.test(lines[index + 1] ?? '') ? index + 2 : index + 1;
    if (!MARKED_ERROR.test(lines[next] ?? '')) break;
    index = next;
  }
  return index;
}

/**
 * Finds an error without a label by its position: directly below the name of a file, or directly above a stack trace.
 */
const findFirstWithLocation = (lines: readonly string[]): number =>
  lines.findIndex(
    (line, index) =>
      !STACK_CALL.test(line) &&
      (FILE.test(lines[index - 1] ?? '') || STACK_CALL.test(lines[index + 1] ?? '')),
  );

/**
 * Returns the index of npm's most useful line: the dependency that could not be resolved, or else the first line that
 * isn't a detail.
 */
function findNpmReason(lines: readonly string[]): number {
  const unresolvedIndex = lines.findIndex((line) => /^Could not resolve dependency:/.test(line));
  return unresolvedIndex < 0 ? lines.findIndex((line) => !NPM_DETAIL.test(line)) : unresolvedIndex;
}

/** Returns the reason why a program has failed, judging by its output, or null if none is found. */
export function findErrorInProgramOutput(output: string): string | null {
  const lines = getMessageLines(output);

  // Prefers the errors of other programs, because npm usually only reports that one of them has failed.
  const otherLines = lines.filter((line) => !NPM_ERROR.test(line) && !NPM_NOTICE.test(line));
  const otherErrorIndex = [
    findFirstMarked(otherLines),
    otherLines.findIndex((line) => PROGRAM_NOT_FOUND.test(line)),
    findFirstWithLocation(otherLines),
  ].find((index) => index >= 0);
  if (otherErrorIndex !== undefined) return describeError(otherLines, otherErrorIndex);

  const npmLines = lines
    .filter((line) => NPM_ERROR.test(line))
    .map((line) => line.replace(NPM_ERROR, ''));
  const npmErrorIndex = findNpmReason(npmLines);
  return npmErrorIndex < 0 ? null : describeError(npmLines, npmErrorIndex);
}
