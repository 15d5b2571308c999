/**
 * While a prompt is being written, this character marks the next one as plain text instead of markdown. It is removed
 * before the prompt is sent.
 */
export const LITERAL = '\u2065';
const LONE_SURROGATE = /\p{Surrogate}/gu;

/** Replaces `[name](<target>)` with `[name](target)`, which means the same. */
export const withPlainTargets = (markdown: string): string =>
  markdown.replace(/\]\(<([^<>\n]*)>\)/g, ']($1)');

/** Returns a text in the form that it has after it was put into the prompt field and sent. */
export const asSent = (text: string): string =>
  withPlainTargets(text.replaceAll(LITERAL, '').replace(LONE_SURROGATE, '\ufffd')).trim();
