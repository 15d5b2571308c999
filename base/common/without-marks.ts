/** What may stand between two letters of a phrase in markdown, unseen by its reader. */
export const MARK = /\]\([^)\n]{0,2000}\)|[*_~`[\]]/;
const MARKS = new RegExp(MARK, 'g');

/** Whoever searches a text has read it without its marks, and on lines of another length. */
export const withoutMarks = (markdown: string): string =>
  markdown.replace(MARKS, '').replace(/\s+/g, ' ');
