/** Matches markdown syntax that may stand between two letters of a phrase, such as the asterisks in "un**bold**". */
export const MARKDOWN_MARK = /\]\([^)\n]{0,2000}\)|[*_~`[\]]/;
const MARKS = new RegExp(MARKDOWN_MARK, 'g');

/** Removes markdown marks and line breaks, because users search for the text that they see. */
export const removeMarkdownMarks = (markdown: string): string =>
  markdown.replace(MARKS, '').replace(/\s+/g, ' ');
