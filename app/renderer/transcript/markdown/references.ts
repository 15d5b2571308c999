import type { Definition, FootnoteDefinition, Node, Root, RootContent } from 'mdast';
import type { Options } from 'react-markdown';
import { visit } from 'unist-util-visit';
import { normalizeMarkdown } from './normalize-markdown';
import { parseMarkdown } from './parse-markdown';
import { splitMarkdown } from './split-markdown';
import type { TextPiece } from './split-text';

/**
 * Resolves links and footnotes whose definitions are in another part of a long text, because the parts are parsed
 * separately.
 */

/** Matches the definition of a link or footnote, also within a quotation or a list. */
const DEFINITION = /^[ \t>*+\d.)-]*\[[^\]\n]+\]:/m;
const BRACKETS = /\[((?:\\.|[^\\[\]])+)\]/g;
/** Matches the parts of a text that can't contain references to footnotes: code, and the definitions of footnotes. */
const NO_REFERENCE = /(`+)[\s\S]*?\1|^ {0,3}\[\^[^\]\n]+\]:(?:.+\n?)*/gm;

interface NoteCount {
  identifier: string;
  /** The footnote's index in the list of all footnotes. */
  place: number;
  count: number;
}

interface NoteCounts extends Node {
  type: 'noteCounts';
  notes: readonly NoteCount[];
}

declare module 'mdast' {
  interface RootContentMap {
    noteCounts: NoteCounts;
  }
}

export interface LinkAndFootnoteDefinitions {
  /**
   * The link and footnote definitions to add before a piece of markdown. The parser only recognizes a reference such as
   * `[name]` if the text that it parses also defines the name.
   */
  placeholderDefinitions: string;
  nodes: RootContent[];
}

const keyOf = (name: string) => name.replace(/\s+/g, ' ').trim().toLowerCase().toUpperCase();
const namesIn = (text: string) =>
  Array.from(text.matchAll(BRACKETS), ([, name = '']) => keyOf(name));

/**
 * This horizontal rule ends the last footnote definition. Without the rule, the definition would include the text that
 * follows.
 */
const END_OF_NAMES = '***\n\n';

/** Continues the numbering of footnotes when a long text is rendered in several parts. */
export const footnoteCountHandlers: NonNullable<Options['remarkRehypeOptions']>['handlers'] = {
  noteCounts({ footnoteOrder, footnoteCounts }, { notes }: NoteCounts) {
    for (const { identifier, place, count } of notes) {
      footnoteOrder[place] = identifier;
      footnoteCounts.set(identifier, count);
    }
    return undefined;
  },
};

/** Returns the definitions of all links and footnotes, by their names. */
function findDefinitions(pieces: readonly TextPiece[], containsMarkdown: boolean) {
  const targets = new Map<string, Definition>();
  const notes = new Map<string, FootnoteDefinition>();
  const blocksWithDefinitions = pieces
    .flatMap((piece) => splitMarkdown(piece.text, false, 1))
    .filter((block) => DEFINITION.test(block));
  const text = blocksWithDefinitions.join('\n\n');
  visit(parseMarkdown(normalizeMarkdown(text, containsMarkdown)), (node) => {
    if (node.type === 'definition') {
      const name = keyOf(node.identifier);
      if (!targets.has(name)) targets.set(name, node);
    } else if (node.type === 'footnoteDefinition') {
      const name = keyOf(node.identifier);
      if (!notes.has(name)) notes.set(name, node);
    }
  });
  return { targets, notes };
}

/**
 * Counts the footnote references in one piece of a text, and adds them to `counts`. Returns the counts of the earlier
 * pieces, so that the numbering of the references can continue from there.
 */
function countFootnoteReferences(
  piece: string,
  notes: ReadonlyMap<string, FootnoteDefinition>,
  counts: Map<string, NoteCount>,
): NoteCount[] {
  const countsBefore = new Map<string, NoteCount>();
  for (const name of namesIn(piece.replace(NO_REFERENCE, ''))) {
    const identifier = name.slice(1);
    const isFootnote = name.startsWith('^') && notes.has(identifier);
    if (!isFootnote) continue;
    // Footnotes are listed in the order in which the text first refers to them.
    const countBefore = counts.get(identifier) ?? { identifier, place: counts.size, count: 0 };
    if (!countsBefore.has(identifier)) countsBefore.set(identifier, countBefore);
    counts.set(identifier, { ...countBefore, count: countBefore.count + 1 });
  }
  return [...countsBefore.values()];
}

export function findLinkAndFootnoteDefinitions(
  text: string,
  textPieces: readonly TextPiece[],
  containsMarkdown: boolean,
): {
  definitionsByPiece: (LinkAndFootnoteDefinitions | undefined)[];
  footnoteSectionDefinitions: LinkAndFootnoteDefinitions | null;
} | null {
  if (textPieces.length === 1 || !DEFINITION.test(text)) return null;
  const { targets, notes } = findDefinitions(textPieces, containsMarkdown);
  const counts = new Map<string, NoteCount>();

  const definitionsByPiece = textPieces.map(
    ({ text: piece }): LinkAndFootnoteDefinitions | undefined => {
      const names = [...new Set(namesIn(piece))];
      const usedTargets = names.flatMap((name) => targets.get(name) ?? []);
      const usedNotes = names
        .filter((name) => name.startsWith('^'))
        .flatMap((name) => notes.get(name.slice(1)) ?? []);
      if (usedTargets.length === 0 && usedNotes.length === 0) return undefined;

      const countsBefore =
        usedNotes.length > 0 ? countFootnoteReferences(piece, notes, counts) : [];
      return {
        placeholderDefinitions: [
          ...usedNotes.map(({ identifier }) => `[^${identifier}]:\n`),
          ...usedTargets.map(({ identifier }) => `[${identifier}]: #\n\n`),
          END_OF_NAMES,
        ].join(''),
        nodes: [{ type: 'noteCounts', notes: countsBefore }, ...usedTargets],
      };
    },
  );
  const footnoteSectionDefinitions: LinkAndFootnoteDefinitions | null =
    counts.size === 0
      ? null
      : {
          placeholderDefinitions: END_OF_NAMES,
          nodes: [
            { type: 'noteCounts', notes: [...counts.values()] },
            ...targets.values(),
            ...notes.values(),
          ],
        };
  return { definitionsByPiece, footnoteSectionDefinitions };
}

export function parseMarkdownPieceWithDefinitions(
  markdownPiece: string,
  { placeholderDefinitions, nodes }: LinkAndFootnoteDefinitions,
): Root {
  const tree = parseMarkdown(placeholderDefinitions + markdownPiece);
  visit(tree, 'footnoteDefinition', (_note, index = 0, parent) => {
    parent?.children.splice(index, 1);
    return index;
  });
  const end = tree.children.findIndex(({ type }) => type === 'thematicBreak');
  return { ...tree, children: [...nodes, ...tree.children.slice(end + 1)] };
}
