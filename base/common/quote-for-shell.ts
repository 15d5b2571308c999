/** One word for the shell, which takes every character between these marks as it is. */
export const quoteForShell = (text: string): string => `'${text.replaceAll("'", `'"'"'`)}'`;
