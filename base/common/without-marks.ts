/** Matches markdown that may stand between two letters of a phrase, and that the reader doesn't see. */
export const MARK = /\]\([^)\n]{0,2000}\)|[*_~`[\]]/;
const MARKS = new RegExp(MARK, 'g');

/** Removes markdown marks and line breaks, because users search for the text that they see. */
export const withoutMarks = (markdown: string): string =>
  markdown.replace(MARKS, '').replace(/\s+/g, ' ');
