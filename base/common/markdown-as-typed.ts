/** What was typed and looks like a mark carries a backslash, which nobody typed. */
const ESCAPED = /\\([\\`*_~])/g;
/** Nor were the brackets around a pasted address. */
const ADDRESS = /<(https?:\/\/[^\s<>]+)>/gi;

/** Markdown as its author typed it. */
export const markdownAsTyped = (text: string): string =>
  text.replace(ESCAPED, '$1').replace(ADDRESS, '$1');
