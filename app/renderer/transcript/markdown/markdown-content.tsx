import { MonitorPlay } from 'lucide-react';
import type { Text } from 'mdast';
import { memo, useDeferredValue, useMemo, useState } from 'react';
import Markdown, { defaultUrlTransform, type Options } from 'react-markdown';
import { bothWays, classNames, Icon } from '../../kit';
import { CLOUD_PREVIEW_LINK } from '../../services/links/cloud-preview-links';
import { useCloudPreviewLinks } from '../../services/links/use-cloud-preview-links';
import { closeGrowingEnd } from './close-growing-end';
import { CloudPreviewLink } from './cloud-preview-link';
import type { FileExistence } from './file-existence';
import { filePathLinksPlugin } from './file-path-links';
import { identifierCodePlugin } from './identifier-code';
import { lineBreaksPlugin } from './line-breaks';
import { type LinksOfPieces, useLinksOfPieces, useNamesakes } from './links-of-pieces';
import { countBeginning, LongBeginning } from './long-beginning';
import { markdownElements } from './markdown-elements';
import {
  GrowingPieceContext,
  type MarkdownOptions,
  MarkdownOptionsProvider,
} from './markdown-options';
import { hasStructure, normalizeMarkdown, unwrapMarkdownFence } from './normalize-markdown';
import { parsedPlugin, parseMarkdown } from './parse-markdown';
import { pictureLinksPlugin } from './picture-links';
import { findReferences, noteCountHandlers, parsePiece, type References } from './references';
import { columnsPlugin, restOfItemPlugin, restPlugin } from './rest-of-block';
import { sidesPlugin } from './sides';
import { fewIconsPlugin, smartLinkLabelsPlugin } from './smart-link-labels';
import { isCutWithin } from './split-markdown';
import { type Piece, splitText } from './split-text';
import { useExistingFilePaths } from './use-existing-file-paths';
import './markdown-content.css';

const CHIP_ICON_SIZE = 14;

interface MarkdownContentProps extends Partial<MarkdownOptions> {
  content: string;
  size?: 'sm' | 'xs';
  /** Checks whether a file exists. By default, the project folder on this computer is checked. */
  fileExists?: FileExistence;
}

/**
 * Allows `tel:` and `ftp:` links besides the default protocols. All others are removed, because they could run code.
 */
const urlTransform = (url: string) => (/^(?:tel|ftp):/i.test(url) ? url : defaultUrlTransform(url));

const rehypeOptions: Options['remarkRehypeOptions'] = {
  footnoteLabelProperties: { className: ['visually-hidden'] },
  handlers: noteCountHandlers,
};

/** Preserves all spaces and newlines of a prompt. By default, the converter would remove some of them. */
const typedRehypeOptions: Options['remarkRehypeOptions'] = {
  handlers: {
    text: (_state, { value }: Text) => ({ type: 'text', value }),
    break: () => ({ type: 'text', value: '\n' }),
  },
};

function CloudPreviewChip({ content }: { content: string }) {
  const { current } = useCloudPreviewLinks();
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

interface MarkdownPieceProps extends Piece {
  index: number;
  isStructured: boolean;
  references: References | undefined;
  /**
   * Whether the text was split within a block, such as a list, so that the piece begins with the rest of that block.
   */
  goesOn: boolean | undefined;
  options: MarkdownOptions;
  fileExists: FileExistence | undefined;
  links: LinksOfPieces;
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
  const showsPictures = options.Picture !== undefined;
  const tree = useMemo(() => {
    if (isTyped) return parseMarkdown(text, isTyped);
    const normalized = normalizeMarkdown(text, isStructured);
    return references ? parsePiece(normalized, references) : parseMarkdown(normalized);
  }, [text, isStructured, isTyped, references]);
  const existingPaths = useExistingFilePaths(tree, options, fileExists);
  const namesakes = useNamesakes(index, tree, existingPaths, links);
  const indent = index > 0 ? text.search(/[^ ]/) : 0;

  return useMemo(() => {
    const fileLinks = filePathLinksPlugin(projectPath, existingPaths);
    const chatPlugins = isTyped
      ? [fileLinks, fewIconsPlugin]
      : [
          lineBreaksPlugin,
          fileLinks,
          fewIconsPlugin,
          identifierCodePlugin,
          () => smartLinkLabelsPlugin(namesakes.split('\n')),
        ];
    return (
      <Markdown
        remarkPlugins={[
          parsedPlugin(tree),
          pictureLinksPlugin(showsPictures),
          ...(goesOn ? [restPlugin] : []),
          ...(indent > 0 ? [restOfItemPlugin(indent > 2)] : []),
          ...(columns ? [columnsPlugin(columns)] : []),
          ...(bothWays(text) ? [sidesPlugin] : []),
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
    namesakes,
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
  // Updated with a low priority. When a long text is complete, many pieces are rendered again, which would block the
  // window.
  const isGrowing = useDeferredValue(isGrowingNow);
  // Memoized, because every piece is rendered again when this object changes.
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
    const pieces = splitText(text, isGrowing);
    const last = pieces.at(-1);
    if (isGrowing && last) last.text = closeGrowingEnd(last.text);
    const isStructured = isGrowing || hasStructure(text);
    // Links and footnotes can be defined at the end of a text, so they are only resolved when the text is complete.
    const references = isGrowing ? null : findReferences(text, pieces, isStructured);
    return { pieces, isStructured, references };
  }, [content, isTyped, isGrowing]);

  const goesOn = useMemo(() => [false, ...pieces.map(({ text }) => isCutWithin(text))], [pieces]);
  const links = useLinksOfPieces();
  // A growing text is never rendered in steps.
  const [beginning] = useState(() => (isGrowing ? 0 : countBeginning(pieces)));

  const className = classNames(
    'markdown-content',
    isTyped && 'markdown-content--typed',
    variant === 'document' && 'markdown-content--document',
    variant === 'chat' && size === 'xs' && 'markdown-content--compact',
    bothWays(content),
  );
  const common = { isStructured, options, fileExists, links };
  const drawn = pieces.map((piece, index) => (
    <GrowingPieceContext
      // biome-ignore lint/suspicious/noArrayIndexKey: pieces are only added at the end
      key={index}
      value={isGrowing && index === pieces.length - 1}
    >
      <MarkdownPiece
        {...common}
        index={index}
        {...piece}
        references={references?.ofPieces[index]}
        goesOn={goesOn[index]}
      />
    </GrowingPieceContext>
  ));
  return (
    <MarkdownOptionsProvider value={options}>
      <div className={className}>
        {beginning > 0 && (
          <LongBeginning text={content} pieces={pieces} className={className}>
            {drawn.slice(0, beginning)}
          </LongBeginning>
        )}
        {drawn.slice(beginning)}
        {references?.ofNotes && (
          <MarkdownPiece
            {...common}
            index={pieces.length}
            text=""
            goesOn={false}
            references={references.ofNotes}
          />
        )}
        {variant === 'chat' && <CloudPreviewChip content={content} />}
      </div>
    </MarkdownOptionsProvider>
  );
});
