import type { PhrasingContent, Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';

/** Project files that an answer names become links, where they exist. */

/** A whole run at once, and never from its middle: no text makes the search go back and forth. */
const MENTION = /(?<![\w.@+~/-])([\w.@+~/-]+)(:\d+(?::\d+)?)?/g;
const BARE_NAME = /^(?:[\w@+-][\w.@+-]*\.[\w-]+|\.\w[\w.-]*)$/;
const PATH = /^(?:\/[\w.@+~-]+)?(?:\/?[\w.@+~-]+\/)*[\w.@+~-]+$/;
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

/** The paths that a text may mean, each once, in their order. */
export function findPathCandidates(tree: Root, projectPath?: string): string[] {
  const found = new Set<string>();
  findAndReplace(
    tree,
    [
      MENTION,
      (_match: string, run: string, suffix?: string) => {
        const mention = readMention(run, suffix, projectPath);
        if (mention) found.add(mention.candidate);
        return false;
      },
    ],
    { ignore: NOT_PROSE },
  );
  return [...found];
}

export const filePathLinksPlugin =
  (projectPath: string | undefined, existing: ReadonlySet<string>) => () => (tree: Root) => {
    if (existing.size === 0) return;
    findAndReplace(
      tree,
      [
        MENTION,
        (match: string, run: string, suffix?: string): PhrasingContent[] | false => {
          const mention = readMention(run, suffix, projectPath);
          if (!mention || !existing.has(mention.candidate)) return false;
          const { candidate: url, text } = mention;
          const rest = match.slice(text.length);
          return [
            { type: 'link', url, children: [{ type: 'text', value: text }] },
            ...(rest ? [{ type: 'text' as const, value: rest }] : []),
          ];
        },
      ],
      { ignore: NOT_PROSE },
    );
  };
