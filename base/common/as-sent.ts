/** Stands in prompts while they are being written, and is taken out before they are sent. */
export const LITERAL = '\u2065';
const HALF_A_SIGN = /\p{Surrogate}/gu;

/** `[name](target)` says the same as `[name](<target>)`. */
export const withPlainTargets = (markdown: string): string =>
  markdown.replace(/\]\(<([^<>\n]*)>\)/g, ']($1)');

/** A text as it is once it was put into the prompt's field and sent. */
export const asSent = (text: string): string =>
  withPlainTargets(text.replaceAll(LITERAL, '').replace(HALF_A_SIGN, '\ufffd')).trim();
