import remarkCjkFriendly from 'remark-cjk-friendly/parseOnly';
import remarkCjkFriendlyStrikethrough from 'remark-cjk-friendly-gfm-strikethrough/parseOnly';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { unified } from 'unified';

/** A single one stands between two numbers, as in "10~20". */
const TILDES = { singleTilde: false };

/** Reads the marks of all scripts: some have no blanks beside them. */
export const markdownReader = () =>
  unified()
    .use(remarkParse)
    .use(remarkGfm, TILDES)
    .use(remarkCjkFriendly)
    .use(remarkCjkFriendlyStrikethrough, TILDES);
