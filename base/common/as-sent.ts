/** Stands in prompts while they are being written, and is taken out before they are sent. */
const LITERAL = /\u2065/g;
const HALF_A_SIGN = /\p{Surrogate}/gu;

/** A text as it is once it was put into the prompt's field and sent. */
export const asSent = (text: string): string =>
  text
    .replace(LITERAL, '')
    .replace(HALF_A_SIGN, '\ufffd')
    .replace(/\]\(<([^<>\n]*)>\)/g, ']($1)')
    .trim();
