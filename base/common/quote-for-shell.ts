/** Quotes a text so that the shell reads it as a single word, without interpreting any character. */
export const quoteForShell = (text: string): string => `'${text.replaceAll("'", `'"'"'`)}'`;

const NEEDS_NO_QUOTES = /^[\w@%+=:,./-]+$/;

/** Returns a command as a user would type it, with quotes only where they are needed. */
export const formatCommandLine = (words: readonly string[]): string =>
  words.map((word) => (NEEDS_NO_QUOTES.test(word) ? word : quoteForShell(word))).join(' ');

/**
 * Returns a complete command line, which changes to the folder, sets the environment variables and runs the command.
 */
export const formatLaunchCommand = (
  words: readonly string[],
  env: object = {},
  folder: string = '',
): string =>
  [
    ...(folder ? ['cd', formatCommandLine([folder]), '&&'] : []),
    ...Object.entries(env).map(
      ([name, value]) => `${formatCommandLine([name])}=${value && formatCommandLine([`${value}`])}`,
    ),
    formatCommandLine(words),
  ].join(' ');
