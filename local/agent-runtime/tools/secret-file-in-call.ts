import { classifyFileRead } from '../../../base/common/collaborator-permissions';

/** Matches programs that print or write the content of the files in their arguments. */
const PRINTING_PROGRAMS =
  /^(?:cat|tac|nl|head|tail|less|more|bat|cut|sort|uniq|diff|strings|xxd|od|hexdump|base64|tee|type|get-content|set-content|add-content)$/i;
/** Matches programs that search or filter. Their first argument is a pattern, such as `process.env`, and not a file. */
const SEARCH_PROGRAMS = /^(?:[ef]?grep|rg|sed|awk|jq|findstr)$/i;
const PRINTING_GIT_COMMANDS = /^(?:diff|show|log|blame)$/;

const WORDS = /(?:"(?:\\.|[^"\\])*"|'[^']*'|[^\s"'|;&<>])+|\|+|&+|[;\n]|[<>]+/g;
const SHELL = /\b(?:ba|da|z)?sh\s+-\w*c\s+["']/g;

/** Returns the name of a file if it is typical of files with secrets, such as `.env`. Otherwise, returns null. */
function secretName(path: string): string | null {
  const lastPart = path.split(/[\\/]/).at(-1) ?? '';
  const name = lastPart.replace(/[*?]+$/, '');
  const isSecret = name !== '.git' && classifyFileRead(name) === 'read_secret';
  return isSecret ? name : null;
}

export const isSecretFileName = (path: string): boolean => secretName(path) !== null;

const firstSecret = (paths: readonly string[]): string | null =>
  paths.map(secretName).find((name) => name !== null) ?? null;

/**
 * Splits a script into its commands, and each command into words. In `ls | xargs cat`, both programs count as one
 * command, because `cat` gets its arguments from `ls`.
 */
export function splitShellCommands(script: string): string[][] {
  const commands: string[][] = [[]];
  const words = script.replace(SHELL, '').match(WORDS) ?? [];
  for (const [index, word] of words.entries()) {
    const isSeparator = /^[|&;\n]+$/.test(word);
    if (!isSeparator) commands.at(-1)?.push(word.replace(/["']/g, ''));
    else if (words[index + 1] !== 'xargs') commands.push([]);
  }
  return commands;
}

/**
 * Returns the words of a command that may be names of files whose content the command prints. Leaves out files from
 * which a program only reads its settings, as with `--env-file=.env`.
 */
function findShownFiles(words: readonly string[]): string[] {
  const redirectedFiles = words.filter((_, index) => /^[<>]+$/.test(words[index - 1] ?? ''));

  const programs = words.map((word) => word.split('/').at(-1) ?? '');
  const searchIndex = programs.findIndex((program) => SEARCH_PROGRAMS.test(program));
  const isSearch = searchIndex >= 0;
  const isPrintingGitCommand =
    programs.includes('git') && programs.some((program) => PRINTING_GIT_COMMANDS.test(program));
  const isPrintingProgram = programs.some((program) => PRINTING_PROGRAMS.test(program));
  if (!isSearch && !isPrintingGitCommand && !isPrintingProgram) return redirectedFiles;

  // The pattern of a search is its first argument that is neither an option nor the number after an option.
  const patternIndex = words.findIndex(
    (word, index) => isSearch && index > searchIndex && !/^(?:-.*|\d+)$/.test(word),
  );
  const fileArguments = words.filter((_, index) => index !== patternIndex);
  return [...redirectedFiles, ...fileArguments.flatMap((word) => word.split(/[=:,()`]/))];
}

/**
 * Returns the name of the secret file that a tool call reads, writes or prints. The chat's members see only this name
 * instead of the call's arguments and result.
 */
export function findSecretFileInToolCall({
  command,
  ...input
}: Record<string, unknown>): string | null {
  if (typeof command === 'string')
    return firstSecret(splitShellCommands(command).flatMap(findShownFiles));
  const paths = [input.file_path, input.path_glob].filter((path) => typeof path === 'string');
  return firstSecret(paths);
}

/** Matches the lines of an output that name a file, as in the output of searches, `git diff` and `head`. */
const NAMED_LINES =
  /^(?:diff --git .* b\/(.+)|==> (.+) <==|(.+?)[:-]\d+[:-].*|([^\s:]*[./][^\s:]*):.*)$/gm;

const NAMES_FILES = /\b(?:[ef]?grep|rg|git|head|tail)\b/;

/** Returns whether a call has printed lines of a secret file, for example among the matches of a search. */
export const mayOutputContainSecretFile = (
  { command, query }: Record<string, unknown>,
  output: string,
): boolean =>
  (typeof query === 'string' || NAMES_FILES.test(String(command))) &&
  [...output.matchAll(NAMED_LINES)].some(([, ...paths]) => isSecretFileName(paths.join('')));
