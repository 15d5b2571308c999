/**
 * The escape character of the prompt field: the character after it isn't interpreted as markdown. Escape characters are
 * removed before the prompt is sent.
 */
export const LITERAL_MARK = '\u2065';
const LONE_SURROGATE = /\p{Surrogate}/gu;

/** Replaces `[name](<target>)` with `[name](target)`, which means the same. */
export const removeAngleBracketsFromLinkTargets = (markdown: string): string =>
  markdown.replace(/\]\(<([^<>\n]*)>\)/g, ']($1)');

/** Returns the text that would be sent if this text were entered in the prompt field. */
export const getPromptTextAsSent = (enteredText: string): string =>
  removeAngleBracketsFromLinkTargets(
    enteredText.replaceAll(LITERAL_MARK, '').replace(LONE_SURROGATE, '\ufffd'),
  ).trim();
