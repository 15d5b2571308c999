/*
 * Turns a markdown string into React elements, piece by piece, so that a growing text does not
 * have to be parsed again from its start. `MarkdownContent` unwraps and splits the text, completes
 * its unfinished end, and renders a memoized `MarkdownPiece` for each part. A piece parses its
 * text into a tree, uses that tree to find existing file paths and link names, and then passes it
 * to `Markdown` through a plugin. The pieces share one options object and one link registry. Typed
 * prompts skip the preparation and stay a single piece.
 */
import { MonitorPlay } from 'lucide-react';
import type { Text } from 'mdast';
import { memo, useDeferredValue, useMemo, useState } from 'react';
import Markdown, { defaultUrlTransform, type Options } from 'react-markdown';
import { classNames, getTextDirectionClass, Icon } from '../../kit';
import { CLOUD_PREVIEW_LINK } from '../../services/links/cloud-preview-links';
import { isFileNameWithLine } from '../../services/links/link-target';
import { useCloudPreviewLinks } from '../../services/links/use-cloud-preview-links';
import { CloudPreviewLink } from './cloud-preview-link';
import { completeUnfinishedMarkdown } from './complete-unfinished-markdown';
import {
  createMarkdownPluginForSplitParagraph,
  createSplitListItemPlugin,
  createTableColumnWidthsPlugin,
} from './continued-blocks';
import { countPiecesToRenderLater, GraduallyRenderedText } from './deferred-beginning';
import type { FileExistenceCheck } from './file-existence';
import { filePathLinksPlugin } from './file-path-links';
import { identifierCodePlugin } from './identifier-code';
import { lineBreaksPlugin } from './line-breaks';
import { markdownElements } from './markdown-elements';
import {
  GrowingPieceContext,
  type MarkdownOptions,
  MarkdownOptionsProvider,
} from './markdown-options';
import { hasMarkdownStructure, normalizeMarkdown, unwrapMarkdownFence } from './normalize-markdown';
import { createSkipParsingPlugin, parseMarkdown } from './parse-markdown';
import { createImageToLinkPlugin } from './picture-links';
import {
  type MarkdownLinkRegistry,
  useLinksWithDuplicateNames,
  useMarkdownLinksByName,
  useRegisterMarkdownLinks,
} from './piece-links';
import {
  findLinkAndFootnoteDefinitions,
  footnoteCountHandlers,
  type LinkAndFootnoteDefinitions,
  parseMarkdownPieceWithDefinitions,
} from './references';
import { hideIconsIfManyLinks, smartLinkLabelsPlugin } from './smart-link-labels';
import { endsWithinParagraphOrList } from './split-markdown';
import { splitMarkdownForRendering, type TextPiece } from './split-text';
import { textDirectionPlugin } from './text-direction';
import { useExistingFilePaths } from './use-existing-file-paths';
import './markdown-content.css';

const CHIP_ICON_SIZE = 14;

interface MarkdownContentProps extends Partial<MarkdownOptions> {
  content: string;
  /**
   * Only has an effect in the `chat` variant, where `xs` selects the compact style.
   */
  size?: 'sm' | 'xs';
  /** Checks whether a file exists. By default, the project folder on this computer is checked. */
  fileExists?: FileExistenceCheck;
}

/**
 * Allows `tel:` and `ftp:` links besides the default protocols. All others are removed, because they could run code.
 * Also allows a file name with a line number, which only looks like a link with another protocol.
 */
const urlTransform = (url: string) =>
  /^(?:tel|ftp):/i.test(url) || isFileNameWithLine(url) ? url : defaultUrlTransform(url);

const rehypeOptions: Options['remarkRehypeOptions'] = {
  footnoteLabelProperties: { className: ['visually-hidden'] },
  handlers: footnoteCountHandlers,
};

/** Preserves all spaces and newlines of a prompt. By default, the converter would remove some of them. */
const typedRehypeOptions: Options['remarkRehypeOptions'] = {
  handlers: {
    // The default handler trims spaces around line endings, so the value is passed on unchanged
    // here.
    text: (_state, { value }: Text) => ({ type: 'text', value }),
    // Returns a bare newline without the usual `br` element, so the break is only visible where
    // the styles preserve white space.
    break: () => ({ type: 'text', value: '\n' }),
  },
};

function CloudPreviewChip({ content }: { content: string }) {
  const { current } = useCloudPreviewLinks();
  // Ignores case and accepts any white space between the words, so "Cloud  Preview" counts but
  // "cloud previews" does not. A text that already contains the link itself gets no extra chip.
  const isMentioned = /\bcloud\s+preview\b/i.test(content) && !content.includes(CLOUD_PREVIEW_LINK);
  if (!current || !isMentioned) return null;
  return (
    <p>
      <CloudPreviewLink className="markdown-link--chip" link={CLOUD_PREVIEW_LINK} url={current.url}>
        <Icon icon={MonitorPlay} size={CHIP_ICON_SIZE} />
        Open cloud preview
      </CloudPreviewLink>
    </p>
  );
}

interface MarkdownPieceProps extends TextPiece {
  index: number;
  /**
   * Determined once for the whole text, so that a piece of plain words is normalized in the same
   * way as its neighbours.
   */
  isStructured: boolean;
  /**
   * Definitions for this piece, which may stand elsewhere in the text. Undefined for typed or
   * growing text, and the piece is then parsed on its own.
   */
  references: LinkAndFootnoteDefinitions | undefined;
  /**
   * Whether this piece of the text begins in the middle of a block, such as a list, that started in the previous piece.
   */
  goesOn: boolean | undefined;
  options: MarkdownOptions;
  fileExists: FileExistenceCheck | undefined;
  links: MarkdownLinkRegistry;
}

const MarkdownPiece = memo(function MarkdownPiece({
  index,
  text,
  columns,
  isStructured,
  references,
  goesOn,
  options,
  fileExists,
  links,
}: MarkdownPieceProps) {
  const { variant, isTyped, projectPath } = options;
  // Reduced to a boolean, so that swapping one `Picture` component for another does not rebuild
  // the elements below.
  const showsPictures = options.Picture !== undefined;
  // Kept apart from the elements below, so that a change in existing paths or duplicate names
  // reuses the parsed tree. Typed text is not normalized.
  const tree = useMemo(() => {
    if (isTyped) return parseMarkdown(text, isTyped);
    const normalized = normalizeMarkdown(text, isStructured);
    return references
      ? parseMarkdownPieceWithDefinitions(normalized, references)
      : parseMarkdown(normalized);
  }, [text, isStructured, isTyped, references]);
  // These three hooks depend on each other in this order: paths come from the tree, links from the
  // tree and the paths, and duplicates from the links.
  const existingPaths = useExistingFilePaths(tree, options, fileExists);
  const linksOfPiece = useRegisterMarkdownLinks(index, tree, existingPaths, links);
  const linksWithSameName = useLinksWithDuplicateNames(linksOfPiece, links);
  // Counts the leading spaces of a later piece: "  more" gives 2 and "    more" gives 4, and only
  // the latter passes `true` to the list item plugin. The first piece always counts as 0. A text
  // of spaces alone gives -1, which adds no plugin either.
  const indent = index > 0 ? text.search(/[^ ]/) : 0;

  return useMemo(() => {
    const fileLinks = filePathLinksPlugin(projectPath, existingPaths);
    // Plugins run in list order, so each one works on the tree as the previous ones left it. Typed
    // prompts get only the file link and icon steps.
    const chatPlugins = isTyped
      ? [fileLinks, hideIconsIfManyLinks]
      : [
          lineBreaksPlugin,
          fileLinks,
          hideIconsIfManyLinks,
          identifierCodePlugin,
          () => smartLinkLabelsPlugin(linksWithSameName),
        ];
    // `Markdown` gets no text as children. Its content is the tree from the first plugin, which
    // therefore has to stay ahead of the others.
    return (
      <Markdown
        remarkPlugins={[
          createSkipParsingPlugin(tree),
          createImageToLinkPlugin(showsPictures),
          ...(goesOn ? [createMarkdownPluginForSplitParagraph] : []),
          ...(indent > 0 ? [createSplitListItemPlugin(indent > 2)] : []),
          ...(columns ? [createTableColumnWidthsPlugin(columns)] : []),
          ...(getTextDirectionClass(text) ? [textDirectionPlugin] : []),
          ...(variant === 'chat' ? chatPlugins : []),
        ]}
        remarkRehypeOptions={isTyped ? typedRehypeOptions : rehypeOptions}
        components={markdownElements}
        urlTransform={urlTransform}
      />
    );
  }, [
    tree,
    text,
    goesOn,
    indent,
    columns,
    isTyped,
    variant,
    projectPath,
    showsPictures,
    existingPaths,
    linksWithSameName,
  ]);
});

/** Renders markdown from agents and users, with its code, diagrams, tables and links. */
export const MarkdownContent = memo(function MarkdownContent({
  content,
  size = 'sm',
  isTyped = false,
  isGrowing: isGrowingNow = false,
  fileExists,
  variant = 'chat',
  enableHeadingIds = false,
  onOpenDocument,
  onOpenFile,
  documentBasePath,
  projectPath,
  Picture,
}: MarkdownContentProps) {
  // Deferred, because many pieces of a long text are rendered again when this value changes.
  const isGrowing = useDeferredValue(isGrowingNow);
  // Every piece receives this object as a prop, so a new object on each render would defeat their
  // `memo`.
  const options = useMemo(
    () => ({
      variant,
      isTyped,
      enableHeadingIds,
      isGrowing,
      onOpenDocument,
      onOpenFile,
      documentBasePath,
      projectPath,
      Picture,
    }),
    [
      variant,
      isTyped,
      enableHeadingIds,
      isGrowing,
      onOpenDocument,
      onOpenFile,
      documentBasePath,
      projectPath,
      Picture,
    ],
  );
  const { pieces, isStructured, references } = useMemo(() => {
    if (isTyped) return { pieces: [{ text: content }], isStructured: true, references: null };
    const text = unwrapMarkdownFence(content, isGrowing);
    const pieces = splitMarkdownForRendering(text, isGrowing);
    const lastPiece = pieces.at(-1);
    // Only the last piece can be unfinished. Earlier pieces keep their strings, so they need no
    // new parsing.
    if (isGrowing && lastPiece) lastPiece.text = completeUnfinishedMarkdown(lastPiece.text);
    // Assumed while the text grows, so that the treatment does not switch midway. If the complete
    // text turns out to have no structure, the value becomes false and the pieces are parsed once
    // more.
    const isStructured = isGrowing || hasMarkdownStructure(text);
    // Links and footnotes can be defined at the end of a text, so they are only resolved when the text is complete.
    const references = isGrowing
      ? null
      : findLinkAndFootnoteDefinitions(text, pieces, isStructured);
    return { pieces, isStructured, references };
  }, [content, isTyped, isGrowing]);

  // Shifted by one, because each entry describes the end of the previous piece. If only the first
  // of three pieces ends within a list, the result is [false, true, false, false], and piece 1 is
  // the one that goes on.
  const goesOn = useMemo(
    () => [false, ...pieces.map(({ text }) => endsWithinParagraphOrList(text))],
    [pieces],
  );
  const links = useMarkdownLinksByName();
  // Fixed at the first render. A text that was growing then keeps 0 after it completes, because
  // pieces that moved into the other parent would be mounted again.
  const [deferredPieceCount] = useState(() => (isGrowing ? 0 : countPiecesToRenderLater(pieces)));

  const className = classNames(
    'markdown-content',
    isTyped && 'markdown-content--typed',
    variant === 'document' && 'markdown-content--document',
    variant === 'chat' && size === 'xs' && 'markdown-content--compact',
    getTextDirectionClass(content),
  );
  const common = { isStructured, options, fileExists, links };
  // The growing flag travels by context, so when a new piece arrives, the former last one updates
  // only the components that read the flag, such as code blocks and tables, without being parsed
  // again.
  const renderedPieces = pieces.map((piece, index) => (
    <GrowingPieceContext
      // biome-ignore lint/suspicious/noArrayIndexKey: pieces are only added at the end
      key={index}
      value={isGrowing && index === pieces.length - 1}
    >
      <MarkdownPiece
        {...common}
        index={index}
        {...piece}
        references={references?.definitionsByPiece[index]}
        goesOn={goesOn[index]}
      />
    </GrowingPieceContext>
  ));
  // With ten pieces and a count of 6, pieces 0 to 5 are rendered gradually and 6 to 9 directly.
  // The footnote section takes the index after the last piece, so its links are registered apart
  // from theirs.
  return (
    <MarkdownOptionsProvider value={options}>
      <div className={className}>
        {deferredPieceCount > 0 && (
          <GraduallyRenderedText text={content} pieces={pieces} className={className}>
            {renderedPieces.slice(0, deferredPieceCount)}
          </GraduallyRenderedText>
        )}
        {renderedPieces.slice(deferredPieceCount)}
        {references?.footnoteSectionDefinitions && (
          <MarkdownPiece
            {...common}
            index={pieces.length}
            text=""
            goesOn={false}
            references={references.footnoteSectionDefinitions}
          />
        )}
        {variant === 'chat' && <CloudPreviewChip content={content} />}
      </div>
    </MarkdownOptionsProvider>
  );
});
