import { classifyFileRead } from '../../../base/common/collaborator-permissions';

/** What shows the content of the files that it names, or writes it. */
const PRINTS =
  /^(?:cat|tac|nl|head|tail|less|more|bat|cut|sort|uniq|diff|strings|xxd|od|hexdump|base64|tee|type|get-content|set-content|add-content)$/i;
/** Before the files they are told what to look for, such as `process.env`. */
const SEARCHES = /^(?:[ef]?grep|rg|sed|awk|jq|findstr)$/i;
const GIT_PRINTS = /^(?:diff|show|log|blame)$/;

const WORDS = /(?:"(?:\\.|[^"\\])*"|'[^']*'|[^\s"'|;&<>])+|\|+|&+|[;\n]|[<>]+/g;
const SHELL = /\b(?:ba|da|z)?sh\s+-\w*c\s+["']/g;

/** The file's own name, where that says that it holds secrets; whatever its folder is called. */
function secretName(path: string): string | null {
  const name =
    path
      .split(/[\\/]/)
      .at(-1)
      ?.replace(/[*?]+$/, '') ?? '';
  return name !== '.git' && classifyFileRead(name) === 'read_secret' ? name : null;
}

export const isSecretFileName = (path: string): boolean => secretName(path) !== null;

const firstSecret = (paths: readonly string[]): string | null =>
  paths.map(secretName).find((name) => name !== null) ?? null;

/** The words of each command, as a shell parts them; what `xargs` runs belongs to what it is given. */
export function splitShellCommands(text: string): string[][] {
  const commands: string[][] = [[]];
  const words = text.replace(SHELL, '').match(WORDS) ?? [];
  for (const [place, word] of words.entries()) {
    if (!/^[|&;\n]+$/.test(word)) commands.at(-1)?.push(word.replace(/["']/g, ''));
    else if (words[place + 1] !== 'xargs') commands.push([]);
  }
  return commands;
}

/** A program that only takes its settings from the file, as with `--env-file=.env`, does not show it. */
function filesShownBy(words: readonly string[]): string[] {
  const redirected = words.filter((_, place) => /^[<>]+$/.test(words[place - 1] ?? ''));
  const programs = words.map((word) => word.split('/').at(-1) ?? '');
  const search = programs.findIndex((program) => SEARCHES.test(program));
  const pattern = words.findIndex(
    (word, place) => search >= 0 && place > search && !/^(?:-.*|\d+)$/.test(word),
  );
  const prints =
    search >= 0 ||
    programs.some((program) => PRINTS.test(program)) ||
    (programs.includes('git') && programs.some((program) => GIT_PRINTS.test(program)));
  const named = prints ? words.filter((_, place) => place !== pattern) : [];
  return [...redirected, ...named.flatMap((word) => word.split(/[=:,()`]/))];
}

/** The file of secrets that a call reads, writes or prints: its name is all that others see of the call. */
export function findSecretFileInCall({ command, ...input }: Record<string, unknown>): string | null {
  if (typeof command === 'string') return firstSecret(splitShellCommands(command).flatMap(filesShownBy));
  const paths = [input.file_path, input.path_glob].filter((path) => typeof path === 'string');
  return firstSecret(paths);
}

/** Names the file before its lines, as searches, `git diff` and `head` with several files do. */
const NAMED_LINES =
  /^(?:diff --git .* b\/(.+)|==> (.+) <==|(.+?)[:-]\d+[:-].*|([^\s:]*[./][^\s:]*):.*)$/gm;

const NAMES_FILES = /\b(?:[ef]?grep|rg|git|head|tail)\b/;

/** Whether a call has printed such a file among others. */
export const hasPrintedSecretFile = (
  { command, query }: Record<string, unknown>,
  output: string,
): boolean =>
  (typeof query === 'string' || NAMES_FILES.test(String(command))) &&
  [...output.matchAll(NAMED_LINES)].some(([, ...paths]) => isSecretFileName(paths.join('')));
