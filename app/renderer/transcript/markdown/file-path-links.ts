import type { PhrasingContent, Root } from 'mdast';
import { findAndReplace } from 'mdast-util-find-and-replace';

/** Turns the names of existing project files in an answer into links. */

/** Matches paths. Without the lookbehind, the search would be slow in long texts. */
const MENTION = /(?<![\w.@+~/-])([\w.@+~/-]+)(:\d+(?::\d+)?)?/g;
/**
 * Matches file names that contain letters of any writing system. A match can include the words after the name, because
 * some writing systems have no spaces.
 */
const MENTION_IN_ANY_SCRIPT =
  /(?<![\p{L}\p{M}\p{N}_.@+~/-])(?=[\w.@+~/-]*[^\w.@+~/-])([\p{L}\p{M}\p{N}_.@+~/-]*\.\w+)(:\d+(?::\d+)?)?/gu;
const BARE_NAME =
  /^(?:[\p{L}\p{M}\p{N}_@+-][\p{L}\p{M}\p{N}_.@+-]*\.[\w-]+|\.[\p{L}\p{N}_][\p{L}\p{M}\p{N}_.-]*)$/u;
const PATH = /^[\p{L}\p{M}\p{N}_.@+~/-]+$/u;
const NOT_PROSE = ['code', 'definition', 'inlineCode', 'link', 'linkReference'];

interface PathMention {
  /** The path in the project, followed by the line and column. It becomes the target of the link. */
  candidate: string;
  /** The path as written in the text. It becomes the text of the link. */
  text: string;
}

/**
 * Reads a match of `MENTION`, which consists of a path and an optional `position` such as ":12:3". Returns null if the
 * match can't be a file of the project.
 */
function readMention(
  matchedPath: string,
  position: string | undefined,
  projectPath: string | undefined,
): PathMention | null {
  // Removes dots and slashes at the end. The last dot usually ends the sentence.
  let end = matchedPath.length;
  while (end > 0 && './'.includes(matchedPath.charAt(end - 1))) end--;
  const path = matchedPath.slice(0, end);
  const isPath = path.includes('/')
    ? !path.includes('//') && PATH.test(path)
    : BARE_NAME.test(path);
  if (!isPath) return null;

  const root = projectPath?.replace(/\/+$/, '');
  const isInProject = root !== undefined && path.startsWith(`${root}/`);
  if (path.startsWith('/') && !isInProject) return null;
  const projectRelativePath = isInProject ? path.slice(root.length + 1) : path;

  // Whether dots or slashes were removed from the end of the path, as in "src/a.ts/:12". The line number is then
  // ignored, because it doesn't directly follow the path.
  const isShortened = path.length < matchedPath.length;
  if (!position || isShortened) return { candidate: projectRelativePath, text: path };
  const [line, column] = position.slice(1).split(':');
  const hash = column ? `#L${line}C${column}` : `#L${line}`;
  return { candidate: projectRelativePath + hash, text: path + position };
}

type ReplaceMention = (mention: PathMention, textAfterMention: string) => PhrasingContent[] | false;

/**
 * Calls `replaceMention` for each path that a text mentions. If the function returns nodes, they replace the path. If
 * it returns false, the text stays unchanged.
 */
function visitMentions(
  tree: Root,
  projectPath: string | undefined,
  replaceMention: ReplaceMention,
): void {
  const visit = (match: string, matchedPath: string, position?: string) => {
    const mention = readMention(matchedPath, position, projectPath);
    if (mention === null) return false;
    // The text after the mention. A match can include further characters, such as the dot at the end of a sentence.
    const textAfterMention = match.slice(mention.text.length);
    return replaceMention(mention, textAfterMention);
  };
  findAndReplace(
    tree,
    [
      [MENTION_IN_ANY_SCRIPT, visit],
      [MENTION, visit],
    ],
    { ignore: NOT_PROSE },
  );
}

/** Returns all paths that a text may mention, without duplicates, in the order of the text. */
export function findPossibleFilePaths(markdownTree: Root, projectPath?: string): string[] {
  const paths = new Set<string>();
  visitMentions(markdownTree, projectPath, ({ candidate }) => {
    paths.add(candidate);
    return false;
  });
  return [...paths];
}

export const filePathLinksPlugin =
  (projectPath: string | undefined, existing: ReadonlySet<string>) => () => (tree: Root) => {
    if (existing.size === 0) return;
    visitMentions(tree, projectPath, ({ candidate: url, text }, textAfterMention) => {
      if (!existing.has(url)) return false;
      return [
        { type: 'link', url, children: [{ type: 'text', value: text }] },
        ...(textAfterMention ? [{ type: 'text' as const, value: textAfterMention }] : []),
      ];
    });
  };
