import type { PhrasingContent, Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';

/** Project files that an answer names become links, where they exist. */

/** A whole run at once, and never from its middle: no text makes the search go back and forth. */
const MENTION = /(?<![\w.@+~/-])([\w.@+~/-]+)(:\d+(?::\d+)?)?/g;
/** In letters of any script, of which some go on with the sentence right behind the name. */
const MENTION_IN_ANY_SCRIPT =
  /(?<![\p{L}\p{M}\p{N}_.@+~/-])(?=[\w.@+~/-]*[^\w.@+~/-])([\p{L}\p{M}\p{N}_.@+~/-]*\.\w+)(:\d+(?::\d+)?)?/gu;
const BARE_NAME =
  /^(?:[\p{L}\p{M}\p{N}_@+-][\p{L}\p{M}\p{N}_.@+-]*\.[\w-]+|\.[\p{L}\p{N}_][\p{L}\p{M}\p{N}_.-]*)$/u;
const PATH = /^[\p{L}\p{M}\p{N}_.@+~/-]+$/u;
const NOT_PROSE = ['code', 'definition', 'inlineCode', 'link', 'linkReference'];

interface PathMention {
  /** The link of it: the path in the project, with its line. */
  candidate: string;
  /** As it stands in the text; what follows is not of the path. */
  text: string;
}

function readMention(
  run: string,
  suffix: string | undefined,
  projectPath: string | undefined,
): PathMention | null {
  // A sentence ends with a dot, a path never does.
  let end = run.length;
  while (end > 0 && './'.includes(run.charAt(end - 1))) end--;
  const path = run.slice(0, end);
  const isWhole = path.length === run.length;
  const isPath = path.includes('/')
    ? !path.includes('//') && PATH.test(path)
    : BARE_NAME.test(path);
  if (!isPath) return null;
  const root = projectPath?.replace(/\/+$/, '');
  const isInside = root !== undefined && path.startsWith(`${root}/`);
  if (path.startsWith('/') && !isInside) return null;
  const [, line, column] = (isWhole && suffix?.split(':')) || [];
  const hash = line ? `#L${line}${column ? `C${column}` : ''}` : '';
  return {
    candidate: (isInside ? path.slice(root.length + 1) : path) + hash,
    text: path + (line ? suffix : ''),
  };
}

type Answer = (mention: PathMention, rest: string) => PhrasingContent[] | false;

function visitMentions(tree: Root, projectPath: string | undefined, answer: Answer): void {
  const visit = (match: string, run: string, suffix?: string) => {
    const mention = readMention(run, suffix, projectPath);
    return mention !== null && answer(mention, match.slice(mention.text.length));
  };
  findAndReplace(
    tree,
    [
      // What is no file in its whole may end with the name of one.
      [MENTION_IN_ANY_SCRIPT, visit],
      [MENTION, visit],
    ],
    { ignore: NOT_PROSE },
  );
}

/** The paths that a text may mean, each once, in their order. */
export function findPathCandidates(tree: Root, projectPath?: string): string[] {
  const found = new Set<string>();
  visitMentions(tree, projectPath, ({ candidate }) => {
    found.add(candidate);
    return false;
  });
  return [...found];
}

export const filePathLinksPlugin =
  (projectPath: string | undefined, existing: ReadonlySet<string>) => () => (tree: Root) => {
    if (existing.size === 0) return;
    visitMentions(tree, projectPath, ({ candidate: url, text }, rest) => {
      if (!existing.has(url)) return false;
      return [
        { type: 'link', url, children: [{ type: 'text', value: text }] },
        ...(rest ? [{ type: 'text' as const, value: rest }] : []),
      ];
    });
  };
