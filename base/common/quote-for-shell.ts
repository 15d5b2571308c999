/** One word for the shell, which takes every character between these marks as it is. */
export const quoteForShell = (text: string): string => `'${text.replaceAll("'", `'"'"'`)}'`;

const PLAIN = /^[\w@%+=:,./-]+$/;

/** A program with its words, for people to read: as they would type it. */
export const commandLine = (words: readonly string[]): string =>
  words.map((word) => (PLAIN.test(word) ? word : quoteForShell(word))).join(' ');

/** With all that makes another program of it: its variables, and the folder below the project's. */
export const launchLine = (
  words: readonly string[],
  env: object = {},
  folder: string = '',
): string =>
  [
    ...(folder ? ['cd', commandLine([folder]), '&&'] : []),
    ...Object.entries(env).map(
      ([name, value]) => `${commandLine([name])}=${value && commandLine([`${value}`])}`,
    ),
    commandLine(words),
  ].join(' ');
