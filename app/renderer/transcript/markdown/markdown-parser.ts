import remarkCjkFriendly from 'remark-cjk-friendly/parseOnly';
import remarkCjkFriendlyStrikethrough from 'remark-cjk-friendly-gfm-strikethrough/parseOnly';
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { unified } from 'unified';

/** Treats a single tilde as text, as in "10~20". Only two of them strike text through. */
const TILDES = { singleTilde: false };

/** Creates a markdown parser that also recognizes formatting in writing systems without spaces between words. */
export const createMarkdownParser = () =>
  unified()
    .use(remarkParse)
    .use(remarkGfm, TILDES)
    .use(remarkCjkFriendly)
    .use(remarkCjkFriendlyStrikethrough, TILDES);
